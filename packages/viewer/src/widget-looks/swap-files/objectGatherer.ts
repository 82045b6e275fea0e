import { NEIGHBOUR_KEYS } from "@quorvel/pdf/files/page-extract/collectReferences";
import type { ObjectRef } from "@quorvel/pdf/files/page-readers/inheritance";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isDictValue, isRefValue, type PdfRef, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { isObjectNumber } from "./writeSwap";

export const SWAP_FILE_LIMITS = Object.freeze({
  maxObjects: 4000,
  /** What one widget's appearance may cost, and what all may together: an estimate of the bytes copied. */
  maxBytesPerWidget: 8_388_608,
  maxBytes: 33_554_432,
});

export type SwapFileLimits = Readonly<Record<keyof typeof SWAP_FILE_LIMITS, number>>;

/** These lead away from what an appearance needs, to other widgets, pages and actions. */
const SWAP_SKIP_KEYS: ReadonlySet<string> = new Set(["Parent", ...NEIGHBOUR_KEYS]);

const MAX_DEPTH = 32;
const MAX_GENERATION = 65_535;
const OBJECT_COST = 64;

export interface GatheredObject {
  readonly value: PdfValue;
  readonly gen: number;
}

/** Collects the objects that appearances need, each once, within limits. */
export class ObjectGatherer {
  /** In the order in which they were taken. */
  readonly taken = new Map<number, GatheredObject>();
  #cost = 0;

  constructor(
    private readonly objects: PdfObjects,
    private readonly size: number,
    private readonly limits: SwapFileLimits,
  ) {}

  /** Takes the roots and all that they reach; or nothing, and gives false, when that goes beyond a limit. */
  take(roots: readonly ObjectRef[]): boolean {
    const found = new Map<number, GatheredObject>();
    let cost = 0;
    const waiting = roots.toReversed();
    for (let ref = waiting.pop(); ref; ref = waiting.pop()) {
      const { num, gen } = ref;
      if (!isObjectNumber(num, this.size) || this.taken.has(num) || found.has(num)) continue;
      const value = this.objects.get(num);
      if (value === undefined) continue;
      found.set(num, { value, gen: Number.isInteger(gen) && gen >= 0 && gen <= MAX_GENERATION ? gen : 0 });
      cost += costOf(value);
      if (!this.#allows(cost, found.size)) return false;
      for (const reference of referencesIn(value).reverse()) waiting.push(reference);
    }
    for (const [num, object] of found) this.taken.set(num, object);
    this.#cost += cost;
    return true;
  }

  #allows(cost: number, count: number): boolean {
    const { maxBytesPerWidget, maxBytes, maxObjects } = this.limits;
    return cost <= maxBytesPerWidget && this.#cost + cost <= maxBytes && this.taken.size + count <= maxObjects;
  }
}

function costOf(value: PdfValue): number {
  const data = isDictValue(value) ? value.stream : undefined;
  return OBJECT_COST + (data ? data.end - data.start : 0);
}

function referencesIn(value: PdfValue, found: PdfRef[] = [], depth = 0): PdfRef[] {
  if (isRefValue(value)) found.push(value);
  else if (depth < MAX_DEPTH && Array.isArray(value)) {
    for (const member of value) referencesIn(member, found, depth + 1);
  } else if (depth < MAX_DEPTH && isDictValue(value)) {
    for (const [key, member] of value.entries) if (!SWAP_SKIP_KEYS.has(key)) referencesIn(member, found, depth + 1);
  }
  return found;
}
