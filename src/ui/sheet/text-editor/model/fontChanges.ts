/*
 * Changes the font of a whole text box through the engine and tells listeners about it with the
 * markup before and after. The same pair is all that `undoStyleChange` needs to go either way
 * later. That function writes to the store directly and calls no listener, so undoing isn't
 * announced as a new change.
 */
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { TextStyleFlag } from "@app/widgets/bar-controls/textChoices";
import type { Annotation, FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { fontPatchOf, type TextLook } from "./textLook";

/** A text box before and after its own font was changed. */
export interface TextStyleChange {
  readonly id: string;
  readonly before: FreeTextMarkup;
  readonly after: FreeTextMarkup;
}

type ChangeListener = (change: TextStyleChange) => void;

const LABEL = "Changing the text style";
const listeners = new Set<ChangeListener>();

/** Returns the function that removes the listener. */
export function onTextStyleChange(listener: ChangeListener): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

function freeTextOf(id: string): FreeTextMarkup | null {
  const markup = callEngine(LABEL, (adapter) => adapter.annotationStore()?.get(id));
  return markup?.type === "freetext" ? markup : null;
}

/** Changes a text box's own font; null when nothing changed. */
export function applyTextStyle(id: string, values: Partial<TextLook>): TextStyleChange | null {
  const patch = fontPatchOf(values);
  if (Object.keys(patch).length === 0) return null;
  const before = freeTextOf(id);
  callEngine(LABEL, (adapter) => adapter.editMarkupStyles([id], patch));
  const after = freeTextOf(id);
  // Compared by identity: getting the same record back counts as no change, and listeners hear
  // nothing.
  if (!before || !after || before === after) return null;
  const change = { id, before, after };
  // Goes over a copy, so a listener may add or remove listeners without altering this round.
  for (const listener of [...listeners]) listener(change);
  return change;
}

export function toggleFontFlag(id: string, flag: TextStyleFlag): TextStyleChange | null {
  const markup = freeTextOf(id);
  return markup && applyTextStyle(id, { [flag]: !markup.font[flag] });
}

const CHANGED_FIELDS = ["font", "box", "rect", "callout", "modifiedAt", "richContents", "extras"] as const;

/** Puts a change of the font back, or does it again. False when the text box is gone, locked, or no other. */
export function undoStyleChange({ id, before, after }: TextStyleChange, side: "undo" | "redo"): boolean {
  // Boxes and fonts are objects, so their content is compared as JSON. Only fields that differ are
  // written back, which leaves later edits to the others in place.
  const isOther = (field: (typeof CHANGED_FIELDS)[number]) =>
    JSON.stringify(before[field]) !== JSON.stringify(after[field]);
  const fields = CHANGED_FIELDS.filter(isOther);
  const wanted = side === "undo" ? before : after;
  const isDone = callEngine(LABEL, (adapter) => {
    const store = adapter.annotationStore();
    const markup = store?.get(id);
    if (!store || !markup || markup.flags.locked || fields.length === 0) return false;
    const values = Object.fromEntries(fields.map((field) => [field, wanted[field]]));
    store.update(id, (current) => ({ ...current, ...values }) as Annotation, { source: "style", keepDates: true });
    return true;
  });
  // A call that yields no result counts as not done.
  return isDone ?? false;
}
