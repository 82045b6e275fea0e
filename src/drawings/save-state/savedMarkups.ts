import type { Drawing } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";

/** Tells when undo has brought a drawing back to what the last save wrote. Whatever it isn't sure of counts as unsaved. */
export class SavedMarkups {
  /** Other bytes may lie in the file by now: they were sent, and nobody has said that they arrived. */
  isUnsure = false;

  /** Those that have changed since, as they were saved; null for new ones. */
  readonly #before = new Map<string, Annotation | null>();
  /** The ids of all markups from back to front. */
  #order: readonly string[];
  /** How many of the drawing's changes since then were of markups, or letters typed about one. */
  #ownChanges = 0;
  /** Null when the save wrote something else than the drawing held by its end. */
  #savedChanges: number | null;

  constructor(readonly drawing: Drawing) {
    this.#order = drawing.store.ids;
    this.#savedChanges = drawing.savedChanges;
  }

  /** To be called after each save. */
  renew(): void {
    const { changes, savedChanges, store } = this.drawing;
    this.isUnsure = false;
    this.#before.clear();
    this.#order = store.ids;
    this.#ownChanges = 0;
    this.#savedChanges = changes === savedChanges ? savedChanges : null;
  }

  typed(): void {
    this.#ownChanges++;
  }

  changed({ origin, added, modified, removed }: StoreChange): void {
    if (origin === "import") {
      if (this.#ownChanges === 0) this.#order = this.drawing.store.ids;
      return; // a save would write the same as before
    }
    this.#ownChanges++;
    const note = (id: string, before: Annotation | null) => {
      if (!this.#before.has(id)) this.#before.set(id, before);
    };
    for (const { id } of added) note(id, null);
    for (const { before } of modified) note(before.id, before);
    for (const markup of removed) note(markup.id, markup);
  }

  /** Whether a save would write again what the last one wrote. */
  get areBack(): boolean {
    const { changes, savedChanges, store, writing, ownMarkups } = this.drawing;
    if (this.isUnsure || writing || ownMarkups !== "read") return false;
    if (savedChanges !== this.#savedChanges || changes !== savedChanges + this.#ownChanges) return false;
    for (const [id, before] of this.#before) if ((store.get(id) ?? null) !== before) return false;
    return isSameOrder(this.#order, store.ids);
  }
}

/** Of those that are in both lists. */
function isSameOrder(before: readonly string[], now: readonly string[]): boolean {
  const [known, left] = [new Set(before), new Set(now)];
  const kept = now.filter((id) => known.has(id));
  return before.filter((id) => left.has(id)).every((id, place) => id === kept[place]);
}
