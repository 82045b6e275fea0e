/*
 * Reads from the page tree of a PDF, held as bytes or read in ranges, how large its pages are and
 * how they are turned. The file is opened and its tree followed to the leaves; then the entries
 * that shape a page are taken from the page itself or from what it inherits. A file that can't be
 * followed gives null, while a single page may be undefined without losing the others.
 */
import { readSheetPlace, type SheetPlace } from "@app/model/sheets/sheetWays";
import { writtenRotation } from "@quorvel/core/geometry/page";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { openMemorySource, openRangedSource, resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { pageTreeLeaves } from "@quorvel/pdf/files/page-copy/pageTree";
import { isDictValue, isRefValue } from "@quorvel/pdf/objects/syntax/pdfValue";

/** Of more pages, in a file that isn't held, it would take long to read so much. */
const MOST_PAGES = 1000;

/** How the pages of a file are stored. Null as for `pagesOfFile`. */
export async function sheetPlaces(file: Uint8Array | BlobLike): Promise<readonly (SheetPlace | undefined)[] | null> {
  const opened = await pagesOfFile(file);
  if (!opened) return null;
  const places: (SheetPlace | undefined)[] = [];
  for (const { dict, inherited } of opened.leaves) {
    // The entry and the members of its array may both be references, so both are resolved. A
    // single number becomes a list of one, which lets Rotate be read like MediaBox.
    const numbersOf = async (key: string) => {
      const value = await resolveValue(opened.source, dict.entries.get(key) ?? inherited.get(key));
      return Promise.all((Array.isArray(value) ? value : [value]).map((part) => resolveValue(opened.source, part)));
    };
    const [box, [turn], [unit]] = await Promise.all(["MediaBox", "Rotate", "UserUnit"].map(numbersOf));
    const { x1, y1, x2, y2 } = rectFromArray(box!.length < 4 ? [0, 0, 0, 0] : box!.map(Number));
    places.push(readSheetPlace([x1, y1, x2, y2, writtenRotation(Number(turn ?? 0)), Number(unit ?? 1)]));
  }
  return places;
}

/** Null for a file that can't be read that way. */
export async function pagesOfFile(file: Uint8Array | BlobLike) {
  const opened = file instanceof Uint8Array ? openMemorySource(file) : await openRangedSource(file);
  const trailer = opened && ("pdf" in opened ? opened.pdf : opened.rf).trailer;
  if (!opened || !trailer) return null;
  const { source } = opened;
  const catalogue = await resolveValue(source, trailer.entries.get("Root"));
  const trunk = isDictValue(catalogue) ? catalogue.entries.get("Pages") : undefined;
  if (!isRefValue(trunk)) return null;
  const { leaves } = await pageTreeLeaves(source, trunk);
  // 1000 pages still give their leaves, 1001 give null.
  return leaves.length > MOST_PAGES ? null : { source, leaves };
}
