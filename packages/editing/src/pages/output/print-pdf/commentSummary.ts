/** Pages that list the comments of a drawing. */
import type { PDFDocument, PDFObject, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { LineFont } from "../lineFont";
import { contentNumber, contentNumbers, drawnPage, type Rgb } from "../pageDrawing";
import { printable } from "./printable";

/**
 * An empty author or date is left out of the printed line together with its separator, and a text
 * of nothing but white space takes no line at all.
 */
export interface CommentReply {
  readonly author: string;
  readonly date: string;
  readonly text: string;
}

/**
 * Apart from the replies, each field must stay a string, because summaryPages hands all the values
 * of an entry to the fonts as texts.
 */
export interface CommentSummaryEntry extends CommentReply {
  /** The page's label. */
  readonly page: string;
  readonly type: string;
  readonly subject: string;
  readonly status: string;
  readonly replies: readonly CommentReply[];
}

/**
 * Sizes and indents are in points. An indent moves a line to the right and also narrows the width
 * at which it wraps.
 */
interface LineStyle {
  readonly size: number;
  readonly isBold?: boolean;
  readonly colour?: Rgb;
  readonly indent?: number;
}

/** A4, in points. */
const PAGE = { width: 595.28, height: 841.89 } as const;
const MARGIN = 48;
const LINE_HEIGHT = 1.35;
const INK: Rgb = [0.12, 0.14, 0.18];
const MUTED: Rgb = [0.38, 0.42, 0.48];
const REPLY_INDENT = 14;

/**
 * Returns references to finished pages that are in no page tree yet; the caller places them with
 * setPages.
 */
export async function summaryPages(
  document: PDFDocument,
  title: string,
  entries: readonly CommentSummaryEntry[],
): Promise<PDFRef[]> {
  // Both fonts are made before anything is drawn, so the texts are gathered first. The replies are
  // taken out of each entry because they are objects, and their own strings are added beside it.
  const texts = [title, ...entries.flatMap(({ replies, ...entry }) => [entry, ...replies].flatMap(Object.values))];
  const regular = await LineFont.for(document, "Helvetica", texts);
  const bold = await LineFont.for(document, "Helvetica-Bold", texts);
  const column = new Column(document, regular, bold);
  column.write(title, { size: 16, isBold: true });
  column.skip(6);
  column.write(`${entries.length} comment${entries.length === 1 ? "" : "s"}`, { size: 9, colour: MUTED });
  for (const [index, entry] of entries.entries()) {
    // Only the entry before is compared, so entries of one page must follow each other or its
    // heading is repeated. The first entry has none before it and always gets a heading.
    if (entry.page !== entries[index - 1]?.page) {
      column.skip(10);
      column.keepTogether(30);
      column.write(`Page ${entry.page}`, { size: 11, isBold: true });
      column.rule();
    }
    column.skip(6);
    // Room for the type line, the author line and one line of text: 12.825 + 10.8 + 12.825 = 36.45
    // points.
    column.keepTogether(40);
    const subject = entry.subject === entry.type ? "" : entry.subject;
    column.write(joined([entry.type, subject, entry.status], "  |  "), { size: 9.5, isBold: true });
    writeComment(column, entry, 9.5, 0);
    for (const reply of entry.replies) writeComment(column, reply, 9, REPLY_INDENT);
  }
  // The last page is drawn here, and the fonts are finished only after everything has been shown
  // with them.
  const pages = column.finish();
  await regular.finish();
  await bold.finish();
  return pages;
}

function writeComment(column: Column, { author, date, text }: CommentReply, size: number, indent: number): void {
  column.write(joined([author, date], "  "), { size: 8, colour: MUTED, indent });
  if (text.trim()) column.write(text.trim(), { size, indent });
}

function joined(texts: readonly string[], separator: string): string {
  return texts.filter((text) => text !== "").join(separator);
}

/** Text that runs down one page after another. */
class Column {
  readonly #pages: PDFRef[] = [];
  /**
   * The content and the forms of the page being filled; both start afresh with each page.
   */
  #pieces: string[] = [];
  #forms: PDFRef[] = [];
  #top = PAGE.height - MARGIN;

  constructor(
    private readonly document: PDFDocument,
    private readonly regular: LineFont,
    private readonly bold: LineFont,
  ) {}

  write(text: string, { size, isBold = false, colour = INK, indent = 0 }: LineStyle): void {
    const font = isBold ? this.bold : this.regular;
    for (const line of wrapped(drawable(text, font), font, size, PAGE.width - 2 * MARGIN - indent)) {
      // Tested for each line, so a long text runs on over as many pages as it needs.
      if (this.#top - LINE_HEIGHT * size < MARGIN) this.#endPage();
      // The baseline lies one font size below the top of the line, which leaves 0.35 of the size
      // beneath it. An empty line draws nothing but takes its height.
      const place = { x: MARGIN + indent, y: this.#top - size };
      if (line) {
        const fontName = isBold ? "Bold" : "Regular";
        // push returns the new length, so the first form is T0. #endPage must name the forms by
        // the same index.
        const form = (ref: PDFRef) => `T${this.#forms.push(ref) - 1}`;
        this.#pieces.push(font.shown({ text: line, fontName, form, size, colour, ...place }));
      }
      this.#top -= LINE_HEIGHT * size;
    }
  }

  /**
   * This may pass the bottom margin; the next write or keepTogether then begins a new page.
   */
  skip(height: number): void {
    this.#top -= height;
  }

  /** Begins a new page where less than this height is left. */
  keepTogether(height: number): void {
    if (this.#top - MARGIN < height) this.#endPage();
  }

  rule(): void {
    const y = this.#top - 3;
    const line = `${contentNumbers([MARGIN, y])} m ${contentNumbers([PAGE.width - MARGIN, y])} l S`;
    this.#pieces.push(`${contentNumbers(MUTED)} RG ${contentNumber(0.5)} w ${line}`);
    this.skip(6);
  }

  #endPage(): void {
    const fonts: Record<string, PDFObject> = { Regular: this.regular.ref, Bold: this.bold.ref };
    const forms = Object.fromEntries(this.#forms.map((ref, index) => [`T${index}`, ref]));
    this.#pages.push(drawnPage(this.document, PAGE, this.#pieces.join("\n"), { Font: fonts, XObject: forms }));
    this.#pieces = [];
    this.#forms = [];
    this.#top = PAGE.height - MARGIN;
  }

  /**
   * Ends the current page even when it is empty, so a second call would add a blank page.
   */
  finish(): PDFRef[] {
    this.#endPage();
    return this.#pages;
  }
}

function drawable(text: string, font: LineFont): string {
  return printable(text)
    .split("\n")
    .map((line) => font.drawable(line))
    .join("\n");
}

/** Lines that fit the width. A word that doesn't is cut. */
function wrapped(text: string, font: LineFont, size: number, width: number): string[] {
  const fits = (line: string) => font.width(line, size) <= width;
  return text.split("\n").flatMap((paragraph) => {
    // A paragraph that fits keeps its runs of spaces; one that is wrapped has them reduced to
    // single spaces.
    if (fits(paragraph)) return [paragraph];
    const lines: string[] = [];
    let line = "";
    for (const word of paragraph.split(/ +/)) {
      const longer = line ? `${line} ${word}` : word;
      if (fits(longer)) {
        line = longer;
        continue;
      }
      if (line) lines.push(line);
      line = word;
      // The rest of a cut word stays in the line, and the next word may join it. With room for 4
      // letters, a word of 10 becomes 4, 4 and 2.
      while (!fits(line)) {
        const length = fittingLength(line, fits);
        lines.push(line.slice(0, length));
        line = line.slice(length);
      }
    }
    return [...lines, line];
  });
}

/** At least one character, or nothing would ever be drawn. */
function fittingLength(word: string, fits: (text: string) => boolean): number {
  // Halves the range between a length that fits and one that doesn't; the whole word must be too
  // wide. For 10 letters of which 4 fit, it tries 5, 3 and 4, and returns 4.
  let [fitting, failing] = [1, word.length];
  while (failing - fitting > 1) {
    const middle = (fitting + failing) >> 1;
    if (fits(word.slice(0, middle))) fitting = middle;
    else failing = middle;
  }
  return fitting;
}
