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
import type { HighlightMarkup, SquigglyMarkup, StrikeoutMarkup, UnderlineMarkup } from "../../model/markupRecord";
import type { PathItem, StrokeStyle } from "../drawing-lists/drawingList";
import { pathItem, present } from "../drawing-lists/shapes";

/** More than the longest line of text on the largest sheet needs. */
const MAX_WAVE_PIECES = 30_000;

type TextMarkup = HighlightMarkup | UnderlineMarkup | StrikeoutMarkup | SquigglyMarkup;

export function textMarkupDrawing(markup: TextMarkup): PathItem[] {
  if (isTransparent(markup.colour)) return [];
  return present(markup.quads.map((quad) => quadItem(markup, counterClockwise(quad))));
}

/** Some programs write the corners the other way round. */
function counterClockwise(quad: Quad): Quad {
  const [p0, p1, p2, p3] = quad;
  return crossProduct(subtractPoints(p1, p0), subtractPoints(p3, p0)) < 0 ? [p3, p2, p1, p0] : quad;
}

function quadItem(markup: TextMarkup, quad: Quad): PathItem | null {
  const { colour, type } = markup;
  if (type === "highlight") return pathItem(markup, pathFromPoints(quad, true), colour, null, "multiply");
  const [p0, , , p3] = quad;
  const height = pointDistance(p0, p3);
  const up = height > 0 ? unitVector(subtractPoints(p3, p0)) : { x: 0, y: 1 };
  const stroke: StrokeStyle = {
    colour,
    width: Math.max(height / 14, 0.5),
    dashes: null,
    cap: "butt",
    join: "miter",
  };
  return pathItem(markup, pathFromPoints(linePoints(type, quad, height, up, stroke.width), false), null, stroke);
}

function linePoints(
  type: Exclude<TextMarkup["type"], "highlight">,
  quad: Quad,
  height: number,
  up: Point,
  width: number,
): Point[] {
  const [p0, p1, p2, p3] = quad;
  switch (type) {
    case "underline":
      return [p0, p1].map((corner) => addPoints(corner, scalePoint(up, width)));
    case "strikeout":
      return [midpoint(p0, p3), midpoint(p1, p2)];
    case "squiggly":
      return wavePoints(p0, p1, height, up);
  }
}

function wavePoints(from: Point, to: Point, height: number, up: Point): Point[] {
  const length = pointDistance(from, to);
  if (length === 0) return [];
  const amplitude = Math.max(height / 12, 0.5);
  const wavelength = Math.max(height / 3, 1);
  const count = Math.min(Math.max(2, Math.round(length / (wavelength / 2))), MAX_WAVE_PIECES);
  return Array.from({ length: count + 1 }, (_, k) => {
    const along = addPoints(from, scalePoint(subtractPoints(to, from), k / count));
    return addPoints(along, scalePoint(up, k % 2 === 0 ? amplitude : 2 * amplitude));
  });
}
