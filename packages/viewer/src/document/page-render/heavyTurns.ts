import { AbortError } from "../abortError";

interface Waiting {
  readonly page: number;
  readonly enter: () => void;
}

/**
 * Has heavy pages drawn one after the other, in the order in which they are asked for: the most wanted first. The
 * drawing list of each takes hundreds of megabytes, and side by side all of them would come as late as the last.
 */
export class HeavyTurns {
  #page = -1;
  #renders = 0;
  #waiting: Waiting[] = [];

  /** Waits until no other heavy page is being drawn. The answer ends the turn. */
  async enter(page: number, signal?: AbortSignal): Promise<() => void> {
    if (signal?.aborted) throw new AbortError();
    if (this.#renders === 0 || this.#page === page) this.#begin(page);
    else await this.#wait(page, signal);
    return () => this.#leave();
  }

  #begin(page: number): void {
    this.#page = page;
    this.#renders++;
  }

  #wait(page: number, signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        this.#waiting = this.#waiting.filter((other) => other !== waiting);
        reject(new AbortError());
      };
      const waiting: Waiting = {
        page,
        enter: () => {
          signal?.removeEventListener("abort", giveUp);
          this.#begin(page);
          resolve();
        },
      };
      signal?.addEventListener("abort", giveUp, { once: true });
      this.#waiting.push(waiting);
    });
  }

  #leave(): void {
    this.#renders--;
    if (this.#renders > 0 || this.#waiting.length === 0) return;
    const [{ page }] = this.#waiting;
    const next = this.#waiting.filter((waiting) => waiting.page === page);
    this.#waiting = this.#waiting.filter((waiting) => waiting.page !== page);
    for (const { enter } of next) enter();
  }
}
