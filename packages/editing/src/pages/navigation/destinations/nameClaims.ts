import { entryOf } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, type PDFDocument, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { DestinationNames, NAME_LIMITS } from "./destinationNames";

const MAX_TRIED_NUMBER = 100_000;

/** Gives the named destinations of other files names in a document, without touching those it has. */
export class NameClaims {
  /** Names that came in, and those of them that had to be changed. */
  added = 0;
  renamed = 0;
  readonly #names: DestinationNames;
  readonly #given = new Map<string, PDFObject | undefined>();
  readonly #perSource = new Map<number, number>();

  constructor(private readonly document: PDFDocument) {
    this.#names = new DestinationNames(document);
  }

  /**
   * The name under which the document will know a destination, as a link has to hold it. Undefined when it can't take any
   * more: the link then needs the destination itself.
   */
  claim(source: number, name: string, asName: boolean, destination: PDFArray): PDFObject | undefined {
    const key = [source, asName ? "n" : "s", name].join("\0");
    if (!this.#given.has(key)) this.#given.set(key, this.#newName(source, name, asName, destination));
    return this.#given.get(key);
  }

  #newName(source: number, name: string, asName: boolean, destination: PDFArray): PDFObject | undefined {
    const { names, strings, isWhole } = this.#names;
    const count = this.#perSource.get(source) ?? 0;
    if (!isWhole || count >= NAME_LIMITS.perSource || names.size + strings.size >= NAME_LIMITS.total) return undefined;
    const list = asName ? names : strings;
    for (let number = 1; number <= MAX_TRIED_NUMBER; number++) {
      const candidate = number === 1 ? name : `${name}_${number}`;
      if (new TextEncoder().encode(candidate).length > NAME_LIMITS.keyBytes) return undefined;
      const taken = list.get(candidate);
      if (taken && this.#pageOf(taken.value) === destination.get(0)) return taken.key;
      if (taken) continue;
      this.#perSource.set(source, count + 1);
      this.added++;
      if (number > 1) this.renamed++;
      return list.add(candidate, destination).key;
    }
    return undefined;
  }

  #pageOf(value: PDFObject): PDFObject | undefined {
    const stored = this.document.context.lookup(value);
    const list = stored instanceof PDFDict ? entryOf(stored, "D") : stored;
    return list instanceof PDFArray && list.size() > 0 ? list.get(0) : undefined;
  }

  write(): void {
    this.#names.write();
  }
}
