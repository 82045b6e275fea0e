/*
 * Replaces a document's structure tree with one built from blocks whose content already carries
 * marked ids. The old elements are deleted first, then each block is written as an element that
 * names its parent and is named by it. While the leaves are written, the writer notes which
 * element owns each content id, and those notes become the parent tree. That is why the owners are
 * asked for only after the last block. The catalog is pointed at the new root at the very end.
 */
import { entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { forEachDictionary } from "@quorvel/editing/pages/content/streams/dictionaryWalk";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNull,
  type PDFObject,
  PDFRef,
  PDFStream,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { type ContentRef, cleanTagText, isContentId, type TagBlock, TagsError } from "./tagBlock";

const MAX_OLD_ELEMENTS = 50_000;
const MAX_DEPTH = 64;
const ROOT = PDFName.of("StructTreeRoot");
const OWNER_KEYS = ["StructParent", "StructParents"].map((key) => PDFName.of(key));

/** Gives a document a structure tree of these blocks in place of the one that it has. */
export function writeStructureTree(document: PDFDocument, blocks: readonly TagBlock[]): void {
  // Checked before anything is changed, so a bad id throws while the document is still whole. Ids
  // later serve as array indexes, so their range also bounds the length of an owner list.
  if (blocks.some(({ refs }) => refs.some(({ mcid }) => !isContentId(mcid)))) {
    throw new TagsError("The structure tree uses out-of-range marked-content ids.");
  }
  const { catalog, context } = document;
  // The walk has gathered every reference before the first one is deleted, so it never has to look
  // up an object that is already gone.
  for (const element of oldElements(document)) context.delete(element);
  const writer = new TreeWriter(document);
  // Both references are reserved before their objects exist, because the kids need the parent's
  // reference and the root and the top element point at each other.
  const root = context.nextRef();
  const top = context.nextRef();
  const kids = blocks.map((block) => writer.block(block, top));
  context.assign(top, context.obj({ Type: "StructElem", S: "Document", P: root, K: kids }));
  const owners = writer.owners();
  // The list holds a key and a value for each place, so half its length is the next free key: two
  // pages and one form give six entries, keys 0 to 2, and 3 as the next.
  context.assign(
    root,
    context.obj({
      Type: "StructTreeRoot",
      K: top,
      ParentTree: context.register(context.obj({ Nums: owners })),
      ParentTreeNextKey: owners.length / 2,
    }),
  );
  catalog.set(ROOT, root);
}

/** The tree that stands there now, as far as its elements are objects of their own. */
function oldElements({ catalog, context }: PDFDocument): PDFRef[] {
  const found = new Set<PDFRef>();
  const visit = (stored: PDFObject | undefined, depth: number) => {
    if (depth > MAX_DEPTH || found.size >= MAX_OLD_ELEMENTS) return;
    // Kids may lead back to an element above them; a reference found before ends the walk there.
    if (stored instanceof PDFRef && found.has(stored)) return;
    const value = context.lookup(stored);
    if (value instanceof PDFArray) {
      for (const kid of value.asArray()) visit(kid, depth + 1);
      return;
    }
    if (!(value instanceof PDFDict)) return;
    const type = nameEntry(value, "Type");
    // Type is optional on a structure element, so a dictionary without one counts if it has S.
    // References to content and to annotations have types of their own and stay out, which keeps
    // the annotations from being deleted.
    const isElement = type === "StructElem" || type === "StructTreeRoot" || (type === null && nameEntry(value, "S"));
    if (!isElement) return;
    // An element stored inside its parent has no reference to delete, but its kids are still
    // walked.
    if (stored instanceof PDFRef) found.add(stored);
    visit(value.get(PDFName.of("K")), depth + 1);
  };
  visit(catalog.get(ROOT), 0);
  return [...found];
}

class TreeWriter {
  readonly #pages: readonly PDFRef[];
  /** Which element owns each piece of content: by page, and by form for content that stands in one. */
  readonly #owners = new Map<number | PDFRef, PDFRef[]>();

  constructor(private readonly document: PDFDocument) {
    this.#pages = document.getPages().map(({ ref }) => ref);
  }

  block(block: TagBlock, parent: PDFRef): PDFRef {
    const { type, refs, items, rows, alt } = block;
    // Without items the whole content becomes one item: L, then LI, then LBody with all the refs.
    if (type === "L") {
      return this.#branch("L", parent, items ?? [refs], (item, list) =>
        this.#branch("LI", list, [item], (body, entry) => this.#leaf("LBody", entry, body)),
      );
    }
    if (type === "Table") {
      return this.#branch("Table", parent, rows ?? [[{ header: false, refs }]], (row, table) =>
        this.#branch("TR", table, row, (cell, line) => this.#leaf(cell.header ? "TH" : "TD", line, cell.refs)),
      );
    }
    return this.#leaf(type, parent, refs, type === "Figure" ? alt : undefined);
  }

  /**
   * The reference is taken first because the kids write it as their parent; the element itself is
   * assigned once their references are known.
   */
  #branch<Kid>(type: string, parent: PDFRef, kids: readonly Kid[], write: (kid: Kid, own: PDFRef) => PDFRef): PDFRef {
    const { context } = this.document;
    const own = context.nextRef();
    const K = kids.map((kid) => write(kid, own));
    context.assign(own, context.obj({ Type: "StructElem", S: type, P: parent, K }));
    return own;
  }

  #leaf(type: string, parent: PDFRef, refs: readonly ContentRef[], alt?: string): PDFRef {
    const { context } = this.document;
    const own = context.nextRef();
    // The first ref decides the element's page. Refs on it outside a form are written as bare
    // numbers, the others as dictionaries with their own page: ids 3 and 4 on page 0 and id 1 on
    // page 1 give two numbers and one MCR.
    const page = refs[0]?.page;
    const element = context.obj({ Type: "StructElem", S: type, P: parent });
    if (page !== undefined) element.set(PDFName.of("Pg"), this.#pages[page]);
    const kids = refs.map((ref) => {
      this.#own(ref, own);
      const { mcid, form } = ref;
      if (ref.page === page && !form) return context.obj(mcid);
      return context.obj({ Type: "MCR", Pg: this.#pages[ref.page], MCID: mcid, ...(form && { Stm: form }) });
    });
    if (kids.length > 0) element.set(PDFName.of("K"), kids.length === 1 ? kids[0] : context.obj(kids));
    if (alt?.trim()) element.set(PDFName.of("Alt"), textString(cleanTagText(alt)));
    context.assign(own, element);
    return own;
  }

  #own({ page, mcid, form }: ContentRef, owner: PDFRef): void {
    // Ids are counted anew in each form, so a form's content must not share a list with the page
    // that shows it.
    const key = form ?? page;
    const owned = this.#owners.get(key) ?? [];
    owned[mcid] = owner;
    this.#owners.set(key, owned);
  }

  /** The pairs of the table that leads from content to its element; pages and forms are told their places in it. */
  owners(): PDFObject[] {
    const { context } = this.document;
    // Numbers left from the old tree would point at wrong places in the new table, so they go
    // before new ones are set.
    forEachDictionary(this.document, (dict) => {
      for (const key of OWNER_KEYS) dict.delete(key);
    });
    const forms = [...this.#owners.keys()].filter((key) => key instanceof PDFRef);
    // Pages take the first places and forms follow in the order they were first met, so with three
    // pages the first form gets 3. The keys come out ascending, as a number tree requires.
    return [...this.#pages, ...forms].flatMap((ref, place) => {
      const holder = context.lookup(ref);
      const dict = holder instanceof PDFStream ? holder.dict : holder;
      if (dict instanceof PDFDict) dict.set(OWNER_KEYS[1], context.obj(place));
      const owned = this.#owners.get(place < this.#pages.length ? place : ref) ?? [];
      // Array.from visits holes, which map would skip: owners at ids 0 and 2 give owner, null,
      // owner.
      const list = context.obj(Array.from(owned, (owner) => owner ?? PDFNull));
      return [context.obj(place), context.register(list)];
    });
  }
}

/** Whether a document has a structure tree, or an entry that stands for one. */
export function hasStructureTree({ catalog }: PDFDocument): boolean {
  return entryOf(catalog, "StructTreeRoot") !== undefined;
}
