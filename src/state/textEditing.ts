import type { Annotation, FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { pointsEqual } from "@quorvel/core/geometry/point";
import { rectsEqual } from "@quorvel/core/geometry/rect";
import { useEffect, useEffectEvent } from "react";
import { Store } from "./store";
import { typeAheadOn } from "./typeAhead";
import { useStore } from "./useStore";

/** The free text that is being typed on the sheet. */
export interface TextEdit {
  readonly id: string | null;
  /** It was just made. */
  readonly fresh: boolean;
}

const NO_EDIT: TextEdit = { id: null, fresh: false };

const textEdit = new Store<TextEdit>(NO_EDIT);
let releaseHold: (() => void) | null = null;
let stopTypeAhead: (() => void) | null = null;

/** Begins typing in a free text. `hold` keeps all that follows in one step of the history until its answer is called. */
export function startTextEdit(id: string, fresh: boolean, hold?: () => () => void): void {
  endTextEdit();
  releaseHold = hold?.() ?? null;
  textEdit.set({ id, fresh });
  stopTypeAhead = typeAheadOn(id, ".text-box-editor .surface");
}

/**
 * What a save means for a field: it stores what is typed there, and the person types on; or saves take that by themselves, as
 * they do with a `Typing`; or the typing ends with it.
 */
type OnSave = "stores" | "taken" | "ends";

interface FieldElsewhere {
  readonly keep: () => void;
  readonly onSave: OnSave;
}

/** Those beside the sheet in which somebody types. */
const typedElsewhere = new Set<FieldElsewhere>();

/**
 * Whoever shows a field whose text isn't stored at each key stores it when this is called: the drawing is about to be left,
 * or saved. Returns the function that removes it.
 */
export function keepWhenTypingEnds(keep: () => void, onSave: OnSave = "stores"): () => void {
  const field = { keep, onSave };
  typedElsewhere.add(field);
  return () => {
    typedElsewhere.delete(field);
  };
}

/** To be called before a save: what no save takes by itself is stored, and the person types on. */
export function keepTyped(): void {
  for (const { keep, onSave } of [...typedElsewhere]) if (onSave !== "taken") keep();
}

/** Whether a save would end what somebody types, perhaps in the middle of a number. One that nobody asked for waits. */
export function endsWithSave(): boolean {
  return [...typedElsewhere].some(({ onSave }) => onSave === "ends");
}

/** As `keepWhenTypingEnds`, for a field that stores what was typed once it is left. */
export function useKeepWhenTypingEnds(isTyping: boolean, store: () => unknown, onSave: OnSave = "stores"): void {
  const keep = useEffectEvent(() => void store());
  useEffect(() => (isTyping ? keepWhenTypingEnds(() => keep(), onSave) : undefined), [isTyping, onSave]);
}

/** The drawing is about to be left, or the person is done with the text. */
export function endTextEdit(): void {
  for (const { keep } of [...typedElsewhere]) keep();
  stopTypeAhead?.();
  stopTypeAhead = null;
  const release = releaseHold;
  releaseHold = null;
  // Whoever shows the editor puts its text into the store now: it belongs to the same step.
  if (textEdit.get().id !== null) textEdit.set(NO_EDIT);
  release?.();
}

export function textEditState(): TextEdit {
  return textEdit.get();
}

/** The editor stores its text at once when it is told that typing ended: the drawing may be about to be left. */
export const onTextEditChange = textEdit.subscribe;

export function useShapeEdit<Value>(selector: (edit: TextEdit) => Value): Value {
  return useStore(textEdit, selector);
}

/** What the editor shows while the stored text hasn't changed yet. */
export interface LiveTextBox {
  /** The markup that the editor started from. */
  readonly base: Annotation;
  readonly box: Rect;
  readonly callout: FreeTextMarkup["callout"];
}

const liveText = new Store<{ readonly shown: LiveTextBox | null }>({ shown: null });

export function setLiveTextBox(shown: LiveTextBox | null): void {
  if (!isSameLiveBox(liveText.get().shown, shown)) liveText.set({ shown });
}

export const onLiveTextBoxChange = liveText.subscribe;

/** Null for every other record, also for a later one of the same markup. */
export function liveTextBoxFor(markup: Annotation): LiveTextBox | null {
  const { shown } = liveText.get();
  return shown?.base === markup ? shown : null;
}

function isSameLiveBox(a: LiveTextBox | null, b: LiveTextBox | null): boolean {
  if (a === b) return true;
  return !!a && !!b && a.base === b.base && rectsEqual(a.box, b.box, 0) && isSameCallout(a.callout, b.callout);
}

function isSameCallout(a: LiveTextBox["callout"], b: LiveTextBox["callout"]): boolean {
  if (!a || !b) return a === b;
  const haveSamePoints = a.points.every((point, index) => b.points[index] && pointsEqual(point, b.points[index], 0));
  return a.ending === b.ending && a.points.length === b.points.length && haveSamePoints;
}
