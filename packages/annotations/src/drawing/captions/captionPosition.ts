import type { Point } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import {
  addPoints,
  dotProduct,
  midpoint,
  ORIGIN,
  perpendicular,
  pointDistance,
  rotatePoint,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { rectCorners } from "@quorvel/core/geometry/rect";
import { lineLeaderGeometry } from "../../geometry/bounds/leaders";
import { paperPointOf } from "../../model/data-records/textPoint";
import type { LineMarkup } from "../../model/markupRecord";
import { gapPastEnd } from "./endingClearance";
import { captionBox, captionOverflows, captionSize, captionWidth, roughCaptionWidth } from "./labelSizes";
import { lineFrame, lineTextAngle, pointInFrame } from "./lineFrame";

export type LineCaption = NonNullable<LineMarkup["caption"]>;
export type CaptionPosition = "start" | "centre" | "end";

/** How far a caption above its line stands off it, in points of paper. */
export const TOP_LIFT = 8;
/** Where the caption past an end is dragged to, in caption widths. */
const END_POINT_SHARE = 0.65;
/** Other programs place top captions by a guessed width: so near to that place, a caption is taken for one. */
const TOP_CAPTION_TOLERANCE = 0.01;

/** What a line shows: its measurement, or else its contents. */
export function captionText({ measure, contents }: Pick<LineMarkup, "measure" | "contents">): string {
  return measure?.label || contents;
}

export function captionShown({ caption, measure }: LineMarkup): boolean {
  if (caption) return caption.show;
  return measure !== null && measure.showCaption !== false && measure.label !== "";
}

/** Between the measured points, wherever a leader moved the dimension line. */
export function lineLength({ start, end }: LineMarkup): number {
  return pointDistance(start, end);
}

export function hasCaptionLeader(line: LineMarkup): boolean {
  return line.leader !== null && line.leader.length !== 0 && captionShown(line) && lineLength(line) > 0;
}

export function captionPosition(line: LineMarkup): CaptionPosition {
  const half = lineLength(line) / 2;
  const along = line.caption?.offset.x ?? 0;
  if (half === 0) return "centre";
  if (along >= half) return "end";
  return along <= -half ? "start" : "centre";
}

/** A caption past an end stands in line with it, whatever its record says. */
export function isTopCaption(line: LineMarkup): boolean {
  return line.caption?.position === "top" && captionPosition(line) === "centre";
}

/** In page units, as are all widths here. */
function ownWidth(line: LineMarkup): number {
  return captionWidth(captionText(line)) * paperPointOf(line);
}

function overflows(line: LineMarkup, width: number): boolean {
  const point = paperPointOf(line);
  return captionOverflows(width / point, lineLength(line) / point);
}

/** How far along the line from its middle the caption of a position stands. */
export function captionEndOffset(line: LineMarkup, position: CaptionPosition, width = ownWidth(line)): number {
  if (position === "centre") return 0;
  const strokes = overflows(line, width) ? 2 * Math.max(0, line.strokeWidth) : 0;
  const distance = lineLength(line) / 2 + width / 2 + gapPastEnd(line, strokes);
  return position === "start" ? -distance : distance;
}

/** The end of the dimension line and the direction out of the line there. */
function lineEnd(line: LineMarkup, position: "start" | "end"): { readonly end: Point; readonly out: Point } {
  const { from, to } = lineLeaderGeometry(line);
  const along = lineLength(line) === 0 ? { x: 1, y: 0 } : unitVector(subtractPoints(line.end, line.start));
  return position === "end" ? { end: to, out: along } : { end: from, out: scalePoint(along, -1) };
}

/** How far past the end a caption is centred when a person first drags it there. */
function reachPastEnd(line: LineMarkup, width: number): number {
  return overflows(line, width) ? width : END_POINT_SHARE * width;
}

function pointPastEnd(line: LineMarkup, position: "start" | "end", distance: number): Point {
  const { end, out } = lineEnd(line, position);
  return addPoints(end, scalePoint(out, distance));
}

/** The point that the caption of a position is dragged to. */
export function captionPoint(line: LineMarkup, position: CaptionPosition, width = ownWidth(line)): Point {
  if (position !== "centre") return pointPastEnd(line, position, reachPastEnd(line, width));
  const { from, to } = lineLeaderGeometry(line);
  return midpoint(from, to);
}

/** The caption record for a position: the same record when it stands there already. */
export function captionAt(line: LineMarkup, position: CaptionPosition, width?: number): LineCaption {
  const { caption } = line;
  const x = roundTo(captionEndOffset(line, position, width), 4);
  if (caption?.offset.x === x) return caption;
  const { show = true, position: side = "inline", offset = ORIGIN } = caption ?? {};
  return { show, position: side, offset: { x, y: offset.y } };
}

/** The position that a caption is dragged towards; one that it has is only left for a clearly nearer one. */
export function pickCaptionPosition(
  line: LineMarkup,
  current: CaptionPosition,
  pointer: Point,
  width = ownWidth(line),
): CaptionPosition {
  const distanceTo = (position: CaptionPosition) => pointDistance(pointer, captionPoint(line, position, width));
  const toStart = distanceTo("start");
  const toCentre = distanceTo("centre");
  const toEnd = distanceTo("end");
  const near = lineLength(line) / 3;
  const nearStart = toStart < near;
  const nearEnd = toEnd < near;
  switch (current) {
    case "start":
      if (toCentre < toStart) return nearEnd && toEnd < toCentre ? "end" : "centre";
      return nearEnd ? "end" : "start";
    case "end":
      if (toCentre < toEnd) return nearStart && toStart < toCentre ? "start" : "centre";
      return nearStart ? "start" : "end";
    case "centre":
      if (nearStart && toStart < toCentre && toStart <= toEnd) return "start";
      return nearEnd && toEnd < toCentre ? "end" : "centre";
  }
}

/** A ring of points that a caption keeps clear of, and by how much. */
export interface CaptionZone {
  readonly ring: readonly Point[];
  readonly room: number;
}

/** The caption point of a position, slid along the line out of the way of zones. */
export function captionPointClear(
  line: LineMarkup,
  position: CaptionPosition,
  zones: readonly CaptionZone[],
  minDistance: number,
  width = ownWidth(line),
): Point {
  if (position === "centre" || zones.length === 0) return captionPoint(line, position, width);
  const { end, out } = lineEnd(line, position);
  const blocked = zones.map((zone) => blockedStretch(zone, end, out)).filter((stretch) => stretch !== null);
  const isFree = (distance: number) => !blocked.some(([low, high]) => distance > low && distance < high);
  const wanted = reachPastEnd(line, width);
  if (isFree(wanted)) return pointPastEnd(line, position, wanted);
  const free = blocked.flat().filter(isFree);
  const nearer = free.filter((distance) => distance < wanted && distance >= Math.max(0, minDistance));
  const farther = free.filter((distance) => distance > wanted);
  const distance = nearer.length > 0 ? Math.max(...nearer) : farther.length > 0 ? Math.min(...farther) : wanted;
  return pointPastEnd(line, position, distance);
}

/** The distances past the end at which a caption would come too near to the zone. */
function blockedStretch({ ring, room }: CaptionZone, end: Point, out: Point): readonly [number, number] | null {
  const points = ring.filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y));
  if (!(room >= 0) || points.length === 0) return null;
  const normal = perpendicular(out);
  const along = points.map((point) => dotProduct(subtractPoints(point, end), out));
  const across = points.map((point) => dotProduct(subtractPoints(point, end), normal));
  if (!(Math.min(...across) < room && Math.max(...across) > -room)) return null;
  return [Math.min(...along) - room, Math.max(...along) + room];
}

