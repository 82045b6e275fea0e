/*
 * Draws highlights, underlines, strikeouts and squiggly lines, with at most one path for each
 * quad. Corners are first brought into counter-clockwise order, so that the edge from the first to
 * the second is the bottom one and the edge to the fourth shows which way is up. Stroke widths and
 * wave sizes are shares of the quad's height with a lower limit, so they grow with the text.
 */
import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import {
  addPoints,
  crossProduct,
  midpoint,
  pointDistance,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { pathFromPoints } from "../../geometry/paths/path";
import { MOST_PATH_STEPS } from "../../geometry/paths/pathBudget";
import { paperPointOf } from "../../model/data-records/textPoint";
import type { HighlightMarkup, SquigglyMarkup, StrikeoutMarkup, UnderlineMarkup } from "../../model/markupRecord";
import type { PathItem, StrokeStyle } from "../drawing-lists/drawingList";
import { pathItem, present } from "../drawing-lists/shapes";

type TextMarkup = HighlightMarkup | UnderlineMarkup | StrikeoutMarkup | SquigglyMarkup;

export function textMarkupDrawing(markup: TextMarkup): PathItem[] {
  if (isTransparent(markup.colour)) return [];
  // The path limit is shared out among the quads, with at least 2 pieces for each. With no quads
  // the division gives Infinity, which nothing then uses.
  const mostPieces = Math.max(2, Math.floor(MOST_PATH_STEPS / markup.quads.length));
  return present(markup.quads.map((quad) => quadItem(markup, counterClockwise(quad), mostPieces)));
}

/** Some programs write the corners the other way round. */
function counterClockwise(quad: Quad): Quad {
  const [p0, p1, p2, p3] = quad;
  // A negative cross product means clockwise; reversing the list puts the bottom edge first again.
  return crossProduct(subtractPoints(p1, p0), subtractPoints(p3, p0)) < 0 ? [p3, p2, p1, p0] : quad;
}

function quadItem(markup: TextMarkup, quad: Quad, mostPieces: number): PathItem | null {
  const { colour, type } = markup;
  if (type === "highlight") return pathItem(markup, pathFromPoints(quad, true), colour, null, "multiply");
  const [p0, , , p3] = quad;
  const height = pointDistance(p0, p3);
  // A quad without height has no upward direction to normalise, so the page's up is taken.
  const up = height > 0 ? unitVector(subtractPoints(p3, p0)) : { x: 0, y: 1 };
  const point = paperPointOf(markup);
  const stroke: StrokeStyle = {
    colour,
    width: Math.max(height / 14, 0.5 * point),
    dashes: null,
    cap: "butt",
    join: "miter",
  };
  const points =
    type === "squiggly"
      ? wavePoints([quad[0], quad[1]], { height, point }, up, mostPieces)
      : straightPoints(type, quad, up, stroke.width);
  return pathItem(markup, pathFromPoints(points, false), null, stroke);
}

function straightPoints(type: "underline" | "strikeout", [p0, p1, p2, p3]: Quad, up: Point, width: number): Point[] {
  if (type === "strikeout") return [midpoint(p0, p3), midpoint(p1, p2)];
  return [p0, p1].map((corner) => addPoints(corner, scalePoint(up, width)));
}

function wavePoints(
  [from, to]: readonly [Point, Point],
  { height, point }: { readonly height: number; readonly point: number },
  up: Point,
  mostPieces: number,
): Point[] {
  const length = pointDistance(from, to);
  if (length === 0) return [];
  const amplitude = Math.max(height / 12, 0.5 * point);
  const wavelength = Math.max(height / 3, point);
  // Two pieces make a wave, and 2 is the least so that a short edge still bends. A quad 1 wide and
  // 12 high has waves of 4, which would round to 1 piece.
  const count = Math.min(Math.max(2, Math.round(length / (wavelength / 2))), mostPieces);
  return Array.from({ length: count + 1 }, (_, k) => {
    const along = addPoints(from, scalePoint(subtractPoints(to, from), k / count));
    // Odd points lie twice as high as even ones, so the whole wave stays above the bottom edge.
    return addPoints(along, scalePoint(up, k % 2 === 0 ? amplitude : 2 * amplitude));
  });
}
