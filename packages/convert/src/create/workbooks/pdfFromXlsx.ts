/*
 * Lays out the sheets of a workbook as grids of text and draws them on landscape pages of one
 * size. The texts are read first, then the faces are built from them, because columns are measured
 * with those faces. Each sheet gets a SheetPages, which fixes column widths and plans its pages
 * before anything is drawn, so that the page limit can stop the work early. Columns that don't fit
 * side by side go into further bands, and each band is cut into pages by rows. The faces are
 * finished after the last page and before saving.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import { type PDFDocument, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { CreatedPage } from "../faces/createdPage";
import { buildFaceSet, type CreatedFileOptions, type FaceSet, shownText } from "../faces/faceSet";
import { newDocument } from "../source-files/newDocument";
import { CreateError, type NoteLeftOut, noteNothing } from "../source-files/sourceFileLimits";
import { type MergedRange, readXlsx, type SheetModel } from "./readXlsx";

const PAGE = { width: 841.89, height: 595.28 };
const MARGIN = 36;
const ROW_HEIGHT = 14;
const TEXT_SIZE = 9;
const TITLE_HEIGHT = 18;
/**
 * (595.28 - 72 - 18) / 14 is 36.09, so 36 rows.
 */
const ROWS_PER_PAGE = Math.floor((PAGE.height - 2 * MARGIN - TITLE_HEIGHT) / ROW_HEIGHT);
const MAX_PAGES = 10_000;
const MAX_MARKS = 200_000;
/** No box has room for more. */
const LONGEST_TEXT = 500;
const GRID = { width: 0.5, colour: [0.75, 0.75, 0.75] } as const;

/**
 * Texts that look like this are set at the right: "1,234.50", "-5%" or "1.2E+05".
 */
const NUMBER = /^\s*-?[\d,]+(\.\d+)?(E[+-]?\d+)?%?\s*$/i;
/**
 * Needs at least one digit: "9:30 AM" matches, but a month in letters doesn't.
 */
const DATE_OR_TIME = /^[\d/:.\- ]*\d[\d/:.\- ]*([AP]M)?$/i;

/** Draws each sheet of a workbook as a grid, on as many pages as it takes. */
export async function pdfFromXlsx(bytes: Uint8Array, options: CreatedFileOptions = {}): Promise<Uint8Array> {
  const { leftOut = noteNothing } = options;
  const sheets = readXlsx(bytes, leftOut);
  const document = await newDocument();
  const faces = await buildFaceSet(document, textsOf(sheets), options);
  const drawings = sheets.map((sheet) => {
    const drawing = new SheetPages(document, faces, sheet, leftOut);
    return { drawing, pages: drawing.pages() };
  });
  if (drawings.reduce((sum, { pages }) => sum + pages.length, 0) > MAX_PAGES) {
    throw new CreateError("The workbook has more than 10,000 pages.");
  }
  for (const { drawing, pages } of drawings) for (const page of pages) drawing.draw(page);
  // A workbook without any text still gives one blank page.
  if (document.getPageCount() === 0) new CreatedPage(document, PAGE.width, PAGE.height).finish();
  faces.finish();
  return savePdfAsIs(document);
}

/**
 * Cuts the texts at the same length as measuring and drawing do, so the faces are built from what
 * will be shown.
 */
function* textsOf(sheets: readonly SheetModel[]): Generator<string> {
  for (const { name, rows } of sheets) {
    yield name;
    for (const row of rows) for (const text of row) yield text.slice(0, LONGEST_TEXT);
  }
}

/** From one column up to before another. */
interface Band {
  /**
   * `to` is the first column that no longer belongs to it, while `first` and `last` of a page both
   * do.
   */
  readonly from: number;
  readonly to: number;
}

interface SheetPage extends Band {
  readonly first: number;
  readonly last: number;
}

class SheetPages {
  readonly #merges: ReadonlyMap<number, MergedRange>;
  readonly #widths: readonly number[];

  constructor(
    private readonly document: PDFDocument,
    private readonly faces: FaceSet,
    private readonly sheet: SheetModel,
    private readonly leftOut: NoteLeftOut,
  ) {
    const columns = sheet.rows.reduce((most, row) => Math.max(most, row.length), 0);
    // Must come before the widths, which leave merged cells out.
    this.#merges = mergedCells(sheet.merges, sheet.rows.length, columns);
    const widths = Array.from({ length: columns }, () => 0);
    for (const [row, texts] of sheet.rows.entries()) {
      for (const [col, text] of texts.entries()) {
        // The text of a merged cell may spread over its whole range, so it doesn't widen its first
        // column.
        if (text && !this.#merges.has(keyOf(row, col))) widths[col] = Math.max(widths[col]!, this.#width(text));
      }
    }
    // The 8 leaves room for the 6 that #text keeps free at the sides. A text of 50 gives a column
    // of 58; an empty column gets 30.
    this.#widths = widths.map((width) => clamp(width + 8, 30, 200));
  }

  #width(text: string): number {
    const shown = shownText(text.slice(0, LONGEST_TEXT));
    return this.faces.faceFor(shown, {}).width(shown, TEXT_SIZE);
  }

