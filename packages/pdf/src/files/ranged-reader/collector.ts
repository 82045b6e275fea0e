import { isDictValue, isRefValue, type PdfValue } from "../../objects/syntax/pdfValue";
import { partsOf } from "../page-extract/collectReferences";
import type { ObjectSpan } from "../page-extract/minimalPdf";
import type { RangedReaderState } from "./rangedReaderState";
import { parseSpan } from "./smallFile";
import { isWithheld, prefetch, readSpan } from "./spans";

const MAX_LIST_ELEMENTS = 4096;
/** References read together when one of them is needed. */
const READ_AHEAD = 256;

interface Waiting {
  readonly value: PdfValue;
  /** The dictionary key that the value stands under, also when it is an object of its own. */
  readonly key: string;
  readonly depth: number;
}

export interface CollectorBounds {
  readonly maxObjects: number;
  /** Bytes fetched from the file since the collector was made. */
  readonly maxFetchedBytes?: number;
}

/** Gathers objects of the file, with all that they reach, for a small file of their own. */
export class ObjectCollector {
  readonly objects = new Map<number, ObjectSpan>();
  readonly #state: RangedReaderState;
  readonly #bounds: CollectorBounds;
  readonly #fetchedBefore: number;

  constructor(state: RangedReaderState, bounds: CollectorBounds) {
    this.#state = state;
    this.#bounds = bounds;
    this.#fetchedBefore = state.fetchedBytes;
  }

  get fetchedBytes(): number {
    return this.#state.fetchedBytes - this.#fetchedBefore;
  }

  get isFull(): boolean {
    return this.objects.size >= this.#bounds.maxObjects;
  }

  get isSpent(): boolean {
    return this.fetchedBytes > (this.#bounds.maxFetchedBytes ?? Number.POSITIVE_INFINITY);
  }

  /** Collects one object and gives its value. */
  async take(num: number, budget: number): Promise<PdfValue | undefined> {
    if (this.isSpent) return undefined;
    const span = await readSpan(this.#state, num, Math.min(budget, this.#state.limits.maxObjectBytes));
    const value = span ? parseSpan(this.#state, num, span) : undefined;
    if (span && value !== undefined) this.objects.set(num, span);
    return value;
  }

  /** Collects what a value reaches. False when a limit left something out; what was collected by then stays. */
  async gather(value: PdfValue, budget: number, skippedKeys: ReadonlySet<string> = new Set()): Promise<boolean> {
    const end = this.fetchedBytes + budget;
    const waiting: Waiting[] = [{ value, key: "", depth: 0 }];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const { value, key, depth } = next;
      if (depth > this.#state.limits.maxDepth) continue;
      if (Array.isArray(value)) {
        for (const element of value.slice(0, MAX_LIST_ELEMENTS)) {
          waiting.push({ value: element, key: "", depth: depth + 1 });
        }
      } else if (isDictValue(value)) {
        for (const [name, part] of partsOf(value, key)) {
          if (!skippedKeys.has(name)) waiting.push({ value: part, key: name, depth: depth + 1 });
        }
      } else if (isRefValue(value) && !this.objects.has(value.num)) {
        if (this.isFull || this.fetchedBytes >= end) return false;
        await this.#readAhead(value.num, waiting, end - this.fetchedBytes);
        const object = await this.take(value.num, end - this.fetchedBytes);
        if (object !== undefined) waiting.push({ value: object, key, depth: depth + 1 });
        else if (isWithheld(this.#state, value.num)) return false;
      }
    }
    return true;
  }

  async #readAhead(num: number, waiting: readonly Waiting[], budget: number): Promise<void> {
    const { spans, limits } = this.#state;
    if (spans.has(num)) return;
    const numbers = [num];
    for (let i = waiting.length - 1; i >= 0 && numbers.length < READ_AHEAD; i--) {
      const { value } = waiting[i];
      if (isRefValue(value) && !this.objects.has(value.num) && !spans.has(value.num)) numbers.push(value.num);
    }
    if (numbers.length > 1) await prefetch(this.#state, numbers, Math.min(budget, limits.maxBytesPerWidget));
  }
}
