import { AbortError } from "../abortError";

/** The leave to draw a heavy page. */
export interface HeavyTurn {
  /** Aborts with the render's own signal, and when the page that the user looks at is to be drawn instead. */
  readonly signal: AbortSignal;
  leave(): void;
}

interface Waiting {
  readonly page: number;
  readonly begin: () => void;
}

/**
 * Has heavy pages drawn one after the other: first the one that the user looks at, for which any other is put off, then
 * the others as they are asked for. The drawing list of each takes hundreds of megabytes, and side by side all of them
 * would come as late as the last.
 */
export class HeavyTurns {
  /** The page that the user looks at; null when nobody tells. */
  #focus: number | null = null;
  #page = -1;
  /** Put off the renders of the page that has its turn. */
  readonly #running = new Set<AbortController>();
  #waiting: Waiting[] = [];

  lookAt(page: number): void {
    this.#focus = page;
    this.#goOn();
  }

  /** Waits until no other heavy page is being drawn. */
  enter(page: number, signal?: AbortSignal): Promise<HeavyTurn> {
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        this.#waiting = this.#waiting.filter((other) => other !== waiting);
        reject(new AbortError());
      };
      const waiting: Waiting = {
        page,
        begin: () => {
          signal?.removeEventListener("abort", giveUp);
          resolve(this.#begin(signal));
        },
      };
      if (signal?.aborted) return giveUp();
      signal?.addEventListener("abort", giveUp, { once: true });
      this.#waiting.push(waiting);
      this.#goOn();
    });
  }

  #begin(signal?: AbortSignal): HeavyTurn {
    const putOff = new AbortController();
    this.#running.add(putOff);
    return {
      signal: signal ? AbortSignal.any([signal, putOff.signal]) : putOff.signal,
      leave: () => {
        this.#running.delete(putOff);
        this.#goOn();
      },
    };
  }

  /** Begins what may be drawn now of what waits. */
  #goOn(): void {
    if (this.#waiting.length === 0) return;
    const isFree = this.#running.size === 0;
    const isFocusWaiting = this.#waiting.some(({ page }) => page === this.#focus);
    if (isFocusWaiting && !isFree && this.#page !== this.#focus) {
      for (const putOff of this.#running) putOff.abort();
      return;
    }
    if (isFree) this.#page = isFocusWaiting ? this.#focus! : this.#waiting[0].page;
    const next = this.#waiting.filter(({ page }) => page === this.#page);
    this.#waiting = this.#waiting.filter(({ page }) => page !== this.#page);
    for (const { begin } of next) begin();
  }
}
