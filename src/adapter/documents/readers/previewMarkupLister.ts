/*
 * Reads the markups of a few pages round those looked at, hands them to the viewer's markup layer
 * and reports them to the host. Reads form one promise chain and fill maps by page and by markup
 * id, from which the layer's pictures and source are set anew after each read. The pages looked at
 * are noted at once, apart from the reads, and decide what a search covers. Results that arrive
 * after disposal, or once the host is no longer alive, are dropped.
 */
import { measureOverlayItems } from "@quorvel/annotations/measuring/takeoff/measureOverlay";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { KeptAppearance } from "@quorvel/annotations/pdf/reading/keptAppearance";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { hasCustomLabels, pageLabels } from "@quorvel/editing/pages/sequence/labelTexts";
import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import type { SearchHit } from "@quorvel/text/search/searchHit";
import { PageSearch } from "@quorvel/text/search/text-search/pageSearch";
import type { SearchOptions } from "@quorvel/text/search/text-search/searchOptions";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { awaitFirstPaint } from "../lifecycle/awaitFirstPaint";
import { OwnLookCache } from "./ownLookPictures";
import { readRangeMarkups } from "./rangeMarkups";

const MAX_PAGES = 400;

/** What the lister needs of the preview, and whom it tells. */
export interface PreviewHost {
  readonly backend: PdfDocument;
  readonly viewer: PdfViewer;
  /** Reads the file by ranges; null when that can't be done. */
  openReader(): Promise<RangedPdfReader | null>;
  /** The markup as its layer draws it; null leaves it out. */
  display(markup: Annotation, isOwnLook: boolean): Annotation | null;
  /** The markup with its label in the current units. */
  reformat(markup: Annotation): Annotation;
  /** The preview is still the one that is shown. */
  alive(): boolean;
  /**
   * Gets the whole list so far in page order, not only the markups of the last read.
   */
  listed?(markups: readonly Annotation[]): void;
  /**
   * Without this callback the labels aren't read at all.
   */
  labels?(labels: readonly string[]): void;
}

const FIRST_PAGES = 4;
const FIRST_PAINT_MS = 20_000;

/** Shows and lists the markups of a drawing that is still on its way, a few pages at a time round those looked at. */
export class PreviewMarkupLister {
  /**
   * A page that was read has an entry even when it has no markups, which is how `#read` knows to
   * leave it out.
   */
  readonly #markups = new Map<PageIndex, readonly Annotation[]>();
  readonly #appearances = new Map<string, KeptAppearance>();
  /**
   * Pages that were looked at, whether or not their markups have been read.
   */
  readonly #seen = new Set<PageIndex>();
  #reader: Promise<RangedPdfReader | null> | null = null;
  /** One read after the other. */
  #reading: Promise<void> = Promise.resolve();
  #looks: OwnLookCache | null = null;
  #texts: PageTextCache | null = null;
  #stopFollowing = () => {};
  #isDisposed = false;
  /** Bytes read so far. */
  fetched = 0;

  constructor(private readonly host: PreviewHost) {}

  /** How many markups were read. */
  get count(): number {
    return this.#all().length;
  }

