/*
 * Builds a new file from chosen pages of a file that is read by ranges. The source is first
 * wrapped so that links name their pages by reference, and `copyPages`, the layers, the bookmarks
 * and the labels all read through that wrapper. The catalog entries are gathered along the way,
 * and everything is written at the end. Numbers are handed on in a chain: pages first, then
 * bookmarks from `copy.next`, and the file is finished with `bookmarks.next`.
 */
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { copyPages } from "@quorvel/pdf/files/page-copy/copyPages";
import { openRangedSource, resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { copiedPageLabels, readPageLabels } from "@quorvel/pdf/files/page-copy/pageLabels";
import { pageTreeLeaves } from "@quorvel/pdf/files/page-copy/pageTree";
import { parseLoneValue } from "@quorvel/pdf/files/page-extract/minimalPdf";
import { OTHER_XFDF_KEY } from "@quorvel/pdf/files/pageExtract";
import { MARKUP_FILE_LIMITS } from "@quorvel/pdf/files/ranged-reader/rangedReaderLimits";
import type { PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import {
  dictValue,
  isDictValue as isDict,
  isRefValue as isRef,
  nameValue,
  refValue,
} from "@quorvel/pdf/objects/syntax/pdfValue";
import { bringBookmarks } from "../bookmarks/outlineObjects";
import { copiedLayers, withHiddenLayers } from "./copiedLayers";
import { CATALOG, FIRST_PAGE, joinedParts, NewFile, PAGE_TREE } from "./newFile";
import { withOwnLinks } from "./ownLinks";

/** What the catalog of the new file takes over as it stands. */
const KEPT_ENTRIES = ["Lang", "PageLayout", "ViewerPreferences", OTHER_XFDF_KEY];

/**
 * Makes a file of chosen pages, in their order, and reads no more than they need. What the drawing holds beside its pages
 * still speaks of their old places. Its layers are shown as in the file, or all but the hidden ones that are told by their
 * ids. Null for a file that can't be read like this; fails when reading does.
 */
export async function extractPagesByRange(
  file: BlobLike,
  pages: readonly number[],
  hiddenLayers: ReadonlySet<string> | null = null,
): Promise<Uint8Array | null> {
  const opened = await openRangedSource(file, MARKUP_FILE_LIMITS);
  const root = opened?.rf.isIndexWhole ? opened.rf.trailer?.entries.get("Root") : null;
  const catalog = opened && isRef(root) ? (await opened.source.get(root.num))?.value : null;
  const tree = isDict(catalog) ? catalog.entries.get("Pages") : null;
  if (!opened || !isRef(root) || !isDict(catalog) || !isRef(tree)) return null;
  // A page can be taken once: `[0, 0]` makes a set of one for a list of two and is turned down.
  if (pages.length === 0 || new Set(pages).size < pages.length) return null;

  const { leaves } = await pageTreeLeaves(opened.source, tree);
  const source = await withOwnLinks(opened.source, catalog, leaves);
  const fields = { usedNames: new Set<string>() };
  const copy = await copyPages(source, root.num, pages, FIRST_PAGE, PAGE_TREE, { fields });
  if (!copy) return null;
  const entries = new Map<string, PdfValue>([
    ["Type", nameValue("Catalog")],
    ["Pages", refValue(PAGE_TREE)],
  ]);
  for (const key of KEPT_ENTRIES) {
    const value = await resolveValue(source, catalog.entries.get(key));
    // A reference inside such a value would still carry a number of the old file, which can belong
    // to another object here, so the entry is left out.
    if (value !== undefined && !hasReferences(value)) entries.set(key, value);
  }
  const layers = await copiedLayers(source, catalog, copy.numbers);
  if (layers) {
    // Null and an empty set differ: null keeps the states the file gives its layers, while an
    // empty set hides none, so layers that were off are shown.
    entries.set("OCProperties", hiddenLayers ? withHiddenLayers(layers, hiddenLayers, copy.numbers) : layers);
  }
  if (copy.fieldTops.length > 0) {
    const tops = copy.fieldTops.map((num) => refValue(num));
    const form = new Map<string, PdfValue>([...copy.acro, ["Fields", tops]]);
    if (copy.calculated.length > 0) form.set("CO", copy.calculated);
    entries.set("AcroForm", dictValue(form));
  }

  // Leads from a page's old object number to its new one. For `[2, 0]`, the number of the third
  // leaf goes with `leafNums[0]`, that of the first with `leafNums[1]`. This has to come after the
  // check of `copy`, because `leaves[page].num` would throw for a page that isn't there.
  const numbers = new Map(pages.map((page, index) => [leaves[page].num, copy.leafNums[index]]));
  const bringing = { pages: numbers, title: null, firstPage: FIRST_PAGE, next: copy.next };
  const bookmarks = await bringBookmarks(source, catalog, bringing);
  if (bookmarks.top) entries.set("Outlines", refValue(bookmarks.top.num));
  const labels = await readPageLabels(source, catalog);
  // The labels are made as PDF text, so they are parsed back into a value before they can stand in
  // the catalog.
  const copiedLabels = labels && parseLoneValue(new TextEncoder().encode(copiedPageLabels(labels, pages)));
  if (copiedLabels) entries.set("PageLabels", copiedLabels);

  const written = new NewFile();
  written.value(CATALOG, dictValue(entries));
  written.value(
    PAGE_TREE,
    dictValue(
      new Map<string, PdfValue>([
        ["Type", nameValue("Pages")],
        ["Kids", copy.leafNums.map((num) => refValue(num))],
        ["Count", pages.length],
      ]),
    ),
  );
  for (const object of copy.objects) written.object(object);
  // Without a top there is no `Outlines` entry that could lead to these objects, so none are
  // written.
  for (const { num, value } of bookmarks.top ? [bookmarks.top, ...bookmarks.objects] : []) written.value(num, value);
  return joinedParts(written.finish(bookmarks.next));
}

/**
 * Looks through nested lists and dictionaries. A stream counts as a reference as well, since PDF
 * allows it only as an object of its own, never inside another value.
 */
function hasReferences(value: PdfValue): boolean {
  if (Array.isArray(value)) return value.some(hasReferences);
  return (
    isRef(value) || (isDict(value) && (value.stream !== undefined || [...value.entries.values()].some(hasReferences)))
  );
}
