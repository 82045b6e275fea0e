/*
 * Finds out what each sheet of one side is called, from its title block, its bookmarks and its
 * page labels. Labels are read once for the whole drawing, then the pages are gone through in
 * order, with progress reported and pauses in between. Results are indexed by page, counted from
 * 0, so entry 4 belongs to the fifth page.
 */
import { readPageLabelRanges } from "@app/adapter/documents/readers/pageLabelRanges";
import { readSheetTitleBlock } from "@app/adapter/documents/readers/sheetTitleBlock";
import { readBookmarks } from "@app/commands/drawing-set/open-set/readBookmarks";
import { bookmarksInOrder } from "@app/model/drawing-set/set-file/sheetGuesses";
import type { IssuedSheet } from "@app/model/sheets/sheetPairs";
import type { TitleBlockRegion } from "@app/model/sheets/title-blocks/regions";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { hasCustomLabels, pageLabels } from "@quorvel/editing/pages/sequence/labelTexts";
import { blobByteReader, bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import type { ComparedSide } from "./comparedSide";

/** What a sheet is called, and where on it that was read. */
export interface SheetFacts extends IssuedSheet {
  readonly region: TitleBlockRegion | null;
}

const MAX_PAGES = 2000;
const MAX_LABEL = 160;
const SLICE_MS = 25;

const UNKNOWN: SheetFacts = { number: null, title: null, label: null, region: null };

/** Null for a drawing with too many pages. A sheet that can't be read has no name. */
export async function readSheetFacts(
  side: ComparedSide,
  onProgress: (done: number, count: number) => void,
  signal?: AbortSignal,
): Promise<readonly SheetFacts[] | null> {
  const { backend } = side;
  const { pageCount } = backend;
  if (pageCount > MAX_PAGES) return null;
  const labels = await readLabels(side);
  const pause = pauseEvery(SLICE_MS);
  const sheets: SheetFacts[] = [];
  for (let page = 0; page < pageCount; page++) {
    // Checked before each page, so an abort rejects the call and no partial list is returned.
    signal?.throwIfAborted();
    onProgress(page, pageCount);
    const found = (await readSheetTitleBlock(backend, page)) ?? UNKNOWN;
    const { width, height } = readerSpace(backend.geometry(page));
    // The label comes after the spread, so it replaces whatever label the title block result
    // carries.
    sheets.push({ ...found, label: labels[page] ?? null, size: { width, height } });
    await pause();
  }
  // The loop reports only pages already done, at most pageCount - 1, so the full count needs this
  // last call.
  onProgress(pageCount, pageCount);
  return sheets;
}

/** The bookmark that leads to a page, else its label if that says more than its number. */
async function readLabels({ backend, content }: ComparedSide): Promise<readonly (string | null)[]> {
  // Unreadable bookmarks count as none; the page labels can still give names.
  const outline = await readBookmarks(backend).catch(() => []);
  const titles = new Map<number, string>();
  for (const { title, dest } of bookmarksInOrder(outline)) {
    const page = dest?.page;
    // The first bookmark with a visible title wins; later ones to the same page are ignored.
    if (page !== undefined && !titles.has(page) && title.trim()) titles.set(page, title.trim().slice(0, MAX_LABEL));
  }
  const reader =
    content instanceof Uint8Array
      ? await RangedPdfReader.open(blobByteReader(bytesAsBlob(content))).catch(() => null)
      : await backend.rangedObjects();
  // Without a reader, or when reading fails, file is empty and the labels are made from no ranges.
  const file = await reader
    ?.markupFile({ from: 0, to: 1 }, { catalogKeys: ["PageLabels"], leavesMarkups: true })
    .catch(() => null);
  const labels = pageLabels(backend.pageCount, file ? await readPageLabelRanges(file.bytes) : []);
  const areCustom = hasCustomLabels(labels);
  // Plain labels give null, so a page without a bookmark has no label then.
  return labels.map((label, page) => titles.get(page) ?? (areCustom ? label.slice(0, MAX_LABEL) : null));
}
