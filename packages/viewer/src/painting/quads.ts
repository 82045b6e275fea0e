import type { PathItem } from "@quorvel/annotations/drawing/drawing-lists";
import { pathFromPoints } from "@quorvel/annotations/geometry/paths";
import type { Colour, Quad } from "@quorvel/core/geometry";

/** One item that fills all quads like a highlighter, or draws round each of them. */
export function quadsDrawingList(
  quads: readonly Quad[],
  colour: Colour,
  mode: "fill" | "outline",
  width = 0,
): PathItem[] {
  if (quads.length === 0) return [];
  const isFill = mode === "fill";
  return [
    {
      kind: "path",
      path: quads.flatMap((quad) => pathFromPoints(quad, true)),
      fill: isFill ? colour : null,
      fillRule: "nonzero",
      stroke: isFill ? null : { colour, width, dashes: null, cap: "butt", join: "miter" },
      opacity: 1,
      blend: isFill ? "multiply" : "normal",
    },
  ];
}
