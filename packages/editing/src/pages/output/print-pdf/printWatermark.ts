/*
 * Draws one line of translucent text through the middle of each page, along the diagonal as the
 * reader sees it. Position and angle are worked out in the space of the upright page, and a matrix
 * then carries them over to the page's own space. Font and transparency state are shared by all
 * pages, so the font is finished only after the last one.
 */
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { PDFDocument, PDFPageLeaf } from "@quorvel/pdf/library/pdfLibrary";
import type { PageInfo } from "../../sequence/pageGeometry";
import { LineFont } from "../lineFont";
import { contentNumbers, drawOver, PageResources, type Rgb, turn } from "../pageDrawing";
import { printable } from "./printable";

export interface PrintWatermark {
  readonly text: string;
  /** In points; without one the text fills most of the page's diagonal. */
  readonly size?: number;
  readonly colour?: Rgb;
  readonly opacity?: number;
}

const [MIN_SIZE, MAX_SIZE] = [8, 400];
/** The part of the diagonal that a text without a size of its own takes. */
const DIAGONAL_SHARE = 0.6;

/** Writes a text along the diagonal of every page. */
export async function drawWatermark(
  document: PDFDocument,
  pages: readonly (readonly [PDFPageLeaf, PageInfo])[],
  { text, size, colour = [0.5, 0.5, 0.5], opacity = 0.15 }: PrintWatermark,
): Promise<void> {
  // Line breaks become spaces, as the watermark is a single line.
  const typed = printable(text).replaceAll("\n", " ").trim();
  if (!typed) return;
  const font = await LineFont.for(document, "Helvetica-Bold", [typed], { isTranslucent: true });
  const line = font.drawable(typed);
  const { context } = document;
  const state = context.register(context.obj({ Type: "ExtGState", ca: opacity, CA: opacity }));
  for (const [page, info] of pages) {
    const { width, height, toPage } = readerSpace(info);
    // The width at size 1 gives the size by division. On 200 by 100 points the diagonal is 223.6,
    // so a text 2.5 wide at size 1 gets 134.2 / 2.5 = 53.7. The 0.01 prevents division by zero.
    const fitting = (DIAGONAL_SHARE * Math.hypot(width, height)) / Math.max(font.width(line, 1), 0.01);
    const fontSize = Math.min(Math.max(size ?? fitting, MIN_SIZE), MAX_SIZE);
    const angle = (Math.atan2(height, width) * 180) / Math.PI;
    const [cos, sin] = turn(angle);
    // Half the width and half the ascent lead from the start of the baseline to the middle of the
    // text. Both are turned and subtracted below, so that this middle meets the page's.
    const [along, up] = [font.width(line, fontSize) / 2, font.ascent(fontSize) / 2];
    const resources = new PageResources(page);
    const drawn = font.shown({
      text: line,
      fontName: resources.add("Font", "PrintF", font.ref),
      form: (ref) => resources.add("XObject", "PrintT", ref),
      size: fontSize,
      colour,
      x: width / 2 - along * cos + up * sin,
      y: height / 2 - along * sin - up * cos,
      angle,
    });
    drawOver(
      document,
      page,
      `q /${resources.add("ExtGState", "PrintG", state)} gs ${contentNumbers(toPage, 6)} cm ${drawn} Q`,
    );
  }
  await font.finish();
}
