import { isTransparent, TRANSPARENT, WHITE } from "@quorvel/core/geometry/colour";
import type { Colour, Point } from "@quorvel/core/geometry/geometry";
import { degToRad, roundTo } from "@quorvel/core/geometry/numbers";
import {
  addPoints,
  dotProduct,
  ORIGIN,
  pointDistance,
  rotatePoint,
  scalePoint,
  subtractPoints,
} from "@quorvel/core/geometry/point";
import { rectCentre, rectContainsPoint, rectCorners } from "@quorvel/core/geometry/rect";
import { circlePath } from "../../drawing/borderStyles";
import {
  type CaptionAnchoring,
  captionAnchoring,
  isNoOffset,
  labelFitsInside,
  recentreCaption,
} from "../../drawing/captions/captionAnchoring";
import {
  type CaptionPosition,
  captionEndOffset,
  captionPosition,
  type LineCaption,
} from "../../drawing/captions/captionPosition";
import {
  inlineBoxSize,
  type LabelView,
  lineInlineFontSize,
  overlayCaptionSize,
} from "../../drawing/captions/labelSizes";
import { isMeasured, measureLabelText } from "../../drawing/captions/labelText";
import { lineFrame, lineTurn } from "../../drawing/captions/lineFrame";
import { haloText, labelTextItem } from "../../drawing/count-markers/haloText";
import type { DrawingItem, PathItem, TextItem } from "../../drawing/drawing-lists/drawingList";
import { pathItem, present } from "../../drawing/drawing-lists/shapes";
import { rectAbout } from "../../geometry/bounds/boxKinds";
import { lineLeaderGeometry } from "../../geometry/bounds/leaders";
import { pathFromPoints } from "../../geometry/paths/path";
import { isCountMarker } from "../../model/data-records/countStyle";
import { TAKEOFF_KEYS } from "../../model/dataKeys";
import type { Annotation, LineMarkup } from "../../model/markupRecord";
import type { MarkupPatch } from "../../model/operations/createAndUpdate";
import { cutoutRings, labelOffsetNumbers, takeoffKindOf } from "../../model/operations/takeoff";
import { anchoredLabelBox } from "./placement/labelBoxes";
import type { PlacedLabel } from "./placement/labelRequest";
import { labelGapUnits, labelTextBox, pixelUnits } from "./placement/sizes";

/** What the overlay says about the view. */
export type MovedLabelView = LabelView & Parameters<typeof labelGapUnits>[0];

/** How far, in page units, a caption may stand from its place past an end to be lined up there. */
const ALIGN_TOLERANCE = 5;
const NO_CHANGE = 1e-4;

/** The topmost label under a point, within a tolerance in screen pixels; dots are no labels to take hold of. */
export function labelAtPoint(
  labels: readonly PlacedLabel[],
  point: Point,
  tolerance: number,
  unitsPerPixel: number,
): PlacedLabel | null {
  const margin = tolerance * unitsPerPixel;
  return labels.findLast((label) => !label.collapsed && isHit(label, point, margin)) ?? null;
}

function isHit(label: PlacedLabel, point: Point, margin: number): boolean {
  if (!rectContainsPoint(label.box, point, margin)) return false;
  if (!label.angle) return true;
  const upright = rotatePoint(point, -degToRad(label.angle), rectCentre(label.box));
  return rectContainsPoint(labelTextBox(label), upright, margin);
}

/** The corners of a line's overlay label whose caption was moved; null for every other label. */
export function lineLabelCorners(line: Annotation, view: MovedLabelView): readonly Point[] | null {
  if (line.type !== "line" || !isMeasured(line)) return null;
  const text = measureLabelText(line);
  const anchoring = captionAnchoring(line);
  if (!anchoring || !text.trim()) return null;
  const isOutside = anchoring.pastEnd || !labelFitsInside(line);
  const size = isOutside ? sizeOutside(line, view) : lineInlineFontSize(line, view);
  const { centre, halfWidth, halfHeight, angle } = movedLabelBox(line, anchoring, text, size, view);
  const corners = rectCorners(rectAbout(centre, 2 * halfWidth, 2 * halfHeight));
  return corners.map((corner) => rotatePoint(corner, degToRad(angle), centre));
}

