/*
 * Builds the start and end handles of markups that cover text, from their first and last quads.
 * Both quads are first brought into one corner order, since the choice of corner, the offset and
 * the bar all rely on it. The reading direction then decides which side of the text is its start.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { addPoints, crossProduct, scalePoint, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import { answerOf } from "../answerOf";
import { type EditHandle, type HandleContext, type HandleSizes, handleCursor } from "./handleKinds";

/** True when the corners run clockwise. */
export function quadIsMirrored([a, b, c]: Quad): boolean {
  // Only three corners are needed: (0,0), (10,0), (10,5) give 50, while (0,5), (10,5), (10,0) give
  // -50 and count as mirrored.
  return crossProduct(subtractPoints(b, a), subtractPoints(c, b)) < 0;
}

/** The two ends of a text markup. */
export function textHandles(markup: Annotation, context: HandleContext, { side }: HandleSizes): EditHandle[] {
  const quads = textQuadsOf(markup);
  if (quads.length === 0) return [];
  // Null means no handles at all; of the other answers only "rtl" swaps the sides.
  const direction = answerOf(() => context.textDirection?.(markup));
  if (direction === null) return [];

  const first = inRingOrder(quads[0]);
  const last = inRingOrder(quads[quads.length - 1]);
  const handle = (kind: "text-start" | "text-end", index: number, quad: Quad, corner: Point, atRight: boolean) => {
    const [bottomLeft, bottomRight, topRight, topLeft] = quad;
    // Measured along the quad's own left side, so the offset of half a handle also suits turned
    // text.
    const up = scalePoint(unitVector(subtractPoints(topLeft, bottomLeft)), side / 2);
    return {
      annotationId: markup.id,
      kind,
      index,
      // The handle stands outside the text: the start above it, the end below.
      position: kind === "text-start" ? addPoints(corner, up) : subtractPoints(corner, up),
      cursor: handleCursor(subtractPoints(bottomRight, bottomLeft), context.viewRotation),
      bar: atRight ? ([bottomRight, topRight] as const) : ([bottomLeft, topLeft] as const),
    };
  };
  const isRightToLeft = direction === "rtl";
  // Left to right, the start takes the top left corner and the end the bottom right; right to
  // left, they take the top right and the bottom left.
  return [
    handle("text-start", 0, first, isRightToLeft ? first[2] : first[3], isRightToLeft),
    handle("text-end", 1, last, isRightToLeft ? last[0] : last[1], !isRightToLeft),
  ];
}

/** The quads of a markup that follows a range of the page's text. */
export function textQuadsOf(markup: Annotation): readonly Quad[] {
  switch (markup.type) {
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
      return markup.quads;
    default:
      return [];
  }
}

/**
 * Reversing turns top left, top right, bottom right, bottom left into the order that textHandles
 * destructures.
 */
function inRingOrder(quad: Quad): Quad {
  return quadIsMirrored(quad) ? [quad[3], quad[2], quad[1], quad[0]] : quad;
}
