import type { PageRotation, Point } from "@quorvel/core/geometry/geometry";
import { addPoints, ORIGIN, pointDistance, scalePoint, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import { lineLeaderGeometry } from "../../geometry/bounds/leaders";
import { lineTo, moveTo } from "../../geometry/paths/path";
import type { LineEnding, PathOp } from "../../geometry/paths/pathOp";
import { paperPointOf } from "../../model/data-records/textPoint";
import type { LineMarkup } from "../../model/markupRecord";
import { INK_BLACK } from "../borderStyles";
import { captionPosition, captionShown, isTopCaption, TOP_LIFT } from "../captions/captionPosition";
import { captionOverflows, captionSize, captionTextWidth } from "../captions/labelSizes";
import { lineFrame, pointInFrame } from "../captions/lineFrame";
import { captionItem, readableAngle } from "./captions";
import type { DrawingItem, LineFit, LineGap, TextItem } from "./drawingList";
import { lineEndingItem, markupStroke, pathItem } from "./shapes";

/** These are in points of paper. */
const TURNED_STUB_LENGTH = 20;
/** Between a label and the line that opens round it. */
const GAP_MARGIN = 2;
/** A label that was moved sideways by less than this has been nudged on purpose: the line stays as it is. */
const NUDGE = 5;
const ON_LINE = 1e-6;

const TURNED_ENDINGS: { readonly [ending in LineEnding]?: LineEnding } = {
  OpenArrow: "ROpenArrow",
  ClosedArrow: "RClosedArrow",
};

export function lineDrawing(line: LineMarkup & LineFit, viewRotation: PageRotation): (DrawingItem | null)[] {
  const { from, to, leaders } = lineLeaderGeometry(line);
  const { startEnding, endEnding, displayGap, displayTurned } = line;
  const turned = displayTurned || (!displayGap && labelTurnedOutside(line));
  const ending = (name: LineEnding) => (turned && TURNED_ENDINGS[name]) || name;
  const leaderPath = leaders.flatMap(([near, far]) => [moveTo(near), lineTo(far)]);
  // Plain ends have no arrows that would show from outside where the line is: then it stays in sight.
  const isLeftOut = turned && (hasArrow(line) || liesUnderCaption(line));
  const linePath = isLeftOut ? [] : gappedLinePath(from, to, displayGap ?? lineLabelGap(line));
  const stubPath = turned ? turnedStubs(line, from, to) : [];
  const stroke = markupStroke(line);
  return [
    pathItem(line, linePath, null, stroke),
    pathItem(line, leaderPath, null, stroke && { ...stroke, dashes: null }),
    pathItem(line, stubPath, null, stroke),
    lineEndingItem(line, ending(startEnding), from, to),
    lineEndingItem(line, ending(endEnding), to, from),
    lineCaption(line, viewRotation),
  ];
}

function hasArrow({ startEnding, endEnding }: LineMarkup): boolean {
  return startEnding in TURNED_ENDINGS || endEnding in TURNED_ENDINGS;
}

function liesUnderCaption(line: LineMarkup): boolean {
  const isBeside =
    isTopCaption(line) || captionPosition(line) !== "centre" || Math.abs(captionOffset(line).y) > ON_LINE;
  return shownText(line) !== "" && !isBeside;
}

/** The tails of arrows that point at the line from outside. */
function turnedStubs(line: LineMarkup, from: Point, to: Point): PathOp[] {
  const { startEnding, endEnding } = line;
  const stub = scalePoint(unitVector(subtractPoints(to, from)), TURNED_STUB_LENGTH * paperPointOf(line));
  return [
    ...(TURNED_ENDINGS[startEnding] ? [moveTo(subtractPoints(from, stub)), lineTo(from)] : []),
    ...(TURNED_ENDINGS[endEnding] ? [moveTo(to), lineTo(addPoints(to, stub))] : []),
  ];
}

/** The text that a line shows as its own caption; empty for none. */
function shownText(line: LineMarkup): string {
  if (!captionShown(line)) return "";
  return line.measure ? line.measure.label : line.contents;
}

function captionOffset({ caption }: LineMarkup): Point {
  return caption?.offset ?? ORIGIN;
}

function drawnLength(line: LineMarkup): number {
  const { from, to } = lineLeaderGeometry(line);
  return pointDistance(from, to);
}

function lineCaption(line: LineMarkup, viewRotation: PageRotation): TextItem | null {
  const text = shownText(line);
  if (text === "") return null;
  const { from, to } = lineLeaderGeometry(line);
  const { x, y } = captionOffset(line);
  const frame = lineFrame(line) ?? { mid: from, along: { x: 1, y: 0 }, normal: { x: 0, y: 1 } };
  const at = pointInFrame(frame, { x, y: isTopCaption(line) ? y + TOP_LIFT * paperPointOf(line) : y });
  const outside = labelTurnedOutside(line) || Math.abs(x) > pointDistance(from, to) / 2;
  const angle = readableAngle(from, to, viewRotation);
  return captionItem(line, text, at, angle, outside ? INK_BLACK : undefined);
}

/** Where a line opens for its own caption; null where that stands beside the line or past its end. */
function lineLabelGap(line: LineMarkup): LineGap | null {
  const text = shownText(line);
  const offset = captionOffset(line);
  if (text === "" || isTopCaption(line) || Math.abs(offset.y) > ON_LINE) return null;
  const length = drawnLength(line);
  const width = captionTextWidth(text, captionSize(line));
  if (!(length > 0 && width > 0)) return null;
  const centre = length / 2 + offset.x;
  const from = centre - width / 2;
  const to = centre + width / 2;
  if (from < 0 || to > length) return null;
  const margin = GAP_MARGIN * paperPointOf(line);
  return { from: Math.max(0, from - margin), to: Math.min(length, to + margin) };
}

/** Whether the caption is too long for its line, so that the arrows point at the line from outside. */
function labelTurnedOutside(line: LineMarkup): boolean {
  const text = shownText(line);
  const point = paperPointOf(line);
  const sideways = Math.abs(captionOffset(line).y) / point;
  if (text === "" || (sideways > ON_LINE && sideways < NUDGE)) return false;
  const width = captionTextWidth(text, captionSize(line)) / point;
  return width > 0 && captionOverflows(width, drawnLength(line) / point);
}

function gappedLinePath(from: Point, to: Point, gap: LineGap | null): PathOp[] {
  const length = pointDistance(from, to);
  if (!gap || !(length > 0) || !(gap.to > gap.from) || gap.to <= 0 || gap.from >= length) {
    return [moveTo(from), lineTo(to)];
  }
  const along = unitVector(subtractPoints(to, from));
  const at = (distance: number) => addPoints(from, scalePoint(along, distance));
  return [
    ...(gap.from > 0 ? [moveTo(from), lineTo(at(gap.from))] : []),
    ...(gap.to < length ? [moveTo(at(gap.to)), lineTo(to)] : []),
  ];
}
