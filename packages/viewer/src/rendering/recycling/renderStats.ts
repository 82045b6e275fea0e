interface RenderCounts {
  /** Renders finished in the renderer worker, and on the page's thread. */
  worker: number;
  main: number;
  /** Renders of a region that skipped operations outside it. */
  culled: number;
  opsKept: number;
  opsSkipped: number;
  started: number;
  cancelled: number;
  /** Renders that showed a coarse picture first. */
  coarse: number;
}

/** Counts what became of a document's renders. */
export class RenderStats {
  readonly #counts: RenderCounts = {
    worker: 0,
    main: 0,
    culled: 0,
    opsKept: 0,
    opsSkipped: 0,
    started: 0,
    cancelled: 0,
    coarse: 0,
  };
  /** Active renders, and whether each showed a coarse picture. */
  readonly #active = new Map<number, boolean>();

  get counts(): Readonly<RenderCounts> {
    return { ...this.#counts };
  }

  start(): number {
    const id = ++this.#counts.started;
    this.#active.set(id, false);
    return id;
  }

  finish(id: number, onWorker: boolean): void {
    if (this.#active.delete(id)) this.#counts[onWorker ? "worker" : "main"]++;
  }

  cancel(id: number): void {
    if (this.#active.delete(id)) this.#counts.cancelled++;
  }

  coarseShown(id: number): void {
    if (this.#active.get(id) !== false) return;
    this.#active.set(id, true);
    this.#counts.coarse++;
  }

  culled(kept: number, skipped: number): void {
    this.#counts.culled++;
    this.#counts.opsKept += kept;
    this.#counts.opsSkipped += skipped;
  }
}
