import { PDFDict, PDFName, type PDFObject, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, resourceKey } from "../../pages/frame/resolvedValues";
import { freeResourceName } from "../stream/pageContents";

/** Resources to which a redaction adds the copies that it draws with, so that no other user of the old ones sees them. */
export class OwnResources {
  #dict: PDFDict | null = null;
  readonly #categories = new Map<string, PDFDict>();

  /** `copy` gives resources that belong to nobody else. It is asked only when something is added. */
  constructor(private readonly copy: () => PDFDict) {}

  /** Null as long as nothing was added. */
  get dict(): PDFDict | null {
    return this.#dict;
  }

  /** Gives the name under which the value stands. */
  add(category: string, prefix: string, value: PDFObject): string {
    const entries = this.#ownEntries(category);
    const name = freeResourceName(entries, prefix);
    entries.set(PDFName.of(name), value);
    return name;
  }

  /** Forgets what has no object of its own. Others may still draw the rest, under the same name. */
  forgetDirect(category: string, name: string): void {
    const entries = this.#ownEntries(category);
    if (!(entries.get(resourceKey(name)) instanceof PDFRef)) entries.delete(resourceKey(name));
  }

  #ownEntries(category: string): PDFDict {
    this.#dict ??= this.copy();
    let entries = this.#categories.get(category);
    if (!entries) {
      const present = lookupEntry(this.#dict, category);
      entries = present instanceof PDFDict ? present.clone() : this.#dict.context.obj({});
      this.#dict.set(PDFName.of(category), entries);
      this.#categories.set(category, entries);
    }
    return entries;
  }
}
