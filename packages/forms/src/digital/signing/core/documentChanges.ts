import { PDFArray, type PDFDict, type PDFDocument, PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";

/** A dictionary, and the object that is written when it changes. */
export interface DictionaryPlace {
  readonly dict: PDFDict;
  readonly object: PDFRef;
}

/** Follows which objects of a document an update has to hold. */
export class UpdatedObjects {
  readonly #changed = new Set<PDFRef>();
  readonly #firstNew: number;

  constructor(readonly document: PDFDocument) {
    this.#firstNew = document.context.largestObjectNumber + 1;
  }

  set({ dict, object }: DictionaryPlace, key: string, value: Parameters<PDFDict["set"]>[1]): void {
    dict.set(PDFName.of(key), value);
    this.#changed.add(object);
  }

  /**
   * Adds to a list of a dictionary. The list is written into the dictionary itself: one that is an object of its own may be
   * anything to an earlier signature, which would then count it as changed content.
   */
  append(place: DictionaryPlace, key: string, item: PDFRef): void {
    const list = place.dict.lookup(PDFName.of(key));
    const items = list instanceof PDFArray ? list.asArray() : [];
    this.set(place, key, this.document.context.obj([...items, item]));
  }

  /** The changed objects and the new ones. */
  get objects(): PDFRef[] {
    const added = this.document.context.enumerateIndirectObjects().map(([ref]) => ref);
    return [...new Set([...this.#changed, ...added.filter(({ objectNumber }) => objectNumber >= this.#firstNew)])];
  }
}
