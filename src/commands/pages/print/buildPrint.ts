import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { allMarkupsHidden, hideModeOfView, recordsForExport } from "@app/drawings/exporting/hiddenMarkups";
import { reportRows } from "@app/drawings/exporting/summaries";
import type { MarkupRow } from "@app/model/markupRow";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showRemark } from "@app/state/app-store/toasts";
import { engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import { withFormValues } from "@app/state/engine-access/hooks/adapterHooks";
import { pageLabelsOrNumbers, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { dayOfRow } from "@quorvel/annotations/markup-list/markupListRow";
import { type Annotation, MARKUP_TYPE_NAMES, statusText } from "@quorvel/annotations/model/markupRecord";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectFromTwoPoints, rectsOverlap } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PaperSize } from "@quorvel/editing/pages/frame/pageSizes";
import type { CommentSummaryEntry } from "@quorvel/editing/pages/output/print-pdf/commentSummary";
import { currentBytes, wholeDrawingBytes } from "../command-frame/drawingBytes";
import { pageCount } from "../command-frame/op";
import { toIndexes } from "../command-frame/reopening";
import { type PrintChoice, printPages } from "../cropLabelsSelection";
import { withScalesOf } from "../insert-replace-extract/partOfDrawing";
import { pageImages } from "./printedPictures";
import { posterSheet } from "./printSheets";

/** Letters that the edge of a printed part cuts stay. */
const CUT_LETTER = 10;
/** Beyond every page. */
const FAR = 1e6;

export type PrintLayout =
  | { readonly kind: "booklet"; readonly binding: "left" | "right" }
  | { readonly kind: "poster"; readonly paper: PaperSize["id"]; readonly scale: number };

export type PrintOptions = PrintChoice & {
  readonly markups: boolean;
  /** Lists the comments behind the pages. */
  readonly comments: boolean;
  /** Blank for none. */
  readonly watermark: string;
  readonly grayscale: boolean;
  readonly quality: "normal" | "high";
  readonly layout: PrintLayout | null;
  /** Saves the print as a PDF in place of printing it. */
  readonly download: boolean;
  /** Pages of several sizes are printed on paper of their own, unless this is false. */
  readonly paperByPdf?: boolean;
};

export interface BuiltPrint {
  readonly bytes: Uint8Array;
  /** How many sheets its layout takes; null where each page has its own. */
  readonly sheets: number | null;
}

/** The PDF that goes to the printer. */
export async function buildPrint(options: PrintOptions): Promise<BuiltPrint> {
  const markups = options.markups && !allMarkupsHidden();
  await engineInFront().settleBackgroundWork();
  const pages = printPages(options);
  if (pages.length === 0) throw new Error("no pages are chosen");
  const clip = options.range === "view" ? visiblePartOfPage(pages[0]) : null;
  const text = options.watermark.trim();
  const [{ buildPrintPdf }, { imagesToPdf }] = await Promise.all([
    import("@quorvel/editing/pages/output/print-pdf/printPdf"),
    import("@quorvel/editing/pages/output/picturePages"),
  ]);
  const whole = await buildPrintPdf(await drawingToPrint(markups), {
    pages: toIndexes(pages),
    annotations: markups ? "all" : "forms-only",
    ...(clip && { clip: { position: 0, box: clip } }),
    ...(text && { watermark: { text } }),
    ...(markups && options.comments && { summary: commentSummaryRows(pages, clip) }),
    summaryTitle: `Comments: ${drawingBaseName()}`,
  });
  // Pictures are of the part alone.
  const isPart = clip !== null && options.download && !options.grayscale;
  const part = isPart ? await withoutRest(whole, clip).catch(noteUncut) : whole;
  const printed =
    options.grayscale || !part
      ? await imagesToPdf(await pageImages(whole, options.quality === "high" ? 300 : 150, options.grayscale))
      : part;
  if (options.layout) return impose(printed, options.layout, pages);
  return { bytes: options.download ? await withScalesOf(printed, toIndexes(pages), markups) : printed, sheets: null };
}

function noteUncut(error: unknown): null {
  console.warn("What lies beside the printed part could not be taken out:", error);
  showRemark("The part was saved as a picture, as the rest of its page could not be taken out.");
  return null;
}

/** The drawing with what its fields hold, and with the layers that it prints. */
async function drawingToPrint(markups: boolean): Promise<Uint8Array> {
  const bytes = markups
    ? await engineInFront().savePlainPdf({ hideMarkups: hideModeOfView(), forPrint: true })
    : await withFormValues(currentBytes() ?? (await wholeDrawingBytes()));
  const layers = appStore.get().pdfLayers.filter(({ group }) => !group);
  if (layers.length === 0) return bytes;
  const { withPrintLayers } = await import("@quorvel/annotations/pdf/optional-content/printLayers");
  return withPrintLayers(bytes, layers);
}

