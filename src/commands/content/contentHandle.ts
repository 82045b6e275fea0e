import { hiddenPdfLayers } from "@app/drawings/exporting/pdfCopies";
import type { PdfLayer } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { assertInFront, DrawingLeftError, frontDrawing } from "@app/state/drawing/front";
import { engineFor, engineInFront, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { rectContainsPoint, rectFromPoints } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PathObject, PictureObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { JpegCodec } from "@quorvel/editing/content/pictures/samples/decodedPicture";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { bytesForEdit } from "../pages/command-frame/drawingBytes";
import { scanCodec } from "./scanCodec";

/** The drawing in front, loaded once for all that reads or changes what its pages show. */
interface LoadedContent {
  /** The very bytes that were loaded. */
  readonly bytes: Uint8Array;
  readonly document: PDFDocument;
  readonly objects: Map<PageIndex, readonly (TextBlock | PictureObject)[]>;
  readonly paths: Map<PageIndex, readonly PathObject[]>;
  /** Pages whose list of lines was cut short. */
  readonly partial: Set<PageIndex>;
  /** The places of all letters, those that aren't seen as well. */
  readonly letters: Map<PageIndex, readonly Quad[]>;
  readonly hidden: Map<PageIndex, HiddenContent>;
}

/** What hidden layers keep from being seen on a page. */
interface HiddenContent {
  /** As they were then. */
  readonly layers: readonly PdfLayer[];
  /** The operations that draw nothing. */
  readonly places: ReadonlySet<number>;
  /** What is left of each list of the page: every move of the pointer asks for it. */
  readonly seen: Map<readonly unknown[], readonly unknown[]>;
}

/** Large, and needed only by those who edit what a page shows. */
const listings = () =>
  Promise.all([
    import("@quorvel/text/editing/text-blocks"),
    import("@quorvel/editing/content/objects/path-listing/pagePaths"),
    import("@quorvel/editing/content/geometry/pageQueries"),
    import("@quorvel/editing/content/objects/hiddenPlaces"),
  ]);
type Listings = Awaited<ReturnType<typeof listings>>;

let loaded: LoadedContent | null = null;
let loading: { readonly bytes: Uint8Array; readonly content: Promise<LoadedContent> } | null = null;
let listing: Listings | null = null;

/** The drawing in front as it is now, for reading. Fails with "no drawing is open" when there is none. */
export async function openContentHandle(): Promise<PDFDocument> {
  const drawing = frontDrawing();
  await engineFor(drawing).settleBackgroundWork();
  assertInFront(drawing);
  if (loaded && isCurrent(loaded)) return loaded.document;
  const bytes = await engineFor(drawing).readDocumentBytes();
  if (!bytes) throw new Error("no drawing is open");
  return (await load(bytes)).document;
}

/**
 * As `openContentHandle`, for a command that changes it, with all that was typed. To be called inside the command's
 * turn.
 */
export async function openContentForEdit(): Promise<PDFDocument> {
  return (await load(await bytesForEdit())).document;
}

async function load(bytes: Uint8Array): Promise<LoadedContent> {
  while (loading && loading.bytes !== bytes) await loading.content.catch(() => {}); // another drawing's, by now
  if (loaded?.bytes === bytes) return loaded;
  if (loading) return loading.content;
  const content = loadContent(bytes);
  loading = { bytes, content };
  try {
    loaded = await content;
    return loaded;
  } finally {
    if (loading?.content === content) loading = null;
  }
}

async function loadContent(bytes: Uint8Array): Promise<LoadedContent> {
  const [{ loadPdf }, lists] = await Promise.all([import("@quorvel/editing/pages/frame/loadAndSavePdf"), listings()]);
  listing = lists;
  const document = await loadPdf(bytes);
  await fetchNeededCMaps(document).catch(() => {}); // its text is read as far as it goes
  return contentOf(bytes, document);
}

function contentOf(bytes: Uint8Array, document: PDFDocument): LoadedContent {
  const lists = { objects: new Map(), paths: new Map(), partial: new Set<PageIndex>(), letters: new Map() };
  return { bytes, document, ...lists, hidden: new Map() };
}

/** A command has written these bytes from the document: the next one goes on with it. */
export function keepContentHandle(bytes: Uint8Array, document: PDFDocument): void {
  loaded = engineInFront().isDocumentBytes(bytes) ? contentOf(bytes, document) : null;
}

/** The loaded copy may not be what the drawing is. */
export function dropContentHandle(): void {
  loaded = null;
}

function isCurrent({ bytes }: LoadedContent): boolean {
  const held = engineInFront().documentBytes();
  return held ? held === bytes : engineInFront().isDocumentBytes(bytes);
}

/** The texts and pictures that are seen on a page, in drawing order. Null while they are read; the page's overlay is drawn again after that. */
export function pageObjectsFor(page: PageIndex): readonly (TextBlock | PictureObject)[] | null {
  const ready = engineInFront().hasBackgroundWork() ? null : currentContent();
  if (!ready) {
    openContentHandle().then(
      () => redrawPageOverlay(page),
      (error) => {
        // Nobody asked for this: the next drawing is read when its pages are drawn.
        if (!(error instanceof DrawingLeftError)) reportEngineFailure("Reading the page", error);
      },
    );
    return null;
  }
  const { objects, document } = ready.content;
  return onlySeen(
    ready,
    page,
    listed(objects, page, () => ready.listing[0].listTextBlocks(document, page)),
  );
}

/** What is seen on a page that is drawn with lines. Null while the drawing isn't loaded: see `loadPagePaths`. */
export function pagePathsFor(page: PageIndex): readonly PathObject[] | null {
  const ready = engineInFront().hasBackgroundWork() ? null : currentContent();
  if (!ready) return null;
  const { document, paths, partial } = ready.content;
  const all = listed(paths, page, () => {
    const found = ready.listing[1].listPagePaths(document, page);
    if (found.partial) {
      partial.add(page);
      queueMicrotask(() =>
        showToast(
          "The list of lines on this page is partial: reading stopped early, so some lines may not be selectable.",
        ),
      );
    }
    return found.paths;
  });
  return onlySeen(ready, page, all);
}

/** Adds the lines of an area to the list of a page that has more of them than were read. */
export function addPathsIn(page: PageIndex, area: Rect): void {
  const ready = currentContent();
  if (!ready?.content.partial.has(page)) return;
  const { document, paths } = ready.content;
  const known = paths.get(page) ?? [];
  const ids = new Set(known.map(({ id }) => id));
  const found = ready.listing[1].listPagePaths(document, page, { region: area }).paths;
  paths.set(page, [...known, ...found.filter(({ id }) => !ids.has(id))]);
}

/** Null when the drawing can't be read, which the person is told. */
export async function loadPagePaths(page: PageIndex): Promise<readonly PathObject[] | null> {
  try {
    await openContentHandle();
    return pagePathsFor(page);
  } catch (error) {
    reportEngineFailure("Reading the page", error);
    return null;
  }
}

/** The line at a point of a page that was drawn last. */
export function pathAt(page: PageIndex, point: Point, tolerance: number): PathObject | null {
  const paths = pagePathsFor(page);
  return (paths && listing?.[2].topmostPathAt(paths, point, tolerance)) ?? null;
}

/** The lines that lie wholly in an area of a page, up to so many. */
export function pathsIn(page: PageIndex, area: Rect, most: number): readonly PathObject[] {
  const paths = pagePathsFor(page);
  return (paths && listing?.[2].pathsInsideRect(paths, area, most)) ?? [];
}

/** The letters of a page that a redaction of the areas would take; none while the drawing isn't loaded. */
export function lettersIn(page: PageIndex, areas: readonly Rect[]): readonly Quad[] {
  const ready = currentContent();
  if (!ready) return [];
  const { document, letters } = ready.content;
  const { pageGlyphQuads, glyphsInRects } = ready.listing[2];
  return glyphsInRects(
    listed(letters, page, () => pageGlyphQuads(document, page)),
    areas,
  );
}

/** Whether a letter stands at a point of a page, in a form or not; false while the drawing isn't loaded. */
export function hasLetterAt(page: PageIndex, point: Point): boolean {
  const ready = currentContent();
  if (!ready) return false;
  const { document, letters } = ready.content;
  const quads = listed(letters, page, () => ready.listing[2].pageGlyphQuads(document, page));
  return quads.some((quad) => rectContainsPoint(rectFromPoints(quad), point));
}

export function pathListPartial(page: PageIndex): boolean {
  return loaded?.partial.has(page) === true;
}

interface ReadyContent {
  readonly content: LoadedContent;
  readonly listing: Listings;
}

/** Nobody can choose, or change by mistake, what stands on a hidden layer. */
function onlySeen<Item extends TextBlock | PictureObject | PathObject>(
  { content, listing }: ReadyContent,
  page: PageIndex,
  items: readonly Item[],
): readonly Item[] {
  const { pdfLayers: layers } = appStore.get();
  let hidden = content.hidden.get(page);
  if (hidden?.layers !== layers) {
    const ids = hiddenPdfLayers();
    if (ids.size === 0) return items;
    hidden = { layers, places: listing[3].hiddenPlaces(content.document, page, ids), seen: new Map() };
    content.hidden.set(page, hidden);
  }
  const { places, seen } = hidden;
  const left = seen.get(items) ?? items.filter((item) => !places.has(placeOf(item)));
  seen.set(items, left);
  return left as readonly Item[];
}

/** The operation of the page's own content that draws an object; NaN for what other content draws. */
function placeOf(object: TextBlock | PictureObject | PathObject): number {
  return Number.parseInt(("runs" in object ? object.runs[0]! : object).id.slice(1), 10);
}

function currentContent(): ReadyContent | null {
  return loaded && listing && isCurrent(loaded) ? { content: loaded, listing } : null;
}

/** A page that can't be read counts as empty, and is complained about once. */
function listed<Item>(lists: Map<PageIndex, readonly Item[]>, page: PageIndex, read: () => readonly Item[]) {
  const known = lists.get(page);
  if (known) return known;
  let items: readonly Item[] = [];
  try {
    items = read();
  } catch (error) {
    reportEngineFailure("Reading the page", error);
  }
  lists.set(page, items);
  return items;
}

/** Has what the tools draw over a page drawn again. */
export function redrawPageOverlay(page: PageIndex): void {
  engineInFront().engineHandles()?.viewer.markup.overlayChanged(page);
}

/** CMap files that were accepted since the page started. */
const fetched = new Set<string>();

/** Fetches the character maps that the drawing's fonts name, as far as they are there. */
export async function fetchNeededCMaps(document: PDFDocument): Promise<void> {
  const { listNeededCMaps, registerDocumentCMap } = await import("@quorvel/editing/pages/content/font-metrics/cmaps");
  const needed = listNeededCMaps(document);
  if (needed.length === 0) return;
  const [{ cMapLoader, cmapBaseUrl }, { addCMapFile, cidCMapUnicode }] = await Promise.all([
    import("@quorvel/viewer/document/opening/dataFolders"),
    import("@quorvel/fonts/pdf-fonts/cmaps"),
  ]);
  const address = cmapBaseUrl();
  if (!address) return;
  const fetchFile = cMapLoader(address);
  const isThere = async (name: string) => {
    if (fetched.has(name)) return true;
    const bytes = await fetchFile(name).catch(() => null);
    if (!bytes || !addCMapFile(name, bytes)) return false;
    fetched.add(name);
    return true;
  };
  for (const { name, ordering } of needed) {
    if (!ordering || !(await isThere(name)) || !(await isThere(`Adobe-${ordering}-UCS2`))) continue;
    const tables = cidCMapUnicode(name, ordering);
    if (tables) registerDocumentCMap(document, name, tables);
  }
}

/** Reads pictures: JPEG with the browser's own decoder, the rest with those of the renderer. */
export const jpegCodec: JpegCodec = {
  ...scanCodec,
  async decodeJpeg(bytes) {
    const picture = await createImageBitmap(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: "image/jpeg" }));
    const { width, height } = picture;
    const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
    if (!context) throw new Error("the browser has no room for the picture");
    context.drawImage(picture, 0, 0);
    picture.close();
    const { data: samples } = context.getImageData(0, 0, width, height);
    const data = new Uint8Array(width * height * 3);
    for (let pixel = 0, at = 0; at < data.length; pixel += 4) {
      data[at++] = samples[pixel];
      data[at++] = samples[pixel + 1];
      data[at++] = samples[pixel + 2];
    }
    return { width, height, components: 3, data };
  },
};

/** Throws when the drawing's password keeps what the pages show as it is. */
export function assertContentUnlocked(): void {
  if (frontDrawing()?.lock?.allows("modify") === false) {
    throw new Error("This drawing's password does not allow changing what its pages show.");
  }
}
