import type { Scale } from "@quorvel/measure/scales/scale";
import type { LengthUnit } from "@quorvel/measure/units/units";
import type { TakeoffDimension, TakeoffKind } from "../operations/takeoff";
import type { QuantityEach } from "./countSummary";

/** The one number that a measuring markup stands for. */
export interface MeasuredQuantity {
  readonly kind: TakeoffKind;
  readonly dimension: TakeoffDimension;
  /** In the shown unit; NaN while a depth, a height or a rise is missing. */
  readonly value: number;
  /** The shown unit; null for counts, angles and slopes. */
  readonly unit: LengthUnit | null;
  readonly unitText: string;
  readonly label: string;
  /** The markup's own scale, whatever unit is shown. */
  readonly scale: Scale | null;
  readonly detail?: QuantityDetail;
}

/** What a quantity was made from, in the shown unit. */
export interface QuantityDetail extends QuantityEach {
  readonly perimeter?: number;
  readonly grossArea?: number;
  readonly cutoutArea?: number;
  readonly depth?: number;
  readonly length?: number;
  readonly height?: number;
}
