/**
 * The lists of a document that grow with its pages. A part takes only what belongs to its own pages: if each went through
 * the whole lists, a long file would take as many times longer as it has parts.
 */

import { dictEntry, entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, type PDFDocument, PDFName, type PDFObject, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../frame/dictionaryEntries";
import type { ObjectCopier, SourcePageRefs } from "../frame/objectCopier";
import type { DestinationNames } from "../navigation/destinations/destinationNames";
import { buildNameTree, keyBytes, type NameEntry } from "../navigation/destinations/nameTree";

/**
 * PDFName.of gives the same object for the same name, so SharedForm can compare keys with !==.
 */
const [NAMES, DESTS, FIELDS] = ["Names", "Dests", "Fields"].map((key) => PDFName.of(key));
/**
 * Ends the walk through fields whose kids lead back to themselves.
 */
const MAX_FIELD_DEPTH = 32;

/** A list whose entries can be found by their pages. */
class PageShares<Entry> {
  readonly #entries: readonly Entry[];
  /**
   * The keys are compared by identity, which works because equal references are the same PDFRef
   * object. The numbers are places in #entries.
   */
  readonly #byPage = new Map<PDFRef, number[]>();
  /** Those that aren't on any page belong to every part. */
  readonly #everywhere: number[] = [];

  constructor(entries: Iterable<Entry>, pagesOf: (entry: Entry) => readonly PDFRef[]) {
    this.#entries = [...entries];
    for (const [index, entry] of this.#entries.entries()) {
      const pages = pagesOf(entry);
      if (pages.length === 0) this.#everywhere.push(index);
      for (const page of pages) {
        const known = this.#byPage.get(page);
        if (known) known.push(index);
        else this.#byPage.set(page, [index]);
      }
    }
  }

  /** In the order of the list. */
  of(pages: readonly PDFRef[]): Entry[] {
    // An entry on two of the wanted pages is found twice, and the set keeps it once. If entry 4 is
    // on both and entry 2 on none, the result is 2 and 4.
    const indices = new Set([...this.#everywhere, ...pages.flatMap((page) => this.#byPage.get(page) ?? [])]);
    // The comparison has to be numeric: the default sort compares as text and would put 10 before
    // 9.
    return [...indices].sort((a, b) => a - b).map((index) => this.#entries[index]);
  }
}

/** The named places of a document. */
export class NamedPlaces {
  /**
   * Written to the name tree under "Names", while #names goes to the catalog's own "Dests"
   * dictionary.
   */
  readonly #strings: PageShares<NameEntry>;
  readonly #names: PageShares<NameEntry>;

  constructor(document: PDFDocument, { strings, names }: DestinationNames) {
    const onPages = new Map<NameEntry, PDFRef>();
    for (const entry of [...strings.current(), ...names.current()]) {
      const page = pageOfPlace(document, entry.value);
      // Places that lead to no page are left out of both lists below; otherwise PageShares would
      // give them to every part.
      if (page) onPages.set(entry, page);
    }
    const shares = (entries: readonly NameEntry[]) =>
      new PageShares(
        entries.filter((entry) => onPages.has(entry)),
        (entry) => [onPages.get(entry)!],
      );
    // Of the same key twice only the first is ever found.
    const byKey = new Map(
      strings
        .current()
        .reverse()
        .map((entry) => [keyBytes(entry), entry]),
    );
    // Reversing makes the first of equal keys the last one set, and that one stays: of [a1, b, a2]
    // the map keeps a1 and b.
    this.#strings = shares([...byKey.values()]);
    this.#names = shares(names.current());
  }

  copyTo({ catalog, context }: PDFDocument, copier: ObjectCopier, pages: readonly PDFRef[]): void {
    // The spread makes a new entry, so the source's entry keeps its own value and can be copied
    // into further parts.
    const strings = this.#strings.of(pages).map((entry) => ({ ...entry, value: copier.copy(entry.value) }));
    if (strings.length > 0) {
      // A "Names" dictionary that the target already has is extended in place, which keeps its
      // other trees; a new one is registered just below.
      const trees = dictEntry(catalog, "Names") ?? context.obj({});
      trees.set(DESTS, context.register(buildNameTree(context, strings)));
      if (!catalog.has(NAMES)) catalog.set(NAMES, context.register(trees));
    }
    const names = this.#names.of(pages);
    if (names.length === 0) return;
    const dict = context.obj({});
    for (const { key, value } of names) dict.set(key as PDFName, copier.copy(value));
    catalog.set(DESTS, context.register(dict));
  }
}

function pageOfPlace({ context }: PDFDocument, value: PDFObject): PDFRef | null {
  const stored = context.lookup(value);
  const place = stored instanceof PDFDict ? entryOf(stored, "D") : stored;
  if (!(place instanceof PDFArray) || place.size() === 0) return null;
  // The reference itself is needed, because pages are found by it; a lookup would give the page's
  // dictionary. A place that names its page by number gives null.
  const page = place.get(0);
  return page instanceof PDFRef ? page : null;
}

/** The form of a document. */
export class SharedForm {
  readonly #form: PDFDict;
  readonly #fields: PageShares<PDFObject>;

  constructor(form: PDFDict, pages: SourcePageRefs) {
    this.#form = form;
    // Gathers the pages of a field and of the kids below it. A field with one kid on page P and
    // another on page Q belongs to the parts of both.
    const pagesOf = (field: PDFObject, depth = 0): readonly PDFRef[] => {
      const dict = form.context.lookup(field);
      const kids = dict instanceof PDFDict && depth < MAX_FIELD_DEPTH ? arrayEntry(dict, "Kids") : null;
      const own = field instanceof PDFRef ? pages.pagesOf(field) : [];
      return [...own, ...(kids?.asArray().flatMap((kid) => pagesOf(kid, depth + 1)) ?? [])];
    };
    this.#fields = new PageShares(arrayEntry(form, "Fields")?.asArray() ?? [], pagesOf);
  }

  copyTo({ context }: PDFDocument, copier: ObjectCopier, pages: readonly PDFRef[]): PDFRef {
    const copy = context.obj({});
    // "Fields" is left out here because copying it would bring the fields of all pages into this
    // part.
    for (const [key, value] of this.#form.entries()) if (key !== FIELDS) copy.set(key, copier.copy(value));
    copy.set(FIELDS, context.obj(this.#fields.of(pages).map((field) => copier.copy(field))));
    // The form is registered but not set in the catalog; that is left to the caller.
    return context.register(copy);
  }
}
