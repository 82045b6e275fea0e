import type { Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectHeight, rectsOverlap, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { listPageObjects } from "../objects/page-objects/listPageObjects";

/** Shares of a word's height. */
const ROOM_ALONG = 0.2;
const ROOM_ACROSS = 0.05;

/**
 * Recognised words stand only about where their scan shows them, and their last letters would look out from under a box of
 * the same size. Gives what makes the boxes of words on a page cover them there.
 */
export function coverOfScannedWords(document: PDFDocument, page: PageIndex): (word: Rect) => Rect {
  const recognised = listPageObjects(document, page).filter((object) => object.kind === "text" && object.invisible);
  return (word) => {
    if (!recognised.some(({ bounds }) => rectsOverlap(bounds, word))) return word;
    const [width, height] = [rectWidth(word), rectHeight(word)];
    const [along, across] = [ROOM_ALONG, ROOM_ACROSS].map((share) => share * Math.min(width, height));
    return width >= height ? inflateRect(word, along, across) : inflateRect(word, across, along);
  };
}
