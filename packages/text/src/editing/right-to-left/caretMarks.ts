/** Editing Arabic letters and their marks one by one, where an input field would take them as one. */
import { hasArabicMarks } from "../textFaces/characterSets";

export interface CaretEdit {
  readonly text: string;
  readonly caret: number;
}

/** Removes the mark just before the caret; null when there is none. */
export function backspaceArabicMark(text: string, caret: number): CaretEdit | null {
  if (caret < 1 || !hasArabicMarks(text.charAt(caret - 1))) return null;
  return { text: text.slice(0, caret - 1) + text.slice(caret), caret: caret - 1 };
}

/** Removes the mark at the caret; null when there is none. */
export function deleteArabicMark(text: string, caret: number): CaretEdit | null {
  return hasArabicMarks(text.charAt(caret)) ? { text: text.slice(0, caret) + text.slice(caret + 1), caret } : null;
}

/** Moves a caret out of the marks of a letter. */
export function caretPastArabicMarks(text: string, caret: number): number {
  let place = caret;
  while (hasArabicMarks(text.charAt(place))) place++;
  return place;
}
