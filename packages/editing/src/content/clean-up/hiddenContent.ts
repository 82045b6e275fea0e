/*
 * Removes from a page the objects that lie outside its crop box and the texts and images under
 * opaque areas drawn later. The content is read, at most up to a limit, its items are judged by
 * their bounds, and the ids found are removed in one go. Resource names that are no longer used
 * are pruned next, and then the objects behind them can be deleted. For several pages the
 * candidates are collected first, so that the document is walked only once.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromPoints, rectsOverlap } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { ResourceScope } from "../../pages/content/font-metrics/resourceScope";
import type { RemovedContent } from "../../pages/hidden-information/sanitise/sanitise";
import { pageInfoAt } from "../../pages/sequence/pageGeometry";
import { appearancePathIdsInArea, isOnlyPainted, objectIdsInArea, paintedBounds } from "../geometry/areaQueries";
import { openPageObjects } from "../objects/page-objects/listPageObjects";
import { namesInBytes, type ScanLimits, scanContentBounds } from "../stream/boundedScan";
import { type ContentItem, FIRST_CLIPPING_MODE, type PlacedPath } from "../stream/interpreter";
import { type ContentOp, nameOperand } from "../stream/operations/contentOp";
import { isContentWhole, pageByIndex, pageContentBytes, pageResources } from "../stream/pageContents";
import { CoverGrid } from "./coverGrid";
import { drawnNames, pruneXObjectNames } from "./crop-and-unused/drawnNames";
import { paintedPatternNames, prunePatternNames } from "./crop-and-unused/paintedPatterns";
import { deleteUnreachableObjects, pageObjectRefs } from "./crop-and-unused/unreachableObjects";
import { opaqueCovers } from "./opaqueFills";

/**
 * Both kinds of removal are on unless they are switched off.
 */
export interface HiddenContentOptions {
  /** Removes what lies outside the crop box, unless it is false. */
  readonly outside?: boolean;
  /** Removes texts and pictures under rectangles that were drawn later, unless it is false. */
  readonly covered?: boolean;
  /** The caller deletes unused objects itself. */
  readonly collects?: boolean;
  /** Lower limits for how much of a page is looked at. */
  readonly bounded?: Partial<ScanLimits>;
  /**
   * Can only lower the built-in limit; negative numbers count as 0.
   */
  readonly maxItems?: number;
  /** Filled in for those who want to know how much work it was. */
  readonly work?: { coverChecks?: number };
}

export interface HiddenContentCounts extends RemovedContent {
  /** Whether the page is too large to be judged as a whole. */
  readonly bounded?: true;
}

const MAX_ITEMS = 2_000_000;

/** Takes out of a page what nobody can see. */
export function removeHiddenContent(
  document: PDFDocument,
  index: PageIndex,
  options: HiddenContentOptions = {},
  collected?: PDFRef[],
): HiddenContentCounts {
  const page = pageByIndex(document, index);
  // Content with parts that can't be had is left untouched and reported as one unread part.
  if (!isContentWhole(page)) return { outsideBox: 0, covered: 0, unread: 1 };
  const content = readBounded(document, index, options.bounded);
  const { open, rest, unreadParts } = content;
  const { ops, items } = open;
  const judged = items.slice(0, Math.min(Math.max(options.maxItems ?? MAX_ITEMS, 0), MAX_ITEMS));
  // Items beyond the limit plus those that were never parsed: of 1,000 items with a limit of 800
  // and 50 unparsed, 250 are left.
  const left = items.length - judged.length + content.unparsedItems;
  const box = pageInfoAt(page, index).cropBox;
  const scope = new ResourceScope(document, pageResources(page));
  // The covers are handed over as a function, so that they are only looked for when covered
  // content is to be removed.
  const found = judgeItems(judged, box, options, () => opaqueCovers(ops, judged, scope));
  const isOutside = (bounds: Rect) => liesOutside(bounds, box);
  // Looks for things outside the box in the forms too, which the judging of the page's own items
  // passes over.
  const inForms = options.outside === false ? null : objectIdsInArea({ ops, items: judged, scope }, isOutside);
  const inLooks = options.outside === false ? null : appearancePathIdsInArea(page, scope, isOutside);
  const outside = [
    ...found.outside,
    ...(inForms ? [...inForms.paths, ...inForms.images, ...inForms.forms, ...inForms.texts] : []),
    ...(inLooks?.paths ?? []),
  ];
  const ids = [...outside, ...found.covered];
  // Without a find, neither the content nor the resources are written.
  if (ids.length > 0) {
    // Candidates are gathered if this call deletes them or a collector was passed. A collector
    // wins over the option that says the caller deletes for itself.
    const collects = options.collects !== true || collected !== undefined;
    // Must be read before the removal and the pruning, after which the page no longer leads to the
    // objects it has dropped.
    const candidates = collects ? [...pageObjectRefs(document, page), ...(inLooks?.old ?? [])] : [];
    // What isn't read may draw with anything that it names.
    const restOps = (rest ? namesInBytes(rest) : []).flatMap(usesOfName);
    // What the page draws after the removal, with the names in the unread rest added as if each
    // were used. It only guides the pruning and isn't written to the page.
    const now = [...open.remove(ids), ...restOps];
    pruneXObjectNames(document, page, drawnNames(ops), now);
    const forms = items.flatMap((item) => (item.kind === "form" ? [item.stream] : []));
    prunePatternNames(document, page, paintedPatternNames(ops), forms, now);
    // With a collector the deletion is left to the caller, who can do it once for many pages.
    if (collected) collected.push(...candidates);
    else if (candidates.length > 0) deleteUnreachableObjects(document, candidates, document.getPages()[index].ref);
  }
  const unread = (inForms?.unread ?? 0) + (inLooks?.unread ?? 0) + unreadParts;
  // Unread parts and items left over appear only when there are some, so a missing field means
  // none.
  return {
    outsideBox: outside.length,
    covered: found.covered.length,
    ...(unread > 0 && { unread }),
    ...(left > 0 && { judged: judged.length, left }),
    ...(content.isBounded && { bounded: true }),
  };
}

