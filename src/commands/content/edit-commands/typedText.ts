import { showToast } from "@app/state/app-store/toasts";
import { noteChange } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { keepWhenTypingEnds } from "@app/state/textEditing";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { normaliseLink } from "@quorvel/editing/content/objects/text-runs/typedLinks";
import { addRightToLeftText } from "@quorvel/text/editing/right-to-left/addRightToLeftText";
import { blockDirection, hasRightToLeftChars } from "@quorvel/text/editing/right-to-left/editDirection";
import { type BlockEdit, isVerticalBlock, type TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { missingFaceNote } from "@quorvel/text/editing/textFaces/writableText";
import { newTextPlace } from "@quorvel/text/editing/textWriter/layoutText";
import { addTextToPage } from "@quorvel/text/editing/textWriter/textWriter";
import {
  newColumnsPlace,
  setVerticalText,
  widthOfColumns,
  writeColumns,
} from "@quorvel/text/editing/vertical-text/addVerticalText";
import { cjkScriptOf } from "@quorvel/text/editing/vertical-text/verticalCharacters";
import { userUnitOn } from "../contentCommands";
import { pageEditStore, type TextEditorState } from "../redaction-marks/pageEditStore";
import { editableText } from "./editedText";
import { blockChange, changeText, deletion, type TextChange } from "./textChanges";
import { forgetTyping, openWrittenText, reopenTextEditor, whileTypedAhead } from "./textEditor";
import { loadTextFaces } from "./textFaces";
import {
  boxToSheetEdge,
  boxWithRoom,
  cjkRegionForLanguage,
  fitsVertically,
  newColumnHeight,
  verticalTextRefusal,
} from "./verticalBoxes";

/** What the text field gives back. */
export interface TypedText {
  readonly text: string;
  readonly style: TextStyle;
  /** Whether the person picked the alignment. */
  readonly alignChosen?: boolean;
}

const NO_LINK = "The link was left off: type a web address (https://...) or an e-mail address.";

/**
 * Puts what was typed onto the page and closes the text field. True when the page has changed. When it could not be done,
 * the field is open again with all that was typed, as soon as its drawing is in front.
 * With a `caret` it opens again there in any case, and gets what is typed until then.
 */
export async function commitTextEdit(typed: TypedText, caret?: number): Promise<boolean> {
  const { editing } = pageEditStore.get();
  if (!editing) return false;
  return caret === undefined ? commit(editing, typed) : whileTypedAhead(() => commit(editing, typed, caret));
}

async function commit(editing: TextEditorState, typed: TypedText, caret?: number): Promise<boolean> {
  pageEditStore.set({ editing: null });
  const drawing = frontDrawing();
  const { page, block, box } = editing;
  const readable = withReadableLink(typed, block?.style.link ?? null);
  const change = block ? typedChange(block, readable) : newText(page, box, readable);
  if (!change) {
    forgetTyping(drawing);
    if (caret !== undefined && drawing) reopenTextEditor(drawing, { ...editing, ...typed, caret });
    return false;
  }
  // A save that comes before the text does is without it: the drawing has changed since, then.
  const noteLater = () => queueMicrotask(noteTypedText);
  noteLater();
  const stopNoting = keepWhenTypingEnds(noteLater);
  const isDone = await changeText(change, { onTurn: stopNoting }).finally(stopNoting);
  if (isDone) {
    forgetTyping(drawing);
    if (caret !== undefined && drawing) await openWrittenText(drawing, { page, box, text: typed.text, caret });
  } else if (drawing) reopenTextEditor(drawing, { ...editing, text: typed.text, style: typed.style });
  return isDone;
}

function noteTypedText(): void {
  const drawing = frontDrawing();
  if (drawing) noteChange(drawing);
}

function withReadableLink(typed: TypedText, before: string | null): TypedText {
  const { style } = typed;
  if (style.link === null || style.link === before || normaliseLink(style.link) !== null) return typed;
  showToast(NO_LINK, "error");
  return { ...typed, style: { ...style, link: before } };
}

/** Null when there is nothing to write. */
function newText(page: PageIndex, box: Rect, { text, style, alignChosen }: TypedText): TextChange | null {
  if (text.trim() === "") return null;
  pageEditStore.set({ textStyle: { ...style, size: style.size * userUnitOn(page), link: null } });
  if (style.vertical) return newColumns(page, box, text, style);
  const sheet = engineInFront().readerSpace(page + 1);
  const room = sheet ? boxToSheetEdge(sheet, box, text, style) : box;
  const place = newTextPlace(room, style.size, sheet?.turn ?? 0);
  return {
    label: "Add text",
    page,
    async prepare(document) {
      await loadTextFaces(document, text, style).catch(() => {}); // written with what is there
      const note = hasRightToLeftChars(text) ? null : missingFaceNote(document, style, text);
      return note && `${note} It was not added.`;
    },
    write(document) {
      const request = { ...place, text, style };
      const rightToLeft = addRightToLeftText(document, page, { ...request, alignChosen });
      if (rightToLeft) return rightToLeft;
      // Other text is drawn in the order in which it was typed.
      if (hasRightToLeftChars(text))
        throw new Error("this right-to-left text has characters that cannot be drawn here");
      return addTextToPage(document, page, request);
    },
  };
}

function newColumns(page: PageIndex, box: Rect, text: string, style: TextStyle): TextChange {
  const sheet = engineInFront().readerSpace(page + 1);
  const height = newColumnHeight(page, box, text, style.size);
  return {
    label: "Add text",
    page,
    prepare: () => (fitsVertically(text, style.size, height) ? null : verticalTextRefusal(text)),
    write(document) {
      const set = setVerticalText(document, text, style, height);
      if (!set) throw new Error(verticalTextRefusal(text));
      const region = cjkScriptOf(text, cjkRegionForLanguage());
      const room = sheet ? boxWithRoom(sheet, box, widthOfColumns(set)) : box;
      return writeColumns(document, page, set, { ...newColumnsPlace(room, sheet?.turn ?? 0), region });
    },
  };
}

/** Null when the text is as it was. */
function typedChange(block: TextBlock, { text, style, alignChosen = false }: TypedText): TextChange | null {
  const isSameText = text === editableText(block);
  const changes = changedStyle(block.style, style);
  // The text may be shown at another side than its style says.
  const isOnlyAligned = alignChosen && blockDirection(block) === "rtl";
  if (isSameText && !changes && !isOnlyAligned) return null;
  if (text.trim() === "") return deletion(block);
  const label = isSameText ? "Text style" : "Edit text";
  const newStyle = isOnlyAligned ? { ...changes, align: style.align } : changes;
  const edit: BlockEdit = { ...(!isSameText && { text }), ...(newStyle && { style: newStyle }), alignChosen };
  const needsRoom = !isSameText && !isVerticalBlock(block) && !style.vertical;
  return blockChange(label, block, edit, { needsRoom });
}

/** What differs, with undefined for what is gone; null when nothing does. */
function changedStyle(before: TextStyle, after: TextStyle): Partial<TextStyle> | null {
  const keys = new Set([...Object.keys(before), ...Object.keys(after)]) as Set<keyof TextStyle>;
  const changed = [...keys].filter((key) => JSON.stringify(before[key]) !== JSON.stringify(after[key]));
  return changed.length > 0 ? Object.fromEntries(changed.map((key) => [key, after[key]])) : null;
}
