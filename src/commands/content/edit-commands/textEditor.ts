import { commonTextFont, withFontFamily } from "@app/model/saved-tools";
import { appStore, showToast } from "@app/state/app-store";
import { type Drawing, frontDrawing } from "@app/state/drawing";
import type { Rect } from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TextBlock } from "@quorvel/text/editing/text-blocks";
import { pageEditStore, type TextEditorState } from "../redaction-marks/store";
import { canEditText } from "./scannedText";

/** The family of the text tools that new texts followed last. */
let followedFamily: string | null = null;
let opened = 0;

function open(editing: Omit<TextEditorState, "opening">): void {
  pageEditStore.set({ selected: null, path: null, editing: { ...editing, opening: ++opened } });
}

/** Opens the text field on a text of the page. Not while the page changes: that would close it again. */
export function openTextEditor(page: PageIndex, block: TextBlock): void {
  if (pageEditStore.get().busy) return;
  if (!canEditText(block)) {
    showToast("The words of this scan weren't recognised one by one, so they can't be changed.");
    return;
  }
  const { bounds: box, style } = block;
  open({ page, pageId: frontDrawing()?.pageIds[page], block, box, style });
}

/** Opens the text field in a box that was drawn for a new text. */
export function openNewTextBox(page: PageIndex, box: Rect): void {
  if (pageEditStore.get().busy) return;
  const family = commonTextFont(appStore.get().toolStyles);
  const followed = withFontFamily(pageEditStore.get().textStyle, family, followedFamily);
  followedFamily = followed.family;
  const { style } = followed;
  pageEditStore.set({ textStyle: style });
  open({ page, pageId: frontDrawing()?.pageIds[page], block: null, box, style });
}

/** Closes it without a change. */
export function closeTextEditor(): void {
  pageEditStore.set({ editing: null });
}

/** What was typed on drawings that were left before it could be written. */
const keptTexts = new WeakMap<Drawing, TextEditorState>();

/** Opens the field again with what could not be written, at once or when its drawing is in front again. */
export function reopenTextEditor(drawing: Drawing, editing: TextEditorState): void {
  if (frontDrawing() !== drawing) {
    keptTexts.set(drawing, editing);
    showToast(`The text you typed on ${drawing.name} is kept: it is in its text field when you go back there.`);
  } else if (!pageEditStore.get().editing) {
    const now = onItsPage(drawing, editing);
    if (now) open(now);
  }
}

/** The field follows its page, and opens again on a drawing that was left in the middle of typing. */
export function followTextEditor(drawing: Drawing): void {
  const { editing } = pageEditStore.get();
  const kept = keptTexts.get(drawing);
  if (editing) {
    const now = onItsPage(drawing, editing);
    if (now !== editing) pageEditStore.set({ editing: now });
  } else if (kept) {
    keptTexts.delete(drawing);
    reopenTextEditor(drawing, kept);
  }
}

/** Null when the page is gone. */
function onItsPage({ pageIds }: Drawing, editing: TextEditorState): TextEditorState | null {
  const { pageId, block } = editing;
  if (pageId === undefined || pageIds[editing.page] === pageId) return editing;
  const page = pageIds.indexOf(pageId);
  return page < 0 ? null : { ...editing, page, block: block && { ...block, page } };
}