export interface HiddenContentOnPages {
  readonly pages: readonly HiddenContentCounts[];
  /** Objects that were deleted because nothing uses them any more. */
  readonly dropped: number;
  /** How often the whole document was walked for it: once, or not at all. */
  readonly walks: number;
}

/**
 * Cleans each page in turn but deletes at the end, because an object that one page has dropped may
 * still be used by another.
 */
export function removeHiddenContentOnPages(
  document: PDFDocument,
  indexes: readonly PageIndex[],
  options: HiddenContentOptions = {},
): HiddenContentOnPages {
  const collected: PDFRef[] = [];
  const pages = indexes.map((index) => removeHiddenContent(document, index, options, collected));
  if (collected.length === 0) return { pages, dropped: 0, walks: 0 };
  const all = document.getPages();
  const mustReach = indexes.map((index) => all[index].ref);
  // Pages often share objects, so the same reference can be collected several times and is passed
  // on once.
  const dropped = deleteUnreachableObjects(document, [...new Set(collected)], mustReach, { shared: true });
  return { pages, dropped, walks: 1 };
}

/** Of a very large page only the first part is read; the rest is carried along. */
function readBounded(document: PDFDocument, index: PageIndex, limits: Partial<ScanLimits> | undefined) {
  const bytes = pageContentBytes(pageByIndex(document, index));
  const scan = scanContentBounds(bytes, limits);
  if (!scan.bounded) {
    return { open: openPageObjects(document, index), rest: null, unreadParts: 0, unparsedItems: 0, isBounded: false };
  }
  let cut = scan.cut;
  // The beginning is parsed into items, while the bytes after the cut are carried along unparsed.
  let open = openPageObjects(document, index, { prefix: bytes.subarray(0, cut), rest: bytes.subarray(cut) });
  // The quick scan and the real parser must agree on the number of items before the cut. If they
  // don't, the cut may be in the wrong place.
  const isMisread = cut > 0 && open.items.length !== scan.cutItems;
  if (isMisread) {
    // Nothing is parsed then: the whole content becomes the rest, and no item of it can be
    // removed.
    cut = 0;
    open = openPageObjects(document, index, { prefix: new Uint8Array(), rest: bytes });
  }
  const unreadParts = scan.broken || isMisread ? 1 : 0;
  // With 900 items scanned and 500 before the cut, 400 are unparsed; after a misread it is all
  // 900. A broken or misread page reports at least one.
  const unparsedItems = Math.max(scan.items - (cut > 0 ? scan.cutItems : 0), unreadParts);
  return { open, rest: bytes.subarray(cut), unreadParts, unparsedItems, isBounded: true };
}

/**
 * Makes a name count both as a drawn object and as a painted pattern, as it isn't known which it
 * is. The fill is there because choosing a pattern alone paints nothing.
 */
function usesOfName(name: string): ContentOp[] {
  const args = [nameOperand(name)];
  return [
    { op: "Do", args },
    { op: "scn", args },
    { op: "f", args: [] },
  ];
}

interface HiddenIds {
  readonly outside: readonly string[];
  readonly covered: readonly string[];
}

function judgeItems(
  items: readonly ContentItem[],
  page: Rect,
  { outside: takesOutside = true, covered: takesCovered = true, work }: HiddenContentOptions,
  coversOf: () => ConstructorParameters<typeof CoverGrid>[1],
): HiddenIds {
  const outside: string[] = [];
  const covered: string[] = [];
  const grid = new CoverGrid(page, takesCovered ? coversOf() : []);
  // An item outside the page is never tested for covers, even when outside items are to be kept.
  // The index tells the grid when the item was drawn.
  const judge = (id: string, bounds: Rect, isOut: boolean, index: number) => {
    if (isOut) {
      if (takesOutside) outside.push(id);
    } else if (grid.isCovered(bounds, index)) covered.push(id);
  };
  for (const item of items) {
    const { index } = item;
    if (item.kind === "text" && item.glyphs.length > 0) {
      // Text that clips also shapes what is drawn after it, so it stays even where it can't be
      // seen.
      if (item.state.render >= FIRST_CLIPPING_MODE) continue;
      const bounds = rectFromPoints(item.glyphs.flatMap(({ quad }) => quad));
      judge(`t${index}`, bounds, !rectsOverlap(bounds, page), index);
    } else if (item.kind === "image") judge(`i${index}`, item.bounds, liesOutside(item.bounds, page), index);
    else if (item.kind === "path" && takesOutside && isPathOutside(item, page)) outside.push(`p${index}`);
  }
  if (work) work.coverChecks = grid.checks;
  return { outside, covered };
}

/**
 * A path that does more than paint, or whose bounds aren't finite, is kept wherever it lies.
 */
function isPathOutside(path: PlacedPath, page: Rect): boolean {
  const isBounded = Object.values(path.bounds).every(Number.isFinite);
  return isBounded && isOnlyPainted(path) && liesOutside(paintedBounds(path), page);
}

/** False for what only touches the page. */
function liesOutside(bounds: Rect, page: Rect): boolean {
  // With a right page edge at 595, an item that starts at 595 stays and one that starts at 595.5
  // is outside. Bounds that aren't numbers fail all four comparisons, so such an item is kept.
  return bounds.x2 < page.x1 || bounds.x1 > page.x2 || bounds.y2 < page.y1 || bounds.y1 > page.y2;
}
