/*
 * Sorts a store's change events into what the user has yet to hand over: markups that are new,
 * edited or gone. Each event updates a baseline of known ids, a map of pending kinds and a map of
 * removals. Reading looks the pending ids up in the store, so callers get the records as they
 * stand then. Taking also moves the baseline on, and the tracker follows the store until it is
 * disposed.
 */
import type { Emitter } from "@quorvel/core/events/emitter";
import type { Annotation } from "../markupRecord";
import type { StoreChange } from "./storeChange";

/** What is followed: an `AnnotationStore`. */
interface TrackedStore {
  readonly events: Pick<Emitter<{ change: StoreChange }>, "on">;
  get(id: string): Annotation | undefined;
  all(): Iterable<Annotation>;
}

export interface TrackedChanges {
  readonly added: readonly Annotation[];
  readonly modified: readonly Annotation[];
  readonly removed: readonly { readonly id: string; readonly page: number }[];
}

/**
 * What the user changed since a baseline. Imports and changes of other people join the baseline: they are on the
 * other side already.
 */
export class ChangeTracker {
  readonly #store: TrackedStore;
  readonly #baseline = new Set<string>();
  /**
   * Holds ids and no records, so ten edits of one markup make one entry that is read in its latest
   * state.
   */
  readonly #pending = new Map<string, "added" | "modified">();
  /** Ids of removed markups with the pages they were on. */
  readonly #removed = new Map<string, number>();
  readonly #unsubscribe: () => void;

  constructor(store: TrackedStore) {
    this.#store = store;
    this.reset();
    this.#unsubscribe = store.events.on("change", (change) => this.#follow(change));
  }

  peek(): TrackedChanges {
    const present = (kind: "added" | "modified") =>
      Array.from(this.#pending)
        .filter(([, pending]) => pending === kind)
        .map(([id]) => this.#store.get(id))
        .filter((record) => record !== undefined);
    return {
      added: present("added"),
      modified: present("modified"),
      removed: Array.from(this.#removed, ([id, page]) => ({ id, page })),
    };
  }

  /** Gives the changes and makes them part of the baseline. */
  take(): TrackedChanges {
    const changes = this.peek();
    // Without this, a markup that is added, taken and then removed would count as never known, and
    // its removal would go unreported.
    for (const { id } of [...changes.added, ...changes.modified]) this.#baseline.add(id);
    for (const { id } of changes.removed) this.#baseline.delete(id);
    this.#pending.clear();
    this.#removed.clear();
    return changes;
  }

  /** Makes what the store holds now the baseline. */
  reset(): void {
    this.#baseline.clear();
    for (const { id } of this.#store.all()) this.#baseline.add(id);
    this.#pending.clear();
    this.#removed.clear();
  }

  dispose(): void {
    this.#unsubscribe();
  }

  #follow({ origin, added, modified, removed }: StoreChange): void {
    // Undo and redo count as the user's own work, since they too move the store away from the
    // baseline.
    const outside = origin === "import" || origin === "remote";
    for (const markup of removed) this.#markupRemoved(markup, outside);
    for (const { id } of added) this.#markupAdded(id, outside);
    for (const { after } of modified) this.#markupModified(after.id, outside);
  }

  #markupRemoved({ id, page }: Annotation, outside: boolean): void {
    const pending = this.#pending.get(id);
    this.#pending.delete(id);
    if (outside) {
      this.#baseline.delete(id);
      this.#removed.delete(id);
    } else if (this.#baseline.has(id) && pending !== "added") {
      this.#removed.set(id, page);
    }
  }

  #markupAdded(id: string, outside: boolean): void {
    if (outside) {
      this.#baseline.add(id);
      this.#pending.delete(id);
    } else {
      // The baseline keeps an id that the user removes, so removing a known markup and undoing
      // that gives `modified`, not `added`.
      this.#pending.set(id, this.#removed.has(id) || this.#baseline.has(id) ? "modified" : "added");
    }
    this.#removed.delete(id);
  }

  #markupModified(id: string, outside: boolean): void {
    if (outside) {
      this.#baseline.add(id);
      this.#pending.delete(id);
    } else if (this.#pending.get(id) !== "added") {
      // A markup still pending as `added` doesn't get here: however often it is edited, it stays
      // new to the baseline.
      this.#pending.set(id, this.#baseline.has(id) ? "modified" : "added");
    }
  }
}
