import { type Annotation, monotonicClock } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { Emitter } from "@quorvel/core/events/emitter";
import { clamp } from "@quorvel/core/geometry/numbers";
import { PendingChanges } from "./pendingChanges";
import { applyChanges, type MarkupChange } from "./sharedChanges";

export interface HistoryStep {
  /** One for each markup. */
  readonly changes: readonly MarkupChange[];
  /** The ids of all markups from back to front, before the step and after it; only where it put them in another order. */
  readonly stacking?: { readonly before: readonly string[]; readonly after: readonly string[] };
}

export interface HistorySnapshot {
  /** The oldest first. */
  readonly steps: readonly HistoryStep[];
  /** The index of the last step that is done; -1 when none is. */
  readonly cursor: number;
}

export interface HistoryState {
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  readonly size: number;
  readonly cursor: number;
}

export interface HistoryTimers {
  setTimeout(callback: () => void, delay: number): unknown;
  clearTimeout(timer: unknown): void;
}

export interface HistoryOptions {
  /** Changes that come within so many milliseconds are one step. */
  readonly windowMs?: number;
  /** How many steps are kept. */
  readonly limit?: number;
  readonly clock?: () => number;
  readonly timers?: HistoryTimers;
}

/** The source of an import that a person asked for, and can take back. */
export const LOADED_BY_PERSON = "load";

const PLATFORM_TIMERS: HistoryTimers = {
  setTimeout: (callback, delay) => globalThis.setTimeout(callback, delay),
  clearTimeout: (timer) => globalThis.clearTimeout(timer as ReturnType<typeof setTimeout>),
};

/**
 * Undo and redo of one drawing's markups. A person's changes to the store gather as pending ones until a moment has
 * passed, `flush` is called or the last hold ends; then they become one step.
 */
export class MarkupHistory {
  readonly events = new Emitter<{ "history-changed": HistoryState }>();

  readonly #store: AnnotationStore;
  readonly #windowMs: number;
  readonly #limit: number;
  readonly #clock: () => number;
  readonly #timers: HistoryTimers;
  readonly #stopListening: () => void;

  #steps: readonly HistoryStep[] = [];
  #cursor = -1;
  #pending = new PendingChanges();
  /** When the first pending change came. */
  #pendingSince = 0;
  /** The ids of all markups from back to front. */
  #stacking: readonly string[];
  /** As `#stacking`, before the first pending change. */
  #stackingBefore: readonly string[] = [];
  #timer: unknown = null;
  #holds = 0;
  /** Counts the times that all holds were dropped, so that a late release does nothing. */
  #holdGeneration = 0;

  constructor(store: AnnotationStore, options: HistoryOptions = {}) {
    const { windowMs = 200, limit = 50, clock = monotonicClock, timers = PLATFORM_TIMERS } = options;
    this.#store = store;
    this.#windowMs = Math.max(0, windowMs);
    this.#limit = Math.max(1, Math.floor(limit));
    this.#clock = clock;
    this.#timers = timers;
    this.#stacking = store.ids;
    this.#stopListening = store.events.on("change", (change) => this.#record(change));
  }

  get state(): HistoryState {
    const { length: size } = this.#steps;
    const cursor = this.#cursor;
    return { canUndo: cursor >= 0, canRedo: cursor < size - 1, size, cursor };
  }

