/*
 * Sorts an edit of a text block by what it takes to draw the result, then tries the matching
 * layout or face; where the trial yields nothing, the answer is a sentence for the reader. Link
 * and colour edits pass first, then come vertical blocks, blocks to be made vertical, and last
 * what is set across the page. The order counts, as each test assumes that the ones above have
 * taken out their cases. No state is kept here from one call to the next.
 */
import type { Colour } from "@quorvel/core/geometry/geometry";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { flowedEdit } from "../flowing/flowText";
import { hasRightToLeftChars } from "../right-to-left/editDirection";
import { isSameText, logicalBlockText } from "../right-to-left/logicalText";
import { canEditRtlLine, layoutRightToLeft, unsupportedMark } from "../right-to-left/rtlLayout";
import { type BlockEdit, blockWrapWidth, isTilted, isVerticalBlock, type TextBlock } from "../text-blocks/textBlock";
import { onOneLine } from "../textFaces/characterSets";
import { chooseFace, standardCanShow } from "../textFaces/chooseFace";
import { missingFaceNote } from "../textFaces/writableText";
import { setVerticalText } from "../vertical-text/addVerticalText";
import { VERTICAL_TEXT_REFUSAL } from "../vertical-text/verticalCharacters";

const LEFT = "It was left as it was.";
const FOREIGN_VERTICAL = `Vertical text cannot be edited here yet. ${LEFT}`;
const TURNED_VERTICAL = `A box turned at an angle cannot be made vertical yet. ${LEFT}`;
const SCAN_VERTICAL = `Scanned text cannot be made vertical. ${LEFT}`;
const NO_HORIZONTAL_FACE = `Chinese, Japanese and Korean text cannot be set across the page here yet (no face to draw it). ${LEFT}`;
export const RIGHT_TO_LEFT_REFUSAL = `Right-to-left text (Arabic or Hebrew) cannot be edited here yet. ${LEFT}`;
const UNREAD_LETTERS = `Some letters of this text can't be told from its font, and would be lost. ${LEFT}`;
const SCANNED_TEXT = "A scan edit needs OCR runs of one word each.";

/** Why an edit can't be made, as a sentence; null when it can. */
export function textEditRefusal(document: PDFDocument, block: TextBlock, edit: BlockEdit): string | null {
  // Asked before all else, so a link can be set even on scanned, vertical or unread text; a colour
  // passes here only under the conditions of onlyColour.
  if (isLinkOnly(edit) || onlyColour(block, edit)) return null;
  // `every` is true of an empty list, so without the length a block with no runs would count as a
  // scan.
  const isScan = block.runs.length > 0 && block.runs.every(({ invisible }) => invisible);
  const isVertical = isVerticalBlock(block);
  if (isVertical) return verticalEditRefusal(document, block, edit);
  const hasVerticalRuns = block.runs.some(({ vertical }) => vertical);
  const hasUnreadLetters = block.runs.some(({ unread }) => unread);
  if (edit.style?.vertical) {
    if (hasVerticalRuns) return FOREIGN_VERTICAL;
    if (isTilted(block.angle)) return TURNED_VERTICAL;
    if (isScan) return SCAN_VERTICAL;
    if (hasUnreadLetters) return UNREAD_LETTERS;
    const style = { ...block.style, ...edit.style };
    const set = setVerticalText(document, edit.text ?? block.text, style, blockWrapWidth(block));
    return set ? null : VERTICAL_TEXT_REFUSAL;
  }
  if (edit.text === undefined && edit.width === undefined && !edit.style) return null;
  if (hasVerticalRuns) return FOREIGN_VERTICAL;
  // Written anew, the letters would be printed over the picture of the old ones.
  if (isScan) return SCANNED_TEXT;
  // An edit that can flow is let through before unread letters, writing direction and missing
  // faces are looked at; these count only for a text that can't.
  if (flowedEdit(document, block, edit)) return null;
  if (hasUnreadLetters) return UNREAD_LETTERS;
  const text = edit.text ?? block.text;
  // Old and new text count together, so Hebrew that is replaced by "abc" is still judged as
  // right-to-left.
  if (hasRightToLeftChars(block.text + text)) return rightToLeftRefusal(document, block, edit);
  const note = missingFaceNote(document, { ...block.style, ...edit.style }, text);
  return note && `${note} ${LEFT}`;
}

