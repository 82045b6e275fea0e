/** Articles as PDF keeps them: threads, each a ring of boxes on pages. */
import type { Article } from "@app/state/engine-access/hooks/interfaceHooks";
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { arrayEntry, textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import {
  type PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRef,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { MAX_TITLE_CHARS } from "./articleBuilder";

export type ArticlePart = Article["beads"][number];

/**
 * Reading passes over what lies beyond this number; adding refuses to go beyond it.
 */
const MAX_ARTICLES = 200;
/** Of all articles that are read, and of a new one. */
const MAX_PARTS = 2000;
/**
 * Coordinates must stay below this in size, whether they are read or newly written.
 */
const MAX_COORDINATE = 10_000_000;

const [THREADS, NEXT, PAGE] = ["Threads", "N", "P"].map((key) => PDFName.of(key));

/**
 * Entries that are no dictionary and threads without a usable box are dropped. A title made up
 * here still counts the stored place, so dropped entries leave gaps: the fourth entry is "Article
 * 4" even if only one came before it.
 */
export async function readArticles(bytes: Uint8Array): Promise<Article[]> {
  const document = await loadPdf(bytes);
  // One reader serves all threads, because its count of steps has to bound the whole file.
  const reader = new PartReader(document);
  const threads = arrayEntry(document.catalog, "Threads")?.asArray() ?? [];
  return threads.slice(0, MAX_ARTICLES).flatMap((stored, place) => {
    const thread = document.context.lookup(stored);
    if (!(thread instanceof PDFDict)) return [];
    const info = dictEntry(thread, "I");
    // A title of blanks is "" after trimming, so `||` is needed here to reach the fallback; `??`
    // would keep it.
    const title = (info && textEntry(info, "Title"))?.trim().slice(0, MAX_TITLE_CHARS) || `Article ${place + 1}`;
    const beads = reader.partsFrom(thread.get(PDFName.of("F")));
    return beads.length > 0 ? [{ title, beads }] : [];
  });
}

class PartReader {
  readonly #pages: ReadonlyMap<PDFObject, number>;
  #stepsLeft = MAX_PARTS;

  constructor(private readonly document: PDFDocument) {
    // A page is found by the identical reference object, not by an equal one, so this relies on
    // the library giving one object for each reference.
    this.#pages = new Map(document.getPages().map(({ ref }, index) => [ref, index]));
  }

  /** Follows a ring until it comes back to a box that it had, or ends. */
  partsFrom(first: PDFObject | undefined): ArticlePart[] {
    const parts: ArticlePart[] = [];
    const seen = new Set<PDFObject>();
    for (let next = first; next && this.#stepsLeft > 0; ) {
      // Counted before the checks, so boxes that are dropped and the visit that closes the ring
      // use up steps too.
      this.#stepsLeft--;
      const bead = this.document.context.lookup(next);
      if (seen.has(next) || !(bead instanceof PDFDict)) break;
      seen.add(next);
      // Without a page entry the box itself is looked up, which is no key of the map. Such a box
      // is left out, but the ring is still followed past it.
      const page = this.#pages.get(bead.get(PAGE) ?? bead);
      const rect = boxIn(arrayEntry(bead, "R"));
      if (page !== undefined && rect) parts.push({ page, rect });
      // A box stored directly, not by reference, ends the walk after it was read.
      next = next instanceof PDFRef ? bead.get(NEXT) : undefined;
    }
    return parts;
  }
}

function boxIn(list: PDFArray | null): Rect | null {
  // Each number is looked up by index, as it may be a reference itself.
  const corners = list?.asArray().map((_, index) => list.lookup(index)) ?? [];
  const [x1, y1, x2, y2] = corners.map((corner) => (corner instanceof PDFNumber ? corner.asNumber() : Number.NaN));
  const rect = rectFromTwoPoints({ x: x1, y: y1 }, { x: x2, y: y2 });
  return corners.length === 4 && hasArea(rect) ? rect : null;
}

function hasArea(rect: Rect): boolean {
  // Comparisons with NaN are false, so corners that are no numbers fail here, as do infinite ones.
  const isInRange = [rect.x1, rect.y1, rect.x2, rect.y2].every((value) => Math.abs(value) < MAX_COORDINATE);
  return isInRange && rectWidth(rect) > 0 && rectHeight(rect) > 0;
}

/** Gives the file with a new article. Fails with a sentence. */
export async function addArticle(bytes: Uint8Array, title: string, parts: readonly ArticlePart[]): Promise<Uint8Array> {
  const name = title.trim().slice(0, MAX_TITLE_CHARS);
  if (!name) throw new Error("An article needs a title.");
  if (parts.length === 0) throw new Error("An article needs at least one box.");
  if (parts.length > MAX_PARTS) throw new Error(`An article can have at most ${MAX_PARTS} boxes.`);
  const document = await loadPdf(bytes);
  const { catalog, context } = document;
  const pages = document.getPages();
  // All parts are checked before the document is changed. Pages count from 0 here and from 1 in
  // the message: index 3 is named as page 4.
  for (const { page, rect } of parts) {
    if (!pages[page]) throw new Error(`The page ${page + 1} is not in this drawing.`);
    if (!hasArea(rect)) throw new Error("An article box needs an area.");
  }
  const threads = arrayEntry(catalog, "Threads")?.asArray() ?? [];
  if (threads.length >= MAX_ARTICLES) throw new Error(`A drawing can have at most ${MAX_ARTICLES} articles.`);

  // The thread and its boxes point to one another, so all references are reserved before the first
  // object is made.
  const thread = context.nextRef();
  const beads = parts.map(() => context.nextRef());
  for (const [place, { page, rect }] of parts.entries()) {
    // N leads to the next box and V to the one before. Of three boxes, the last has N at place 0
    // and the first has V at place 2, through `at(-1)`. A single box points to itself both ways.
    const bead = context.obj({
      ...{ Type: "Bead", T: thread, P: pages[page].ref, R: [rect.x1, rect.y1, rect.x2, rect.y2] },
      ...{ N: beads[(place + 1) % beads.length], V: beads.at(place - 1) },
    });
    context.assign(beads[place], bead);
    const { node } = pages[page];
    // The page's list is read anew for each box, so two boxes on one page both stay in it, after
    // those that were there.
    node.set(PDFName.of("B"), context.obj([...(arrayEntry(node, "B")?.asArray() ?? []), beads[place]]));
  }
  context.assign(thread, context.obj({ Type: "Thread", F: beads[0], I: { Title: textString(name) } }));
  catalog.set(THREADS, context.obj([...threads, thread]));
  return savePdf(document);
}
