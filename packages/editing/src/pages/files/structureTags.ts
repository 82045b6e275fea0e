/** The tags by which a document can be read aloud. */

import { dictEntry, dictsEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  PDFNull,
  PDFNumber,
  type PDFObject,
  PDFRef,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, nameOrText } from "../frame/dictionaryEntries";
import type { ObjectCopier } from "../frame/objectCopier";
import { buildNameTree, type NameEntry } from "../navigation/destinations/nameTree";

const ROOT = "StructTreeRoot";
/**
 * Bounds the walk down the number tree, where a node that leads back to itself would recurse
 * without end. Depths 0 to 32 are read, anything deeper is passed over.
 */
const MAX_DEPTH = 32;

/** What is written anew, since it leads to elements of other pages. */
const ROOT_OWN = ["K", "ParentTree", "IDTree"].map((key) => PDFName.of(key));
/**
 * P and K are set again in copyTo with references of the part. Ref is only left out, so a copied
 * element has none.
 */
const ELEMENT_OWN = ["P", "K", "Ref"].map((key) => PDFName.of(key));

/** Content that an element tags. */
interface Kid {
  readonly kid: PDFObject;
  /**
   * Index in the element's K list, by which content and child elements are later merged back into
   * their old order.
   */
  readonly place: number;
  readonly page: PDFObject;
}

/** Gives parts of a document the tags of their own pages: with all of them each part would be as large as the whole. */
export class StructureTags {
  /**
   * Null when the catalog has no structure tree; the maps then stay empty and copyTo leaves the
   * part untagged.
   */
  readonly #root: PDFDict | null;
  /** Where each element stands among the kids of another one, or of the root. */
  readonly #elements = new Map<PDFObject, { readonly holder: PDFDict; readonly place: number }>();
  /** The kids of an element that are content. */
  readonly #content = new Map<PDFDict, Kid[]>();
  /** The elements that hold content of each page. */
  readonly #byPage = new Map<PDFObject, Set<PDFRef>>();
  /** What the numbers in pages, forms and annotations stand for. */
  readonly #numbers = new Map<number, PDFObject>();
  /**
   * The reverse of #numbers: an element found under 4 and 7 has [4, 7] here.
   */
  readonly #numbersOf = new Map<PDFObject, number[]>();

  /**
   * The maps are filled once, here, so a later change of the source's structure tree doesn't reach
   * them.
   */
  constructor(private readonly document: PDFDocument) {
    this.#root = dictEntry(document.catalog, ROOT);
    if (!this.#root) return;
    this.#findElements(this.#root);
    const numbers = dictEntry(this.#root, "ParentTree");
    if (numbers) this.#readNumbers(numbers, 0);
  }

  /**
   * Walks the tree with a list of its own instead of recursion, so a deeply nested tree can't
   * exhaust the call stack.
   */
  #findElements(root: PDFDict): void {
    const pending: PDFObject[] = [];
    const add = (holder: PDFDict, kid: PDFObject, place: number) => {
      // The first holder that names an element keeps it, which also ends the walk in a tree that
      // loops. A kid stored directly, without a reference, is passed over with all below it, since
      // elements are told apart by their references.
      if (!(kid instanceof PDFRef) || this.#elements.has(kid)) return;
      this.#elements.set(kid, { holder, place });
      pending.push(kid);
    };
    for (const [place, kid] of kidsOf(root).entries()) add(root, kid, place);
    for (let ref = pending.pop(); ref; ref = pending.pop()) {
      const element = this.document.context.lookup(ref);
      if (!(element instanceof PDFDict)) continue;
      const content: Kid[] = [];
      for (const [place, kid] of kidsOf(element).entries()) {
        const page = this.#contentPage(element, kid);
        // A plain number whose element has no Pg also comes this way; add ignores it because it is
        // no reference.
        if (!page) {
          add(element, kid, place);
          continue;
        }
        content.push({ kid, place, page });
        this.#byPage.set(page, (this.#byPage.get(page) ?? new Set()).add(ref as PDFRef));
      }
      if (content.length > 0) this.#content.set(element, content);
    }
  }

  /** The page of which an element's kid is content; undefined for another element. */
  #contentPage(element: PDFDict, kid: PDFObject): PDFObject | undefined {
    const content = this.document.context.lookup(kid);
    const page = element.get(PDFName.of("Pg"));
    // A bare number is marked content and can't name a page itself, so the element's Pg decides.
    if (content instanceof PDFNumber) return page;
    const isContent = content instanceof PDFDict && ["MCR", "OBJR"].includes(nameEntry(content, "Type") ?? "");
    // A page that the content names itself goes before that of its element.
    return isContent ? (content.get(PDFName.of("Pg")) ?? page) : undefined;
  }

  #readNumbers(node: PDFDict, depth: number): void {
    if (depth > MAX_DEPTH) return;
    const pairs = arrayEntry(node, "Nums");
    // Keys and values alternate. A last key without a value is ignored: of [0 a 1 b 2], only 0 and
    // 1 are read.
    for (let index = 0; pairs && index + 1 < pairs.size(); index += 2) {
      const [key, value] = [pairs.lookup(index), pairs.get(index + 1)];
      if (!(key instanceof PDFNumber)) continue;
      const number = key.asNumber();
      this.#numbers.set(number, value);
      const stored = this.document.context.lookup(value);
      // An array can name the same element many times, once for each piece of content; the set
      // records the number only once for it. A single element is kept as the stored reference, not
      // as the dictionary behind it, because the copies are looked up by reference.
      for (const element of stored instanceof PDFArray ? new Set(stored.asArray()) : [value]) {
        this.#numbersOf.set(element, [...(this.#numbersOf.get(element) ?? []), number]);
      }
    }
    for (const kid of dictsEntry(node, "Kids")) this.#readNumbers(kid, depth + 1);
  }

