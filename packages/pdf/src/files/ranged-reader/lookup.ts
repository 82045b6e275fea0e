/*
 * Fetches and parses objects by number and keeps each result in a map, so one instance should
 * serve one operation. Callers mostly use `resolve`, which goes through `get` for each reference,
 * and read `hasFailed` at the end to learn whether an answer rests on missing objects.
 */
import { isRefValue, type PdfValue } from "../../objects/syntax/pdfValue";
import type { RangedReaderState } from "./rangedReaderState";
import { parseSpan } from "./smallFile";
import { readSpan } from "./spans";

const MAX_REF_CHAIN = 16;

/** Reads objects for one operation, each parsed once. */
export class ObjectLookup {
  /** Set once an object was missing, for whatever reason. */
  hasFailed = false;
  readonly #state: RangedReaderState;
  readonly #values = new Map<number, PdfValue | undefined>();

  constructor(state: RangedReaderState) {
    this.#state = state;
  }

  has(num: number): boolean {
    return this.#values.has(num);
  }

  async get(num: number): Promise<PdfValue | undefined> {
    if (this.#values.has(num)) return this.#values.get(num);
    const span = await readSpan(this.#state, num, this.#state.limits.maxObjectBytes);
    const value = span ? parseSpan(this.#state, num, span) : undefined;
    if (value === undefined) this.hasFailed = true;
    // Failures are kept too: `has` is then true, and the object isn't tried again.
    this.#values.set(num, value);
    return value;
  }

  /** Follows references; undefined where they end nowhere. */
  async resolve(value: PdfValue | undefined): Promise<PdfValue | undefined> {
    let target = value;
    // Sixteen steps at most, so references that point at each other end as undefined.
    for (let step = 0; step < MAX_REF_CHAIN && isRefValue(target); step++) target = await this.get(target.num);
    return isRefValue(target) ? undefined : target;
  }
}
