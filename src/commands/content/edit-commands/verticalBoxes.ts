/** The columns of vertical text. Lengths are in page units. */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { CjkRegion } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/cjkRegions";
import { blockWrapWidth } from "@quorvel/text/editing/text-blocks/textBlock";
import { layoutVerticalText } from "@quorvel/text/editing/vertical-text/layoutVerticalText";
import { canSetVertical, VERTICAL_TEXT_LIMIT } from "@quorvel/text/editing/vertical-text/verticalCharacters";
import type { TextEditorState } from "../redaction-marks/pageEditStore";
import { NEW_TEXT_SIZE } from "../tools/draggedBoxes";

/** About as wide as a Latin letter is, as a share of the size. */
const LETTER_WIDTH = 0.55;
/** Sides that differ by less are the same. */
const SAME_SIDE = 0.01;

const layout = (text: string, size: number, height: number | null) =>
  layoutVerticalText(text, size, height, (piece) => piece.length * size * LETTER_WIDTH);

/** How long the columns of a new text may get: any length in a box that nobody drew, or that holds no two letters. */
export function newBoxColumnHeight(box: Rect, size: number): number | null {
  const sides = [rectWidth(box), rectHeight(box)].sort((a, b) => b - a); // those of a turned sheet are exchanged
  const isTapped =
    Math.abs(sides[0] - NEW_TEXT_SIZE.width) < SAME_SIDE && Math.abs(sides[1] - NEW_TEXT_SIZE.height) < SAME_SIDE;
  return isTapped || rectHeight(box) < 2 * size ? null : rectHeight(box);
}

export function editorColumnHeight({ block, box }: TextEditorState, size: number): number | null {
  if (!block) return newBoxColumnHeight(box, size);
  return block.verticalBox ? block.verticalBox.height : blockWrapWidth(block);
}

export function verticalColumnCount(text: string, size: number, height: number | null): number {
  return text.trim() === "" || size <= 0 ? 1 : layout(text, size, height).columns;
}

export function fitsVertically(text: string, size: number, height: number | null): boolean {
  return canSetVertical(text) && !layout(text, size, height).overflow;
}

/** Why a text can't be set in columns. */
export function verticalTextRefusal(text: string): string {
  const length = text.replace(/[\r\n]/g, "").length;
  if (length > VERTICAL_TEXT_LIMIT) {
    const [count, most] = [length, VERTICAL_TEXT_LIMIT].map((number) => number.toLocaleString("en-GB"));
    return `This text is too long for a vertical box (${count} characters, the most is ${most}). It was not added.`;
  }
  if (canSetVertical(text)) {
    return "This text is too long for the box: it needs more than 200 columns. It was not added.";
  }
  return "Vertical text takes Chinese, Japanese and Korean characters, with Latin letters and digits. It was not added.";
}

/** Whose shapes Chinese characters have for this person, where the text doesn't tell. */
export function cjkRegionForLanguage(language = navigator.language): CjkRegion {
  const tag = language.toLowerCase();
  if (/^zh-(tw|hk|mo|hant)/.test(tag)) return "tc";
  if (tag.startsWith("zh")) return "sc";
  return tag.startsWith("ko") ? "kr" : "jp";
}
