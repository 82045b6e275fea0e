/*
 * Asks a ranged reader for a file with the wanted pages and reads annotations and appearances from
 * its bytes. Both are narrowed to the same pages, and markups that have an appearance but no
 * own-look entry are stamped. A failure gives null, which sets it apart from pages without
 * markups, whose lists are empty.
 */
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { KeptAppearance } from "@quorvel/annotations/pdf/reading/keptAppearance";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { OTHER_XFDF_KEY } from "@quorvel/pdf/files/pageExtract";
import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { stampOwnLook } from "./ownLook";
import { loadTextFonts } from "./textMeasuring";

export interface RangeMarkups {
  readonly annotations: readonly Annotation[];
  readonly appearances: readonly KeptAppearance[];
  /** Bytes read for them. */
  readonly fetched: number;
  /** False when something was left out. */
  readonly complete: boolean;
}

/** The markups of the pages from `from` up to `to`, which isn't one of them. Null when they can't be read. */
export async function readRangeMarkups(
  reader: RangedPdfReader,
  from: PageIndex,
  to: PageIndex,
  backend: Pick<PdfDocument, "pageCount" | "geometry">,
): Promise<RangeMarkups | null> {
  try {
    const file = await reader.markupFile({ from, to }, { catalogKeys: [OTHER_XFDF_KEY] });
    if (!file) return null;
    const { fetched, complete } = file;
    const { readPdfAnnotations } = await import("@quorvel/annotations/pdf/reading/readPdfAnnotations");
    const read = await readPdfAnnotations(file.bytes);
    if (!read.xfdf) return { annotations: [], appearances: [], fetched, complete };
    // The end is capped by the page count: 10 up to 14 in a drawing of 12 pages keeps 10 and 11.
    const isAskedFor = ({ page }: { readonly page: PageIndex }) =>
      page >= from && page < Math.min(to, backend.pageCount);
    // Asked while the XFDF is read, before the filter, so it must also answer for pages past the
    // end, for which no geometry is requested.
    const userUnitOf = (page: PageIndex) => (page < backend.pageCount ? backend.geometry(page).userUnit : 1);
    const found = readXfdf(read.xfdf, { userUnitOf }).annotations.filter(isAskedFor);
    // Waits for the fonts of free texts before the markups are handed on. A font that fails to
    // load, or takes too long, doesn't fail the read.
    await loadTextFonts(found.flatMap((markup) => (markup.type === "freetext" ? [markup.font] : [])));
    const appearances = read.appearances.filter(isAskedFor);
    const pictured = new Set(appearances.map(({ id }) => id));
    const isUnstamped = ({ id, data }: Annotation) => pictured.has(id) && data[MARKUP_DATA_KEYS.ownLook] === undefined;
    const annotations = found.map((markup) => (isUnstamped(markup) ? stampOwnLook(markup) : markup));
    return { annotations, appearances, fetched, complete };
  } catch (error) {
    console.warn("the markups of the pages could not be read by range", error);
    return null;
  }
}
