import type { Point } from "@quorvel/core/geometry/geometry";
import type { Dimension, LengthUnit } from "../units/units";

/** What a measuring markup measures, in page units. For bulges see `clampBulge`. */
export type MeasureGeometry =
  | { readonly kind: "distance"; readonly start: Point; readonly end: Point }
  | {
      readonly kind: "perimeter";
      /** An open run: a closed one repeats its first point at the end. */
      readonly points: readonly Point[];
      /** World units that each segment climbs; a single one holds for all segments. */
      readonly rises?: readonly number[];
      readonly bulges?: readonly number[];
    }
  | { readonly kind: "area"; readonly points: readonly Point[]; readonly bulges?: readonly number[] }
  | { readonly kind: "ellipse"; readonly width: number; readonly height: number }
  | { readonly kind: "arc"; readonly start: Point; readonly through: Point; readonly end: Point };

export interface RiseSegment {
  /** In plan. */
  readonly run: number;
  readonly rise: number;
  /** Along the slope. */
  readonly length: number;
}

/** A run that climbs, in world units: its length in plan, its whole rise, and its segments. */
export interface RiseRecord {
  readonly run: number;
  readonly total: number;
  readonly segments: readonly RiseSegment[];
}

export interface Quantity {
  readonly kind: MeasureGeometry["kind"];
  readonly quantity: Dimension;
  /** Page units, squared for areas. */
  readonly raw: number;
  /** World units, squared for areas. */
  readonly value: number;
  readonly unit: LengthUnit;
  readonly label: string;
  readonly rise?: RiseRecord;
  readonly arc?: { readonly radius: number; readonly sweepDegrees: number };
}

export function quantityOfKind(kind: string): Dimension {
  return kind === "area" || kind === "ellipse" ? "area" : "length";
}
