import { mayHaveMore } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { isSameList } from "@quorvel/core/isSameList";

/** Tells when undo has brought a drawing back to what the last save wrote. Whatever it isn't sure of counts as unsaved. */
export class SavedMarkups {
  /** Those that have changed since, as they were saved; null for new ones. */
  readonly #before = new Map<string, Annotation | null>();
  /** The ids of all markups from back to front, as they were saved. */
  #order: readonly string[];
  /** How many of the drawing's changes since then were of markups, or letters typed about one. */
  #ownChanges = 0;
  /** Null once only another save can tell what the file holds. */
  #savedChanges: number | null;

  constructor(readonly drawing: Drawing) {
    this.#order = drawing.store.ids;
    this.#savedChanges = drawing.savedChanges;
  }

  /** To be called after each save. */
  renew(): void {
    const { changes, savedChanges, store } = this.drawing;
    this.#before.clear();
    this.#order = store.ids;
    this.#ownChanges = 0;
    this.#savedChanges = changes === savedChanges ? savedChanges : null; // the person may have drawn on while it was written
  }

  typed(): void {
    this.#ownChanges++;
  }

  changed({ origin, added, modified, removed }: StoreChange): void {
    if (origin === "import") {
      // What comes from the file or from others leaves a saved drawing saved, but undo can mix with it.
      if (this.#ownChanges === 0) this.#order = this.drawing.store.ids;
      else this.#savedChanges = null;
      return;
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
    const { changes, savedChanges, store, typing, ownMarkups } = this.drawing;
    if (mayHaveMore(this.drawing) || typing.size > 0 || ownMarkups !== "read") return false;
    if (savedChanges !== this.#savedChanges || changes !== savedChanges + this.#ownChanges) return false;
    for (const [id, before] of this.#before) if ((store.get(id) ?? null) !== before) return false;
    return isSameList(this.#order, store.ids);
  }
}
