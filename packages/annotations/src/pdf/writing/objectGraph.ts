import { atOnce, inPieces } from "@quorvel/core/atOnce";
import { objectBytes } from "@quorvel/pdf/library/objectBytes";
import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { isString } from "../page-measures/readEntries";
import { pause } from "../pauses";

/** Deletes the objects that the file no longer uses, and gives their number. */
export function dropUnreachableObjects({ context }: PDFDocument): number {
  const { Root, Info, Encrypt, ID } = context.trailerInfo;
  return atOnce(dropObjects(context, [Root, Info, Encrypt, ID], () => true));
}

/** Deletes the objects from a number on that nothing under the roots refers to. The page goes on answering meanwhile. */
export async function dropUnusedInSteps(
  context: PDFContext,
  first: number,
  roots: readonly PDFObject[],
): Promise<void> {
  const steps = dropObjects(context, roots, ({ objectNumber }) => objectNumber >= first);
  await inPieces(steps, pause);
}

/** How many objects are looked at in one step. */
const STEP = 2000;

/** Only objects that `counts` names are followed and dropped. Gives their number. */
function* dropObjects(
  context: PDFContext,
  roots: readonly (PDFObject | undefined)[],
  counts: (ref: PDFRef) => boolean,
): Generator<void, number> {
  const used = new Set<PDFObject>();
  // An object can be a reference itself, which the library passes over.
  const stored = new Map(context.enumerateIndirectObjects());
  const pending = roots.filter((root) => root !== undefined);
  let seen = 0;
  for (let object = pending.pop(); object; object = pending.pop()) {
    if (++seen % STEP === 0) yield;
    if (!(object instanceof PDFRef)) {
      for (const part of partsOf(object)) if (part instanceof PDFRef || isContainer(part)) pending.push(part);
    } else if (counts(object) && !used.has(object)) {
      used.add(object);
      const target = stored.get(object);
      if (target instanceof PDFRef) pending.push(target);
      else if (target) pending.push(...(isContainer(target) ? [target] : refsInBytes(target)));
    }
  }
  const refs = [...stored.keys()];
  const isUnused = (ref: PDFRef) => counts(ref) && !used.has(ref);
  const unused = refs.filter(isUnused);
  for (const ref of unused) context.delete(ref);
  // The library writes it into the trailer.
  context.largestObjectNumber = refs.findLast((ref) => !isUnused(ref))?.objectNumber ?? 0;
  return unused.length;
}

function isContainer(object: PDFObject): boolean {
  return object instanceof PDFDict || object instanceof PDFArray || object instanceof PDFStream;
}

function partsOf(object: PDFObject): PDFObject[] {
  if (object instanceof PDFStream) return object.dict.values();
  if (object instanceof PDFDict) return object.values();
  return object instanceof PDFArray ? object.asArray() : [];
}

/** The library keeps objects that it can't parse as bytes, which can refer to others all the same. */
function refsInBytes(object: PDFObject): PDFRef[] {
  const matches = latin1Text(objectBytes(object)).matchAll(/(\d{1,10})\s+(\d{1,5})\s+R\b/g);
  return Array.from(matches, ([, number, generation]) => PDFRef.of(Number(number), Number(generation)));
}

/** For values that hold no others. Strings are the same however they are written. */
export function sameValues(a: PDFObject | undefined, b: PDFObject | undefined): boolean {
  if (String(a) === String(b)) return true;
  return isString(a) && isString(b) && latin1Text(a.asBytes()) === latin1Text(b.asBytes());
}

/** Tells whether two values say the same, each reference standing for what it leads to. */
export class ContentComparison {
  readonly #compared = new Map<string, boolean>();

  constructor(private readonly context: PDFContext) {}

  same(a: PDFObject | undefined, b: PDFObject | undefined): boolean {
    if (a === b) return true;
    if (!a || !b) return false;
    if (a instanceof PDFRef || b instanceof PDFRef) return this.#sameTargets(a, b);
    if (a instanceof PDFStream && b instanceof PDFStream) return this.#sameStreams(a, b);
    if (a instanceof PDFDict && b instanceof PDFDict) return this.#sameEntries(a, b);
    if (a instanceof PDFArray && b instanceof PDFArray) {
      return a.size() === b.size() && a.asArray().every((item, index) => this.same(item, b.get(index)));
    }
    return !isContainer(a) && !isContainer(b) && sameValues(a, b);
  }

  #sameTargets(a: PDFObject, b: PDFObject): boolean {
    const key = `${a} ${b}`;
    const known = this.#compared.get(key);
    if (known !== undefined) return known;
    // Should the two lead back here, they are the same if nothing else differs.
    this.#compared.set(key, true);
    const same = this.same(this.context.lookup(a), this.context.lookup(b));
    this.#compared.set(key, same);
    return same;
  }

  #sameEntries(a: PDFDict, b: PDFDict, passedOver?: PDFName): boolean {
    const keys = new Set([...a.keys(), ...b.keys()]);
    return [...keys].every((key) => key === passedOver || this.same(a.get(key), b.get(key)));
  }

  /** The library puts in the length when it writes. */
  #sameStreams(a: PDFStream, b: PDFStream): boolean {
    if (!this.#sameEntries(a.dict, b.dict, PDFName.of("Length"))) return false;
    const [left, right] = [a.getContents(), b.getContents()];
    return left.length === right.length && left.every((byte, index) => byte === right[index]);
  }
}
