import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { type MarkupChange, withChange } from "./sharedChanges";

/** Changes on their way to a step, one for each markup however often it changed. */
export class PendingChanges {
  /** Those that came first. Thousands that change at once are mostly a step of their own: only what follows needs an index. */
  #first: readonly MarkupChange[];
  /** All of them by id, in the order in which the markups first changed. */
  #byId: Map<string, MarkupChange> | null = null;

  /** With those of a step that is opened again. */
  constructor(changes: readonly MarkupChange[] = []) {
    this.#first = changes;
  }

  get isEmpty(): boolean {
    return (this.#byId?.size ?? this.#first.length) === 0;
  }

  add(change: Pick<StoreChange, "added" | "modified" | "removed">): void {
    this.#mergeAll(changesIn(change));
  }

  addAll(later: PendingChanges): void {
    this.#mergeAll(later.#all());
  }

  mapped(change: (own: MarkupChange) => MarkupChange): PendingChanges {
    return new PendingChanges(this.#all().map(change));
  }

  /** What others do to a markup meanwhile is no part of the step. */
  addOthers({ modified }: Pick<StoreChange, "modified">): void {
    if (this.isEmpty) return;
    const changes = this.#indexed();
    for (const { before, after } of modified) {
      const own = changes.get(after.id);
      if (own?.before) changes.set(after.id, { ...own, before: withChange(own.before, before, after) });
    }
  }

  /** Empties the list and gives what came to something. */
  take(): MarkupChange[] {
    const changes = this.#all();
    this.#first = [];
    this.#byId = null;
    return changes.filter(({ before, after }) => !before || !after || !isSameRecord(before, after));
  }

  #all(): readonly MarkupChange[] {
    return this.#byId ? [...this.#byId.values()] : this.#first;
  }

  #indexed(): Map<string, MarkupChange> {
    this.#byId ??= new Map(this.#first.map((change) => [(change.before ?? change.after)!.id, change]));
    return this.#byId;
  }

  /** The earliest state stays the one to go back to; a markup that came and went is forgotten. */
  #mergeAll(changes: readonly MarkupChange[]): void {
    if (this.isEmpty) {
      this.#first = changes;
      this.#byId = null;
      return;
    }
    const merged = this.#indexed();
    for (const { before, after } of changes) {
      const { id } = (before ?? after)!;
      const known = merged.get(id);
      const first = known ? known.before : before;
      if (first || after) merged.set(id, { before: first, after });
      else merged.delete(id);
    }
  }
}

function changesIn({
  added,
  modified,
  removed,
}: Pick<StoreChange, "added" | "modified" | "removed">): readonly MarkupChange[] {
  if (added.length + removed.length === 0) return modified;
  return [
    ...added.map((after) => ({ before: null, after })),
    ...modified,
    ...removed.map((before) => ({ before, after: null })),
  ];
}

/** Thousands may be compared at once. Most differ in the time of the change, or else in another number or a text. */
export function isSameRecord(a: Annotation, b: Annotation): boolean {
  if (a === b) return true;
  if (a.modifiedAt !== b.modifiedAt) return false;
  const isOther = ([name, value]: [string, unknown]) =>
    (typeof value === "number" || typeof value === "string") && value !== b[name as keyof Annotation];
  return !Object.entries(a).some(isOther) && JSON.stringify(a) === JSON.stringify(b);
}
