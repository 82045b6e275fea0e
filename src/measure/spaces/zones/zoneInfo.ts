import type { PageIndex } from "@quorvel/core/pageCounting";

export interface ZoneInfo {
  readonly id: string;
  readonly page: PageIndex;
  readonly name: string;
}

/** How a measurement is parted between the zones. */
export interface ZoneShareResult {
  readonly item: {
    readonly id: string;
    readonly page: PageIndex;
    readonly subject: string;
    readonly measureLabel: string;
    readonly scale: string;
    readonly unit: string;
    readonly value: number;
  };
  /** In the order of the zones. Where zones overlap, the common part stands in each. */
  readonly shares: readonly { readonly zoneId: string; readonly value: number }[];
  /** The part in no zone. */
  readonly none: number;
}

export interface ZoneShares {
  readonly zones: readonly ZoneInfo[];
  readonly items: readonly ZoneShareResult[];
  /** Some outlines were too big to cut. */
  readonly limited: boolean;
  /** Zones overlap. */
  readonly overlap: boolean;
}

export interface ZoneSummaryRow {
  readonly zone: string;
  readonly zoneId: string | null;
  /** Where the first of its items lies. */
  readonly page: PageIndex;
  readonly subject: string;
  readonly measureLabel: string;
  readonly scale: string;
  readonly unit: string;
  readonly count: number;
  readonly total: number;
}
