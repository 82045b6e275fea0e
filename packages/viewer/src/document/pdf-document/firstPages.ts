import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { DocumentOptions } from "../opening/openingOptions";
import type { RendererDocument, RendererPage } from "../renderer/rendererLibrary";
import { pageGeometries, readPageEntries, sameGeometry } from "./pageGeometry";

export interface NewDocumentOptions extends DocumentOptions {
  /** How many pages are read before the drawing counts as open. */
  readonly eagerPages?: number;
}

/** What is known of a drawing's pages when it opens. */
export interface FirstPages {
  /** Those that the renderer has read: the first few, or all. Null for one that it can't read. */
  readonly pages: readonly (RendererPage | null)[];
  /** Of all pages. */
  readonly geometry: readonly PageGeometry[];
}

const EAGER_PAGES = 4;
const READS_AT_ONCE = 512;

/**
 * Reads as few pages as will do. Where the file's own page tree tells the size of the first pages as the renderer does,
 * it is believed for the others too; else the renderer reads them all. In a file that stays ranged the others are taken
 * to be like the last of the first ones.
 */
export async function readFirstPages(
  document: RendererDocument,
  objects: PdfObjects | null,
  { eagerPages = EAGER_PAGES, staysRanged }: NewDocumentOptions,
): Promise<FirstPages> {
  const count = document.numPages;
  if (count === 0) return { pages: [], geometry: [] };
  const eager = Math.max(1, Math.floor(Math.min(eagerPages, count)));
  const entries = objects && eager < count ? await readPageEntries(objects, count) : null;
  if (entries) {
    const pages = await readRange(document, 0, eager);
    const certain = await geometryOf(document, pages, objects);
    const geometry = await pageGeometries(entries, objects);
    if (certain.every((page, index) => sameGeometry(page, geometry[index]))) {
      return { pages, geometry: [...certain, ...geometry.slice(eager)] };
    }
  }
  if (!objects && staysRanged) {
    const pages = await readRange(document, 0, eager);
    const geometry = await geometryOf(document, pages, null);
    const others = Array.from({ length: count - eager }, (_, index) => ({
      ...geometry[eager - 1],
      index: eager + index,
    }));
    return { pages, geometry: [...geometry, ...others] };
  }
  const pages: (RendererPage | null)[] = [];
  while (pages.length < count) {
    pages.push(...(await readRange(document, pages.length, Math.min(pages.length + READS_AT_ONCE, count))));
  }
  return { pages, geometry: await geometryOf(document, pages, objects) };
}

function readRange(document: RendererDocument, from: number, to: number): Promise<(RendererPage | null)[]> {
  const read = (page: number) => document.getPage(page + 1).catch(() => null);
  return Promise.all(Array.from({ length: to - from }, (_, index) => read(from + index)));
}

/** A page that can't be read is taken to be like one that can. Without any, this fails as the first one did. */
async function geometryOf(
  document: RendererDocument,
  pages: readonly (RendererPage | null)[],
  objects: PdfObjects | null,
): Promise<readonly PageGeometry[]> {
  const sound = pages.find((page) => page !== null) ?? (await document.getPage(1));
  const facts = pages.map((page) => page ?? sound);
  return pageGeometries(facts, objects);
}
