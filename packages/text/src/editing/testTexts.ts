/*
 * Draws small pages of text and reads them back as blocks. The strings of a page become text
 * operations in one drawing, and the blocks are those of the first page, without its pictures.
 */
import { testDrawing } from "@quorvel/editing/content/objects/testDrawings";
import { setScriptFace } from "@quorvel/editing/content/objects/text-runs/textFaces";
import { cmapFormat4, cmapTable, makeTrueType, simpleGlyph } from "@quorvel/fonts/programs/truetype/testFonts";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { listTextBlocks } from "./text-blocks/listTextBlocks";
import type { TextBlock } from "./text-blocks/textBlock";

/** A text in Courier of size 10: each character is 6 wide. */
export function testText(x: number, y: number, text: string): string {
  // The text stands unescaped in a PDF string, so a backslash or an unpaired parenthesis in it
  // would be read as syntax.
  return `BT /F 10 Tf 1 0 0 1 ${x} ${y} Tm (${text}) Tj ET\n`;
}

/** A page with these lines from the left edge down, 12 apart. */
export function testLines(...lines: readonly string[]): Promise<PDFDocument> {
  return testDrawing(lines.map((line, index) => testText(10, 90 - 12 * index, line)).join(""));
}

export function blocksOn(document: PDFDocument): TextBlock[] {
  return listTextBlocks(document, 0).filter((block) => "runs" in block);
}

/** Hebrew letters and ASCII. */
export function setTestHebrewFace(document: PDFDocument): void {
  // Characters 0x20 to 0x7e take glyphs 1 to 95 and 0x5d0 to 0x5ea take 96 to 122; with glyph 0
  // that makes the 123 below.
  const cmap = cmapTable([3, 1, cmapFormat4([0x20, 0x7e, 1 - 0x20], [0x5d0, 0x5ea, 96 - 0x5d0])]);
  const glyphs = Array.from({ length: 123 }, () => simpleGlyph([[0, 0, true]]));
  setScriptFace(document, "hebrew", makeTrueType({ glyphs, cmap, advances: [500] }));
}
