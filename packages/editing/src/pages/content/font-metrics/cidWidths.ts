import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, type PDFDict, PDFNumber, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, type ObjectSource, resolvedItems, resolvedNumbers } from "../../frame/resolvedValues";
import type { VerticalMetrics } from "./fontInfo";

/** The most CIDs that one range of a font's widths may name. */
const MAX_RANGE_CIDS = 65_536;
const MAX_CIDS = 70_000;
/** Ranges may lie over each other. */
const MAX_ASSIGNMENTS = 262_144;

const USUAL_WIDTH = 1000;
const USUAL_VERTICAL = [880, -1000];

/** Widths of CIDs in thousandths of the font size. */
export interface CidWidths {
  readonly usual: number;
  readonly own: ReadonlyMap<number, number>;
}

export function cidWidths(document: ObjectSource, descendant: PDFDict): CidWidths {
  const usual = numberEntry(descendant, "DW") ?? USUAL_WIDTH;
  const own = new Map<number, number>();
  readRuns(document, lookupEntry(descendant, "W"), 1, (cid, [width = usual]) => own.set(cid, width));
  return { usual, own };
}

/** How CIDs are placed in vertical writing, in thousandths of the font size. */
export interface CidHeights {
  readonly vy: number;
  readonly w1: number;
  readonly own: ReadonlyMap<number, VerticalMetrics>;
}

export function cidHeights(document: ObjectSource, descendant: PDFDict): CidHeights {
  const stored = resolvedNumbers(document, lookupEntry(descendant, "DW2"));
  const [usualY, usualAdvance] = stored.length === 2 ? stored : USUAL_VERTICAL;
  const own = new Map<number, VerticalMetrics>();
  readRuns(document, lookupEntry(descendant, "W2"), 3, (cid, [w1 = usualAdvance, vx = 0, vy = usualY]) =>
    own.set(cid, { w1, vx, vy }),
  );
  return { vy: usualY, w1: usualAdvance, own };
}

/**
 * Reads runs of CIDs: a first CID with a list of values, or a first and a last CID with one value for all. A value is
 * `size` numbers.
 */
function readRuns(
  document: ObjectSource,
  stored: PDFObject | undefined,
  size: 1 | 3,
  assign: (cid: number, value: readonly (number | undefined)[]) => ReadonlyMap<number, unknown>,
): void {
  const items = resolvedItems(document, stored);
  let left = MAX_ASSIGNMENTS;
  let held = 0;
  for (let at = 0; at < items.length && held < MAX_CIDS && left > 0; ) {
    const first = numberAt(items, at);
    if (first === undefined) return;
    const list = items[at + 1];
    if (list instanceof PDFArray) {
      const numbers = resolvedNumbers(document, list);
      const count = Math.min(Math.floor(numbers.length / size), left);
      for (let step = 0; step < count; step++) {
        held = assign(first + step, numbers.slice(step * size, (step + 1) * size)).size;
      }
      left -= count;
      at += 2;
      continue;
    }
    const count = Math.min((numberAt(items, at + 1) ?? first) - first + 1, MAX_RANGE_CIDS, left);
    const value = Array.from({ length: size }, (_, index) => numberAt(items, at + 2 + index));
    for (let step = 0; step < count; step++) held = assign(first + step, value).size;
    left -= Math.max(count, 0);
    at += 2 + size;
  }
}

function numberAt(items: readonly PDFObject[], at: number): number | undefined {
  const item = items[at];
  return item instanceof PDFNumber ? item.asNumber() : undefined;
}
