/*
 * Works out list and Arabic mark edits for a key press, and writes such an edit into a textarea.
 * The first half only computes the new text and selection; the field changes in applyEdit alone.
 */
import { indentList, type ListEdit, listBackspace, listEnter } from "@quorvel/text/editing/lists";
import { backspaceArabicMark, deleteArabicMark } from "@quorvel/text/editing/right-to-left/caretMarks";
import type { KeyboardEvent } from "react";

/** What a key does to the text beyond what every field does; null leaves it to the field. */
export function editByKey({
  key,
  shiftKey,
  ctrlKey,
  metaKey,
  altKey,
  currentTarget,
}: KeyboardEvent<HTMLTextAreaElement>): ListEdit | null {
  const { value, selectionStart: start, selectionEnd: end } = currentTarget;
  if (ctrlKey || metaKey || altKey) return null;
  if (key === "Tab") return indentList(value, start, end, shiftKey ? -1 : 1);
  // Tab comes before this check because it takes a selection, and Shift turns its direction. The
  // keys below need a bare caret.
  if (start !== end || shiftKey) return null;
  if (key === "Enter") return listEnter(value, start);
  if (key === "Backspace") return listBackspace(value, start) ?? atCaret(backspaceArabicMark(value, start));
  return key === "Delete" ? atCaret(deleteArabicMark(value, start)) : null;
}

function atCaret(edit: { readonly text: string; readonly caret: number } | null): ListEdit | null {
  return edit && { text: edit.text, start: edit.caret, end: edit.caret };
}

/** Changes the text as if it was typed, so that the field's own undo takes it back. */
export function applyEdit(field: HTMLTextAreaElement, { text, start, end }: ListEdit): void {
  const { value } = field;
  let same = 0;
  while (same < Math.min(value.length, text.length) && value[same] === text[same]) same++;
  let sameEnd = 0;
  // Keeps the common end from overlapping the common start. From "aa" to "aaa", same is 2 and most
  // is 0, so one "a" is inserted at 2.
  const most = Math.min(value.length, text.length) - same;
  while (sameEnd < most && value[value.length - 1 - sameEnd] === text[text.length - 1 - sameEnd]) sameEnd++;
  field.focus({ preventScroll: true });
  field.setSelectionRange(same, value.length - sameEnd);
  const typed = text.slice(same, text.length - sameEnd);
  if (typed !== "") document.execCommand("insertText", false, typed);
  else if (same < value.length - sameEnd) document.execCommand("delete");
  // The browser leaves the caret behind the inserted part, so the wanted selection is set last.
  field.setSelectionRange(start, end);
}