function sizeOutside({ measure }: LineMarkup, { unitsPerPixel }: LabelView): number {
  return overlayCaptionSize(unitsPerPixel, measure?.settings.userUnit);
}

function movedLabelBox(line: LineMarkup, at: CaptionAnchoring, text: string, size: number, view: MovedLabelView) {
  const { from, to } = lineLeaderGeometry(line);
  return anchoredLabelBox(at, inlineBoxSize(text, size), lineTurn(from, to), labelGapUnits(view), pixelUnits(view));
}

/** The caption offset that stands for a point; null for a line without length. */
export function captionOffsetAt(line: LineMarkup, point: Point): Point | null {
  const frame = lineFrame(line);
  if (!frame) return null;
  const fromMiddle = subtractPoints(point, frame.mid);
  return { x: roundTo(dotProduct(fromMiddle, frame.along), 4), y: roundTo(dotProduct(fromMiddle, frame.normal), 4) };
}

/** The places past either end of the dimension line where a caption belongs. */
export function labelEndPoints(line: LineMarkup): { readonly start: Point; readonly end: Point } | null {
  const frame = lineFrame(line);
  if (!frame) return null;
  const pointAt = (position: CaptionPosition) =>
    addPoints(frame.mid, scalePoint(frame.along, captionEndOffset(line, position)));
  return { start: pointAt("start"), end: pointAt("end") };
}

export interface SnappedLabel {
  /** The point to store. */
  readonly stored: Point;
  /** Where the label is drawn while it is held there. */
  readonly drawn: Point;
}

/** Pulls a dragged line label onto a place past an end that lies within the tolerance, in page units. */
export function snapLabelToEnd(line: LineMarkup, point: Point, tolerance: number, view: MovedLabelView): SnappedLabel {
  let snapped: SnappedLabel = { stored: point, drawn: point };
  const ends = labelEndPoints(line);
  if (!ends || !(tolerance > 0)) return snapped;
  let nearest = tolerance;
  for (const stored of [ends.start, ends.end]) {
    const drawn = drawnAt(line, stored, view);
    const distance = Math.min(pointDistance(point, stored), pointDistance(point, drawn));
    if (distance > nearest) continue;
    nearest = distance;
    snapped = { stored, drawn };
  }
  return snapped;
}

/** Where the overlay draws the label of a caption that is stored at this point. */
function drawnAt(line: LineMarkup, point: Point, view: MovedLabelView): Point {
  const offset = captionOffsetAt(line, point) ?? ORIGIN;
  const caption: LineCaption = { show: true, position: line.caption?.position ?? "inline", offset };
  const anchoring = captionAnchoring({ ...line, caption });
  if (!anchoring) return point;
  return movedLabelBox(line, anchoring, measureLabelText(line) || " ", sizeOutside(line, view), view).centre;
}

/** Lines the caption of a line up with that of its neighbour past the same end; null when there is nothing to do. */
export function alignLabelWith(line: Annotation, neighbour: Annotation): { readonly caption: LineCaption } | null {
  if (line.type !== "line" || neighbour.type !== "line" || !isMeasured(line)) return null;
  const { caption } = line;
  if (!caption || !neighbour.caption || measureLabelText(line) === measureLabelText(neighbour)) return null;
  const recentred = recentreCaption(line, neighbour);
  if (recentred) return recentred;
  if (labelFitsInside(line)) return null;
  const along = neighbour.caption.offset.x;
  const position = (["start", "end"] as const).find(
    (end) => Math.abs(along - captionEndOffset(neighbour, end)) <= ALIGN_TOLERANCE,
  );
  if (!position) return null;
  const x = roundTo(along + captionEndOffset(line, position) - captionEndOffset(neighbour, position), 4);
  return Math.abs(x - caption.offset.x) < NO_CHANGE
    ? null
    : { caption: { ...caption, offset: { ...caption.offset, x } } };
}

