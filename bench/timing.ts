/** What `npm run bench` prints: in milliseconds, unless there is another unit. */
export interface Result {
  readonly name: string;
  readonly ours: number;
  readonly reference: number;
  readonly unit?: string;
}

export function timeOf(work: () => unknown): number {
  const started = performance.now();
  work();
  return performance.now() - started;
}

export function medianOf(times: readonly number[]): number {
  return times.toSorted((a, b) => a - b)[times.length >> 1];
}

declare global {
  /** In the browser only: see `pageMemory.mjs`. */
  function pageMemory(): Promise<{ readonly process: number; readonly held: number }>;
}
