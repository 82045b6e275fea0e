import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectFromPoints, rectHeight, rectsOverlap, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { forEachText } from "../geometry/pageQueries";
import { isInvisible } from "../objects/page-objects/objectRecords";

/** Shares of a word's height. */
const ROOM_ALONG = 0.2;
const ROOM_ACROSS = 0.05;

/**
 * Recognised words stand only about where their scan shows them, and their last letters would look out from under a box of
 * the same size. Gives what makes the boxes of words on a page cover them there.
 */
export function coverOfScannedWords(document: PDFDocument, page: PageIndex): (word: Rect) => Rect {
  const recognised: { readonly box: Rect; readonly quad: Quad }[] = [];
  forEachText(document, page, (text) => {
    if (!isInvisible(text)) return;
    for (const { quad } of text.glyphs) recognised.push({ box: rectFromPoints(quad), quad });
  });
  return (word) => {
    const letter = recognised.find(({ box }) => rectsOverlap(box, word));
    if (!letter) return word;
    const [start, end] = letter.quad;
    const isLevel = Math.abs(end.x - start.x) >= Math.abs(end.y - start.y);
    const height = isLevel ? rectHeight(word) : rectWidth(word);
    const [along, across] = [ROOM_ALONG * height, ROOM_ACROSS * height];
    return isLevel ? inflateRect(word, along, across) : inflateRect(word, across, along);
  };
}
