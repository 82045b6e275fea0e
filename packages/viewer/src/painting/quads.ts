import type { PathItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { pathFromPoints } from "@quorvel/annotations/geometry/paths/path";
import type { Colour, Quad } from "@quorvel/core/geometry/geometry";

/** For a path of thousands of shapes browsers take a hundred times as long as for as many in short ones. */
const MAX_SHAPES = 400;

/** Fills all quads like a highlighter, or draws round each of them. */
export function quadsDrawingList(
  quads: readonly Quad[],
  colour: Colour,
  mode: "fill" | "outline",
  width = 0,
): PathItem[] {
  const isFill = mode === "fill";
  return Array.from({ length: Math.ceil(quads.length / MAX_SHAPES) }, (_, index) => ({
    kind: "path",
    path: quads.slice(index * MAX_SHAPES, (index + 1) * MAX_SHAPES).flatMap((quad) => pathFromPoints(quad, true)),
    fill: isFill ? colour : null,
    fillRule: "nonzero",
    stroke: isFill ? null : { colour, width, dashes: null, cap: "butt", join: "miter" },
    opacity: 1,
    blend: isFill ? "multiply" : "normal",
  }));
}
