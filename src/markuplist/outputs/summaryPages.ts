/*
 * Adds the measurement totals to a drawing as pages at its end and gives back the new PDF. The
 * size of the last page and the widths of the report fonts decide how the rows are split, and that
 * split decides how many blank pages are added, so the layout has to come before the page plan.
 * The blanks are then filled one sheet at a time, from the top down. Fonts are finished after the
 * last text is written and before the document is saved.
 */
import type { MeasurementTotalRow } from "@app/model/measuring/rules/totals";
import { REPORT_COLOURS, ReportFonts, ReportPage } from "@quorvel/convert/summary/reportPages";
import type { Size } from "@quorvel/core/geometry/geometry";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { applyPlanToDoc } from "@quorvel/editing/pages/sequence/apply-plan/applyPlan";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import { identityPlan, type PageMap, type PlanSlot } from "@quorvel/editing/pages/sequence/pagePlan";
import { PDFName, type PDFPage } from "@quorvel/pdf/library/pdfLibrary";
import {
  cellTexts,
  layoutSummaryRows,
  MAX_SUMMARY_ROWS,
  SUMMARY_LINE,
  SUMMARY_MARGIN,
  type SummaryLayout,
  summaryColumns,
} from "./summaryLayout";

/**
 * Stands in when the drawing has no page to take a size from.
 */
const A4: Size = { width: 595, height: 842 };
/**
 * Used both to measure the cells and to write them; with two different sizes the wrapped lines
 * would no longer fit their columns.
 */
const TEXT_SIZE = 9;

export interface SummaryReport {
  readonly bytes: Uint8Array;
  /** How many pages there are more. */
  readonly pages: number;
  /**
   * Pages that were added have null in `newToOld`: two drawn pages and one of totals give [0, 1,
   * null].
   */
  readonly map: PageMap;
}

/** The drawing with the totals on new pages at its end, as large as its last one. */
export async function summaryReportPages(
  drawing: Uint8Array,
  totals: readonly MeasurementTotalRow[],
  drawingName: string,
): Promise<SummaryReport> {
  const document = await loadPdf(drawing);
  const last = pageInfoOf(document).at(-1);
  const { width, height } = last ? readerSpace(last) : A4;
  const fonts = await ReportFonts.for(document, [drawingName, ...totals.flatMap(cellTexts)]);
  const drawable = (text: string) => fonts.drawable(text);
  const layout = layoutSummaryRows(totals, { width, height }, fonts.widths(TEXT_SIZE), drawable);

  // At least 1, since the layout starts with one empty sheet even without totals. With 0,
  // `slice(-pages)` below would return the whole document and mark drawn pages as summaries.
  const pages = layout.sheets.length;
  const plan = identityPlan(document.getPageCount());
  const blanks = layout.sheets.map((): PlanSlot => ({ kind: "blank", width, height }));
  const map = await applyPlanToDoc(document, { ...plan, slots: [...plan.slots, ...blanks] }, []);
  for (const [index, page] of document.getPages().slice(-pages).entries()) {
    // Tells these pages from those that were drawn.
    page.node.set(PDFName.of("Quorvel"), document.context.obj({ Summary: true }));
    writeSheet(page, fonts, layout, index, drawingName);
  }
  await fonts.finish();
  return { bytes: await savePdf(document), pages, map };
}

/**
 * Here `y` is the upper edge of what comes next and falls as things are written, because PDF
 * heights count from the bottom. The columns are worked out again from the page's width, which has
 * to be the width that the rows were laid out for.
 */
function writeSheet(
  sheet: PDFPage,
  fonts: ReportFonts,
  { sheets, leftOut }: SummaryLayout,
  index: number,
  drawingName: string,
): void {
  const { width, height } = sheet.getSize();
  const right = width - SUMMARY_MARGIN;
  const columns = summaryColumns(width);
  const rows = sheets[index]!;
  const page = new ReportPage(sheet, fonts);
  const text = { size: TEXT_SIZE, colour: REPORT_COLOURS.text };
  let y = height - SUMMARY_MARGIN;
  if (index === 0) {
    // The name may hold characters that the fonts can't draw; the cells went through the same
    // replacement in the layout.
    const title = fonts.drawable(`${drawingName} - markups summary`);
    page.write(title, SUMMARY_MARGIN, y - 12, { size: 13, colour: REPORT_COLOURS.title, bold: true });
    y -= 30;
  }
  for (const { heading, x } of columns) {
    page.write(heading, x, y - 9, { size: TEXT_SIZE, colour: REPORT_COLOURS.heading, bold: true });
  }
  page.rule(SUMMARY_MARGIN, right, y - 12, 0.8, REPORT_COLOURS.heading);
  y -= 18;

  if (rows.length === 0) page.write("No measurements.", SUMMARY_MARGIN, y - 9, text);
  for (const row of rows) {
    for (const [column, lines] of row.cells.entries()) {
      for (const [line, words] of lines.entries()) {
        // Lines of a cell stand at y - 9, y - 20.5 and so on, in step with the row height of 11.5
        // a line plus 4.
        page.write(words, columns[column]!.x, y - 9 - line * SUMMARY_LINE, text);
      }
    }
    y -= row.height;
    page.rule(SUMMARY_MARGIN, right, y + 1, 0.3, REPORT_COLOURS.rowRule);
  }

  if (leftOut > 0 && index === sheets.length - 1) {
    const note = `${leftOut} more rows are not listed (the summary holds ${MAX_SUMMARY_ROWS}).`;
    const look = { size: TEXT_SIZE, colour: REPORT_COLOURS.leftOut, bold: true };
    // Not lower than the margin, so that the note stays above the footer at 20.
    page.write(note, SUMMARY_MARGIN, Math.max(SUMMARY_MARGIN, y - 14), look);
  }
  const footer = `Quorvel PDF - summary page ${index + 1} of ${sheets.length}`;
  page.write(footer, SUMMARY_MARGIN, 20, { size: 7, colour: REPORT_COLOURS.footer });
  page.finish();
}