  /** The pages that have any text. */
  pages(): SheetPage[] {
    const { rows } = this.sheet;
    const pages: SheetPage[] = [];
    for (const band of this.#bands()) {
      // 80 rows give the pages 0 to 35, 36 to 71 and 72 to 79.
      for (let first = 0; first < rows.length; first += ROWS_PER_PAGE) {
        const last = Math.min(first + ROWS_PER_PAGE, rows.length) - 1;
        const hasText = rows.slice(first, last + 1).some((row) => row.slice(band.from, band.to).some(Boolean));
        if (hasText) pages.push({ ...band, first, last });
      }
    }
    return pages;
  }

  #bands(): Band[] {
    const bands: Band[] = [];
    let [from, used] = [0, 0];
    for (const [col, width] of this.#widths.entries()) {
      // There is room for 769.89, so of columns 200 wide three fit and the fourth begins a new
      // band. A band has at least one column.
      if (col > from && used + width > PAGE.width - 2 * MARGIN) {
        bands.push({ from, to: col });
        [from, used] = [col, 0];
      }
      used += width;
    }
    return this.#widths.length === 0 ? [] : [...bands, { from, to: this.#widths.length }];
  }

  draw({ first, last, ...band }: SheetPage): void {
    const page = new CreatedPage(this.document, PAGE.width, PAGE.height);
    const name = shownText(this.sheet.name);
    page.text(name, this.faces.faceFor(name, { bold: true }), MARGIN, PAGE.height - 46, { size: 10 });
    // Has one edge more than the band has columns, so the right side of the last one can be looked
    // up too.
    const lefts = [MARGIN];
    for (let col = band.from; col < band.to; col++) lefts.push(lefts.at(-1)! + this.#widths[col]!);
    const leftOf = (col: number) => lefts[col - band.from]!;
    // Heights on the page grow upwards: the first row begins at 541.28 and each next one 14 lower.
    const topOf = (row: number) => PAGE.height - MARGIN - TITLE_HEIGHT - (row - first) * ROW_HEIGHT;
    for (let row = first; row <= last; row++) {
      for (let col = band.from; col < band.to; col++) {
        const merge = this.#merges.get(keyOf(row, col));
        const isStart = row === (merge?.r0 ?? row) && col === (merge?.c0 ?? col);
        // A merged range that began on an earlier page or band gets its box again at its first
        // cell here, without its text. A range from row 34 to 40 goes on at row 36.
        const goesOn = merge && (row === merge.r0 || row === first) && (col === merge.c0 || col === band.from);
        if (!isStart && !goesOn) continue;
        const endRow = Math.min(merge?.r1 ?? row, last);
        const endCol = Math.min(merge?.c1 ?? col, band.to - 1);
        const box = { x1: leftOf(col), y1: topOf(endRow + 1), x2: leftOf(endCol + 1), y2: topOf(row) };
        page.outline(box, GRID);
        const text = isStart ? (this.sheet.rows[row]![col] ?? "") : "";
        if (text) this.#text(page, text, box);
      }
    }
    page.finish();
  }

  #text(page: CreatedPage, text: string, { x1, x2, y1 }: { x1: number; x2: number; y1: number }): void {
    const whole = shownText(text.slice(0, LONGEST_TEXT));
    const letters = [...whole];
    const face = this.faces.faceFor(whole, {});
    let width = face.width(whole, TEXT_SIZE);
    // Takes letters off the end until the text fits with 3 free on both sides. `width` is kept up
    // to date, as numbers are placed by it.
    while (letters.length > 0 && width > x2 - x1 - 6) width -= face.width(letters.pop()!, TEXT_SIZE);
    const shown = letters.join("");
    if (shown !== whole || text.length > LONGEST_TEXT) this.leftOut("end of a text");
    // Goes by the look of the text, since the model keeps no types of cells.
    const isNumber = NUMBER.test(text) || DATE_OR_TIME.test(text);
    page.text(shown, face, isNumber ? x2 - 3 - width : x1 + 3, y1 + 4, { size: TEXT_SIZE });
  }
}

const MOST_COLUMNS = 1000;

/**
 * Row 2 and column 5 give 2005. Keys are distinct only while columns stay below MOST_COLUMNS.
 */
function keyOf(row: number, col: number): number {
  return row * MOST_COLUMNS + col;
}

/** The ranges by the cells that they cover on the sheet. */
function mergedCells(merges: readonly MergedRange[], rows: number, columns: number): Map<number, MergedRange> {
  const cells = new Map<number, MergedRange>();
  for (const merge of merges) {
    for (let row = merge.r0; row <= merge.r1 && row < rows; row++) {
      for (let col = merge.c0; col <= merge.c1 && col < columns; col++) {
        // Cells beyond this number are drawn as if they weren't merged.
        if (cells.size >= MAX_MARKS) return cells;
        cells.set(keyOf(row, col), merge);
      }
    }
  }
  return cells;
}
