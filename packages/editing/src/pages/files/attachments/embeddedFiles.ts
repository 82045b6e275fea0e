/*
 * Reads the name tree of embedded files from the catalog into a flat list, lets callers change
 * that list, and builds a fresh tree from it. A set of the keys in use stands beside the list, so
 * that a free key is found without searching the entries. Changes stay in memory until `write`
 * puts them into the document, which the caller must still save.
 */
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFDocument, PDFName, type PDFObject, PDFRef, textString } from "@quorvel/pdf/library/pdfLibrary";
import { PagesError } from "../../frame/pagesError";
import { buildNameTree, flattenNameTree, type NameEntry } from "../../navigation/destinations/nameTree";
import { freeName } from "./attachmentNames";

const EMBEDDED_FILES = "EmbeddedFiles";

/** The files that belong to a document as a whole, each under its key. Nothing changes before `write`. */
export class EmbeddedFiles {
  #entries: NameEntry[];
  readonly #keys: Set<string>;
  readonly #isWhole: boolean;

  constructor(private readonly document: PDFDocument) {
    const names = dictEntry(document.catalog, "Names");
    const { entries, isWhole } = flattenNameTree(names && dictEntry(names, EMBEDDED_FILES));
    this.#entries = [...entries];
    this.#keys = new Set(entries.map(({ name }) => name));
    this.#isWhole = isWhole;
  }

  get entries(): readonly NameEntry[] {
    return this.#entries;
  }

  /** The file specification of an entry. */
  get(key: string): PDFObject | undefined {
    const entry = this.#entries.find(({ name }) => name === key);
    return entry && this.document.context.lookup(entry.value);
  }

  /** The key that a new file of this name gets. */
  freeKey(name: string): string {
    // The key is not reserved: `add` must follow before the next key is asked for, or two files of
    // the same name would get the same one.
    return freeName(name, (key) => this.#keys.has(key));
  }

  add(key: string, specification: PDFObject): void {
    this.#entries.push({ name: key, key: textString(key), value: specification });
    this.#keys.add(key);
  }

  /** Gives the file specifications that went. */
  remove(keys: readonly string[]): PDFRef[] {
    // Every entry under a given key goes, also duplicates. A specification written directly into
    // the tree has no reference, so it is dropped without being returned.
    const removed = this.#entries.filter(({ name }) => keys.includes(name));
    this.#entries = this.#entries.filter(({ name }) => !keys.includes(name));
    for (const key of keys) this.#keys.delete(key);
    return removed.map(({ value }) => value).filter((value) => value instanceof PDFRef);
  }

  rename(newKeys: ReadonlyMap<string, string>): void {
    // Names are looked up as they were before the call, so two keys can be swapped in one map.
    this.#entries = this.#entries.map((entry) => {
      const name = newKeys.get(entry.name);
      return name === undefined ? entry : { ...entry, name, key: textString(name) };
    });
  }

  write(): void {
    // The list holds only part of the tree here, and writing it back would lose the entries that
    // were not read.
    if (!this.#isWhole) {
      const sentence = "This document carries more files than can be changed at once, so they were left as they are.";
      throw new PagesError("range", sentence);
    }
    const { catalog, context } = this.document;
    const names = dictEntry(catalog, "Names") ?? context.obj({});
    const key = PDFName.of(EMBEDDED_FILES);
    if (this.#entries.length === 0) names.delete(key);
    else names.set(key, context.register(buildNameTree(context, this.#entries)));
    if (!dictEntry(catalog, "Names")) catalog.set(PDFName.of("Names"), names);
  }
}
