/*
 * Turns, reorders, removes and inserts pages by building bytes that go behind the unchanged file.
 * The reader supplies old objects, `EditedObjects` collects the new state of those that change,
 * and `PageEditor` decides what changes. When pages move, page numbers in destinations are first
 * replaced by page objects and markups get their ids; only then does the editor build a new page
 * tree, labels and catalog, and drop what led to removed pages. Any step that can't be done gives
 * null, and since nothing is written into the file itself, giving up halfway leaves no trace.
 */
import { PartialCopy } from "@quorvel/annotations/pdf/save-update/partialCopy";
import { updateTarget } from "@quorvel/annotations/pdf/writing/fileUpdate";
import { addRotations, writtenRotation } from "@quorvel/core/geometry/page";
import { settleNumberedPages } from "@quorvel/editing/pages/navigation/destinations/numberedPages";
import { blobByteReader } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { endUpdate } from "@quorvel/pdf/files/continuedFile";
import {
  destinationPage,
  itemDestination,
  type NamedDestinations,
  pointsIntoPages,
  readNamedDests,
} from "@quorvel/pdf/files/page-copy/destinations";
import { resolveValue } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { copiedPageLabels, numberLabel, readPageLabels } from "@quorvel/pdf/files/page-copy/pageLabels";
import { type PageLeaf, pageTreeLeaves } from "@quorvel/pdf/files/page-copy/pageTree";
import { parseLoneValue } from "@quorvel/pdf/files/page-extract/minimalPdf";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { MARKUP_FILE_LIMITS, type RangedReaderLimits } from "@quorvel/pdf/files/ranged-reader/rangedReaderLimits";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import type { PdfRef, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { dictValue, isDictValue as isDict, isRefValue as isRef, nameValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { ByteSink } from "@quorvel/pdf/security/document-security/byteSink";
import { pruneBookmarks } from "../../bookmarks/outlineObjects";
import type { AppendEdit, PageInsert } from "./appendEdit";
import { EditedObjects } from "./editedObjects";
import { InsertedPages } from "./insertedPages";
import { nameMarkups } from "./markupNames";
import { dropDestinations } from "./namedDestinations";
import { NumberedPages } from "./numberedPages";

/** The text of all objects that are written anew; copied pages come on top. */
const MAX_TEXT = 67_108_864;
/** Annotations that are looked at for links to pages that go. */
const MAX_LINK_READS = 20_000;

/** What led to pages that are gone, and had to go with them. */
export interface PageEditNotes {
  bookmarksDropped: number;
  linksDropped: number;
}

export interface PageEditUpdate {
  /** To be put right behind the file. */
  readonly update: Uint8Array;
  /**
   * The editor's own object, filled while the edit is applied. Both counts stay 0 when no page is
   * removed.
   */
  readonly notes: PageEditNotes;
}

/**
 * Writes a change of pages as an update of the file, of which only those objects are read that it touches. Null for a file
 * and for an edit that this can't be done for: then the whole file has to be changed. Fails when the file can't be read.
 */
export async function writePageEditUpdate(
  file: BlobLike,
  edit: AppendEdit,
  limits: Partial<RangedReaderLimits> = MARKUP_FILE_LIMITS,
): Promise<PageEditUpdate | null> {
  const reader = await RangedPdfReader.open(blobByteReader(file), limits);
  // An encrypted file, or one whose index isn't whole, ends here before any object is read for the
  // edit.
  const end = reader?.isIndexWhole && !reader.encrypted ? await updateTarget(file, reader) : null;
  if (!reader || !end) return null;
  // New objects are numbered from the file's stated size on. Number 0 is never given out, since
  // PDF reserves it for the list of free objects.
  const firstNew = Math.max(end.size, 1);
  const objects = new EditedObjects(new PartialCopy(reader), firstNew);
  const editor = await PageEditor.open(objects, end.root, edit);
  if (!editor) return null;
  const movesPages = edit.order !== undefined || (edit.insert?.length ?? 0) > 0;
  // Turning alone leaves every page at its place, so numbers in destinations and markups known by
  // their place stay right, and this reading is saved.
  if (movesPages) {
    const file = await reader.markupFile({ from: 0, to: edit.pageCount });
    if (!file?.complete || file.pages !== edit.pageCount) return null;
    const markups = await loadPdfAsIs(file.bytes);
    // Has to come before `apply`, because the numbers count pages in the old order. The catalog
    // and bookmarks are only asked when the markups held no such number.
    if (settleNumberedPages(markups) > 0 || (await editor.hasNumberedPages())) await editor.settleNumberedPages();
    if (!(await nameMarkups(markups, objects))) return null;
  }
  if (!(await editor.apply()) || !objects.isChanged) return null;

  const sink = new ByteSink();
  // The file may not end in a line break, and the first object has to start on a line of its own.
  sink.text("\n");
  const written = objects.write(sink, file.size, MAX_TEXT);
  // An object beyond the stated size would come to life under another's number.
  if (!written || written.some(({ num }) => num >= firstNew && reader.locate(num) !== null)) return null;
  endUpdate(sink, written, end, objects.next);
  return { update: sink.done(), notes: editor.notes };
}

/** One edit of one file. */
class PageEditor {
  readonly notes: PageEditNotes = { bookmarksDropped: 0, linksDropped: 0 };
  readonly #order: readonly number[];
  readonly #inserts: readonly PageInsert[];
  /** The objects of the pages that go. */
  readonly #removed: ReadonlySet<number>;
  /**
   * Stays null unless pages are removed; `apply` reads it before the first page is rewritten.
   */
  #named: NamedDestinations | null = null;
  /**
   * Counts over all pages of the edit, not for each page.
   */
  #linkReads = 0;
  /** What many pages had from the page tree, as objects that they share. */
  readonly #shared = new Map<PdfValue, PdfRef>();

  private constructor(
    private readonly objects: EditedObjects,
    private readonly root: PdfRef,
    private catalog: Map<string, PdfValue>,
    private leaves: readonly PageLeaf[],
    private readonly edit: AppendEdit,
  ) {
    // Without an order every page stays where it is, and nothing counts as removed.
    this.#order = edit.order ?? leaves.map((_, index) => index);
    // A sorted copy, so the caller's list isn't changed. The sort is stable: inserts for the same
    // place keep the order they were given in.
    this.#inserts = [...(edit.insert ?? [])].sort((a, b) => a.at - b.at);
    const kept = new Set(this.#order);
    // Object numbers, not page indexes: with four pages and the order [2, 0], these are the
    // numbers of the objects of pages 1 and 3.
    this.#removed = new Set(leaves.flatMap(({ num }, index) => (kept.has(index) ? [] : [num])));
  }

  /** Null for an edit that doesn't fit the file. */
  static async open(objects: EditedObjects, root: PdfRef, edit: AppendEdit): Promise<PageEditor | null> {
    const catalog = await objects.entriesOf(root);
    const tree = catalog?.get("Pages");
    if (!catalog || !isRef(tree)) return null;
    const { leaves } = await pageTreeLeaves(objects, tree);
    // The edit was made for a certain number of pages. If the tree has another, its indexes could
    // mean other pages.
    if (leaves.length !== edit.pageCount) return null;
    const editor = new PageEditor(objects, root, catalog, leaves, edit);
    return editor.#isFitting() ? editor : null;
  }

  /**
   * The order holds page indexes of the old file, each at most once, as a page object can hang in
   * the tree only once. `at` counts places in the new order: for two kept pages 0, 1 and 2 are
   * valid, 2 being the end. A result without pages is refused.
   */
  #isFitting(): boolean {
    const order = this.#order;
    const isThere = (page: number) => Number.isInteger(page) && page in this.leaves;
    return (
      order.every(isThere) &&
      new Set(order).size === order.length &&
      order.length + this.#inserts.length > 0 &&
      this.#inserts.every(({ at }) => Number.isInteger(at) && at >= 0 && at <= order.length)
    );
  }

  /**
   * Whether bookmarks or names give pages by their numbers. A program that writes them so does it throughout: the first ones
   * tell.
   */
  async hasNumberedPages(): Promise<boolean> {
    const { objects } = this;
    const catalog = dictValue(this.catalog);
    const outline = await resolveValue(objects, catalog.entries.get("Outlines"));
    const bookmark = isDict(outline) ? await resolveValue(objects, outline.entries.get("First")) : undefined;
    const named = await readNamedDests(objects, catalog, 1);
    const places = [
      isDict(bookmark) ? await itemDestination(objects, bookmark) : undefined,
      ...(named?.values() ?? []),
    ];
    return places.some((place) => typeof destinationPage(place, null) === "number");
  }

  /**
   * One `NumberedPages` serves the catalog and all pages, so an object that several of them lead
   * to is handled once. The catalog and page dictionaries are only replaced in memory here;
   * `apply` writes them later from these fields.
   */
  async settleNumberedPages(): Promise<void> {
    const numbers = new NumberedPages(this.objects, this.leaves);
    this.catalog = new Map((await numbers.settle(dictValue(this.catalog))).entries);
    const leaves: PageLeaf[] = [];
    for (const leaf of this.leaves) leaves.push({ ...leaf, dict: await numbers.settle(leaf.dict) });
    this.leaves = leaves;
  }

  /** False when it can't be done by an update. */
  async apply(): Promise<boolean> {
    const { edit, objects } = this;
    // Without moves the old tree stays. The null tells `#rewritePage` to leave the parent and the
    // inherited values alone.
    if (!edit.order && this.#inserts.length === 0) {
      for (const page of [...(edit.turn?.keys() ?? [])].sort((a, b) => a - b)) await this.#rewritePage(page, null);
      return true;
    }
    // `#dropLinks` and the pruning of bookmarks both need the names, so they are read before any
    // name is dropped.
    if (this.#removed.size > 0) this.#named = await readNamedDests(objects, dictValue(this.catalog));
    // Only the number is taken now, because each page has to name its parent. The tree itself is
    // written once all inserted pages are known.
    const tree = objects.newRef();
    for (const page of this.#order.toSorted((a, b) => a - b)) await this.#rewritePage(page, tree);
    const inserted = new InsertedPages(objects, this.catalog, this.leaves, new Set(this.#order), tree);
    for (const insert of this.#inserts) if (!(await inserted.add(insert))) return false;

    this.#writeTree(tree, inserted);
    await this.#writeLabels(inserted);
    if (this.#removed.size > 0) await this.#dropWhatLedToPages();
    await inserted.join();
    // Comes last, since the tree, the labels and the dropping of names all change the catalog's
    // map.
    objects.put({ ...this.root, value: dictValue(this.catalog) });
    return true;
  }

  /** With a new page tree the page keeps what it had from the old one. */
  async #rewritePage(page: number, tree: PdfRef | null): Promise<void> {
    // `page` is the index in the old file, also when pages move.
    const { num, gen, dict, inherited } = this.leaves[page];
    const entries = new Map(dict.entries);
    if (tree) {
      // The new tree has a single node without such values, so the page has to carry them itself.
      // Its own value wins over an inherited one.
      for (const [key, value] of inherited) if (!entries.has(key)) entries.set(key, this.#sharedValue(value));
      entries.set("Parent", tree);
      if (this.#removed.size > 0) await this.#dropLinks(entries);
    }
    const turn = this.edit.turn?.get(page);
    if (turn !== undefined) {
      // When the page is only turned, inherited values weren't copied into `entries`, so the
      // tree's rotation is looked up here.
      const rotation = await resolveValue(this.objects, entries.get("Rotate") ?? inherited.get("Rotate"));
      const before = writtenRotation(typeof rotation === "number" ? rotation : 0);
      // The turn is rounded to quarter turns first: 100 counts as 90, and 44 as 0.
      entries.set("Rotate", addRotations(before, Math.round(turn / 90) * 90));
    }
    this.objects.put({ num, gen, value: dictValue(entries) });
  }

  #sharedValue(value: PdfValue): PdfValue {
    // Numbers, arrays and references are copied into each page as they are; only dictionaries
    // become shared objects. They are told apart by identity, so two equal dictionaries that were
    // read separately get an object each.
    if (!isDict(value)) return value;
    const ref = this.#shared.get(value) ?? this.objects.add(value);
    this.#shared.set(value, ref);
    return ref;
  }

  async #dropLinks(page: Map<string, PdfValue>): Promise<void> {
    const list = await resolveValue(this.objects, page.get("Annots"));
    if (!Array.isArray(list)) return;
    const kept: PdfValue[] = [];
    for (const entry of list) {
      // Annotations written straight into the list aren't read, nor any beyond the limit. Both are
      // kept.
      const isRead = isRef(entry) && this.#linkReads++ < MAX_LINK_READS;
      const annotation = isRead ? await resolveValue(this.objects, entry) : undefined;
      const isDead =
        isDict(annotation) && (await pointsIntoPages(this.objects, annotation, this.#named, this.#removed));
      if (!isDead) kept.push(entry);
    }
    // With nothing dropped the entry stays untouched, even if it is a reference to a list.
    // Otherwise the shorter list goes into the page itself.
    if (kept.length === list.length) return;
    this.notes.linksDropped += list.length - kept.length;
    page.set("Annots", kept);
  }

  #writeTree(tree: PdfRef, inserted: InsertedPages): void {
    // The null at the end stands for the place behind the last page. With the order [4, 1] and an
    // insert at 1 the result is page 4, the inserted pages, page 1; an insert at 2 comes after
    // page 1.
    const kids = [...this.#order, null].flatMap((page, place): PdfValue[] => {
      const own =
        page === null ? [] : [{ kind: "ref", num: this.leaves[page].num, gen: this.leaves[page].gen } as const];
      return [...inserted.at(place).map(({ ref }) => ref), ...own];
    });
    // One flat node: all kids are pages, so their number is also the count.
    const entries = new Map<string, PdfValue>([
      ["Type", nameValue("Pages")],
      ["Kids", kids],
      ["Count", kids.length],
    ]);
    this.objects.put({ ...tree, value: dictValue(entries) });
    this.catalog.set("Pages", tree);
  }

  /** Pages keep their labels, and new ones bring theirs. */
  async #writeLabels(inserted: InsertedPages): Promise<void> {
    const ranges = await readPageLabels(this.objects, dictValue(this.catalog));
    // Runs through the places just as `#writeTree` does, so labels and pages line up. Kept pages
    // appear as old indexes, inserted ones with what they bring.
    const pages = [...this.#order, null].flatMap((page, place) => [
      ...inserted.at(place).map(({ carries, label }) => carries ?? label),
      ...(page === null ? [] : [page]),
    ]);
    if (!ranges && !pages.some(Array.isArray)) return;
    // A file without labels shows plain page numbers. Once an inserted page brings labels, the
    // kept pages need written ones too, made from their new places.
    const named = ranges ? pages : pages.map((page, place) => (typeof page === "number" ? numberLabel(place) : page));
    const labels = parseLoneValue(new TextEncoder().encode(copiedPageLabels(ranges ?? [], named)));
    if (labels !== undefined) this.catalog.set("PageLabels", this.objects.add(labels));
  }

  /**
   * Bookmarks go first and are judged by the names read at the start. `dropDestinations` then
   * changes the catalog's own map, which `apply` writes afterwards.
   */
  async #dropWhatLedToPages(): Promise<void> {
    const { objects, catalog, notes } = this;
    const bookmarks = await pruneBookmarks(objects, dictValue(catalog), this.#removed, this.#named);
    objects.put(...bookmarks.objects);
    notes.bookmarksDropped = bookmarks.dropped;
    if (this.#named) await dropDestinations(objects, catalog, this.#removed);
  }
}
