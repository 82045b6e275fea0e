import { TYPED_VALUES, UNITS } from "@app/adapter/markups/exchange/drawingElements";
import { sameFields } from "@app/model/measuring/quantity-units/measureTools";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { formHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { unitsOf } from "@app/state/labelUnits";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { isSameList } from "@quorvel/core/isSameList";
import { typedValuesOf, typedValuesText } from "@quorvel/forms/fields/typedValues";
import { isSameMarkup } from "../drafts/draftTexts";
import { PAGES_COPY } from "../drafts/keptFiles";
import { isSameBeside } from "../drafts/pageWays";
import { besideOf } from "./layingOver";

/** Tells when undo has brought a drawing back to what the last save wrote. Whatever it isn't sure of counts as unsaved. */
export class SavedDrawing {
  #markups: readonly Annotation[];
  /** What was known before the imports of this very moment. */
  #beforeImport: { readonly markups: readonly Annotation[]; readonly savedChanges: number | null } | null = null;
  /** What else a save writes; null where that wasn't seen as it was saved. */
  #content: ReturnType<typeof contentOf> | null = null;
  /** How many of the drawing's changes since then are of a kind that is compared here. */
  #ownChanges = 0;
  /** Those were of markups alone, which undo brings back as the same records. */
  #areOfMarkups = true;
  /** Null once only another save can tell what the file holds. */
  #savedChanges: number | null;

  constructor(readonly drawing: Drawing) {
    this.#markups = drawing.store.all();
    this.#savedChanges = drawing.savedChanges;
  }

  /** To be called after each save, and once all that the file of a drawing holds is there. */
  renew(): void {
    const { drawing } = this;
    const isSaved = !isUnsaved(drawing); // the person may have drawn on while it was written
    this.#markups = drawing.store.all();
    this.#content = isSaved ? contentOf(drawing) : null;
    this.#ownChanges = 0;
    this.#areOfMarkups = true;
    this.#savedChanges = isSaved ? drawing.savedChanges : null;
  }

  /** To be told of each letter that is typed about a markup. */
  typed(): void {
    this.#ownChanges++;
  }

  /** To be told of each change of pages, scales and the like that undo takes back whole. */
  notedUndoable(): void {
    // Pages that are moved take their markups along just before, as if they were imported.
    if (this.#beforeImport) {
      this.#markups = this.#beforeImport.markups;
      this.#savedChanges = this.#beforeImport.savedChanges;
    }
    this.#ownChanges++;
    this.#areOfMarkups = false;
  }

  changed({ origin }: StoreChange): void {
    if (origin !== "import") this.#ownChanges++;
    else this.#imported();
  }

  /** What comes from the file or from others leaves a saved drawing saved, but undo can mix with it. */
  #imported(): void {
    if (!this.#beforeImport) {
      this.#beforeImport = { markups: this.#markups, savedChanges: this.#savedChanges };
      queueMicrotask(() => {
        this.#beforeImport = null;
      });
    }
    if (this.#ownChanges === 0) this.#markups = this.drawing.store.all();
    else this.#savedChanges = null;
  }

  /** Whether a save would write again what the last one wrote. */
  get areBack(): boolean {
    const { changes, savedChanges, store, typing, ownMarkups, writing, drafts } = this.drawing;
    // A save that failed has left a place for drafts: its file may have what was changed last.
    const places = drafts.filter(({ key }) => !key.startsWith(PAGES_COPY));
    if (writing || places.length > 1 || typing.size > 0 || ownMarkups !== "read") return false;
    if (savedChanges !== this.#savedChanges || changes !== savedChanges + this.#ownChanges) return false;
    const now = store.all();
    if (this.#areOfMarkups) return isSameList(this.#markups, now);
    const areSame = now.length === this.#markups.length && now.every((one, at) => isSameMarkup(one, this.#markups[at]));
    return areSame && this.#content !== null && isSameContent(this.#content, contentOf(this.drawing));
  }
}

function contentOf(drawing: Drawing) {
  const { bytes, file, pageIds, lock } = drawing;
  // These are told there even if nobody chose any units, and typed values even if they are taken back.
  const beside = besideOf(drawing).filter(({ name }) => name !== UNITS && name !== TYPED_VALUES);
  return { bytes, file, pageIds, lock, beside, units: unitsOf(drawing), typed: typedText(drawing) };
}

function typedText(drawing: Drawing): string {
  const typed = [...typedValuesOf(drawing.forms)];
  return typedValuesText(new Map(typed.filter(([name, { value }]) => !formHooks.isInFile?.(drawing, name, value))));
}

type Content = ReturnType<typeof contentOf>;

function isSameContent(a: Content, b: Content): boolean {
  const isSameFile = a.bytes === b.bytes && a.file === b.file && a.lock === b.lock && isSameList(a.pageIds, b.pageIds);
  return isSameFile && a.typed === b.typed && sameFields(a.units, b.units) && isSameBeside(a.beside, b.beside);
}
