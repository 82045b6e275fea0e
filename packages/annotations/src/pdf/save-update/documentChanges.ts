import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRawStream,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { ContentComparison, dropUnusedFrom } from "../writing/objectGraph";
import type { UpdatedObject } from "./updateSection";

export interface ChangedObjects {
  readonly objects: readonly UpdatedObject[];
  /** How many of them are pages. */
  readonly pages: number;
  /** The first number that is free after them. */
  readonly next: number;
}

/** Tells what has changed in a document since this was made. New objects get numbers from `firstFree` on. */
export class DocumentChanges {
  readonly #former: ReadonlyMap<PDFRef, PDFObject>;
  readonly #firstNew: number;

  constructor(
    private readonly document: PDFDocument,
    firstFree: number,
  ) {
    const { context } = document;
    // Pages and the catalog change in their places.
    const copyOf = (object: PDFObject) => (object instanceof PDFDict ? object.clone() : object);
    this.#former = new Map(context.enumerateIndirectObjects().map(([ref, object]) => [ref, copyOf(object)]));
    this.#firstNew = Math.max(context.largestObjectNumber + 1, firstFree);
    context.largestObjectNumber = this.#firstNew - 1;
  }

  /** New objects get the lowest numbers that `isFree` allows. The document isn't changed by this. */
  collect(isFree: (num: number) => boolean): ChangedObjects {
    const { context } = this.document;
    const comparison = new ContentComparison(context);
    const changed = context.enumerateIndirectObjects().filter(([ref, object]) => {
      const before = this.#former.get(ref);
      return before && !saysTheSame(comparison, before, object);
    });
    const values = changed.map(([, object]) => object);
    dropUnusedFrom(context, this.#firstNew, values);
    const added = context.enumerateIndirectObjects().filter(([{ objectNumber }]) => objectNumber >= this.#firstNew);

    let next = this.#firstNew;
    const numbers = new Map<PDFRef, PDFRef>();
    for (const [ref] of added) {
      while (!isFree(next)) next++;
      numbers.set(ref, PDFRef.of(next++));
    }
    while (!isFree(next)) next++;
    const objects = [...changed, ...added].map(([ref, object]): UpdatedObject => {
      const { objectNumber, generationNumber } = numbers.get(ref) ?? ref;
      return { num: objectNumber, gen: generationNumber, bytes: bytesOf(renumbered(context, object, numbers)) };
    });
    const pages = new Set(this.document.getPages().map(({ ref }) => ref));
    return { objects, pages: changed.filter(([ref]) => pages.has(ref)).length, next };
  }
}

/** Appearances weren't read, but a markup that says the same as before also looks the same. */
function saysTheSame(comparison: ContentComparison, before: PDFObject, after: PDFObject): boolean {
  if (!(before instanceof PDFDict && after instanceof PDFDict)) return before === after;
  const key = PDFName.of("AP");
  return before.has(key) === after.has(key) && comparison.same(without(before, key), without(after, key));
}

function without(dictionary: PDFDict, key: PDFName): PDFDict {
  if (!dictionary.has(key)) return dictionary;
  const others = dictionary.clone();
  others.delete(key);
  return others;
}

/** A copy with other references. */
function renumbered(context: PDFContext, object: PDFObject, numbers: ReadonlyMap<PDFRef, PDFRef>): PDFObject {
  const copyOf = (part: PDFObject) => renumbered(context, part, numbers);
  if (object instanceof PDFRef) return numbers.get(object) ?? object;
  if (object instanceof PDFArray) return context.obj(object.asArray().map(copyOf));
  if (object instanceof PDFStream) return PDFRawStream.of(copyOf(object.dict) as PDFDict, object.getContents());
  if (!(object instanceof PDFDict)) return object;
  const copy = object.clone();
  for (const [key, value] of object.entries()) copy.set(key, copyOf(value));
  return copy;
}

function bytesOf(object: PDFObject): Uint8Array {
  const bytes = new Uint8Array(object.sizeInBytes());
  object.copyBytesInto(bytes, 0);
  return bytes;
}