/** A file that shows a part of a page would carry the rest along, unseen. */
async function withoutRest(bytes: Uint8Array, part: Rect): Promise<Uint8Array> {
  const [{ redactPages }, { loadPdf, savePdf }, { fetchNeededCMaps, jpegCodec }] = await Promise.all([
    import("@quorvel/editing/content/redaction/page-redaction/redactPages"),
    import("@quorvel/editing/pages/frame/loadAndSavePdf"),
    import("../../content/contentHandle"),
  ]);
  const document = await loadPdf(bytes);
  await fetchNeededCMaps(document);
  const { x1, y1, x2, y2 } = inflateRect(part, CUT_LETTER, CUT_LETTER);
  const rects = [
    { x1: -FAR, y1: -FAR, x2: x1, y2: FAR },
    { x1: x2, y1: -FAR, x2: FAR, y2: FAR },
    { x1, y1: -FAR, x2, y2: y1 },
    { x1, y1: y2, x2, y2: FAR },
  ];
  // What lies wholly beside the part is no longer among its annotations.
  const options = { codec: jpegCodec, removeAnnotations: false, leavesUncut: true };
  const [{ imagesLeft }] = await redactPages(document, new Map([[0, [{ rects, fill: null }]]]), options);
  if (imagesLeft > 0)
    showRemark(`${countText(imagesLeft, "picture")} could not be cut, and can be seen whole in the file.`);
  return savePdf(document);
}

/** Puts the printed pages, and the list of comments behind them, on sheets of another size. Tells how many there are. */
async function impose(bytes: Uint8Array, layout: PrintLayout, printed: readonly PageNumber[]): Promise<BuiltPrint> {
  const [{ makeBooklet, makePoster }, { readPageInfo }, { flattenPdf }] = await Promise.all([
    import("@quorvel/editing/pages/output/imposition"),
    import("@quorvel/editing/pages/sequence/pageGeometry"),
    import("@quorvel/editing/pages/output/flatten/flatten"),
  ]);
  // Only what is in the pages themselves comes along.
  const flat = await flattenPdf(bytes, { markups: true, fields: true, allowSigned: true, forPrint: true });
  const infos = await readPageInfo(flat.bytes);
  const pages = infos.map(({ index }) => index);
  if (layout.kind === "booklet") return makeBooklet(flat.bytes, pages, layout.binding);
  const names = pages.map((index) => (index < printed.length ? `Page ${printed[index]}` : "Comments"));
  return makePoster(flat.bytes, pages, { sheet: posterSheet(layout.paper, infos), scale: layout.scale, names });
}

/** What the window shows of a page, in its own space; null when that can't be told. */
export function visiblePartOfPage(page: PageNumber): Rect | null {
  const handles = engineInFront().engineHandles();
  if (!handles) return null;
  const { x1, y1, x2, y2 } = handles.backend.geometry(page - 1).cropBox;
  const corners = [
    [x1, y1],
    [x2, y1],
    [x2, y2],
    [x1, y2],
  ].map(([x, y]) => engineInFront().pdfToClient(page - 1, x, y));
  const seen = corners.filter((corner) => corner !== null);
  if (seen.length < corners.length) return null;
  const view = handles.viewer.element.getBoundingClientRect();
  const [xs, ys] = [seen.map(({ x }) => x), seen.map(({ y }) => y)];
  // A pixel inside the edges, so that both corners are sure to be on the page.
  const left = Math.max(view.left, Math.min(...xs)) + 1;
  const right = Math.min(view.right, Math.max(...xs)) - 1;
  const top = Math.max(view.top, Math.min(...ys)) + 1;
  const bottom = Math.min(view.bottom, Math.max(...ys)) - 1;
  if (left >= right || top >= bottom) return null;
  const [from, to] = [engineInFront().clientToPdf(left, top), engineInFront().clientToPdf(right, bottom)];
  return from?.page === page && to?.page === page ? rectFromTwoPoints(from, to) : null;
}

/** What is said about these pages, or about the part of them that is printed. Hidden markups are left out, as they are there. */
function commentSummaryRows(pages: readonly PageNumber[], part: Rect | null): CommentSummaryEntry[] {
  const labels = pageLabelsOrNumbers(pagePanelStore.get().facts, pageCount());
  const printed = new Set(pages);
  const store = storeInFront();
  const isBeside = (markup: Annotation | undefined) => part && markup && !rectsOverlap(markup.rect, part);
  const records = recordsForExport()
    .records.filter(({ page, id }) => {
      const markup = store?.get(id);
      return printed.has(page) && markup?.flags.print !== false && !isBeside(markup);
    })
    .toSorted((a, b) => a.page - b.page || compareTexts(a.created, b.created));
  return reportRows(records).map((row) => summaryEntry(row, labels[row.page - 1]));
}

function summaryEntry(row: MarkupRow, page: string): CommentSummaryEntry {
  const { kind, author, created, subject, contents, measurement, replies } = row;
  return {
    page,
    type: MARKUP_TYPE_NAMES[kind],
    author,
    date: dayOfRow(created),
    status: row.status === "open" && !row.customStatus?.length ? "" : statusText(row),
    subject,
    text: [contents, measurement?.display].filter(Boolean).join("\n"),
    replies: replies.map((reply) => ({
      author: reply.author,
      date: dayOfRow(reply.date),
      text: reply.text,
    })),
  };
}

function compareTexts(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
