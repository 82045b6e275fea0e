import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";

/** Long work that may rest at every step, so that the page keeps answering. */
export type Steps<Result> = Generator<void, Result, void>;

const SLICE_MS = 8;
/** Items between two steps. */
const PER_STEP = 250;

/** Works until it is done or has had its time; true when it is done. */
function workASlice<Result>(steps: Steps<Result>, onDone: (result: Result) => void): boolean {
  const end = performance.now() + SLICE_MS;
  do {
    const step = steps.next();
    if (!step.done) continue;
    onDone(step.value);
    return true;
  } while (performance.now() < end);
  return false;
}

/**
 * Works out the latest thing that was asked for. Short work is done before `ask` returns. Longer work goes on beside the
 * page's own and is always finished before the next begins, so that a steady stream of changes still shows.
 */
export class LatestWork<Request, Result> {
  readonly #begin: (request: Request) => Steps<Result>;
  readonly #onDone: (result: Result) => void;
  #waiting: { readonly request: Request } | null = null;
  #isWorking = false;
  #isStopped = false;

  constructor(begin: (request: Request) => Steps<Result>, onDone: (result: Result) => void) {
    this.#begin = begin;
    this.#onDone = onDone;
  }

  ask(request: Request): void {
    this.#isStopped = false;
    this.#waiting = { request };
    if (!this.#isWorking) void this.#work();
  }

  stop(): void {
    this.#isStopped = true;
    this.#waiting = null;
  }

  async #work(): Promise<void> {
    this.#isWorking = true;
    try {
      while (this.#waiting) {
        const steps = this.#begin(this.#waiting.request);
        this.#waiting = null;
        while (!this.#isStopped && !workASlice(steps, this.#onDone)) await yieldToLoop();
      }
    } finally {
      this.#isWorking = false;
    }
  }
}

export function* filterInSteps<Item>(items: readonly Item[], passes: (item: Item) => boolean): Steps<Item[]> {
  const passing: Item[] = [];
  for (const [index, item] of items.entries()) {
    if (passes(item)) passing.push(item);
    if (index % PER_STEP === PER_STEP - 1) yield;
  }
  return passing;
}

export function* mapInSteps<Item, Result>(
  items: readonly Item[],
  convert: (item: Item, index: number) => Result,
): Steps<Result[]> {
  const converted: Result[] = [];
  for (const [index, item] of items.entries()) {
    converted.push(convert(item, index));
    if (index % PER_STEP === PER_STEP - 1) yield;
  }
  return converted;
}

export function* groupInSteps<Item>(items: readonly Item[], keyOf: (item: Item) => string): Steps<Map<string, Item[]>> {
  const groups = new Map<string, Item[]>();
  for (const [index, item] of items.entries()) {
    const key = keyOf(item);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
    if (index % PER_STEP === PER_STEP - 1) yield;
  }
  return groups;
}

type Compare<Item> = (a: Item, b: Item) => number;

/** Equal items keep their order. Of items that are nearly in order only the others cost much. */
export function* sortInSteps<Item>(items: readonly Item[], compare: Compare<Item>): Steps<Item[]> {
  let runs: Item[][] = [];
  for (let start = 0; start < items.length; start += PER_STEP) {
    runs.push(items.slice(start, start + PER_STEP).sort(compare));
    yield;
  }
  while (runs.length > 1) {
    const merged: Item[][] = [];
    for (let index = 0; index < runs.length; index += 2) {
      const [left, right] = [runs[index]!, runs[index + 1]];
      merged.push(right ? yield* merge(left, right, compare) : left);
    }
    runs = merged;
  }
  return runs[0] ?? [];
}

function* merge<Item>(left: readonly Item[], right: readonly Item[], compare: Compare<Item>): Steps<Item[]> {
  if (compare(left.at(-1)!, right[0]!) <= 0) return left.concat(right);
  const merged: Item[] = [];
  let [fromLeft, fromRight] = [0, 0];
  while (fromLeft < left.length && fromRight < right.length) {
    const takesLeft = compare(left[fromLeft]!, right[fromRight]!) <= 0;
    merged.push(takesLeft ? left[fromLeft++]! : right[fromRight++]!);
    if (merged.length % PER_STEP === 0) yield;
  }
  return merged.concat(left.slice(fromLeft), right.slice(fromRight));
}
