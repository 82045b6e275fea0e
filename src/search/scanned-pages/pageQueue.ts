import type { PageNumber } from "@quorvel/core/pageCounting";

export interface OcrQueueProgress {
  readonly done: number;
  readonly total: number;
  readonly failed: number;
  readonly running: boolean;
}

/** Reads pages one after the other, those near the current page first. */
export class OcrPageQueue {
  readonly #pending: Set<PageNumber>;
  readonly #total: number;
  #done = 0;
  #failed = 0;
  #active = false;
  #stopped = false;

  constructor(
    pages: Iterable<PageNumber>,
    private current: PageNumber,
    private readonly onProgress: (progress: OcrQueueProgress) => void,
  ) {
    this.#pending = new Set(pages);
    this.#total = this.#pending.size;
  }

  get progress(): OcrQueueProgress {
    return { done: this.#done, total: this.#total, failed: this.#failed, running: this.#active };
  }

  setCurrent(page: PageNumber): void {
    this.current = page;
  }

  /** The page in hand is the last one. */
  cancel(): void {
    this.#stopped = true;
  }

  /** Ends when all pages were read, or after a cancel. A page whose reading fails is counted, and the next one follows. */
  async start(read: (page: PageNumber) => Promise<void>): Promise<void> {
    if (this.#active) return;
    this.#active = true;
    this.onProgress(this.progress);
    for (let page = this.#next(); page !== undefined && !this.#stopped; page = this.#next()) {
      this.#pending.delete(page);
      const isRead = await read(page).then(
        () => true,
        () => false,
      );
      if (this.#stopped) break;
      if (isRead) this.#done++;
      else this.#failed++;
      this.onProgress(this.progress);
    }
    this.#active = false;
    this.onProgress(this.progress);
  }

  #next(): PageNumber | undefined {
    const cost = (page: PageNumber) => 2 * Math.abs(page - this.current) + (page < this.current ? 1 : 0);
    return [...this.#pending].sort((a, b) => cost(a) - cost(b))[0];
  }
}
