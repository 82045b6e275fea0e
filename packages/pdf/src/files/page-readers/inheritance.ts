import type { PdfObjects } from "../../objects/reader/pdfObjects";
import { isRefValue, type PdfDict, type PdfValue } from "../../objects/syntax/pdfValue";

export interface ObjectRef {
  readonly num: number;
  readonly gen: number;
}

const MAX_PARENT_STEPS = 64;

/** A dictionary of a page or field tree and those above it, the nearest first; a loop ends at the first repeat. */
export function* withAncestors(reader: PdfObjects, start: PdfDict, startRef?: ObjectRef): Generator<PdfDict> {
  const seen = new Set(startRef ? [startRef.num] : []);
  let node: PdfDict | undefined = start;
  for (let step = 0; node && step <= MAX_PARENT_STEPS; step++) {
    yield node;
    const parent: PdfValue | undefined = node.entries.get("Parent");
    if (isRefValue(parent)) {
      if (seen.has(parent.num)) return;
      seen.add(parent.num);
    }
    node = reader.dict(parent);
  }
}

/** The value that the nearest of the dictionaries has under `key`; null counts as none. */
export function nearestValue(nodes: Iterable<PdfDict>, key: string): PdfValue | undefined {
  for (const { entries } of nodes) {
    const value = entries.get(key) ?? undefined;
    if (value !== undefined) return value;
  }
  return undefined;
}

/** Object number and generation of the renderer's annotation id ("12R", "12R3"), else null. */
export function parseRefId(id: string): ObjectRef | null {
  const parts = /^(\d{1,9})R(\d{0,5})$/.exec(id);
  return parts && { num: Number(parts[1]), gen: Number(parts[2]) };
}
