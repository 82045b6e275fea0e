import type { CountAreaUnit, CountLengthUnit } from "@quorvel/annotations/model/data-records/countStyle";
import { MARKUP_TYPE_NAMES, type MarkupKind, type StatusRow } from "@quorvel/annotations/model/markupRecord";
import type { StatusHistoryEntry } from "@quorvel/annotations/model/reviewData";
import type { RichTextRun } from "@quorvel/annotations/rich-text/runs/richTextRun";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { AreaUnit, LengthUnit } from "@quorvel/measure/units/units";
import type { ColumnValues } from "./custom-columns/columnTypes";
import type { Thickness } from "./measuring/quantity-units/volumes";
import type { RunRef } from "./measuring/rules/runRef";
import type { StyledMarkup } from "./tool-registry/styleProperties";

/**
 * One markup of the open drawing as the interface reads it: answers and reactions stand in the row of the markup that
 * they belong to. A member described as optional is left out when there is nothing to say.
 */
export interface MarkupRow extends StatusRow {
  readonly id: string;
  readonly kind: MarkupKind;
  /** Empty when it would only repeat the name of the kind. */
  readonly subject: string;
  readonly page: PageNumber;
  readonly author: string;
  /** ISO 8601 in UTC; empty when no time is known. */
  readonly created: string;
  /** The time of creation for a markup that never changed. */
  readonly modified: string;
  readonly customStatus?: readonly CustomStatus[];
  readonly statusHistory: readonly StatusHistoryEntry[];
  readonly layer: string;
  /** Set when a hidden layer of the PDF hides the markup. */
  readonly layerHidden?: true;
  readonly hiddenByLayer?: string;
  /** "#rrggbb" in lower case. */
  readonly color: string;
  /** A measured markup's comment; its own text is the measurement. */
  readonly contents: string;
  readonly rich?: readonly RichTextRun[];
  readonly replies: readonly MarkupReply[];
  readonly reactions?: readonly MarkupReaction[];
  readonly locked: boolean;
  /** Set when the current user may not edit it, locked or not. */
  readonly notMine?: true;
  readonly fromRevit?: true;
  /** The status that a dynamic stamp carries. */
  readonly stampStatus?: string;
  readonly style: MarkupRowStyle;
  readonly props?: MarkupStyleProps;
  /** The values of the markup list's own columns. */
  readonly columns?: ColumnValues;
  /** Set on a part of a run that goes over several sheets. */
  readonly run?: RunRef;
  /** The markup's corner on the page as it is shown, unzoomed. */
  readonly place: { readonly top: number; readonly left: number };
  readonly measurement?: MarkupMeasurement;
  /** What else is measured in its group, which has one row in lists: totals add it up. */
  readonly measuredMembers?: readonly MarkupRow[];
}

/** Whether the person may not change a markup: it is locked, or somebody else's. */
export function isFixed({ locked, notMine }: Pick<MarkupRow, "locked" | "notMine">): boolean {
  return locked || notMine === true;
}

/** Why nothing can be done to these markups; null where none is fixed. */
export function whyFixed(rows: readonly Pick<MarkupRow, "locked" | "notMine">[]): string | null {
  const fixed = rows.filter(isFixed);
  if (fixed.length === 0) return null;
  return fixed.some(({ notMine }) => !notMine) ? "it is locked" : "somebody else made it";
}

/** What people call the markup: by its subject, or else by what it is. */
export function nameOfRow({ subject, kind }: Pick<MarkupRow, "subject" | "kind">): string {
  return subject.trim() || MARKUP_TYPE_NAMES[kind];
}

/** The markup's value in one of the user's own status sets. */
export interface CustomStatus {
  readonly set: string;
  readonly setName: string;
  readonly value: string;
}

export interface MarkupReply {
  readonly id: string;
  readonly author: string;
  /** As `created` of the row. */
  readonly date: string;
  readonly text: string;
  readonly rich?: readonly RichTextRun[];
}

export interface MarkupReaction {
  readonly id: string;
  readonly author: string;
  readonly date: string;
  readonly emoji: string;
}

export interface MarkupRowStyle extends Readonly<StyledMarkup["style"]> {
  readonly startArrow: boolean;
  readonly endArrow: boolean;
}

/** Each member is there only where it differs from the plain look. */
export interface MarkupStyleProps extends NonNullable<StyledMarkup["props"]> {
  readonly hatch?: string;
  readonly hatchSpacing?: number;
  readonly hatchWidth?: number;
  readonly hatchAngle?: number;
  readonly countSymbol?: {
    /** Degrees. */
    readonly rotation: number;
    readonly scale: number;
    readonly lengthEach?: number;
    readonly lengthUnit?: CountLengthUnit;
    readonly areaEach?: number;
    readonly areaUnit?: CountAreaUnit;
  };
  /** The fill of the cloud behind a text, "#rrggbb". */
  readonly cloudFill?: string;
  /** The other markups of its group. */
  readonly members?: readonly {
    readonly id: string;
    readonly kind: string;
    readonly subject: string;
    readonly contents: string;
  }[];
}

export type MeasurementKind =
  "length" | "polylength" | "perimeter" | "area" | "wallArea" | "volume" | "count" | "angle" | "radius" | "diameter";

export interface MarkupMeasurement {
  readonly kind: MeasurementKind;
  /** NaN when it can't be worked out. */
  readonly value: number;
  /** As it is written: "m", "sq ft", "cu m", "ea", "deg". */
  readonly unit: string;
  /** Feet or metres, as the scale has them, where its label tells the others. */
  readonly scaleUnit?: "ft" | "m";
  /** The measurement as its label shows it. */
  readonly display: string;
  /** The scale as text; empty for what needs none. */
  readonly scale: string;
  /** Lengths in the measurement's unit. */
  readonly rise?: { readonly run: number; readonly total: number; readonly segments: readonly number[] };
  readonly thickness?: Thickness;
  /** What the count markers of a group stand for together, and each when all stand for something. */
  readonly length?: { readonly total: number; readonly each?: number; readonly unit: LengthUnit };
  readonly area?: { readonly total: number; readonly each?: number; readonly unit: AreaUnit };
  /** The radius in the measurement's unit, the sweep in degrees. */
  readonly arc?: { readonly radius: number; readonly sweep: number };
  /** Set while the page has no scale. */
  readonly noScale?: true;
}
