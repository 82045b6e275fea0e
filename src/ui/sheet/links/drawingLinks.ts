import { hiddenWidgetIds } from "@app/adapter/form-fields/hiddenWidgets";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectsEqual } from "@quorvel/core/geometry/rect";
import { type LinkRecord, linkFromXfdf } from "@quorvel/core/links/linkRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { dropRepeatedPdfLinks } from "@quorvel/viewer/navigation/linkTargets";
import { type LinkDocument, readPageLinks } from "@quorvel/viewer/navigation/pageLinks";

interface LinkPlace {
  /** Of the link markup. */
  readonly id: string;
  /** The page's name, which goes with it wherever it is moved. */
  readonly pageId: string | undefined;
  readonly rect: Rect;
}

/**
 * Where the link markups lay that came with each drawing's file. What the file itself shows there is theirs, and mustn't
 * come back when they are changed or removed.
 */
const broughtAlong = new WeakMap<AnnotationStore, readonly LinkPlace[]>();
/** In page units: a link that is written and read again moves by less. */
const SAME_PLACE = 0.6;

/**
 * The links of a drawing while it is in front: those of its file, read page by page when they are first wanted, and
 * those among its markups.
 */
export class DrawingLinks {
  #ofFile = new Map<PageIndex, readonly LinkRecord[]>();
  #reading = new Map<PageIndex, Promise<void>>();
  #ofMarkups: readonly LinkRecord[] = [];
  /** Pages no longer stand as in the file. */
  #isReordered = false;

  constructor(
    private readonly backend: PdfDocument,
    private readonly drawing: Pick<Drawing, "store" | "pageIds"> | null,
  ) {
    this.#readMarkups();
  }

  /** In the order in which they are drawn and hit. */
  onPage(page: PageIndex): readonly LinkRecord[] {
    const hidden = hiddenWidgetIds();
    const markups = this.#ofMarkups.filter((link) => link.page === page);
    const ofFile = (this.#ofFile.get(page) ?? []).filter(({ id }) => !hidden.has(id));
    const pageId = this.drawing?.pageIds[page];
    const known = this.#broughtAlong.filter((place) => place.pageId === pageId);
    const others = ofFile.filter(({ rect }) => !known.some((place) => rectsEqual(place.rect, rect, SAME_PLACE)));
    return [...dropRepeatedPdfLinks(others, markups), ...markups];
  }

  find(id: string): LinkRecord | null {
    return [...this.#ofMarkups, ...[...this.#ofFile.values()].flat()].find((link) => link.id === id) ?? null;
  }

  /** Reads the file's links on a page, once. A page that can't be read has none. */
  load(page: PageIndex): Promise<void> {
    if (this.#ofFile.has(page)) return Promise.resolve();
    const running = this.#reading.get(page);
    if (running) return running;
    // Pages may move while one is read: then the answer goes to nobody.
    const [links, reads] = [this.#ofFile, this.#reading];
    const reading = readPageLinks(linkDocumentOf(this.backend, this.#isReordered), page)
      .catch(() => [])
      .then((found) => {
        links.set(page, found);
        reads.delete(page);
      });
    reads.set(page, reading);
    return reading;
  }

  pagesMoved(): void {
    this.#isReordered = true;
    this.#ofFile = new Map();
    this.#reading = new Map();
  }

  /** Tells whether links among the markups changed. */
  markupsChanged({ added, modified, removed, origin }: StoreChange): boolean {
    const mayLink = ({ type }: Annotation) => type === "unknown";
    if (!added.some(mayLink) && !removed.some(mayLink) && !modified.some(({ after }) => mayLink(after))) return false;
    if (origin === "import" && this.drawing) {
      const { store, pageIds } = this.drawing;
      const known = this.#broughtAlong;
      const knownIds = new Set(known.map(({ id }) => id));
      // Those that are known already have only moved with their pages.
      const found = [...added, ...modified.map(({ after }) => after)]
        .flatMap(linksOf)
        .filter(({ id }) => !knownIds.has(id));
      const places = found.map(({ id, page, rect }): LinkPlace => ({ id, pageId: pageIds[page], rect }));
      broughtAlong.set(store, [...known, ...places]);
    }
    this.#readMarkups();
    return true;
  }

  get #broughtAlong(): readonly LinkPlace[] {
    return (this.drawing && broughtAlong.get(this.drawing.store)) ?? [];
  }

  #readMarkups(): void {
    this.#ofMarkups = this.drawing?.store.all().flatMap(linksOf) ?? [];
  }
}

function linksOf(markup: Annotation): readonly LinkRecord[] {
  const link = markup.type === "unknown" ? linkFromXfdf(markup.element) : null;
  return link ? [{ ...link, id: markup.id, page: markup.page }] : [];
}

/** The drawing as links are read of it, with its pages in their present order. */
function linkDocumentOf(backend: PdfDocument, isReordered: boolean): LinkDocument {
  const { rendererDocument } = backend;
  return {
    numPages: backend.pageCount,
    getPage: async (number) => (await backend.readPage(number - 1)) ?? { getAnnotations: async () => [] },
    getDestination: (name) => rendererDocument.getDestination(name),
    async getPageIndex(reference) {
      const place = await rendererDocument.getPageIndex(reference);
      return isReordered ? presentPlace(backend, reference.num, place) : place;
    },
  };
}

/** Where a page of the file stands now. Most are still near their old place. */
async function presentPlace(backend: PdfDocument, object: number, before: PageIndex): Promise<PageIndex> {
  const { pageCount } = backend;
  for (let way = 0; way < Math.max(pageCount, before + 1); way++) {
    for (const place of [before - way, before + way]) {
      if (place < 0 || place >= pageCount) continue;
      if ((await backend.readPage(place))?.ref?.num === object) return place;
    }
  }
  throw new Error("the page was removed");
}
