/** How long a save took, in whole milliseconds. */
export interface SaveTiming {
  /** Until the bytes were ready. */
  readonly build: number;
  /** Until the shell had written them. */
  readonly write: number;
  /** As the shell measured its own writing: 0 when there was nothing to write, -1 when that failed. */
  readonly disk: number;
  readonly total: number;
}

const MAX_TIMINGS = 20;
const timings: SaveTiming[] = [];

/** For programs that watch how fast drawings are saved. The latest stands last. */
export function noteSaveTimes(started: number, built: number, disk = -1, now = performance.now()): void {
  const [build, write, total] = [built - started, now - built, now - started].map(Math.round);
  timings.push({ build, write: disk === 0 ? 0 : write, disk: Math.round(disk), total });
  timings.splice(0, timings.length - MAX_TIMINGS);
  Object.assign(globalThis, { __quorvelSaveTimes: timings });
}