  /** `pages` are the references of the source's pages that the part has. */
  copyTo(part: PDFDocument, copier: ObjectCopier, pages: readonly PDFRef[]): void {
    const elements = this.#elementsOf(pages);
    if (!this.#root || elements.size === 0) return;
    const { context } = part;
    const root = context.obj({});
    const rootRef = context.register(root);
    // Every copy gets its reference before any is filled, because parents and kids point at each
    // other.
    const copies = new Map(Array.from(elements, (ref) => [ref as PDFObject, context.nextRef()]));
    const chosen = new Set<PDFObject>(pages);
    const below = new Map<PDFDict, { readonly copy: PDFObject; readonly place: number }[]>();
    for (const [ref, copy] of copies) {
      const { holder, place } = this.#elements.get(ref) ?? {};
      if (!holder || place === undefined) continue;
      const siblings = below.get(holder);
      if (siblings) siblings.push({ copy, place });
      else below.set(holder, [{ copy, place }]);
    }
    // Child elements and content come from different maps, so their places restore the order: of
    // the kids [a, 0, b], where a has no copy, the part gets [0, b's copy].
    const kids = (holder: PDFDict) =>
      [...(below.get(holder) ?? []), ...this.#copiedContent(holder, chosen, copier)]
        .sort((a, b) => a.place - b.place)
        .map(({ copy }) => copy);
    for (const ref of elements) {
      const element = this.document.context.lookup(ref, PDFDict);
      const copy = copiedEntries(part, element, ELEMENT_OWN, copier);
      // The source's root is never among the copies, so elements directly below it fall back to
      // the new root here.
      copy.set(PDFName.of("P"), copies.get(element.get(PDFName.of("P"))!) ?? rootRef);
      copy.set(PDFName.of("K"), context.obj(kids(element)));
      context.assign(copies.get(ref)!, copy);
    }
    for (const [key, value] of copiedEntries(part, this.#root, ROOT_OWN, copier).entries()) root.set(key, value);
    root.set(PDFName.of("K"), context.obj(kids(this.#root)));
    root.set(PDFName.of("ParentTree"), context.register(this.#copiedNumbers(part, elements, copies)));
    // Must follow the loop that assigns the copies, as identifiers looks each of them up in the
    // part.
    const names = identifiers(part, copies.values());
    if (names.length > 0) root.set(PDFName.of("IDTree"), context.register(buildNameTree(context, names)));
    part.catalog.set(PDFName.of(ROOT), rootRef);
  }

  /** Those with content of the pages, and all that they are in. */
  #elementsOf(pages: readonly PDFRef[]): Set<PDFRef> {
    const elements = new Set<PDFRef>();
    for (const page of pages) {
      for (const element of this.#byPage.get(page) ?? []) {
        let ref: PDFObject | undefined = element;
        // Climbs from the element to the root. One that is already in the set had its own
        // ancestors added then, so the climb can stop; this also ends a loop of parents.
        while (ref instanceof PDFRef && !elements.has(ref)) {
          const holder: PDFObject | undefined = this.document.context.lookup(ref);
          if (!(holder instanceof PDFDict) || holder === this.#root) break;
          elements.add(ref);
          ref = holder.get(PDFName.of("P"));
        }
      }
    }
    return elements;
  }

  #copiedContent(holder: PDFDict, pages: ReadonlySet<PDFObject>, copier: ObjectCopier) {
    const content = (this.#content.get(holder) ?? []).filter(({ page }) => pages.has(page));
    return content.flatMap(({ kid, place }) => {
      const stored = this.document.context.lookup(kid);
      const object = stored instanceof PDFDict ? stored.get(PDFName.of("Obj")) : undefined;
      // A reference to an object that the copier gives as null, such as an annotation left behind,
      // is dropped, so that no element tags something absent.
      return object && copier.copy(object) === PDFNull ? [] : [{ copy: copier.copy(kid), place }];
    });
  }

  #copiedNumbers(
    { context }: PDFDocument,
    elements: Iterable<PDFRef>,
    copies: ReadonlyMap<PDFObject, PDFRef>,
  ): PDFDict {
    // Only numbers under which a chosen element stands are kept, and they keep their values:
    // nothing is renumbered.
    const numbers = new Set(Array.from(elements, (element) => this.#numbersOf.get(element) ?? []).flat());
    // Null holds the place of an element without a copy, because the index in the array is the
    // number of the marked content. With only a copied, [a b a] becomes [a' null a'].
    const copy = (element: PDFObject) => copies.get(element) ?? PDFNull;
    // A number tree needs ascending keys; sorting without a comparison would order them as text
    // and put 10 before 9.
    const pairs = [...numbers]
      .sort((a, b) => a - b)
      .flatMap((number) => {
        const value = this.#numbers.get(number)!;
        const stored = this.document.context.lookup(value);
        return [number, stored instanceof PDFArray ? context.obj(stored.asArray().map(copy)) : copy(value)];
      });
    return context.obj({ Nums: pairs });
  }
}

/**
 * K may hold one kid or a list of them. A single kid is returned as stored, so that its reference
 * survives; a missing entry gives an empty list.
 */
function kidsOf(holder: PDFDict): PDFObject[] {
  const stored = holder.get(PDFName.of("K"));
  const list = entryOf(holder, "K");
  if (list instanceof PDFArray) return list.asArray();
  return stored ? [stored] : [];
}

function copiedEntries(
  { context }: PDFDocument,
  dict: PDFDict,
  own: readonly PDFName[],
  copier: ObjectCopier,
): PDFDict {
  const copy = context.obj({});
  for (const [key, value] of dict.entries()) {
    // The own keys are tested before the copier is called, since following P or K would draw in
    // elements of other pages.
    const copied = own.includes(key) ? PDFNull : copier.copy(value);
    if (copied !== PDFNull) copy.set(key, copied);
  }
  return copy;
}

/** The elements that others name, as the heads of tables are. */
function identifiers({ context }: PDFDocument, elements: Iterable<PDFRef>): NameEntry[] {
  const names = new Map<string, NameEntry>();
  for (const value of elements) {
    const key = entryOf(context.lookup(value, PDFDict), "ID");
    const name = nameOrText(key);
    // A name is no valid ID here, though nameOrText would read one. Of several elements with the
    // same ID the first keeps it, as a name tree can hold each key once.
    if ((key instanceof PDFString || key instanceof PDFHexString) && name !== null && !names.has(name)) {
      names.set(name, { name, key, value });
    }
  }
  return [...names.values()];
}
