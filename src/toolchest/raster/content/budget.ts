import { monotonicClock } from "@quorvel/annotations/model/markupRecord";
import { BtxError } from "../../btx/file/btxToolSet";

/** What the pictures of one import may cost, and what they have cost. */
export interface RasterBudget {
  /** Steps of drawing, about as many as samples and edges that were looked at. */
  readonly maxWork: number;
  readonly maxBytes: number;
  readonly maxMs: number;
  /** Gives milliseconds. */
  readonly now: () => number;
  readonly started: number;
  work: number;
  bytes: number;
  /** How many pictures were drawn. */
  stamps: number;
}

type BudgetOptions = Partial<Pick<RasterBudget, "maxWork" | "maxBytes" | "maxMs" | "now">>;

export function makeRasterBudget(options: BudgetOptions = {}): RasterBudget {
  const limits = { maxWork: 2_500_000_000, maxBytes: 134_217_728, maxMs: 12_000, now: monotonicClock, ...options };
  return { ...limits, started: limits.now(), work: 0, bytes: 0, stamps: 0 };
}

let current: RasterBudget | null = null;

/** All pictures that `run` makes are charged to the budget. Throws `BtxError` once it is used up. */
export function withRasterBudget<Result>(budget: RasterBudget, run: () => Result): Result {
  const outer = current;
  current = budget;
  try {
    return run();
  } finally {
    current = outer;
  }
}

export function currentRasterBudget(): RasterBudget | null {
  return current;
}

export function isOutOfTime({ now, started, maxMs }: RasterBudget): boolean {
  return now() - started > maxMs;
}

/** Throws the sentence that the person reads. */
export function checkRasterBudget(budget: RasterBudget | null): void {
  if (!budget) return;
  const { maxWork, maxBytes, maxMs, stamps } = budget;
  const fail = (trouble: string) => {
    throw new BtxError(`This tool set ${trouble}. Split it into smaller sets.`);
  };
  if (budget.work > maxWork) {
    const millions = Math.round(maxWork / 1e6);
    fail(`draws too much to import safely (more than ${millions} million drawing steps over ${stamps} stamps)`);
  }
  if (budget.bytes > maxBytes) {
    const megabytes = Math.round(maxBytes / 1_048_576);
    fail(`holds too much picture data to import safely (more than ${megabytes} MB of stamps and pictures)`);
  }
  if (isOutOfTime(budget)) {
    fail(`took too long to read (more than ${Math.round(maxMs / 1000)} seconds drawing ${stamps} stamps)`);
  }
}

export function chargePictureBytes(count: number): void {
  if (!current) return;
  current.bytes += count;
  checkRasterBudget(current);
}