export function isLinkOnly({ text, width, style }: BlockEdit): boolean {
  const keys = Object.keys(style ?? {});
  return text === undefined && width === undefined && keys.length === 1 && keys[0] === "link";
}

/** The colour of an edit that changes nothing else: for that no letter has to be written anew. */
export function onlyColour(block: TextBlock, { text, width, style }: BlockEdit): Colour | null {
  const isPlain = !isVerticalBlock(block) && !block.look.outline && !block.runs.some(({ invisible }) => invisible);
  // The joined keys equal "colour" for that one key alone: with a link beside it they give
  // "colour,link", and the edit is no longer only a colour.
  const isOnly = text === undefined && width === undefined && Object.keys(style ?? {}).join() === "colour";
  return isPlain && isOnly ? (style?.colour ?? null) : null;
}

function verticalEditRefusal(document: PDFDocument, block: TextBlock, edit: BlockEdit): string | null {
  const text = edit.text ?? block.text;
  // The key itself has to be there: `vertical: false` asks for text across the page, while a style
  // without the key leaves the block vertical. The pattern finds what lies above U+00FF, so "é"
  // (U+00E9) passes and "日" (U+65E5) is refused.
  if (edit.style && "vertical" in edit.style && !edit.style.vertical) {
    return /[^\0-\u00ff]/.test(text) ? NO_HORIZONTAL_FACE : null;
  }
  const style = { ...block.style, ...edit.style };
  return setVerticalText(document, text, style, block.verticalBox?.height) ? null : VERTICAL_TEXT_REFUSAL;
}

function rightToLeftRefusal(document: PDFDocument, block: TextBlock, edit: BlockEdit): string | null {
  const text = edit.text ?? block.text;
  if (edit.width !== undefined) return RIGHT_TO_LEFT_REFUSAL;
  const isChanged = edit.text !== undefined && !isSameText(block, edit.text);
  // Marks are looked for only in new text that still has right-to-left letters; a line that is
  // just restyled, or replaced by "abc", goes on with null.
  const mark = isChanged && hasRightToLeftChars(text) ? unsupportedMark(document, text) : null;
  if (mark !== null) {
    // A surrogate pair is read as one number, and shorter codes are filled up to four digits:
    // 0x670 is shown as U+0670.
    const code = mark.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0");
    return `The mark U+${code} has no glyph in the Arabic face Quorvel carries, so this line cannot be edited. ${LEFT}`;
  }
  const style = { ...block.style, ...edit.style };
  if (block.lines.length > 1) {
    const shown = isChanged ? text : logicalBlockText(block);
    const layout = layoutRightToLeft(document, block, shown, style, { keepAlignment: isAlignmentChosen(block, edit) });
    return layout ? null : RIGHT_TO_LEFT_REFUSAL;
  }
  if (isChanged) return canEditRtlLine(document, block, text, style) ? null : RIGHT_TO_LEFT_REFUSAL;
  // The wording stays the same here, so it is enough that the chosen face draws the line as it
  // stands: no substitute, and a standard face only if it can show the text.
  const shown = onOneLine(block.text);
  const { use, substituted } = chooseFace(document, style, shown);
  const isDrawn = !substituted && (use.kind !== "standard" || standardCanShow(use.face, shown));
  return isDrawn ? null : RIGHT_TO_LEFT_REFUSAL;
}

export function isAlignmentChosen(block: TextBlock, edit: BlockEdit): boolean {
  return edit.alignChosen === true || block.alignStored !== undefined;
}
