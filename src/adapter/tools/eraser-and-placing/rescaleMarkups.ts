import { transformMarkup } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { rectCentre, rectUnionAll } from "@quorvel/core/geometry/rect";
import { isPositive } from "@quorvel/measure/scales/scale";

const SAME_SIZE = 1e-6;
const GHOST_OPACITY = 0.45;

/** Larger or smaller about their common middle. */
export function rescaleMarkups(markups: readonly Annotation[], factor: number): readonly Annotation[] {
  if (markups.length === 0 || !isPositive(factor) || Math.abs(factor - 1) < SAME_SIZE) return markups;
  const { x, y } = rectCentre(rectUnionAll(markups.map(({ rect }) => rect)));
  return markups.map((markup) => transformMarkup(markup, [factor, 0, 0, factor, x * (1 - factor), y * (1 - factor)]));
}

/** A markup as it is shown before it is placed. */
export function ghostLook(markup: Annotation): Annotation {
  const { measure, opacity } = markup;
  const ghost = {
    ...markup,
    opacity: opacity * GHOST_OPACITY,
    ...(measure && { measure: { ...measure, showCaption: false } }),
  };
  return ghost.type === "line" && ghost.caption ? { ...ghost, caption: { ...ghost.caption, show: false } } : ghost;
}