/** What stores a label that was moved to a point, or without one put back. `home` is where it stands by itself. */
export function labelOffsetPatch(markup: Annotation, point: Point | null, home: Point): MarkupPatch {
  if (markup.type === "line" && lineFrame(markup)) {
    return movedCaptionPatch(markup, (point && captionOffsetAt(markup, point)) ?? ORIGIN);
  }
  const moved = labelOffsetNumbers(point && subtractPoints(point, home));
  const patch = { data: { ...markup.data, [TAKEOFF_KEYS.labelOffset]: moved } };
  if (!markup.measure?.captionOffset) return patch;
  const { captionOffset: _former, ...measure } = markup.measure;
  return { ...patch, measure };
}

function movedCaptionPatch(line: LineMarkup, offset: Point): MarkupPatch {
  const { [TAKEOFF_KEYS.labelOffset]: _former, ...data } = line.data;
  const { caption, measure } = line;
  const isHome = isNoOffset(offset);
  if (isHome && !caption) return { data };
  const show = caption ? caption.show : measure !== null && measure.showCaption !== false;
  const moved: LineCaption = { show, position: "inline", offset };
  const keepsSide = caption && (isHome || captionPosition({ ...line, caption: moved }) !== "centre");
  return { data, caption: keepsSide ? { ...moved, position: caption.position } : moved };
}

/**
 * The markup as it is drawn while the overlay shows the labels: without its own caption, and without the fill that the
 * overlay draws with its holes. Null for count markers, which the overlay draws whole.
 */
export function hideMeasureCaption(markup: Annotation): Annotation | null {
  if (isCountMarker(markup)) return null;
  const kind = takeoffKindOf(markup);
  if (kind === null) return markup;
  let shown = markup;
  const { measure } = markup;
  if (measure && measure.showCaption !== false) shown = { ...shown, measure: { ...measure, showCaption: false } };
  if (shown.type === "line" && shown.caption?.show) shown = { ...shown, caption: { ...shown.caption, show: false } };
  const hasHoles = (kind === "area" || kind === "volume") && cutoutRings(markup).length > 0;
  return hasHoles && !isTransparent(markup.fillColour) ? { ...shown, fillColour: TRANSPARENT } : shown;
}

/** The overlay's labels: dots for collapsed ones, else leader and text. */
export function labelDrawingItems(labels: readonly PlacedLabel[], unitsPerPixel: number): DrawingItem[] {
  const unit = pixelUnits({ unitsPerPixel });
  return labels.flatMap((label) => {
    const colour = { ...label.colour, a: 1 };
    if (label.collapsed) return collapsedItems(label, colour, unit);
    return [...leaderItems(label, colour, unit), ...textItems(label, colour, unit)];
  });
}

const UNDERLAY_OPACITY = 0.9;

function collapsedItems({ box, opacity }: PlacedLabel, colour: Colour, unit: number): PathItem[] {
  const centre = rectCentre(box);
  return present([
    dotItem(centre, 4.5 * unit, WHITE, UNDERLAY_OPACITY * opacity),
    dotItem(centre, 3 * unit, colour, opacity),
  ]);
}

function dotItem({ x, y }: Point, radius: number, colour: Colour, opacity: number): PathItem | null {
  return pathItem({ opacity }, circlePath(x, y, radius), colour, null);
}

function leaderItems({ leader, opacity }: PlacedLabel, colour: Colour, unit: number): PathItem[] {
  if (!leader) return [];
  const line = (lineColour: Colour, width: number, lineOpacity: number) =>
    pathItem({ opacity: lineOpacity }, pathFromPoints(leader, false), null, {
      colour: lineColour,
      width,
      dashes: null,
      cap: "round",
      join: "round",
    });
  return present([
    line(WHITE, 3 * unit, UNDERLAY_OPACITY * opacity),
    line(colour, unit, opacity),
    dotItem(leader[1], 2.2 * unit, colour, opacity),
  ]);
}

/** A label in its line needs no halo: the line is broken round it. */
function textItems(label: PlacedLabel, colour: Colour, unit: number): TextItem[] {
  const { text, fontSize, opacity, angle = 0 } = label;
  const box = angle ? labelTextBox(label) : label.box;
  const look = { size: fontSize, colour, opacity, rotation: angle, bold: !label.caption };
  const item = labelTextItem({ text, box, align: "centre", ...look });
  return label.backed ? [item] : haloText(item, unit);
}
