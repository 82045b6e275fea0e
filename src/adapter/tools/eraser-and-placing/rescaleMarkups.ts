import { markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { rotateAnnotation, transformMarkup } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { rectCentre, rectUnionAll } from "@quorvel/core/geometry/rect";
import { isPositive } from "@quorvel/measure/scales/scale";

const SAME_SIZE = 1e-6;
const GHOST_OPACITY = 0.45;

export function markedUpright(markup: Annotation): Annotation {
  return { ...markup, data: { ...markup.data, [MARKUP_DATA_KEYS.uprightShape]: true } };
}

/**
 * The markups of a saved tool as people see them. Older tools lie as the sheet of their markup was stored: what is written in
 * them tells how that was turned.
 */
export function uprightShape(markups: readonly Annotation[]): readonly Annotation[] {
  if (markups.some(({ data }) => data[MARKUP_DATA_KEYS.uprightShape] === true)) return markups.map(withoutMark);
  const isText = (markup: Annotation) => markup.type === "freetext" || markup.type === "stamp";
  const [turn = 0, ...others] = new Set(markups.filter(isText).map(({ rotation }) => rotation));
  if (turn % 90 !== 0 || turn === 0 || others.length > 0) return markups;
  const centre = rectCentre(rectUnionAll(markups.map(({ rect }) => rect)));
  return markups.map((markup) => rotateAnnotation(markup, -turn, centre));
}

function withoutMark(markup: Annotation): Annotation {
  const { [MARKUP_DATA_KEYS.uprightShape]: _, ...data } = markup.data;
  return { ...markup, data };
}

/** Larger or smaller about their common middle. */
export function rescaleMarkups(markups: readonly Annotation[], factor: number): readonly Annotation[] {
  if (markups.length === 0 || !isPositive(factor) || Math.abs(factor - 1) < SAME_SIZE) return markups;
  const { x, y } = rectCentre(rectUnionAll(markups.map(({ rect }) => rect)));
  return markups.map((markup) => transformMarkup(markup, [factor, 0, 0, factor, x * (1 - factor), y * (1 - factor)]));
}

/** A saved shape, which is kept upright and in real size, as it has to be on a sheet; somewhere on it. */
export function shapeOnSheet(shape: readonly Annotation[], factor: number, sheet: ReaderSpace | null) {
  const markups = rescaleMarkups(shape, factor);
  return sheet ? markups.map((markup) => markupOnSheet(markup, sheet)) : markups;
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
