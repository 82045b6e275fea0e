import type { PageGeometry } from "@quorvel/core/geometry";
import type { PdfObjects } from "@quorvel/pdf/objects/reader";
import type { RendererDocument, RendererPage } from "../renderer/types";
import { pageGeometries, readPageEntries, sameGeometry } from "./pageGeometry";

/** What is known of a drawing's pages when it opens. */
export interface FirstPages {
  /** Those that the renderer has read: the first few, or all. */
  readonly pages: readonly RendererPage[];
  /** Of all pages. */
  readonly geometry: readonly PageGeometry[];
}

const EAGER_PAGES = 4;
const READS_AT_ONCE = 512;

/**
 * Reads as few pages as will do. Where the file's own page tree tells the size of the first pages as the renderer does,
 * it is believed for the others too; else the renderer reads them all.
 */
export async function readFirstPages(
  document: RendererDocument,
  objects: PdfObjects | null,
  eagerPages = EAGER_PAGES,
): Promise<FirstPages> {
  const count = document.numPages;
  const eager = Math.max(1, Math.floor(Math.min(eagerPages, count)));
  const entries = objects && eager < count ? await readPageEntries(objects, count) : null;
  if (entries) {
    const pages = await readRange(document, 0, eager);
    const certain = await pageGeometries(pages, objects);
    const geometry = await pageGeometries(entries, objects);
    if (certain.every((page, index) => sameGeometry(page, geometry[index]))) {
      return { pages, geometry: [...certain, ...geometry.slice(eager)] };
    }
  }
  const pages: RendererPage[] = [];
  while (pages.length < count) {
    pages.push(...(await readRange(document, pages.length, Math.min(pages.length + READS_AT_ONCE, count))));
  }
  return { pages, geometry: await pageGeometries(pages, objects) };
}

function readRange(document: RendererDocument, from: number, to: number): Promise<RendererPage[]> {
  return Promise.all(Array.from({ length: to - from }, (_, index) => document.getPage(from + index + 1)));
}