/** The caption after the line's ends were edited: past an end it keeps its distance from there. */
export function keepCaptionPastEnd(before: LineMarkup, after: LineMarkup): LineCaption | null {
  const { caption } = before;
  if (!caption || captionPosition(before) === "centre") return caption;
  const pastEnd = Math.abs(caption.offset.x) - lineLength(before) / 2;
  const x = Math.sign(caption.offset.x) * (lineLength(after) / 2 + pastEnd);
  return { ...caption, offset: { x: roundTo(x, 4), y: caption.offset.y } };
}

/** The caption of a line that was read from a file, where other programs write a top caption past an end as inline. */
export function readCaptionPosition(line: LineMarkup): LineCaption | null {
  const { caption } = line;
  const text = captionText(line);
  const position = captionPosition(line);
  if (caption?.position !== "inline" || position === "centre" || !text || !hasCaptionLeader(line)) return caption;
  // They know of no user units.
  const guessed = captionEndOffset({ ...line, data: {} }, position, roughCaptionWidth(text));
  return Math.abs(caption.offset.x - guessed) <= TOP_CAPTION_TOLERANCE ? { ...caption, position: "top" } : caption;
}

/** The corners of a line's own caption as its appearance draws it; null when it draws none. */
export function captionCorners(line: LineMarkup): Point[] | null {
  const text = captionText(line);
  const frame = lineFrame(line);
  if (!frame || !text || !captionShown(line)) return null;
  const { x, y } = line.caption?.offset ?? ORIGIN;
  const centre = pointInFrame(frame, { x, y: y + (isTopCaption(line) ? TOP_LIFT * paperPointOf(line) : 0) });
  const angle = lineTextAngle(ORIGIN, frame.along);
  return rectCorners(captionBox(centre, text, captionSize(line))).map((corner) => rotatePoint(corner, angle, centre));
}
