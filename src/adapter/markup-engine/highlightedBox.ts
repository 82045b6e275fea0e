/*
 * Vets a box that is to be highlighted on a page, and turns such a box into a closed, unfilled
 * frame in page units. Gap and line width are multiplied by the page units per pixel, so they look
 * the same at each zoom.
 */
import type { PathItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { pathFromPoints } from "@quorvel/annotations/geometry/paths/path";
import type { Colour, Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectCorners } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { OpenDrawing } from "../engine/openDrawing";

const FRAME_COLOUR: Colour = { r: 37, g: 99, b: 235, a: 1 };
/** Screen pixels. */
const FRAME_GAP = 2;
const FRAME_WIDTH = 1.5;
const MAX_COORDINATE = 1_000_000;

/** Null for a place that is none. */
export function checkedHighlight(page: PageIndex, box: Rect | null): OpenDrawing["highlight"] {
  if (!box || !Number.isInteger(page) || page < 0) return null;
  const { x1, y1, x2, y2 } = box;
  // NaN fails the comparison with the limit, so it is refused like infinite values; a box without
  // width or height passes.
  const isUsable = [x1, y1, x2, y2].every((value) => Math.abs(value) <= MAX_COORDINATE) && x2 >= x1 && y2 >= y1;
  return isUsable ? { page, box } : null;
}

export function highlightFrame(box: Rect, unitsPerPixel: number): PathItem {
  const pixel = unitsPerPixel > 0 ? unitsPerPixel : 1;
  return {
    kind: "path",
    path: pathFromPoints(rectCorners(inflateRect(box, FRAME_GAP * pixel)), true),
    fill: null,
    fillRule: "nonzero",
    stroke: { colour: FRAME_COLOUR, width: FRAME_WIDTH * pixel, dashes: null, cap: "butt", join: "miter" },
    opacity: 1,
    blend: "normal",
  };
}
