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
import { MAX_OBJECT_NUMBER } from "@quorvel/pdf/objects/syntax/pdfValue";
import { withoutEntry } from "../page-measures/readEntries";
import { pause } from "../pauses";
import type { UpdatedObject } from "../writing/fileUpdate";
import { ContentComparison, dropUnusedInSteps } from "../writing/objectGraph";

/** No file has such numbers, so that a new object can't pass for one that wasn't read. */
const FIRST_NEW = MAX_OBJECT_NUMBER + 1;

export interface ChangedObjects {
  readonly objects: readonly UpdatedObject[];
  /** How many of them are pages. */
  readonly pages: number;
  /** The first number that is free after them. */
  readonly next: number;
}

/** Tells what has changed in a document since this was made. */
export class DocumentChanges {
  readonly #former: ReadonlyMap<PDFRef, PDFObject>;

  constructor(private readonly document: PDFDocument) {
    const { context } = document;
    // Pages and the catalog change in their places.
    const copyOf = (object: PDFObject) => (object instanceof PDFDict ? object.clone() : object);
    this.#former = new Map(context.enumerateIndirectObjects().map(([ref, object]) => [ref, copyOf(object)]));
    context.largestObjectNumber = FIRST_NEW - 1;
  }

  /** New objects get the numbers from `firstFree` on that `isFree` allows. */
  async collect(firstFree: number, isFree: (num: number) => boolean): Promise<ChangedObjects> {
    const { context } = this.document;
    const comparison = new ContentComparison(context);
    const changed = context.enumerateIndirectObjects().filter(([ref, object]) => {
      const before = this.#former.get(ref);
      return before && !saysTheSame(comparison, before, object);
    });
    const values = changed.map(([, object]) => object);
    await dropUnusedInSteps(context, FIRST_NEW, values);
    await pause();
    const added = context.enumerateIndirectObjects().filter(([{ objectNumber }]) => objectNumber >= FIRST_NEW);

    let next = firstFree - 1;
    const nextFree = () => {
      do next++;
      while (!isFree(next));
      return next;
    };
    const numbers = new Map(added.map(([ref]) => [ref, PDFRef.of(nextFree())]));
    const objects = [...changed, ...added].map(([ref, object]): UpdatedObject => {
      const { objectNumber: num, generationNumber: gen } = numbers.get(ref) ?? ref;
      return {
        num,
        gen,
        // Many objects take long to copy, so each is copied only when it is written.
        get object() {
          return renumbered(context, object, numbers);
        },
      };
    });
    return { objects, pages: values.filter(isPage).length, next: nextFree() };
  }
}

function isPage(object: PDFObject): boolean {
  return object instanceof PDFDict && object.get(PDFName.of("Type")) === PDFName.of("Page");
}

/** Appearances weren't read, but a markup that says the same as before also looks the same. */
function saysTheSame(comparison: ContentComparison, before: PDFObject, after: PDFObject): boolean {
  if (!(before instanceof PDFDict && after instanceof PDFDict)) return before === after;
  const hasLook = (dictionary: PDFDict) => dictionary.has(PDFName.of("AP"));
  return hasLook(before) === hasLook(after) && comparison.same(withoutEntry(before, "AP"), withoutEntry(after, "AP"));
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
