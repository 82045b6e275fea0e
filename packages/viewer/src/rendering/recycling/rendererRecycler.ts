const MIB = 1_048_576;

/** Renders tracked at a time. One beyond them is neither cut nor waited for. */
const MAX_TICKETS = 4096;
const MAX_PAGE_BYTES = 4096 * MIB;

/** How much the renderer worker may draw before it is replaced, and how long running renders may take to finish then. */
export interface RecyclePlan {
  readonly bytes: number;
  readonly pages: number;
  readonly drainMs: number;
}

export const DEFAULT_RECYCLE_PLAN: RecyclePlan = { bytes: 8 * MIB, pages: 1, drainMs: 8000 };

export interface Timers {
  set(action: () => void, ms: number): unknown;
  clear(timer: unknown): void;
}

const PAGE_TIMERS: Timers = {
  set: (action, ms) => setTimeout(action, ms),
  clear: (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
};

interface PendingRecycle {
  readonly over: Promise<void>;
  readonly settle: () => void;
  readonly drainTimer: unknown;
}

/**
 * Replaces the renderer worker of a document at quiet moments, because its memory grows with every page that it draws.
 * Each render holds a ticket. Once enough was drawn, new renders wait, running ones finish (or are cut), the worker is
 * swapped, and the waiting renders go on.
 */
export class RendererRecycler {
  readonly plan: RecyclePlan;
  recycles = 0;
  /** Swaps that were refused or failed. */
  failures = 0;
  /** Renders cut because they ran past the drain time. */
  cuts = 0;
  /** Renders in flight when the last swap started; −1 before any. */
  lastSwapInFlight = -1;

  readonly #swap: () => Promise<boolean>;
  readonly #timers: Timers;
  readonly #cutActions = new Map<number, () => void>();
  readonly #cutTickets = new Set<number>();
  #lastTicket = 0;
  #drawnBytes = 0;
  #drawnPages = 0;
  #pending: PendingRecycle | null = null;
  #swapping = false;
  #destroyed = false;

  /** `swap` answers true when a new worker is in place. */
  constructor(swap: () => Promise<boolean>, plan: Partial<RecyclePlan> = {}, timers = PAGE_TIMERS) {
    this.#swap = swap;
    this.#timers = timers;
    this.plan = {
      bytes: planValue(plan.bytes, 1, DEFAULT_RECYCLE_PLAN.bytes),
      pages: planValue(plan.pages, 1, DEFAULT_RECYCLE_PLAN.pages),
      drainMs: planValue(plan.drainMs, 0, DEFAULT_RECYCLE_PLAN.drainMs),
    };
  }

  get busy(): boolean {
    return this.#pending !== null;
  }

  get inFlight(): number {
    return this.#cutActions.size;
  }

  /** What was drawn since the last swap. */
  get count(): { readonly bytes: number; readonly pages: number } {
    return { bytes: this.#drawnBytes, pages: this.#drawnPages };
  }

  /** Takes a ticket for one render, after any recycle that is pending. `onCut` cancels the render. */
  async enter(onCut: () => void = () => {}): Promise<number> {
    // Not `settled()`: its last step leaves room for another recycle to begin before the ticket is taken.
    while (this.#pending) await this.#pending.over;
    const ticket = ++this.#lastTicket;
    if (this.#cutActions.size < MAX_TICKETS) this.#cutActions.set(ticket, onCut);
    return ticket;
  }

  /** Replaces what cancels the render. One that was cut before it could be cancelled is cancelled now. */
  onCut(ticket: number, action: () => void): void {
    if (this.#cutActions.has(ticket)) this.#cutActions.set(ticket, action);
    else if (this.#cutTickets.has(ticket)) runCut(action);
  }

  wasCut(ticket: number): boolean {
    return this.#cutTickets.has(ticket);
  }

  /**
   * Ends a render; true when it was cut. `bytes` is the size of the page's drawing list, given only for whole pages
   * that the renderer worker drew.
   */
  leave(ticket: number, bytes = -1): boolean {
    const wasCut = this.#cutTickets.delete(ticket);
    if (!wasCut) {
      this.#cutActions.delete(ticket);
      this.#countDrawn(bytes);
    }
    this.#swapWhenDrained();
    return wasCut;
  }

  recycleSoon(): void {
    this.#beginRecycle();
    this.#swapWhenDrained();
  }

  /** Waits until no recycle is pending. */
  async settled(): Promise<void> {
    while (this.#pending) await this.#pending.over;
  }

  /** Never swaps again, and lets waiting renders in. */
  destroy(): void {
    this.#destroyed = true;
    this.#cutActions.clear();
    this.#cutTickets.clear();
    if (this.#pending) this.#timers.clear(this.#pending.drainTimer);
    if (!this.#swapping) this.#endRecycle();
  }

  #countDrawn(bytes: number): void {
    if (this.#destroyed || !isSize(bytes)) return;
    this.#drawnBytes = Math.min(Number.MAX_SAFE_INTEGER, this.#drawnBytes + Math.min(bytes, MAX_PAGE_BYTES));
    this.#drawnPages++;
    if (this.#drawnBytes >= this.plan.bytes || this.#drawnPages >= this.plan.pages) this.#beginRecycle();
  }

  #beginRecycle(): void {
    if (this.#pending || this.#destroyed) return;
    let settle = () => {};
    const over = new Promise<void>((resolve) => {
      settle = resolve;
    });
    const drainTimer = this.#timers.set(() => this.#cutRunning(), this.plan.drainMs);
    this.#pending = { over, settle, drainTimer };
  }

  #cutRunning(): void {
    if (!this.#pending || this.#swapping) return;
    const running = [...this.#cutActions];
    this.#cutActions.clear();
    for (const [ticket] of running) if (this.#cutTickets.size < MAX_TICKETS) this.#cutTickets.add(ticket);
    this.cuts += running.length;
    for (const [, cancel] of running) runCut(cancel);
    this.#swapWhenDrained();
  }

  async #swapWhenDrained(): Promise<void> {
    if (!this.#pending || this.#swapping || this.#cutActions.size > 0) return;
    this.#timers.clear(this.#pending.drainTimer);
    this.#swapping = true;
    this.lastSwapInFlight = this.#cutActions.size;
    if (await this.#trySwap()) this.recycles++;
    else this.failures++;
    this.#drawnBytes = 0;
    this.#drawnPages = 0;
    this.#swapping = false;
    this.#endRecycle();
  }

  async #trySwap(): Promise<boolean> {
    try {
      return (await this.#swap()) === true;
    } catch {
      return false;
    }
  }

  #endRecycle(): void {
    const ended = this.#pending;
    this.#pending = null;
    ended?.settle();
  }
}

/**
 * Whether the page's own copy of a drawing goes as soon as the renderer worker has drawn it: the worker that holds the
 * rest of its state is about to be replaced. `bytes` is the size of its drawing list, −1 when it has none.
 */
export function releasesAfterWorkerDraw(draw: {
  readonly recycling: boolean;
  readonly onWorker: boolean;
  readonly bytes: number;
}): boolean {
  return draw.recycling && draw.onWorker && isSize(draw.bytes);
}

function runCut(cancel: () => void): void {
  try {
    cancel();
  } catch {
    // The render is given up either way, and the others must be cut too.
  }
}

function isSize(bytes: number): boolean {
  return Number.isFinite(bytes) && bytes >= 0;
}

function planValue(value: number | undefined, least: number, otherwise: number): number {
  return value !== undefined && Number.isFinite(value) && value >= least ? Math.floor(value) : otherwise;
}
