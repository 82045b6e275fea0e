import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { StoreChange } from "@quorvel/annotations/model/store";
import { type MarkupChange, withChange } from "./sharedChanges";

/** Changes on their way to a step, one for each markup however often it changed. */
export class PendingChanges {
  /** In the order in which the markups first changed. */
  readonly #changes = new Map<string, MarkupChange>();

  /** Those of a step that is opened again. */
  static of(changes: readonly MarkupChange[]): PendingChanges {
    const pending = new PendingChanges();
    for (const { before, after } of changes) pending.#merge((before ?? after)!.id, { before, after });
    return pending;
  }

  get isEmpty(): boolean {
    return this.#changes.size === 0;
  }

  add({ added, modified, removed }: Pick<StoreChange, "added" | "modified" | "removed">): void {
    for (const after of added) this.#merge(after.id, { before: null, after });
    for (const change of modified) this.#merge(change.after.id, change);
    for (const before of removed) this.#merge(before.id, { before, after: null });
  }

  addAll(later: PendingChanges): void {
    for (const [id, change] of later.#changes) this.#merge(id, change);
  }

  /** What others do to a markup meanwhile is no part of the step. */
  addOthers({ modified }: Pick<StoreChange, "modified">): void {
    if (this.isEmpty) return;
    for (const { before, after } of modified) {
      const own = this.#changes.get(after.id);
      if (own?.before) this.#changes.set(after.id, { ...own, before: withChange(own.before, before, after) });
    }
  }

  /** The earliest state stays the one to go back to; a markup that came and went is forgotten. */
  #merge(id: string, change: MarkupChange): void {
    const known = this.#changes.get(id);
    const merged = known ? { before: known.before, after: change.after } : change;
    if (merged.before || merged.after) this.#changes.set(id, merged);
    else this.#changes.delete(id);
  }

  /** Empties the list and gives what came to something. */
  take(): MarkupChange[] {
    const changes = [...this.#changes.values()];
    this.#changes.clear();
    return changes.filter(({ before, after }) => !before || !after || !isSameRecord(before, after));
  }
}

/** Thousands may be compared at once. Most differ in the time of the change, or else in another number or a text. */
export function isSameRecord(a: Annotation, b: Annotation): boolean {
  if (a === b) return true;
  if (a.modifiedAt !== b.modifiedAt) return false;
  const isOther = ([name, value]: [string, unknown]) =>
    (typeof value === "number" || typeof value === "string") && value !== b[name as keyof Annotation];
  return !Object.entries(a).some(isOther) && JSON.stringify(a) === JSON.stringify(b);
}
