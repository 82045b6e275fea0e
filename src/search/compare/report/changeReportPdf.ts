/*
 * Builds a PDF in memory: first the list of changes on portrait pages, then landscape pages with
 * the old and the new issue of a sheet side by side. The fonts come first, made from texts
 * gathered beforehand. Sheet pages are added one after another until a limit of count or bytes is
 * met. Page numbers wait until then, since they state the total, and saving comes after pages and
 * fonts are finished. A sheet that can't be read leaves a note in its column and doesn't stop the
 * report.
 */
import { type ReportColour, ReportFonts, ReportPage } from "@quorvel/convert/summary/reportPages";
import { wrapCellText } from "@quorvel/convert/summary/reportTexts";
import { composeMatrices } from "@quorvel/core/geometry/matrix";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { contentNumbers } from "@quorvel/editing/pages/output/pageDrawing";
import { PDFDocument, type PDFPage, type PDFRef, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { type ChangeReport, type ReportLine, reportLines, sheetHeading } from "./changeLines";
import { type SheetFile, SheetSource } from "./sheetSource";

export interface ReportSide extends SheetFile {
  /**
   * Counts from zero, so messages add one.
   */
  readonly page: PageIndex;
  /** Its markups were changed since the drawing was saved. */
  readonly unsaved?: boolean;
}

/** The two issues of a sheet that changed; null where one of them lacks it. */
export interface ReportSheet {
  readonly number: number;
  readonly name: string;
  readonly old: ReportSide | null;
  readonly new: ReportSide | null;
}

const TITLE = "Drawing comparison report";
const PORTRAIT: [number, number] = [595.28, 841.89];
const LANDSCAPE: [number, number] = [841.89, 595.28];
const MARGIN = 50;
const LINE_HEIGHT = 1.3;

/**
 * Kinds without an entry here get size 10, and no indent from the table below.
 */
const SIZES: { readonly [kind in ReportLine["kind"]]?: number } = { title: 18, head: 12 };
const INDENTS: { readonly [kind in ReportLine["kind"]]?: number } = { detail: 28, item: 14 };
const BLACK: ReportColour = [0, 0, 0];
const grey = (level: number): ReportColour => [level, level, level];

/** How many sheets are shown at most, and what they may take in bytes. */
const MAX_SHEET_PAGES = 40;
/**
 * 150 times 1024 times 1024, held against the objects that sheet pages add, not against the length
 * of the saved file.
 */
const MAX_SHEET_BYTES = 157_286_400;
/**
 * Two boxes with 36 at both edges and between them fill the landscape width: 36 + 366.945 + 36 =
 * 438.945, where the right one starts.
 */
const BOX = { width: 366.945, height: 465.28, bottom: 50 };
const COLUMNS = {
  old: { x: 36, role: "Original", colour: [0.75, 0.15, 0.15] },
  new: { x: 438.945, role: "Revised", colour: [0.1, 0.4, 0.75] },
} as const;
const MAX_SIDE_NAME = 90;

/** The changes as a list, and then each changed sheet as it was and as it is. */
export async function buildChangeReport(
  report: ChangeReport,
  sheets: readonly ReportSheet[],
  maxBytes = MAX_SHEET_BYTES,
): Promise<Uint8Array> {
  const document = await PDFDocument.create({ updateMetadata: false });
  document.setTitle(TITLE);
  const lines = reportLines(report);
  // Headings and file names of sheets beyond the limits are gathered too, as the cut isn't known
  // yet.
  const names = sheets.flatMap((sheet) => [sheetHeading(sheet), sheet.old?.name ?? "", sheet.new?.name ?? ""]);
  const fonts = await ReportFonts.for(document, [...lines.map(({ text }) => text), ...names]);
  await document.flush();
  const pages: { readonly page: ReportPage; readonly width: number }[] = [];
  const newPage = (size: [number, number]) => {
    const added = document.addPage(size);
    const page = new ReportPage(added, fonts);
    pages.push({ page, width: size[0] });
    return { added, page };
  };

  writeList(lines, fonts, () => newPage(PORTRAIT).page);

  const sources = new SourceFiles(document, sheets);
  let [shown, used] = [0, 0];
  let last: ReportPage | null = null;
  for (const sheet of sheets.slice(0, MAX_SHEET_PAGES)) {
    // Whatever gets a higher object number from here on belongs to this sheet, which is how it is
    // measured and taken back.
    const before = document.context.largestObjectNumber;
    const { added, page } = newPage(LANDSCAPE);
    page.write(fonts.drawable(sheetHeading(sheet)), 36, 555.28, { size: 14, colour: BLACK, bold: true });
    // The sides are awaited in turn, so objects of two sheets never mix.
    for (const side of ["old", "new"] as const) await drawSide(side, sheet[side], added, { page, fonts }, sources);
    const size = sizeOfObjects(document, before);
    // The first sheet stays however large it is; a later one goes if it takes the sum above the
    // limit.
    if (shown > 0 && used + size > maxBytes) {
      // Taking a sheet back needs all three steps: out of the pages to be numbered, out of the
      // document, and its objects deleted. No smaller sheet after it is tried.
      pages.pop();
      document.removePage(document.getPageCount() - 1);
      for (const ref of refsAfter(document, before)) document.context.delete(ref);
      break;
    }
    [shown, used, last] = [shown + 1, used + size, page];
  }
  // Either limit leads here. Without any sheet there is no last page and no note.
  if (last && shown < sheets.length) {
    const text = `Sheet pages are shown for the first ${shown} of ${sheets.length} sheets.`;
    last.write(text, 36, 539.28, { size: 8, colour: grey(0.4) });
  }
  for (const [index, { page, width }] of pages.entries()) {
    page.write(`Page ${index + 1} of ${pages.length}`, width - 110, 26, { size: 8, colour: grey(0.4) });
    page.finish();
  }
  await fonts.finish();
  return savePdfAsIs(document);
}

/**
 * Works down from the top, with y as the place of the next line. A title at 791.89 takes 1.3 times
 * 18 and 6 more, so the next line stands at 762.49.
 */
function writeList(lines: readonly ReportLine[], fonts: ReportFonts, newPage: () => ReportPage): void {
  const top = PORTRAIT[1] - MARGIN;
  let page = newPage();
  let y = top;
  for (const { kind, text } of lines) {
    if (kind === "blank") {
      y -= 8;
      continue;
    }
    const size = SIZES[kind] ?? 10;
    const bold = kind === "title" || kind === "head";
    const indent = INDENTS[kind] ?? 0;
    const widthOf = fonts.widths(size, bold);
    for (const line of wrapCellText(fonts.drawable(text), PORTRAIT[0] - 2 * MARGIN - indent, widthOf)) {
      // Checked just before writing, so no empty page is left at the end.
      if (y < MARGIN) {
        page = newPage();
        y = top;
      }
      page.write(line, MARGIN + indent, y, { size, bold, colour: kind === "detail" ? grey(0.25) : BLACK });
      y -= LINE_HEIGHT * size;
    }
    if (kind === "title") y -= 6;
  }
}

async function drawSide(
  side: "old" | "new",
  source: ReportSide | null,
  added: PDFPage,
  { page, fonts }: { readonly page: ReportPage; readonly fonts: ReportFonts },
  sources: SourceFiles,
): Promise<void> {
  const { x, role, colour } = COLUMNS[side];
  const name = fonts.drawable(source?.name ?? "(no sheet)").slice(0, MAX_SIDE_NAME);
  page.write(`${role}: ${name}`, x, 519.28, { size: 10, colour, bold: true });
  if (!source) return;
  try {
    const { form, matrix, width, height } = (await sources.of(source)).sheet(source.page);
    // The smaller ratio makes both sides fit, and small sheets grow. A sheet of 200 by 100 gets
    // 1.8347, fills the width and stands 183.47 high with its lower edge at 331.81, as sheets hang
    // from the top of the box.
    const scale = Math.min(BOX.width / width, BOX.height / height);
    const [left, bottom] = [x + (BOX.width - width * scale) / 2, BOX.bottom + BOX.height - height * scale];
    const place = composeMatrices(matrix, [scale, 0, 0, scale, left, bottom]);
    const frame = contentNumbers([left, bottom, width * scale, height * scale]);
    const drawing = added.node.newXObject("Sheet", form as PDFRef);
    // The first q and Q keep the sheet's matrix away from the frame, whose numbers are already
    // those of the page.
    addContent(added, `q ${contentNumbers(place, 6)} cm ${drawing} Do Q\nq 0.6 G 0.5 w ${frame} re S Q`);
  } catch (error) {
    console.warn(`${source.name}, page ${source.page + 1}, is missing in the report:`, error);
    page.write("This sheet could not be read.", x, 495.28, { size: 9, colour: grey(0.4) });
  }
  if (source.unsaved) {
    page.write("Includes markups added since the last save.", x, 38, { size: 8, colour: grey(0.4) });
  }
}

function addContent({ node }: PDFPage, content: string): void {
  node.addContentStream(node.context.register(node.context.flateStream(content)));
}

/** Opens each file once, with all its sheets that the report shows. */
class SourceFiles {
  readonly #opened = new Map<string, Promise<SheetSource>>();
  /**
   * Goes by the array itself: two arrays with equal bytes count as two files.
   */
  readonly #numbers = new Map<Uint8Array, number>();

  constructor(
    private readonly target: PDFDocument,
    private readonly sheets: readonly ReportSheet[],
  ) {}

  of(file: SheetFile): Promise<SheetSource> {
    const { bytes, noMarkups = false } = file;
    const number = this.#numbers.get(bytes) ?? this.#numbers.size;
    this.#numbers.set(bytes, number);
    const key = `${number}:${noMarkups}`;
    const known = this.#opened.get(key);
    if (known) return known;
    // The same cut as in the loop over the sheets, so pages that can't be shown aren't prepared.
    const sides = this.sheets.slice(0, MAX_SHEET_PAGES).flatMap((sheet) => [sheet.old, sheet.new]);
    const pages = sides.flatMap((side) => (side?.bytes === bytes ? [side.page] : []));
    const opened = SheetSource.open(file, [...new Set(pages)], this.target);
    // The promise is kept, not its result, so a file that fails to open isn't tried again for its
    // other sheets.
    this.#opened.set(key, opened);
    return opened;
  }
}

function refsAfter({ context }: PDFDocument, number: number): PDFRef[] {
  return context.enumerateIndirectObjects().flatMap(([ref]) => (ref.objectNumber > number ? [ref] : []));
}

function sizeOfObjects(document: PDFDocument, after: number): number {
  return refsAfter(document, after).reduce((sum, ref) => sum + (document.context.lookup(ref)?.sizeInBytes() ?? 0), 0);
}
