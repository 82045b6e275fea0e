import { notBuilt } from "@quorvel/core/notBuilt";

/** What the pictures of one import may cost. */
export interface RasterBudget {
  readonly maxWork: number;
  readonly maxBytes: number;
  readonly maxMs: number;
}

export const makeRasterBudget: (options?: Partial<RasterBudget>) => RasterBudget = notBuilt;
/** Throws `BtxError` once the budget is used up. */
export const withRasterBudget: <Result>(budget: RasterBudget, run: () => Result) => Result = notBuilt;
