import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { StoreChange } from "@quorvel/annotations/model/store";
import type { XfdfCommands } from "@quorvel/annotations/xfdf/documents";

/** What became of one markup: without a `before` it was added, without an `after` it was removed. */
interface MarkupChange {
  readonly before: Annotation | null;
  readonly after: Annotation | null;
}

/** Changes on their way to a step, one for each markup however often it changed. */
export class PendingChanges {
  /** In the order in which the markups first changed. */
  readonly #changes = new Map<string, MarkupChange>();

  /** A step opened again: its commands with those that take it back. */
  static of(forward: XfdfCommands, inverse: XfdfCommands): PendingChanges {
    const pending = new PendingChanges();
    const former = (markups: readonly Annotation[], id: string) => markups.find((markup) => markup.id === id);
    for (const after of forward.add) pending.#merge(after.id, { before: null, after });
    for (const after of forward.modify) {
      const before = former(inverse.modify, after.id);
      if (before) pending.#merge(after.id, { before, after });
    }
    for (const { id } of forward.delete) {
      const before = former(inverse.add, id);
      if (before) pending.#merge(id, { before, after: null });
    }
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

  /** The earliest state stays the one to go back to; a markup that came and went is forgotten. */
  #merge(id: string, { before, after }: MarkupChange): void {
    const first = this.#changes.get(id)?.before;
    const merged = { before: first === undefined ? before : first, after };
    if (merged.before || merged.after) this.#changes.set(id, merged);
    else this.#changes.delete(id);
  }

  /** Empties the list; null when all in it came to nothing. */
  take(): { readonly forward: XfdfCommands; readonly inverse: XfdfCommands } | null {
    const changes = [...this.#changes.values()];
    this.#changes.clear();
    const added = changes.filter(isAddition).map(({ after }) => after);
    const modified = changes.filter(isModification).filter(({ before, after }) => !isSameRecord(before, after));
    const removed = changes.filter(isRemoval).map(({ before }) => before);
    if (added.length + modified.length + removed.length === 0) return null;
    return {
      forward: { add: added, modify: modified.map(({ after }) => after), delete: removed },
      inverse: { add: removed, modify: modified.map(({ before }) => before), delete: added },
    };
  }
}

function isAddition(change: MarkupChange): change is { before: null; after: Annotation } {
  return change.before === null && change.after !== null;
}

function isModification(change: MarkupChange): change is { before: Annotation; after: Annotation } {
  return change.before !== null && change.after !== null;
}

function isRemoval(change: MarkupChange): change is { before: Annotation; after: null } {
  return change.before !== null && change.after === null;
}

/** Thousands may be compared at once. Most differ in the time of the change, or else in another number or a text. */
export function isSameRecord(a: Annotation, b: Annotation): boolean {
  if (a === b) return true;
  if (a.modifiedAt !== b.modifiedAt) return false;
  const isOther = ([name, value]: [string, unknown]) =>
    (typeof value === "number" || typeof value === "string") && value !== b[name as keyof Annotation];
  return !Object.entries(a).some(isOther) && JSON.stringify(a) === JSON.stringify(b);
}
