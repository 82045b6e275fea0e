/**
 * Each note restarts a single timer. When it fires, the time of the last run decides whether the
 * work runs now or the timer is set again for the rest of the gap.
 */
const IDLE_MS = 1500;
const LEAST_GAP_MS = 8000;

export interface Clock {
  now(): number;
  setTimeout(run: () => void, milliseconds: number): unknown;
  clearTimeout(timer: unknown): void;
}

const PAGE_CLOCK: Clock = {
  now: () => performance.now(),
  setTimeout: (run, milliseconds) => setTimeout(run, milliseconds),
  clearTimeout: (timer) => clearTimeout(timer as number),
};

interface IdleRunnerOptions {
  readonly clock?: Clock;
  readonly idle?: number;
  readonly gap?: number;
}

/** Runs something once nothing was noted for a while, and never twice within the gap. */
export class IdleRunner {
  readonly #clock: Clock;
  readonly #idle: number;
  readonly #gap: number;
  #timer: unknown;
  /**
   * So far back that the first run has no gap to wait for.
   */
  #lastRun = Number.NEGATIVE_INFINITY;
  #isDisposed = false;

  constructor(
    private readonly run: () => void,
    { clock = PAGE_CLOCK, idle = IDLE_MS, gap = LEAST_GAP_MS }: IdleRunnerOptions = {},
  ) {
    this.#clock = clock;
    this.#idle = idle;
    this.#gap = gap;
  }

  /** Puts the run off again. */
  note(): void {
    if (!this.#isDisposed) this.#wait(this.#idle);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#clock.clearTimeout(this.#timer);
  }

  #wait(milliseconds: number): void {
    this.#clock.clearTimeout(this.#timer);
    this.#timer = this.#clock.setTimeout(() => this.#look(), milliseconds);
  }

  #look(): void {
    const now = this.#clock.now();
    // With a run at 2500 and the default gap, a look at 4000 leaves 6500, so the next look comes
    // at 10500.
    const rest = this.#lastRun + this.#gap - now;
    if (rest > 0) {
      this.#wait(rest);
      return;
    }
    // Set before the run, so that one that throws uses up the gap as well.
    this.#lastRun = now;
    try {
      this.run();
    } catch {
      // It is tried again after the next note.
    }
  }
}
