import { levelLetters, partedText } from "@quorvel/convert/reading/partedTexts";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight } from "@quorvel/core/geometry/rect";
import { drawnGlyphs, fontsOf } from "@quorvel/viewer/document/drawnGlyphs";
import { ANNOTATION_MODE, type RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { BELOW, type TableWord } from "./tableWords";

/** How far a word may reach over a line, as a share of its height. */
const OVERHANG = 0.15;

/**
 * Parts what the renderer gives as one word although a line between columns runs through it. The words are placed from the
 * lower left corner of `view`, a part of the page as it is shown.
 */
export async function wordsBetweenRules(
  page: RendererPage,
  words: readonly TableWord[],
  columns: readonly number[],
  view: Rect,
): Promise<readonly TableWord[]> {
  const isCrossed = (word: TableWord) => {
    const reach = OVERHANG * rectHeight(word);
    return !word.ang && columns.some((column) => column > word.x1 + reach && column < word.x2 - reach);
  };
  if (!words.some(isCrossed)) return words;
  const list = await page.getOperatorList({ annotationMode: ANNOTATION_MODE.none });
  const toView = page.getViewport({ scale: 1 }).transform as unknown as Matrix;
  const letters = levelLetters(drawnGlyphs(list, await fontsOf(page, list)).glyphs, toView);
  const rules = columns.map((column) => {
    const x = view.x1 + column;
    return { x1: x, y1: view.y1, x2: x, y2: view.y2, w: 1, color: "000000" };
  });
  return words.flatMap((word) => {
    if (!isCrossed(word)) return [word];
    const size = rectHeight(word);
    const place = { x: view.x1 + word.x1, w: word.x2 - word.x1, top: view.y2 - word.y1 - BELOW * size, size };
    const parts = partedText({ ...place, text: word.text, bold: false, italic: false }, rules, letters, false);
    return parts.map(({ x, w, text }) => ({ ...word, text, x1: x - view.x1, x2: x - view.x1 + w }));
  });
}
