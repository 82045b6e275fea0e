import type { Point } from "@quorvel/core/geometry/geometry";
import { addPoints, dotProduct, scalePoint, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import { lineLeaderGeometry } from "../../geometry/bounds/leaders";
import type { Annotation, LineMarkup } from "../../model/markupRecord";
import { captionPosition, isTopCaption, type LineCaption } from "./captionPosition";
import { labelFitsLine } from "./labelSizes";
import { isMeasured, measureLabelText } from "./labelText";
import { lineFrame, pointInFrame } from "./lineFrame";

const MAX_OFFSET = 14_400;
const OFFSET_TOLERANCE = 1e-6;
/** Screen pixels between a line's end and a label past it. */
const END_CLEARANCE = 20;

/** Where the label of a line stands whose caption was moved. */
export interface CaptionAnchoring {
  readonly centre: Point;
  /** The side of the line on which a top caption stands. */
  readonly above?: Point;
  readonly pastEnd?: { readonly end: Point; readonly out: Point };
}

/** Null for a caption that stands where it always does. */
export function captionAnchoring(line: LineMarkup): CaptionAnchoring | null {
  const offset = line.caption?.offset;
  const frame = lineFrame(line);
  if (!offset || !frame || !isUsableOffset(offset) || isNoOffset(offset)) return null;
  const centre = pointInFrame(frame, offset);
  if (isTopCaption(line)) return { centre, above: frame.normal };
  const { from, to } = lineLeaderGeometry(line);
  switch (captionPosition(line)) {
    case "centre":
      return { centre };
    case "end":
      return { centre, pastEnd: { end: to, out: frame.along } };
    case "start":
      return { centre, pastEnd: { end: from, out: scalePoint(frame.along, -1) } };
  }
}

export function isUsableOffset({ x, y }: Point): boolean {
  return Math.abs(x) <= MAX_OFFSET && Math.abs(y) <= MAX_OFFSET;
}

/** True when the offset leaves a label in its place. */
export function isNoOffset({ x, y }: Point): boolean {
  return Math.abs(x) <= OFFSET_TOLERANCE && Math.abs(y) <= OFFSET_TOLERANCE;
}

/** The centre of an overlay label of this size: above the line, or far enough past its end. */
export function anchoredLabelCentre(
  { centre, above, pastEnd }: CaptionAnchoring,
  width: number,
  height: number,
  gap: number,
  unitsPerPixel: number,
): Point {
  const lifted = above ? addPoints(centre, scalePoint(above, height / 2 + gap)) : centre;
  const out = unitVector(pastEnd?.out ?? { x: 0, y: 0 });
  if (!pastEnd || (out.x === 0 && out.y === 0)) return lifted;
  const halfExtent = (width / 2) * Math.abs(out.x) + (height / 2) * Math.abs(out.y);
  const clearance = halfExtent + END_CLEARANCE * (unitsPerPixel > 0 ? unitsPerPixel : 1);
  const distance = dotProduct(subtractPoints(lifted, pastEnd.end), out);
  return distance < clearance ? addPoints(lifted, scalePoint(out, clearance - distance)) : lifted;
}

/** True when the line's label fits between the ends of its dimension line. */
export function labelFitsInside(line: LineMarkup): boolean {
  const { from, to } = lineLeaderGeometry(line);
  return labelFitsLine(measureLabelText(line), from, to, line.measure?.settings.userUnit);
}

/** Brings a caption back over the middle once it fits there, when that of the neighbour stands past an end too. */
export function recentreCaption(line: Annotation, neighbour: Annotation): { readonly caption: LineCaption } | null {
  if (line.type !== "line" || neighbour.type !== "line" || !line.caption || !isMeasured(line)) return null;
  if (!captionAnchoring(line)?.pastEnd || labelFitsInside(neighbour) || !labelFitsInside(line)) return null;
  return { caption: { ...line.caption, offset: { x: 0, y: line.caption.offset.y } } };
}
