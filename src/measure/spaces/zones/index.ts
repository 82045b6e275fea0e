import type { MarkupRow } from "@app/model/markupRow";
import { notBuilt } from "@quorvel/core/notBuilt";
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
    readonly subject: string;
    readonly measureLabel: string;
    readonly unit: string;
    readonly value: number;
  };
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
  readonly subject: string;
  readonly measureLabel: string;
  readonly scale: string;
  readonly unit: string;
  readonly count: number;
  readonly total: number;
}

export const readZoneShares: (rows: readonly MarkupRow[]) => ZoneShares = notBuilt;
export const zoneSummaryRows: (shares: ZoneShares) => readonly ZoneSummaryRow[] = notBuilt;
export const zoneShareText: (
  result: ZoneShareResult,
  zones: readonly ZoneInfo[],
  format: (value: number) => string,
) => string = notBuilt;
