/*
 * Draws a table of markups into a new PDF, from the top of each page down, and gives its bytes.
 * The texts are gathered first, since the fonts are made from them, and the fonts then measure and
 * write every cell. Each row's height is known before it is drawn, so a row that doesn't fit moves
 * whole to a new page. Footers wait until the rows are done, because they tell the number of
 * pages.
 */
import { dayOfRow } from "@quorvel/annotations/markup-list/markupListRow";
import {
  MARKUP_TYPE_NAMES,
  type MarkupKind,
  type StatusRow,
  statusText,
} from "@quorvel/annotations/model/markupRecord";
import type { FontFileLoader } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { PDFDocument, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { REPORT_COLOURS, ReportFonts, ReportPage } from "./reportPages";
import { cutText, fitText, inReportOrder, type TextWidth, wrapCellText } from "./reportTexts";

/** What the report tells of a markup. */
export interface ReportedMarkup extends StatusRow {
  readonly id: string;
  readonly page: PageNumber;
  readonly kind: MarkupKind;
  readonly author: string;
  /** As `Date` reads it. */
  readonly created: string;
  readonly contents: string;
  readonly replies: readonly { readonly author: string; readonly text: string }[];
}

/** A4, landscape. */
const PAGE_SIZE: [number, number] = [842, 595];
/**
 * Both margins are 36 points: 842 - 36 = 806.
 */
const [LEFT, RIGHT] = [36, 806];
const TEXT_SIZE = 8;
const LINE_STEP = 10.5;
/** Where the heading row stands on the first page and on the others, and how far down rows go. */
const [FIRST_TOP, TOP, BOTTOM] = [519, 559, 50];
const MAX_ROWS = 5000;
/**
 * Rows aren't split, so these limits bound their height: a comment has at most 600 + 8 * 200 =
 * 2200 letters, while a later page has 542 - 50 = 492 points, enough for 46 lines.
 */
const MAX_COMMENT = 600;
const MAX_REPLIES = 8;
const MAX_REPLY = 200;
/** People can have many statuses of their own. */
const MAX_STATUS = 400;
/** Between the text of one column and the next. */
const CELL_GAP = 6;

/**
 * Each column begins where the one before it ends, and the last ends at the right margin. The
 * order must match what `cellsOf` gives, and the two places picked below.
 */
const SUMMARY_COLUMNS = [
  { heading: "No.", x: 36, width: 30 },
  { heading: "Page", x: 66, width: 34 },
  { heading: "Type", x: 100, width: 78 },
  { heading: "Author", x: 178, width: 90 },
  { heading: "Date", x: 268, width: 62 },
  { heading: "Status", x: 330, width: 66 },
  { heading: "Comment", x: 396, width: 410 },
] as const;
const STATUS = SUMMARY_COLUMNS[5];
const COMMENT = SUMMARY_COLUMNS[6];

/** A PDF that lists the markups of a drawing. */
export async function buildSummaryPdf(
  markups: readonly ReportedMarkup[],
  drawingName: string,
  loadFont?: FontFileLoader,
): Promise<Uint8Array> {
  const heading = `${drawingName} - markups summary`;
  const document = await PDFDocument.create({ updateMetadata: false });
  document.setTitle(heading);
  document.setProducer("Quorvel PDF");
  // Sorted before it is cut, so what is left out is the end of the report's order.
  const listed = inReportOrder(markups).slice(0, MAX_ROWS);
  const fonts = await ReportFonts.for(document, [heading, ...listed.flatMap(textsOf)], loadFont);
  // Holds for this size only: cells written in another one would no longer fit their columns.
  const widthOf = fonts.widths(TEXT_SIZE);

  const pages: ReportPage[] = [];
  const startPage = () => {
    const page = new ReportPage(document.addPage(PAGE_SIZE), fonts);
    pages.push(page);
    return page;
  };
  let page = startPage();
  const count = `${markups.length} ${markups.length === 1 ? "markup" : "markups"}, made by Quorvel PDF`;
  page.write(fonts.drawable(heading), LEFT, 547, { size: 13, colour: REPORT_COLOURS.title, bold: true });
  page.write(count, LEFT, 533, { size: TEXT_SIZE, colour: [0.35, 0.4, 0.5] });
  // From here on `y` is the top of the next row, and falls as rows are added.
  let y = writeHeadings(page, FIRST_TOP);
  if (markups.length === 0) page.write("No markups.", LEFT, y - 8, { size: 9, colour: [0.2, 0.2, 0.2] });

  for (const [place, markup] of listed.entries()) {
    const comment = commentLines(markup, fonts, widthOf);
    const status = wrapCellText(
      cutText(fonts.drawable(statusText(markup)), MAX_STATUS),
      STATUS.width - CELL_GAP,
      widthOf,
    );
    // Even an empty text wraps to one line, so a row is at least 14.5 points high; four lines make
    // 46.
    const height = Math.max(comment.length, status.length) * LINE_STEP + 4;
    // With `y` at 60, a row of 14.5 would end at 45.5, below 50, and goes to the next page.
    if (y - height < BOTTOM) {
      page = startPage();
      y = writeHeadings(page, TOP);
    }
    const look = { size: TEXT_SIZE, colour: REPORT_COLOURS.text };
    // These five cells keep to one line and are shortened; only the status and the comment wrap.
    for (const [column, text] of cellsOf(markup, place + 1).entries()) {
      const { x, width } = SUMMARY_COLUMNS[column]!;
      page.write(fitText(fonts.drawable(text), width - CELL_GAP, widthOf), x, y - 8, look);
    }
    for (const [lines, { x }] of [
      [status, STATUS],
      [comment, COMMENT],
    ] as const)
      for (const [line, text] of lines.entries()) page.write(text, x, y - 8 - line * LINE_STEP, look);
    y -= height;
    page.rule(LEFT, RIGHT, y + 1, 0.3, REPORT_COLOURS.rowRule);
  }

  const leftOut = markups.length - MAX_ROWS;
  if (leftOut > 0) {
    const text = `${leftOut} more markups are not listed (the report holds ${MAX_ROWS}).`;
    // A last row that ends at 50 puts this at 36, still above the footer at 20.
    page.write(text, LEFT, Math.max(36, y - 14), { size: TEXT_SIZE, colour: REPORT_COLOURS.leftOut, bold: true });
  }
  for (const [index, written] of pages.entries()) {
    const footer = `Quorvel PDF - page ${index + 1} of ${pages.length}`;
    written.write(footer, LEFT, 20, { size: 7, colour: REPORT_COLOURS.footer });
    written.finish();
  }
  // Comes after the last text is written and before the document is saved.
  await fonts.finish();
  return savePdfAsIs(document);
}

/**
 * Takes texts whole, with replies that the row later drops or cuts.
 */
function textsOf(markup: ReportedMarkup): string[] {
  const { author, contents, replies } = markup;
  return [author, contents, statusText(markup), ...replies.flatMap((reply) => [reply.author, reply.text])];
}

/** Gives where the first row begins. */
function writeHeadings(page: ReportPage, top: number): number {
  const colour = REPORT_COLOURS.heading;
  for (const { heading, x } of SUMMARY_COLUMNS)
    page.write(heading, x, top - 8, { size: TEXT_SIZE, colour, bold: true });
  page.rule(LEFT, RIGHT, top - 11, 0.8, colour);
  // For a top of 519 the headings stand at 511, their rule at 508, and rows begin at 502.
  return top - 17;
}

/** All but the status and the comment. */
function cellsOf(markup: ReportedMarkup, number: number): string[] {
  const { page, kind, author, created } = markup;
  // A kind without a name of its own is shown as it is.
  const type = MARKUP_TYPE_NAMES[kind] ?? kind;
  return [String(number), String(page), type, author, dayOfRow(created)];
}

function commentLines({ contents, replies }: ReportedMarkup, fonts: ReportFonts, widthOf: TextWidth): string[] {
  // Cut after `drawable`, so the limits count what is really drawn, and a reply's limit includes
  // its author. Empty contents still take the first line, with the replies below it.
  const texts = [
    cutText(fonts.drawable(contents), MAX_COMMENT),
    ...replies
      .slice(0, MAX_REPLIES)
      .map(({ author, text }) => cutText(fonts.drawable(`${author}: ${text}`), MAX_REPLY)),
  ];
  return texts.flatMap((text) => wrapCellText(text, COMMENT.width - CELL_GAP, widthOf));
}
