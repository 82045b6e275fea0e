import type { Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { crossProduct, dotProduct, perpendicular, subtractPoints } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight, rectsIntersect, rectWidth } from "@quorvel/core/geometry/rect";
import { anchoredLabelCentre, type CaptionAnchoring } from "../../../drawing/captions/captionAnchoring";
import { turnedSize } from "../../../drawing/captions/labelSizes";
import { rectAbout } from "../../../geometry/bounds/boxKinds";

/** The box of a text that may be turned. */
export interface LabelBox {
  /** The upright rectangle round it. */
  readonly bounds: Rect;
  readonly centre: Point;
  readonly halfWidth: number;
  readonly halfHeight: number;
  /** Degrees. */
  readonly angle: number;
  /** The direction in which the text runs. */
  readonly along: Point;
}

const LEVEL: Point = Object.freeze({ x: 1, y: 0 });

export function labelBoxAt(centre: Point, { width, height }: Size, angle: number): LabelBox {
  const halves = { centre, halfWidth: width / 2, halfHeight: height / 2, angle };
  if (angle === 0) return { bounds: rectAbout(centre, width, height), ...halves, along: LEVEL };
  const upright = turnedSize(width, height, angle);
  const along = { x: Math.cos(degToRad(angle)), y: Math.sin(degToRad(angle)) };
  return { bounds: rectAbout(centre, upright.width, upright.height), ...halves, along };
}

/** The box of a line's label whose caption was moved. Lengths are in page units. */
export function anchoredLabelBox(at: CaptionAnchoring, text: Size, angle: number, gap: number, unit: number): LabelBox {
  // Above its line a turned text takes its own height, past an end the room of the upright box.
  const { width, height } = at.above ? text : turnedSize(text.width, text.height, angle);
  return labelBoxAt(anchoredLabelCentre(at, width, height, gap, unit), text, angle);
}

/** Such a box fills its bounds. */
function isUpright({ angle }: LabelBox): boolean {
  return angle % 90 === 0;
}

/** True also when the boxes only touch. */
export function labelBoxesOverlap(a: LabelBox, b: LabelBox): boolean {
  if (!rectsIntersect(a.bounds, b.bounds)) return false;
  if (isUpright(a) && isUpright(b)) return true;
  return ![a.along, perpendicular(a.along), b.along, perpendicular(b.along)].some((axis) => isParted(a, b, axis));
}

export function labelBoxMeetsRect(box: LabelBox, rect: Rect): boolean {
  if (!rectsIntersect(box.bounds, rect)) return false;
  if (isUpright(box)) return true;
  return labelBoxesOverlap(box, labelBoxAt(rectCentre(rect), { width: rectWidth(rect), height: rectHeight(rect) }, 0));
}

/** Whether there is a gap between the boxes when they are looked at along the axis. */
function isParted(a: LabelBox, b: LabelBox, axis: Point): boolean {
  return Math.abs(dotProduct(subtractPoints(b.centre, a.centre), axis)) > reachAlong(a, axis) + reachAlong(b, axis);
}

function reachAlong({ halfWidth, halfHeight, along }: LabelBox, axis: Point): number {
  return halfWidth * Math.abs(dotProduct(along, axis)) + halfHeight * Math.abs(crossProduct(along, axis));
}

/** The part of a segment in the box, grown by `pad`, as shares of its length; null when it stays outside. */
export function clipToLabelBox(
  { centre, along, halfWidth, halfHeight }: LabelBox,
  from: Point,
  to: Point,
  pad = 0,
): readonly [number, number] | null {
  const start = subtractPoints(from, centre);
  const step = subtractPoints(to, from);
  const lengthwise = clipSpan(dotProduct(along, start), dotProduct(along, step), halfWidth + pad);
  if (!lengthwise) return null;
  const crosswise = clipSpan(crossProduct(along, start), crossProduct(along, step), halfHeight + pad);
  if (!crosswise) return null;
  const enter = Math.max(0, lengthwise[0], crosswise[0]);
  const leave = Math.min(1, lengthwise[1], crosswise[1]);
  return enter <= leave ? [enter, leave] : null;
}

/** When a value that starts at `start` and grows by `step` lies within the reach of 0. */
function clipSpan(start: number, step: number, reach: number): readonly [number, number] | null {
  if (step === 0) return Math.abs(start) <= reach ? [0, 1] : null;
  const first = (-reach - start) / step;
  const second = (reach - start) / step;
  return first < second ? [first, second] : [second, first];
}
