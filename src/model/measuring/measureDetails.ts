import type { Point } from "@quorvel/core/geometry/geometry";
import type { DrawingUnit } from "@quorvel/measure/scales/lengthText";

/** What of a measurement's shape can be told, and changed by typing. */
export type DetailShape =
  | { readonly kind: "plain" }
  | { readonly kind: "distance"; readonly start: Point; readonly end: Point }
  | { readonly kind: "path"; readonly points: readonly Point[] }
  | { readonly kind: "rect" }
  | { readonly kind: "ellipse"; readonly width: number; readonly height: number }
  | { readonly kind: "arc"; readonly radiusText: string; readonly sweepDegrees: number }
  | { readonly kind: "count"; readonly count: number };

/** All that is shown of one measurement, drawn or being drawn. */
export interface MeasureDetails {
  readonly title: string;
  /** The kind of measurement, which decides the rows. */
  readonly icon: string;
  readonly valueLabel: string;
  readonly scaleText: string;
  readonly scaleKey: string;
  readonly precision: number;
  readonly valueText: string;
  readonly shape: DetailShape | null;
  /** 0 when it can't be worked out. */
  readonly metresPerPoint: number;
  readonly system: "metric" | "imperial";
  /** Set when labels have one single unit. */
  readonly fieldUnit?: DrawingUnit;
  readonly formatLength: (metres: number) => string;
  readonly editable: boolean;
  readonly drafting: boolean;
  /** Measured on a map that the page holds. */
  readonly ground?: true;
}
