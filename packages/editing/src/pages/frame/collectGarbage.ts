import { dropUnreachableObjects } from "@quorvel/annotations/pdf/writing/objectGraph";
import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNull,
  type PDFObject,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";

/** The lists of name and number trees, in which each key is followed by its value. */
const PAIR_LISTS: readonly PDFName[] = [PDFName.of("Names"), PDFName.of("Nums")];

/** Deletes the objects that nothing in the document refers to any more, and gives their number. */
export function collectGarbage(document: PDFDocument): number {
  const { context } = document;
  // What is embedded only with the save has its number already: no other object may get it.
  const { largestObjectNumber } = context;
  const deleted = dropUnreachableObjects(document);
  context.largestObjectNumber = largestObjectNumber;
  return deleted;
}

/** What has taken the place of a page that is about to go. */
export interface Heir {
  readonly page: PDFRef;
  /** For one that stores its places in another way: has a destination's list show there what it did. */
  readonly carryView?: (list: PDFArray) => void;
}

/**
 * Cuts every link to objects that are about to go. A destination keeps its view but points at no page, or at the heir of its
 * page where there is one.
 */
export function severReferences(
  { context }: PDFDocument,
  dead: ReadonlySet<PDFRef>,
  heirs: ReadonlyMap<PDFObject, Heir> = new Map(),
): void {
  if (dead.size === 0) return;
  const { Root, Info } = context.trailerInfo;
  const visited = new Set<PDFObject>();
  const pending = [Root, Info].filter((object) => object !== undefined);
  const isDead = (value: PDFObject) => value instanceof PDFRef && dead.has(value);
  for (let value = pending.pop(); value; value = pending.pop()) {
    const object = value instanceof PDFRef ? context.lookup(value) : value;
    if (!object || visited.has(object)) continue;
    visited.add(object);
    const living = livingParts(context, object instanceof PDFStream ? object.dict : object, isDead, heirs);
    for (const part of living) pending.push(part);
  }
}

/** Takes the dead references out of a dictionary or a list and gives what stays in it. */
function livingParts(
  context: PDFContext,
  object: PDFObject,
  isDead: (value: PDFObject) => boolean,
  heirs: ReadonlyMap<PDFObject, Heir>,
): PDFObject[] {
  if (object instanceof PDFDict) {
    for (const [key, value] of object.entries()) {
      if (isDead(value)) object.delete(key);
      else if (PAIR_LISTS.includes(key)) removeDeadPairs(context.lookup(value), isDead);
    }
    return object.values();
  }
  if (!(object instanceof PDFArray)) return [];
  if (object.size() >= 2 && isDead(object.get(0)) && object.lookup(1) instanceof PDFName) {
    const heir = heirs.get(object.get(0));
    object.set(0, heir?.page ?? PDFNull);
    heir?.carryView?.(object);
    return [];
  }
  for (let index = object.size() - 1; index >= 0; index--) if (isDead(object.get(index))) object.remove(index);
  return object.asArray();
}

/** A key whose value alone went would take the next key for its value, and so would every one behind it. */
function removeDeadPairs(list: PDFObject | undefined, isDead: (value: PDFObject) => boolean): void {
  if (!(list instanceof PDFArray)) return;
  for (let key = (list.size() - 1) & ~1; key >= 0; key -= 2) {
    if (key + 1 >= list.size() || !isDead(list.get(key + 1))) continue;
    list.remove(key + 1);
    list.remove(key);
  }
}
