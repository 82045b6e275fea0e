import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { isDisplacement, isWidth } from "./fontNumbers";

const MAX_ENTRIES = 65_536;
const MAX_WALKED_CIDS = 262_144;

/** The widths by CID of a CIDFont's `W`. */
export function readWidthArray(objects: PdfObjects, value: PdfValue | undefined): Map<number, number> {
  return readCidArray(objects, value, 1, isWidth);
}

/** The vertical displacements by CID of a CIDFont's `W2`. The origins that stand beside them aren't read. */
export function readDisplacementArray(objects: PdfObjects, value: PdfValue | undefined): Map<number, number> {
  return readCidArray(objects, value, 3, isDisplacement);
}

/**
 * Reads an array that gives each CID a group of numbers, and keeps the first of each group. An entry is a first CID and
 * an array of groups, or a first CID, a last one and the group that they share. A broken entry ends the array.
 */
function readCidArray(
  objects: PdfObjects,
  value: PdfValue | undefined,
  groupLength: number,
  isUsable: (number: number | undefined) => number is number,
): Map<number, number> {
  const kept = new Map<number, number>();
  const entries = objects.array(value) ?? [];
  let walked = 0;
  for (let at = 0; at < entries.length && kept.size < MAX_ENTRIES && walked < MAX_WALKED_CIDS; ) {
    const first = objects.number(entries[at]);
    if (first === undefined || !Number.isInteger(first) || first < 0) break;

    const groups = objects.array(entries[at + 1]);
    if (groups) {
      const count = Math.min(Math.floor(groups.length / groupLength), MAX_ENTRIES);
      for (let i = 0; i < count; i++) {
        const number = objects.number(groups[i * groupLength]);
        if (isUsable(number)) kept.set(first + i, number);
      }
      walked += count;
      at += 2;
      continue;
    }

    const [last, number, ...others] = entries.slice(at + 1, at + 2 + groupLength).map((entry) => objects.number(entry));
    if (last === undefined || number === undefined || others.includes(undefined) || last < first) break;
    const count = Math.min(Math.floor(last - first), MAX_ENTRIES, MAX_WALKED_CIDS - walked) + 1;
    if (isUsable(number)) for (let i = 0; i < count; i++) kept.set(first + i, number);
    walked += count;
    at += 2 + groupLength;
  }
  return kept;
}
