import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { joinBytes, sameBytes } from "@quorvel/core/bytes";
import { WHITE } from "@quorvel/core/geometry/colour";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";
import { inflateRect, rectHeight, rectUnionAll, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type PDFDict, type PDFDocument, type PDFObject, PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { listNeededCMaps } from "../../../pages/content/font-metrics/cmaps";
import { ResourceScope } from "../../../pages/content/font-metrics/resourceScope";
import { contentBytes } from "../../../pages/content/streams/streamTokens";
import { PagesError } from "../../../pages/frame/pagesError";
import { pageInfoAt } from "../../../pages/sequence/pageGeometry";
import { drawnNames, pruneNamesOfForm, pruneXObjectNames } from "../../clean-up/crop-and-unused/drawnNames";
import { deleteUnreachableObjects, pageObjectRefs } from "../../clean-up/crop-and-unused/unreachableObjects";
import { filledBoxOps, standardFaceResource, standardFaceTextWidth, textBlockOps } from "../../fonts/standardFaces";
import type { JpegCodec } from "../../pictures/samples/decodedPicture";
import type { ContentOp } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { formatPdfNumber, serializeContent } from "../../stream/operations/serializeContent";
import {
  checkContentIsWhole,
  editablePageResources,
  pageByIndex,
  pageContentBytes,
  pageResources,
  setPageContents,
} from "../../stream/pageContents";
import { withBalancedStates } from "../../stream/savedStates";
import { removeAnnotationsUnderAreas } from "../annotationsUnderAreas";
import { OwnResources } from "../ownResources";
import { areasAround, type PictureRedaction } from "../pictureClearing";
import { AreaTexts, textOf, USUAL_FACE, USUAL_SIZE } from "./areaTexts";
import { MOST_FORMS, type RedactionContext, redactContent } from "./contentRedactor";
import { DrawnGlyphs } from "./drawnGlyphs";
import { ContentReach } from "./itemBounds";
import type { RedactionArea, RedactionCounts, RedactionOptions } from "./redactionRecords";
import { RedactionTraces } from "./redactionTraces";
import { removeRemains } from "./removeRemains";

const SMALLEST_SIZE = 4;

/**
 * Takes what lies under the areas out of the pages, paints the areas, and deletes from the document what is no longer used
 * and what repeats the removed content elsewhere. Throws before it changes anything when a page can't be read whole. The
 * document has to be saved as a whole afterwards: an update would leave the old objects in the file.
 */
export async function redactPages(
  document: PDFDocument,
  areas: ReadonlyMap<PageIndex, readonly RedactionArea[]>,
  options: RedactionOptions = {},
): Promise<RedactionCounts[]> {
  for (const index of areas.keys()) checkContentIsWhole(pageByIndex(document, index));
  if (listNeededCMaps(document).length > 0) {
    // Without them nobody knows where the letters of these fonts are.
    const sentence = "The character maps of this drawing's fonts are not loaded, so nothing was redacted.";
    throw new PagesError("unreadable", sentence);
  }
  const traces = new RedactionTraces();
  const texts = await AreaTexts.for(document, areas.values(), options.loadFont);
  const presentPictures = () => largerPictures(document.context.enumerateIndirectObjects().map(([, object]) => object));
  const former = new Set(presentPictures());
  const counts: OnePage[] = [];
  const pictures: PDFRawStream[][] = [];
  for (const [index, marks] of areas) {
    await options.onPage?.(counts.length, areas.size);
    const known = traces.replaced.size;
    counts.push(await redactOnePage(document, index, marks, options, traces, texts));
    pictures.push(largerPictures([...traces.replaced.keys()].slice(known)));
  }
  await texts.finish();
  if (traces.pages.size > 0) removeRemains(document, traces);
  // A redacted copy is the very same where its area was filled before.
  const left = presentPictures().filter((picture) => former.has(picture));
  // Files that were joined have the same scan once for each of them.
  const isLeft = ({ contents }: PDFRawStream) => left.some((other) => sameBytes(other.contents, contents));
  return counts.map((count, page) => ({ ...count, picturesElsewhere: pictures[page].filter(isLeft).length }));
}

type OnePage = Omit<RedactionCounts, "picturesElsewhere">;

/** In bytes. What is smaller may be a plain colour, which many places show. */
const SMALLEST_TELLING_PICTURE = 1000;

function largerPictures(objects: readonly PDFObject[]): PDFRawStream[] {
  return objects.filter((object): object is PDFRawStream => {
    const isLarge = object instanceof PDFRawStream && object.contents.length >= SMALLEST_TELLING_PICTURE;
    return isLarge && nameEntry(object.dict, "Subtype") === "Image";
  });
}

async function redactOnePage(
  document: PDFDocument,
  index: PageIndex,
  marks: readonly RedactionArea[],
  { codec = null, removeAnnotations = true, leavesUncut = false }: RedactionOptions,
  traces: RedactionTraces,
  texts: AreaTexts,
): Promise<OnePage> {
  const page = pageByIndex(document, index);
  const areas: readonly Rect[] = marks.flatMap(({ rects }) => rects).filter(({ x1, y1, x2, y2 }) => x2 > x1 && y2 > y1);
  const resources = editablePageResources(page);
  const fill = marks.find(({ fill }) => fill)?.fill ?? null;
  const context = contextOf({ document, areas, fill, codec, leavesUncut }, traces);
  let ops: readonly ContentOp[] = withBalancedStates(parseContentStream(pageContentBytes(page)));
  if (areas.length > 0) {
    traces.pages.add(page);
    const content = {
      ops,
      scope: new ResourceScope(document, resources),
      ctm: IDENTITY_MATRIX,
      resources: new OwnResources(() => resources),
      owner: page,
      path: [],
    };
    ops = (await redactContent(context, content)) ?? ops;
  }
  const sheet = readerSpace(pageInfoAt(page, index));
  const overlay = marks.map((mark) => areaOverlay(document, resources, mark, sheet, texts)).join("");
  setPageContents(page, joinBytes([contentBytes("q\n"), serializeContent(ops), contentBytes(`\nQ\n${overlay}`)]));
  const { removedGlyphQuads, removedTexts, tally } = context;
  const removed =
    removeAnnotations && areas.length > 0
      ? removeAnnotationsUnderAreas(document, page, areas, removedGlyphQuads)
      : { count: 0, fields: 0, files: 0, entries: [] };
  for (const entry of removed.entries) traces.annotations.add(entry);
  return {
    page: index,
    ...tally,
    removedText: removedTexts.join(""),
    annotationsRemoved: removed.count,
    fieldsRemoved: removed.fields,
    filesRemoved: removed.files,
    removedGlyphQuads,
  };
}

function contextOf(redaction: Omit<PictureRedaction, "tally">, traces: RedactionTraces): RedactionContext {
  return {
    ...redaction,
    tally: {
      glyphsRemoved: 0,
      pathsRemoved: 0,
      pathsCut: 0,
      imagesRemoved: 0,
      imagesCleared: 0,
      pixelsCleared: 0,
      inlineImagesRemoved: 0,
      imagesLeft: 0,
      formsRewritten: 0,
      formsRemoved: 0,
      patternsRewritten: 0,
    },
    removedTexts: [],
    removedGlyphQuads: [],
    traces,
    drawnGlyphs: new DrawnGlyphs(),
    reach: new ContentReach(),
    forms: { left: MOST_FORMS },
  };
}

/** In points: pixels on the edge are partly seen. */
const EDGE = 1;

/**
 * Takes out what the pictures and texts of a page hold outside of its box, where anybody could find it. Other pages keep the
 * same pictures whole. Gives how many pictures and texts lost something, and how many pictures can't be read, and stay.
 * Whoever cuts many pages `collects` what is of no use any more at the end: that takes a walk through the whole document.
 * Without all its CMaps nobody knows where the letters are.
 */
export async function cutToPage(
  document: PDFDocument,
  index: PageIndex,
  codec: JpegCodec | null,
  collects = false,
): Promise<{ readonly cut: number; readonly unread: number }> {
  const page = pageByIndex(document, index);
  const seen = inflateRect(pageInfoAt(page, index).cropBox, EDGE, EDGE);
  const traces = new RedactionTraces();
  const picture = { document, areas: areasAround(seen), fill: WHITE, codec, leavesUncut: true, seen };
  const context = contextOf(picture, traces);
  const before = parseContentStream(pageContentBytes(page));
  const resources = new OwnResources(() => editablePageResources(page));
  const scope = new ResourceScope(document, pageResources(page));
  const content = { ops: before, scope, ctm: IDENTITY_MATRIX, resources, owner: page, path: [] };
  const ops = await redactContent(context, content).catch((error) => {
    if (error instanceof PagesError) return undefined; // it draws too much to be looked into
    throw error;
  });
  if (ops === undefined) return { cut: 0, unread: 1 };
  const unread = context.tally.imagesLeft;
  if (!ops) return { cut: 0, unread };
  const candidates = collects ? [] : pageObjectRefs(document, page);
  setPageContents(page, serializeContent(ops));
  pruneXObjectNames(document, page, drawnNames(before), ops);
  for (const copy of traces.replaced.values()) {
    const form = copy && document.context.lookup(copy);
    if (form instanceof PDFRawStream) pruneNamesOfForm(form);
  }
  if (!collects) deleteUnreachableObjects(document, candidates, document.getPages()[index].ref);
  const left = new Set(ops);
  return { cut: before.filter((operation) => !left.has(operation)).length, unread };
}

/** Content that paints an area and writes its text over it, upright for the reader of the sheet. */
function areaOverlay(
  document: PDFDocument,
  resources: PDFDict,
  area: RedactionArea,
  { fromPage, toPage, userUnit }: ReaderSpace,
  texts: AreaTexts,
): string {
  const { rects, fill } = area;
  const overlayText = textOf(area);
  const boxes = fill ? rects.map((rect) => filledBoxOps(rect, fill)) : [];
  if (!overlayText || rects.length === 0) return boxes.join("");
  const { face = USUAL_FACE, fontSize, textColour = WHITE, align = "left", repeat = false } = area;
  const whole = transformRect(fromPage, rectUnionAll(rects));
  const box = inflateRect(whole, -Math.min(2, rectWidth(whole) / 6), 0);
  let size = Math.min((fontSize || USUAL_SIZE) * userUnit, Math.max(1, 0.9 * rectHeight(box)));
  if (!repeat) {
    const words = overlayText.split(/\s+/);
    const writer = texts.writerFor(area, size, resources);
    const widest = Math.max(...words.map((word) => writer?.width(word) ?? standardFaceTextWidth(face, word, size)));
    if (widest > rectWidth(box)) size = Math.max(SMALLEST_SIZE, (size * rectWidth(box)) / widest);
  }
  const writer = texts.writerFor(area, size, resources);
  const name = writer ? "" : standardFaceResource(document, resources, face);
  const options = { face, size, colour: textColour, align, repeat, vertical: true, writer };
  const place = toPage.map(formatPdfNumber).join(" ");
  return `${boxes.join("")}q ${place} cm\n${textBlockOps(name, box, overlayText, options)}Q\n`;
}