  /** False when there is nothing to undo. */
  undo(): boolean {
    this.flush();
    if (this.#cursor < 0) return false;
    const { changes, stacking } = this.#steps[this.#cursor];
    const undone = this.#apply(changes.map(reversed), stacking?.before, "undo");
    this.#moveTo(this.#steps.with(this.#cursor, { changes: undone.map(reversed), stacking }), this.#cursor - 1);
    return true;
  }

  redo(): boolean {
    this.flush();
    if (this.#cursor >= this.#steps.length - 1) return false;
    const { changes, stacking } = this.#steps[this.#cursor + 1];
    const redone = this.#apply(changes, stacking?.after, "redo");
    this.#moveTo(this.#steps.with(this.#cursor + 1, { changes: redone, stacking }), this.#cursor + 1);
    return true;
  }

  /** Makes one step of the pending changes. */
  flush(): void {
    this.#stopTimer();
    const changes = this.#pending.take();
    if (changes.length === 0) return;
    const [before, after] = [this.#stackingBefore, this.#stacking];
    const isRestacked = before !== after && before.some((id, place) => id !== after[place]);
    const step = { changes, stacking: isRestacked ? { before, after } : undefined };
    const steps = [...this.#steps.slice(0, this.#cursor + 1), step].slice(-this.#limit);
    this.#moveTo(steps, steps.length - 1);
  }

  /**
   * Keeps what follows in one step until the returned function is called. With the id of a markup that the last step
   * made or deleted, that step is opened again and takes part.
   */
  hold({ rejoin }: { readonly rejoin?: string } = {}): () => void {
    if (rejoin !== undefined) this.#reopenStepOf(rejoin);
    this.#holds++;
    this.#stopTimer();
    const generation = this.#holdGeneration;
    let released = false;
    return () => {
      if (released || generation !== this.#holdGeneration) return;
      released = true;
      this.#holds--;
      if (this.#holds === 0) this.flush();
    };
  }

  /** Whoever holds it is gone: what they did becomes a step. */
  endHolds(): void {
    this.#dropHolds();
    this.flush();
  }

  clear(): void {
    this.#dropPending();
    this.#moveTo([], -1);
  }

  /** With `doneOnly`, nothing in the snapshot can be redone. */
  snapshot(doneOnly = false): HistorySnapshot {
    this.flush();
    return { steps: doneOnly ? this.#steps.slice(0, this.#cursor + 1) : this.#steps, cursor: this.#cursor };
  }

  /** Pending changes are dropped, not made into a step. */
  restore({ steps, cursor }: HistorySnapshot): void {
    this.#dropPending();
    const kept = steps.slice(-this.#limit);
    this.#moveTo(kept, clamp(cursor - (steps.length - kept.length), -1, kept.length - 1));
  }

  /**
   * Gives a markup what it should have had from the beginning, also in the steps that it has a part in: that is no step of
   * its own, and what could be redone stays.
   */
  complete(id: string, completed: (markup: Annotation) => Annotation): void {
    const isOfMarkup = ({ before, after }: MarkupChange) => (before ?? after)?.id === id;
    const withKnown = (change: MarkupChange): MarkupChange => {
      if (!isOfMarkup(change)) return change;
      const { before, after } = change;
      return { before: before && completed(before), after: after && completed(after) };
    };
    // Steps can hold thousands of changes, and many copies can be completed one after the other.
    this.#steps = this.#steps.map((step) =>
      step.changes.some(isOfMarkup) ? { ...step, changes: step.changes.map(withKnown) } : step,
    );
    this.#pending = this.#pending.mapped(withKnown);
    // An origin that others are told of.
    if (this.#store.has(id)) this.#store.update(id, completed, { origin: "redo", source: "complete", keepDates: true });
  }

  dispose(): void {
    this.#dropPending();
    this.#stopListening();
  }

  #moveTo(steps: readonly HistoryStep[], cursor: number): void {
    this.#steps = steps;
    this.#cursor = cursor;
    this.events.emit("history-changed", this.state);
  }

  /** Gives what has changed: what others did since the step stays, and isn't part of it any more. */
  #apply(
    changes: readonly MarkupChange[],
    stacking: readonly string[] | undefined,
    source: "undo" | "redo",
  ): MarkupChange[] {
    const apply = () => {
      const applied = applyChanges(this.#store, changes);
      if (stacking && applied.length > 0) this.#store.restack(stacking);
      return applied;
    };
    // An origin of their own keeps these changes from becoming steps.
    return this.#store.transaction(apply, { origin: source, source, keepDates: true });
  }

  #record(change: StoreChange): void {
    const isOwn = change.origin === "user" || change.source === LOADED_BY_PERSON;
    const now = this.#clock();
    const isHeld = this.#holds > 0;
    // The timer may be late.
    if (isOwn && !isHeld && !this.#pending.isEmpty && now - this.#pendingSince >= this.#windowMs) this.flush();
    if (this.#pending.isEmpty) this.#stackingBefore = this.#stacking;
    this.#stacking = this.#store.ids;
    if (!isOwn) {
      this.#pending.addOthers(change);
      return;
    }
    this.#pending.add(change);
    if (isHeld || this.#pending.isEmpty) return;
    if (this.#windowMs === 0) this.flush();
    else if (this.#timer === null) {
      this.#pendingSince = now;
      this.#timer = this.#timers.setTimeout(() => this.flush(), this.#windowMs);
    }
  }

  #stopTimer(): void {
    if (this.#timer !== null) this.#timers.clearTimeout(this.#timer);
    this.#timer = null;
  }

  #dropPending(): void {
    this.#stopTimer();
    this.#pending = new PendingChanges();
    this.#dropHolds();
  }

  #dropHolds(): void {
    this.#holds = 0;
    this.#holdGeneration++;
  }

  #reopenStepOf(id: string): void {
    const last = this.#steps.at(-1);
    if (!last || this.#cursor !== this.#steps.length - 1) return;
    if (!last.changes.some(({ before, after }) => !(before && after) && (before ?? after)?.id === id)) return;
    const later = this.#pending;
    if (later.isEmpty) this.#stackingBefore = this.#stacking;
    if (last.stacking) this.#stackingBefore = last.stacking.before;
    this.#pending = new PendingChanges(last.changes);
    this.#pending.addAll(later);
    this.#pendingSince = this.#clock();
    this.#moveTo(this.#steps.slice(0, -1), this.#cursor - 1);
  }
}

function reversed({ before, after }: MarkupChange): MarkupChange {
  return { before: after, after: before };
}
