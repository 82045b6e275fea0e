/*
 * Turns the extras of a measuring overlay into drawing items: frames of viewports, cut-outs of
 * measured areas and the measured line in a circle. The caller passes the size of a screen pixel
 * in page units, and multiples of it set dashes, text size and the least line width, so these keep
 * their size on the screen at any zoom. Markups that a function does not concern yield an empty
 * list, so callers can spread the results without asking first. Nothing is kept between calls.
 */
import { isTransparent, withAlpha } from "@quorvel/core/geometry/colour";
import type { Colour, PageRotation } from "@quorvel/core/geometry/geometry";
import { rectCorners } from "@quorvel/core/geometry/rect";
import { measureLabelGeometry } from "../../drawing/captions/labelGeometry";
import { countLabelWidth } from "../../drawing/captions/labelSizes";
import { haloText, labelTextItem } from "../../drawing/count-markers/haloText";
import type { DrawingItem, PathItem, StrokeStyle } from "../../drawing/drawing-lists/drawingList";
import { markupHatch } from "../../drawing/drawing-lists/shapes";
import { rectAsShown, uprightBox } from "../../drawing/shownDirections";
import { bulgedPolygonPath, bulgesOf } from "../../geometry/paths/bulges";
import { pathFromPoints } from "../../geometry/paths/path";
import type { PathOp } from "../../geometry/paths/pathOp";
import type { Annotation } from "../../model/markupRecord";
import { cutoutRings, takeoffKindOf } from "../../model/operations/takeoff";
import type { Viewport } from "../../model/quantities/viewports";

const VIEWPORT_BLUE: Colour = Object.freeze({ r: 15, g: 103, b: 224, a: 1 });
/** Screen pixels. */
const VIEWPORT_FONT = 11;

/**
 * The nonzero rule suits single shapes. `cutoutItems` replaces it on the filled area, whose holes
 * depend on the other rule.
 */
function pathOf(path: readonly PathOp[], fill: Colour | null, stroke: StrokeStyle | null, opacity: number): PathItem {
  return { kind: "path", path, fill, fillRule: "nonzero", stroke, opacity, blend: "normal" };
}

/** A viewport's frame with its name and scale in the top left corner. */
export function viewportItems(
  { name, box }: Viewport,
  scaleText: string,
  unit: number,
  viewRotation: PageRotation = 0,
): DrawingItem[] {
  const frame = pathOf(
    pathFromPoints(rectCorners(box), true),
    withAlpha(VIEWPORT_BLUE, 0.04),
    { colour: VIEWPORT_BLUE, width: 1.25 * unit, dashes: [6 * unit, 4 * unit], cap: "butt", join: "miter" },
    1,
  );
  const size = VIEWPORT_FONT * unit;
  // The text is laid out in the frame as the reader sees it, so that "top left" holds on a turned
  // page too. `uprightBox` then takes the finished box back to page coordinates.
  const shown = rectAsShown(box, viewRotation);
  // The room is told in font sizes, as `viewportText` measures at size 1. A frame 90 wide at unit
  // 1 leaves (90 - 8) / 11, about 7.45 font sizes.
  const text = viewportText(name, scaleText, (shown.x2 - shown.x1 - 8 * unit) / size);
  const x1 = shown.x1 + 4 * unit;
  const y2 = shown.y2 - 3 * unit;
  const textBox = { x1, y1: y2 - 1.4 * size, x2: x1 + countLabelWidth(text, size) + 0.6 * size, y2 };
  const look = { size, colour: VIEWPORT_BLUE, align: "left", opacity: 1, rotation: viewRotation } as const;
  return [frame, ...haloText(labelTextItem({ text, box: uprightBox(textBox, viewRotation), ...look }), unit)];
}

/** The scale always stands there whole. The name is cut to what the frame has room for, in font sizes. */
function viewportText(name: string, scaleText: string, room: number): string {
  // Tries the whole name first, then drops one character at a time. At 7.45 font sizes, "Wall at a
  // window" with the scale 1:5 becomes "Wall at a...  1:5", the space before the dots trimmed. An
  // empty name skips the loop, so no blanks stand before the scale.
  for (let length = name.length; length > 0; length--) {
    const shownName = length === name.length ? name : `${name.slice(0, length).trimEnd()}...`;
    const text = `${shownName}  ${scaleText}`;
    if (countLabelWidth(text, 1) <= room) return text;
  }
  return scaleText;
}

/** The cut-outs of a measured area: its fill with their holes in it, and their dashed outlines. */
export function cutoutItems(markup: Annotation, unit: number): PathItem[] {
  const kind = takeoffKindOf(markup);
  if (markup.type !== "polygon" || (kind !== "area" && kind !== "volume")) return [];
  const holes = cutoutRings(markup).map((ring) => pathFromPoints(ring, true));
  if (holes.length === 0) return [];
  const { points, colour, fillColour, strokeWidth, opacity } = markup;
  const stroke: StrokeStyle = {
    colour: withAlpha(colour, 1),
    width: Math.max(0.75 * strokeWidth, unit),
    dashes: [4 * unit, 3 * unit],
    cap: "butt",
    join: "miter",
  };
  const outlines = holes.map((hole) => pathOf(hole, null, stroke, opacity));
  if (isTransparent(fillColour)) return outlines;
  // The holes join the outer edge as further closed rings of a single path. Under the even-odd
  // rule set below, a point in a hole lies within two rings and stays unfilled, whichever way the
  // rings run. The nonzero rule would fill a hole that runs the same way as the edge.
  const area = [...bulgedPolygonPath(points, bulgesOf(markup)), ...holes.flat()];
  const hatch = markupHatch(markup, fillColour);
  // A hatch already carries the fill colour, so a plain fill as well would cover the gaps between
  // its lines.
  const filled = pathOf(area, hatch ? null : fillColour, null, opacity);
  return [{ ...filled, fillRule: "evenodd", ...(hatch && { hatch }) }, ...outlines];
}

/** The measured radius or diameter of a circle. */
export function radiusItems(markup: Annotation, unit: number): PathItem[] {
  const geometry = markup.type === "circle" ? measureLabelGeometry(markup, unit) : null;
  // Also ends the work for markups that are no circles, whose geometry is null.
  if (geometry?.kind !== "segment") return [];
  const { colour, strokeWidth, opacity } = markup;
  const stroke: StrokeStyle = {
    colour: withAlpha(colour, 1),
    width: Math.max(strokeWidth, unit),
    dashes: null,
    cap: "round",
    join: "round",
  };
  return [pathOf(pathFromPoints([geometry.from, geometry.to], false), null, stroke, opacity)];
}
