/** Name trees hold whatever a file knows by name: destinations, attached files and more. */

import { dictsEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  type PDFContext,
  type PDFDict,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { arrayEntry, nameOrText } from "../../frame/dictionaryEntries";
import { PagesError } from "../../frame/pagesError";

export interface NameEntry {
  readonly name: string;
  /** The name as the file holds it. Programs compare the bytes of names, so an entry that stays keeps its key. */
  readonly key: PDFString | PDFHexString | PDFName;
  readonly value: PDFObject;
}

export interface NameTree {
  readonly entries: readonly NameEntry[];
  /** False when the limits stopped the reading: a tree built of these entries would lose the others. */
  readonly isWhole: boolean;
}

const MAX_ENTRIES = 100_000;
const MAX_DEPTH = 32;

export function flattenNameTree(root: PDFDict | null): NameTree {
  const entries: NameEntry[] = [];
  const visited = new Set<PDFDict>();
  let isWhole = true;
  const visit = (node: PDFDict, depth: number): void => {
    if (visited.has(node)) return;
    if (depth > MAX_DEPTH || entries.length > MAX_ENTRIES) {
      isWhole = false;
      return;
    }
    visited.add(node);
    const pairs = arrayEntry(node, "Names");
    for (let index = 0; pairs && index + 1 < pairs.size(); index += 2) {
      const [key, value] = [pairs.lookup(index), pairs.get(index + 1)];
      if (isKey(key)) entries.push({ name: nameOrText(key) ?? "", key, value });
    }
    for (const kid of dictsEntry(node, "Kids")) visit(kid, depth + 1);
  };
  if (root) visit(root, 0);
  return { entries, isWhole };
}

function isKey(value: PDFObject | undefined): value is NameEntry["key"] {
  return value instanceof PDFString || value instanceof PDFHexString || value instanceof PDFName;
}

/** A tree of one node. It isn't an object of its own yet. */
export function buildNameTree(context: PDFContext, entries: readonly NameEntry[]): PDFDict {
  const sorted = entries.map((entry) => ({ entry, bytes: keyBytes(entry) }));
  sorted.sort((a, b) => (a.bytes < b.bytes ? -1 : Number(a.bytes > b.bytes)));
  if (sorted.some(({ bytes }, index) => bytes === sorted[index + 1]?.bytes)) {
    throw new PagesError("range", "A name tree cannot hold the same key twice.");
  }
  const pairs = context.obj([]);
  for (const { entry } of sorted) {
    pairs.push(entry.key);
    pairs.push(entry.value);
  }
  return context.obj({ Names: pairs });
}

export function keyBytes({ key }: NameEntry): string {
  return latin1Text(key.asBytes());
}
