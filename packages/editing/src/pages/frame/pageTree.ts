import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Size } from "@quorvel/core/geometry/geometry";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFPage,
  PDFPageLeaf,
  PDFPageTree,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, holderOf } from "./dictionaryEntries";

/** What a page takes from the nodes of the page tree above it. */
const INHERITED_KEYS = ["Resources", "MediaBox", "CropBox", "Rotate"];

/** The size that readers give to a page without one, in points. */
const DEFAULT_BOX = [0, 0, 612, 792];

const [PARENT, PAGES, KIDS, COUNT] = ["Parent", "Pages", "Kids", "Count"].map((key) => PDFName.of(key));

/** What the object library remembers of the page tree. */
interface RememberedPages {
  pageCount: number | undefined;
  readonly pageCache: { invalidate(): void };
}

/**
 * Gives a document these pages in this order, each at most once. `removePage` and `insertPage` of the object library don't
 * do: a removed page's object is deleted, so it can't be put in again, and each call takes longer the more pages there are.
 * The pages left out stay in the file until `collectGarbage`.
 */
export function setPages(document: PDFDocument, pages: readonly PDFRef[]): void {
  const { catalog, context } = document;
  const former = catalog.get(PAGES);
  // In a damaged file a page may stand in the tree's place.
  const isTree = former instanceof PDFRef && context.lookup(former) instanceof PDFPageTree;
  const treeRef = isTree ? former : context.nextRef();
  const leaves = pages.map((page) => pageNode(document, page));
  leaves.forEach(settleInheritedAttributes);
  const tree = PDFPageTree.withContext(context);
  tree.set(KIDS, context.obj([...pages]));
  tree.set(COUNT, context.obj(pages.length));
  context.assign(treeRef, tree);
  catalog.set(PAGES, treeRef);
  for (const leaf of leaves) leaf.set(PARENT, treeRef);
  const remembered = document as unknown as RememberedPages;
  remembered.pageCache.invalidate();
  remembered.pageCount = undefined;
}

/** The annotations of a page that are objects of their own. */
export function annotationsOf(page: PDFDict): PDFRef[] {
  const list = arrayEntry(page, "Annots")?.asArray() ?? [];
  return list.filter((entry) => entry instanceof PDFRef);
}

/** The page that a reference leads to. */
export function pageNode({ context }: PDFDocument, page: PDFRef): PDFPageLeaf {
  const node = context.lookup(page);
  if (node instanceof PDFPageLeaf) return node;
  throw new TypeError(`${page} is not a page`);
}

/** Writes onto a page what it has from the page tree, so that it can stand anywhere. */
export function settleInheritedAttributes(page: PDFPageLeaf): void {
  for (const key of INHERITED_KEYS) {
    const holder = holderOf(page, key);
    if (holder && holder !== page) page.set(PDFName.of(key), sharedValue(holder, PDFName.of(key)));
  }
  const box = PDFName.of("MediaBox");
  if (!(page.lookup(box) instanceof PDFArray)) page.set(box, page.context.obj(DEFAULT_BOX));
}

/** A dictionary becomes an object of its own: written onto each page, the resources of a long file would fill it. */
function sharedValue(holder: PDFDict, key: PDFName): PDFObject {
  const value = holder.get(key)!;
  if (!(value instanceof PDFDict)) return value;
  const ref = holder.context.register(value);
  holder.set(key, ref);
  return ref;
}

/** An empty page that belongs to the document but isn't among its pages yet: see `setPages`. */
export function blankPage(document: PDFDocument, { width, height }: Size): PDFPage {
  const page = PDFPage.create(document);
  page.setSize(width, height);
  ensureContents(page.node);
  return page;
}

/** A page without any content gets an empty stream: the object library can't embed or draw it otherwise. */
export function ensureContents(page: PDFPageLeaf): void {
  const contents = page.lookup(PDFName.of("Contents"));
  if (contents instanceof PDFStream || contents instanceof PDFArray) return;
  page.set(PDFName.of("Contents"), page.context.register(page.context.stream("")));
}

/** The object library walks through the tree by calls within calls, which end at some depth. */
const MAX_TREE_DEPTH = 2000;

/** The object library climbs from the pages to the tree's root, and fails where a damaged file leads elsewhere. */
export function setParents({ catalog, context }: PDFDocument): void {
  const root = catalog.get(PAGES);
  const pending = root instanceof PDFRef ? [{ ref: root, depth: 1 }] : [];
  catalog.Pages().delete(PARENT);
  for (let next = pending.pop(); next; next = pending.pop()) {
    const { ref, depth } = next;
    if (depth > MAX_TREE_DEPTH) throw new Error("its page tree is nested too deeply");
    const node = context.lookup(ref);
    const kids = node instanceof PDFPageTree ? node.Kids().asArray() : [];
    for (const kid of kids) {
      if (!(kid instanceof PDFRef)) continue;
      const child = context.lookup(kid);
      if (child instanceof PDFDict) child.set(PARENT, ref);
      if (child instanceof PDFPageTree) pending.push({ ref: kid, depth: depth + 1 });
    }
  }
}

export interface PageTreeFaults {
  /** Entries of the tree that lead to no page. */
  readonly lost: number;
  /** Whether some node tells another number of pages than it has: some readers then show none. */
  readonly isMiscounted: boolean;
}

export function pageTreeFaults({ catalog, context }: PDFDocument): PageTreeFaults {
  let lost = 0;
  /** The number of pages from each node on downwards. */
  const counts = new Map<PDFObject | undefined, number>();
  const nodes: PDFDict[] = [];
  const pending = [catalog.get(PAGES)];
  while (pending.length > 0) {
    const node = context.lookup(pending.pop());
    const isNew = node instanceof PDFDict && !counts.has(node);
    const kids = isNew && !(node instanceof PDFPageLeaf) ? node.lookup(KIDS) : null;
    if (!isNew || (kids && !(kids instanceof PDFArray))) lost++;
    if (!isNew) continue;
    counts.set(node, node instanceof PDFPageLeaf ? 1 : 0);
    if (!(kids instanceof PDFArray)) continue;
    nodes.push(node);
    for (const kid of kids.asArray()) pending.push(kid);
  }
  let isMiscounted = false;
  // Every node stands behind the one above it.
  for (const node of nodes.reverse()) {
    const kids = arrayEntry(node, "Kids")?.asArray() ?? [];
    const pages = kids.reduce((sum, kid) => sum + (counts.get(context.lookup(kid)) ?? 0), 0);
    counts.set(node, pages);
    if (numberEntry(node, "Count") !== pages) isMiscounted = true;
  }
  const pages = counts.get(context.lookup(catalog.get(PAGES))) ?? 0;
  return { lost: pages === 0 ? Math.max(1, lost) : lost, isMiscounted };
}
