/*
 * Each newly marked page restarts the timer; when it runs out, the waiting pages go to the
 * callback in one sorted list.
 */
import type { PageNumber } from "@quorvel/core/pageCounting";

/** Gathers changed pages until there is a pause, and tells of them all at once. */
export class PageFlusher {
  readonly #pages = new Set<PageNumber>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly flush: (pages: readonly PageNumber[]) => void,
    private readonly delayMs = 350,
  ) {}

  /** Ascending. */
  get pending(): readonly PageNumber[] {
    return [...this.#pages].sort((a, b) => a - b);
  }

  mark(pages: Iterable<PageNumber>): void {
    const { size } = this.#pages;
    for (const page of pages) this.#pages.add(page);
    // Marking pages that already wait doesn't restart the timer, so repeats can't put the flush
    // off.
    if (this.#pages.size === size) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flushNow(), this.delayMs);
  }

  flushNow(): void {
    const { pending } = this;
    // The list is copied before this empties the set, and pages marked during the callback start a
    // new batch.
    this.cancel();
    if (pending.length > 0) this.flush(pending);
  }

  cancel(): void {
    clearTimeout(this.#timer);
    this.#pages.clear();
  }
}
