/*
 * Draws the rows of a sheet index as a table on landscape pages, with the heading, page number and
 * column heads repeated on each. The page count follows from the number of rows alone, so
 * `sheetIndexInFront` can correct the page numbers before anything is drawn. Text too wide for its
 * place is shortened, never wrapped, which keeps each row on one line.
 */
import { ReportFonts, ReportPage } from "@quorvel/convert/summary/reportPages";
import type { TextWidth } from "@quorvel/convert/summary/reportTexts";
import { PDFDocument, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import type { SheetIndexRow } from "./sheetIndex";

/** A4, landscape. */
const PAGE_SIZE: [number, number] = [842, 595];
/**
 * Tied to the row height and the first row's place: the last row stands at 513 - 35 × 14 = 23,
 * just above the bottom edge. More rows or taller ones would run off the page.
 */
const ROWS_PER_PAGE = 36;
const ROW_HEIGHT = 14;
const FIRST_ROW_Y = 513;
const CELL_SIZE = 8.5;
const BLACK = [0, 0, 0] as const;

/**
 * Each column ends 4 points before the next begins, and the last ends at 810, where the rule under
 * the heads ends too.
 */
const COLUMNS: readonly { head: string; x: number; width: number; cell: (row: SheetIndexRow) => string }[] = [
  { head: "Sheet", x: 36, width: 70, cell: (row) => row.number },
  { head: "Title", x: 110, width: 250, cell: (row) => row.title },
  { head: "Discipline", x: 364, width: 110, cell: (row) => row.discipline },
  { head: "File", x: 478, width: 190, cell: (row) => row.file },
  { head: "In file", x: 672, width: 40, cell: (row) => String(row.pageInFile) },
  { head: "Original", x: 716, width: 50, cell: (row) => String(row.pageInOriginal) },
  { head: "Rev", x: 770, width: 40, cell: (row) => row.revision },
];

/** How many pages the index takes up. */
function indexPageCount({ length }: readonly SheetIndexRow[]): number {
  // An index without rows still takes a page, with just its heads.
  return Math.max(1, Math.ceil(length / ROWS_PER_PAGE));
}

/** The index to be put in front of the drawing itself, whose sheets it moves back. */
export function sheetIndexInFront(rows: readonly SheetIndexRow[], drawingName: string): Promise<Uint8Array> {
  const added = indexPageCount(rows);
  // With 80 rows the index has three pages, so sheet 5 becomes page 8.
  const moved = rows.map((row) => ({ ...row, pageInOriginal: row.pageInOriginal + added }));
  return sheetIndexPdf(moved, drawingName);
}

/** The index as pages to print. */
export async function sheetIndexPdf(rows: readonly SheetIndexRow[], drawingName: string): Promise<Uint8Array> {
  const document = await PDFDocument.create({ updateMetadata: false });
  const name = `Sheet index - ${drawingName}`;
  const fonts = await ReportFonts.for(document, [name, ...rows.flatMap((row) => COLUMNS.map(({ cell }) => cell(row)))]);
  const pageCount = indexPageCount(rows);
  const heading = fitText(fonts.drawable(name), fonts.widths(14, true), 700);
  const widthOf = fonts.widths(CELL_SIZE);

  for (let index = 0; index < pageCount; index++) {
    const page = new ReportPage(document.addPage(PAGE_SIZE), fonts);
    const shown = rows.slice(index * ROWS_PER_PAGE, (index + 1) * ROWS_PER_PAGE);
    page.write(heading, 36, 555, { size: 14, colour: [0.1, 0.1, 0.1], bold: true });
    page.write(`Page ${index + 1} of ${pageCount}`, 732, 555, { size: 9, colour: [0.3, 0.3, 0.3] });
    for (const { head, x } of COLUMNS) page.write(head, x, 531, { size: 9, colour: BLACK, bold: true });
    page.rule(36, 810, 527, 0.5, [0.4, 0.4, 0.4]);
    for (const [line, row] of shown.entries()) {
      for (const { x, width, cell } of COLUMNS) {
        // Made drawable first, so that the width measured is that of the text really written.
        const text = fitText(fonts.drawable(cell(row)), widthOf, width);
        page.write(text, x, FIRST_ROW_Y - line * ROW_HEIGHT, { size: CELL_SIZE, colour: BLACK });
      }
    }
    page.finish();
  }
  await fonts.finish();
  return savePdfAsIs(document);
}

/** Cut until it fits. */
function fitText(text: string, widthOf: TextWidth, width: number): string {
  let fitted = text;
  // Each pass shortens the text by one character: "abcdef" becomes "abcd~", then "abc~". It stops
  // at a single character, even if that is still too wide.
  while (fitted.length > 1 && widthOf(fitted) > width) fitted = `${fitted.slice(0, -2)}~`;
  return fitted;
}