  start(): void {
    const { backend, viewer } = this.host;
    const first = Math.min(FIRST_PAGES, backend.pageCount);
    this.#see(0, first);
    // Page changes that come meanwhile queue behind this work, so their reads also wait for the
    // first paint. The labels come last, so they don't hold up the first markups.
    this.#queue(async () => {
      await awaitFirstPaint(viewer, FIRST_PAINT_MS);
      await this.#read(0, first);
      await this.#readLabels();
    });
    this.#stopFollowing = viewer.events.on("page-changed", ({ page }) => {
      // One page before and two after, with the end left out: page 9 of 12 gives 8 up to 12, so
      // pages 8 to 11.
      const [from, to] = [Math.max(0, page - 1), Math.min(backend.pageCount, page + 3)];
      this.#see(from, to);
      this.#queue(() => this.#read(from, to));
    });
  }

  /** In the pages seen so far. */
  search(query: string, options: SearchOptions): Promise<SearchHit[]> {
    this.#texts ??= new PageTextCache(this.host.backend);
    // The set keeps the order in which pages were visited; sorting makes the hits come in page
    // order.
    const pages = [...this.#seen].sort((a, b) => a - b);
    return searchPreviewPages(this.#texts, pages, query, options, () => this.#isCurrent());
  }

  dispose(): void {
    if (this.#isDisposed) return;
    // Set before the rest, so that a read still under way finds `#isCurrent` false and doesn't
    // fill the maps or the layer again.
    this.#isDisposed = true;
    this.#stopFollowing();
    this.#looks?.dispose();
    const { markup } = this.host.viewer;
    markup.setPictures(null);
    // An empty source takes the place of the one whose closures hold this lister and its picture
    // cache.
    markup.setSource({ annotationsOn: () => [] });
    this.#markups.clear();
  }

  #isCurrent(): boolean {
    return !this.#isDisposed && this.host.alive();
  }

  #see(from: PageIndex, to: PageIndex): void {
    for (let page = from; page < to; page++) this.#seen.add(page);
  }

  #queue(work: () => Promise<void>): void {
    // The catch is part of the chain: without it, one failed piece of work would keep all later
    // ones from running.
    this.#reading = this.#reading.then(work).catch((error) => console.warn("A preview could not be read on:", error));
  }

  async #read(first: PageIndex, end: PageIndex): Promise<void> {
    let [from, to] = [first, end];
    // Trims pages already read from both ends. With 0 to 3 read, going to page 3 asks for 2 up to
    // 6, and only 4 and 5 are fetched. A page already read in the middle is read again and
    // replaced. This relies on reads not overlapping, as the map must be up to date here.
    while (from < to && this.#markups.has(from)) from++;
    while (from < to && this.#markups.has(to - 1)) to--;
    const reader = from < to ? await this.#rangedReader() : null;
    const read = reader && this.#isCurrent() ? await readRangeMarkups(reader, from, to, this.host.backend) : null;
    // After a failed read the pages get no entry, so a later page change near them tries again.
    if (!read || !this.#isCurrent()) return;
    this.fetched += read.fetched;
    const markups = read.annotations.map((markup) => this.host.reformat(markup));
    for (let page = from; page < to; page++) {
      this.#markups.set(
        page,
        markups.filter((markup) => markup.page === page),
      );
    }
    for (const appearance of read.appearances) this.#appearances.set(appearance.id, appearance);
    this.#show();
    this.host.listed?.(this.#all());
  }

  #rangedReader(): Promise<RangedPdfReader | null> {
    // The promise is kept whatever comes of it: a reader that couldn't be opened stays null for
    // the life of this lister and isn't asked for again.
    this.#reader ??= this.#isCurrent() ? this.host.openReader().catch(() => null) : Promise.resolve(null);
    return this.#reader;
  }

  async #readLabels(): Promise<void> {
    const { backend, labels } = this.host;
    const reader = labels && this.#isCurrent() ? await this.#rangedReader() : null;
    if (!reader) return;
    try {
      // One page is enough here, since the labels hang on the catalog and not on the pages.
      const file = await reader.markupFile({ from: 0, to: 1 }, { catalogKeys: ["PageLabels"], leavesMarkups: true });
      const { readPageLabelRanges } = await import("./pageLabelRanges");
      const ranges = file ? await readPageLabelRanges(file.bytes) : [];
      const texts = pageLabels(backend.pageCount, ranges);
      // A file without ranges, or whose labels aren't custom, leaves the host's labels untouched.
      if (ranges.length > 0 && hasCustomLabels(texts) && this.#isCurrent()) this.host.labels?.(texts);
    } catch (error) {
      console.warn("the page labels could not be read by range", error);
    }
  }

  #all(): Annotation[] {
    // The map is in reading order: after a jump, pages 8 to 11 may stand before 4 to 7.
    const pages = [...this.#markups].sort(([a], [b]) => a - b);
    return pages.flatMap(([, markups]) => markups);
  }

  #show(): void {
    const { backend, viewer, display } = this.host;
    this.#looks?.dispose();
    // Markups without an appearance of their own are left out of the cache but still shown through
    // the source below.
    const found = this.#all().flatMap((markup) => {
      const appearance = this.#appearances.get(markup.id);
      return appearance ? [{ markup, appearance }] : [];
    });
    const looks = new OwnLookCache(found, {
      draw: (page, appearances, scale) => drawAppearances(backend, page, appearances, scale),
      redraw: (page) => viewer.markup.invalidate(page),
    });
    this.#looks = looks;
    viewer.markup.setPictures((markup, scale) => looks.pictureFor(markup, scale));
    viewer.markup.setSource({
      // A null from `display` becomes an empty list, which `flatMap` drops.
      annotationsOn: (page) =>
        (this.#markups.get(page) ?? []).flatMap((markup) => display(markup, looks.drawsOwnLook(markup)) ?? []),
      overlayOn: (page, unitsPerPixel) => {
        // Markups drawn with their own look get no overlay items; the rest are measured within the
        // page's crop box.
        const drawn = (this.#markups.get(page) ?? []).filter((markup) => !looks.drawsOwnLook(markup));
        return measureOverlayItems(drawn, { unitsPerPixel, bounds: backend.geometry(page).cropBox }).ops;
      },
    });
  }
}

/** For `OwnLookSources`. */
export function drawAppearances(
  backend: Pick<PdfDocument, "markupAppearances">,
  page: PageIndex,
  appearances: readonly KeptAppearance[],
  scale: number,
) {
  // The backend is asked by `pdfId`, while the lister matches appearances to markups by `id`.
  const annotations = appearances.map(({ pdfId, rect, isLayerHidden }) => ({
    id: pdfId,
    rect,
    isHidden: isLayerHidden,
  }));
  return backend.markupAppearances(page, annotations, scale);
}

/** Searches the pages that were seen so far, while `alive` says that somebody waits for it. */
export async function searchPreviewPages(
  texts: Pick<PageTextCache, "get">,
  pages: readonly PageIndex[],
  query: string,
  options: SearchOptions,
  alive: () => boolean,
  batchSize = 20,
): Promise<SearchHit[]> {
  const hits: SearchHit[] = [];
  for (const [index, page] of pages.slice(0, MAX_PAGES).entries()) {
    // With batches of 20 it pauses before the pages at index 20, 40 and so on. `alive` is asked
    // after the pause, so a search given up meanwhile stops there and returns the hits found so
    // far.
    if (index > 0 && index % batchSize === 0) await yieldToLoop();
    if (!alive()) break;
    // Each page is searched as a text of one page, whose `get` ignores the number asked for. The
    // hit therefore needs its real page put in afterwards.
    const onePage = new PageSearch({ get: () => texts.get(page) }, 1, { batchSize: 1 });
    await onePage.start(query, options, (hit) => hits.push({ ...hit, page })).done;
  }
  return hits;
}
