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

  lookAt(page: number | null): void {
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

  #goOn(): void {
    if (this.#waiting.length === 0) return;
    const isFree = this.#running.size === 0;
    const inFocus = this.#waiting.find(({ page }) => page === this.#focus);
    const page = inFocus?.page ?? (isFree ? this.#waiting[0].page : this.#page);
    if (!isFree && page !== this.#page) {
      for (const putOff of this.#running) putOff.abort();
      return;
    }
    this.#page = page;
    const next = this.#waiting.filter((waiting) => waiting.page === page);
    this.#waiting = this.#waiting.filter((waiting) => waiting.page !== page);
    for (const { begin } of next) begin();
  }
}
