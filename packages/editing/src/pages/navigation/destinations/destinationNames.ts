import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFDocument, PDFName, type PDFObject, textString } from "@quorvel/pdf/library/pdfLibrary";
import { nameObject, nameOrText } from "../../frame/dictionaryEntries";
import { buildNameTree, flattenNameTree, keyBytes, type NameEntry } from "./nameTree";

export const NAME_LIMITS = {
  /** Names that one inserted file may add. */
  perSource: 20_000,
  /** Names of a document in all. */
  total: 100_000,
  /** In UTF-8. */
  keyBytes: 4096,
} as const;

/** Names of one kind, with the changes that are to be written. Of entries with the same name the first one counts. */
class NameList {
  readonly #stored = new Map<string, NameEntry>();
  readonly #removed = new Set<string>();
  readonly #added = new Map<string, NameEntry>();

  constructor(
    private readonly entries: readonly NameEntry[],
    private readonly makeKey: (name: string) => NameEntry["key"],
  ) {
    for (const entry of entries) if (!this.#stored.has(entry.name)) this.#stored.set(entry.name, entry);
  }

  get size(): number {
    return this.#stored.size - this.#removed.size + this.#added.size;
  }

  get isChanged(): boolean {
    return this.#removed.size + this.#added.size > 0;
  }

  get(name: string): NameEntry | undefined {
    return this.#added.get(name) ?? (this.#removed.has(name) ? undefined : this.#stored.get(name));
  }

  /** The name as it has to stand in what refers to it. */
  keyOf(name: string): NameEntry["key"] {
    return this.get(name)?.key ?? this.makeKey(name);
  }

  /** The name must be free. */
  add(name: string, value: PDFObject): NameEntry {
    const entry = { name, key: this.makeKey(name), value };
    this.#added.set(name, entry);
    return entry;
  }

  delete(name: string): void {
    this.#added.delete(name);
    if (this.#stored.has(name)) this.#removed.add(name);
  }

  /** What is there after the changes. A name that was written in two ways stands in both. */
  current(): NameEntry[] {
    return [...this.entries.filter(({ name }) => !this.#removed.has(name)), ...this.#added.values()];
  }

  removed(): NameEntry[] {
    return this.entries.filter(({ name }) => this.#removed.has(name));
  }

  added(): Iterable<NameEntry> {
    return this.#added.values();
  }
}

/** The named destinations of a document. Links may give them as strings or as names, which stand in two different places. */
export class DestinationNames {
  readonly strings: NameList;
  readonly names: NameList;
  /** False when there are more than are read; they can't be changed then. */
  readonly isWhole: boolean;

  constructor(private readonly document: PDFDocument) {
    const trees = dictEntry(document.catalog, "Names");
    const { entries, isWhole } = flattenNameTree(trees && dictEntry(trees, "Dests"));
    this.strings = new NameList(entries, textString);
    const stored = dictEntry(document.catalog, "Dests")?.entries() ?? [];
    this.isWhole = isWhole && stored.length <= NAME_LIMITS.total;
    const read = stored.slice(0, NAME_LIMITS.total);
    const named = read.map(([key, value]) => ({ name: nameOrText(key) ?? "", key, value }));
    this.names = new NameList(named, nameObject);
  }

  /** The value stored for a name: first where such a name belongs, then in the other place. */
  lookup(name: string, asName: boolean): PDFObject | undefined {
    const entry = this.#list(asName).get(name) ?? this.#list(!asName).get(name);
    return entry && this.document.context.lookup(entry.value);
  }

  keyOf(name: string, asName: boolean): PDFObject {
    return this.#list(asName).keyOf(name);
  }

  #list(asName: boolean): NameList {
    return asName ? this.names : this.strings;
  }

  write(): void {
    if (this.names.isChanged) this.#writeNames();
    if (this.strings.isChanged) this.#writeStrings();
  }

  #writeNames(): void {
    const { catalog, context } = this.document;
    const dict = dictEntry(catalog, "Dests") ?? context.obj({});
    for (const { key } of this.names.removed()) dict.delete(key as PDFName);
    for (const { key, value } of this.names.added()) dict.set(key as PDFName, value);
    if (!dictEntry(catalog, "Dests")) catalog.set(PDFName.of("Dests"), context.register(dict));
  }

  #writeStrings(): void {
    const { catalog, context } = this.document;
    const trees = dictEntry(catalog, "Names") ?? context.obj({});
    // Of the same key twice only the first is ever found.
    const entries = new Map<string, NameEntry>();
    for (const entry of this.strings.current()) {
      if (!entries.has(keyBytes(entry))) entries.set(keyBytes(entry), entry);
    }
    if (entries.size === 0) trees.delete(PDFName.of("Dests"));
    else trees.set(PDFName.of("Dests"), context.register(buildNameTree(context, [...entries.values()])));
    if (!dictEntry(catalog, "Names")) catalog.set(PDFName.of("Names"), context.register(trees));
  }
}
