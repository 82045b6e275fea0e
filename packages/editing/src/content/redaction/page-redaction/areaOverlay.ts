/*
 * Builds the content operations that fill the rectangles of a redacted area and set its overlay
 * text across their common bounds. The fill comes first and the text after it, since later
 * operations paint over earlier ones. The text size is settled before the text is laid out:
 * limited by the height, then reduced for a word that is too wide.
 */
import { inflateRect, rectHeight, rectUnionAll, rectWidth, WHITE } from "@quorvel/core/geometry";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { filledBoxOps, standardFaceResource, standardFaceTextWidth, textBlockOps } from "../../fonts/standardFaces";
import type { RedactionArea } from "./redactionRecords";

const USUAL_FACE = "Helvetica";
const USUAL_SIZE = 12;
const SMALLEST_SIZE = 4;

/** Content that paints an area and writes its text over it. */
export function areaOverlay(document: PDFDocument, resources: PDFDict, area: RedactionArea): string {
  const { rects, fill, overlayText } = area;
  const boxes = fill ? rects.map((rect) => filledBoxOps(rect, fill)) : [];
  // Without a text or without rectangles there are no bounds to write in, so the fills alone are
  // returned, or an empty string.
  if (!overlayText || rects.length === 0) return boxes.join("");
  const { face = USUAL_FACE, fontSize, textColour = WHITE, align = "left", repeat = false } = area;
  const whole = rectUnionAll(rects);
  // The sides move in by 2 units, or by a sixth of the width when that is less: a width of 6 loses
  // 1 on each side and keeps 4.
  const box = inflateRect(whole, -Math.min(2, rectWidth(whole) / 6), 0);
  // A size of zero or none means 12. The text may take nine tenths of the height, so 12 becomes 9
  // in a box 10 high.
  let size = Math.min(fontSize || USUAL_SIZE, Math.max(1, 0.9 * rectHeight(box)));
  if (!repeat) {
    const words = overlayText.split(/\s+/);
    const widest = Math.max(...words.map((word) => standardFaceTextWidth(face, word, size)));
    // Width grows in proportion to size: a word 100 wide at size 10 gets size 5 in a box 50 wide.
    // One 200 wide would need 2.5 and stops at 4.
    if (widest > rectWidth(box)) size = Math.max(SMALLEST_SIZE, (size * rectWidth(box)) / widest);
  }
  // The name stands only in these resources, so the returned content must be drawn with them.
  const name = standardFaceResource(document, resources, face);
  const options = { face, size, colour: textColour, align, repeat, vertical: true };
  return boxes.join("") + textBlockOps(name, box, overlayText, options);
}
