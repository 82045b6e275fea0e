/** The columns of vertical text. Lengths are in page units. */
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import type { CjkRegion } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/cjkRegions";
import { blockWrapWidth } from "@quorvel/text/editing/text-blocks/textBlock";
import { layoutVerticalText } from "@quorvel/text/editing/vertical-text/layoutVerticalText";
import { canSetVertical, VERTICAL_TEXT_LIMIT } from "@quorvel/text/editing/vertical-text/verticalCharacters";
import type { TextEditorState } from "../redaction-marks/pageEditStore";
import { NEW_TEXT_SIZE } from "../tools/draggedBoxes";

/** About as wide as a Latin letter is, as a share of the size. */
const LETTER_WIDTH = 0.55;
/** What stays free between new lines and the edge of the sheet, as a share of the size. */
const EDGE_ROOM = 0.5;
/** Sides that differ by less are the same. */
const SAME_SIDE = 0.01;

const layout = (text: string, size: number, height: number | null) =>
  layoutVerticalText(text, size, height, (piece) => piece.length * size * LETTER_WIDTH);

/** How long the columns of a new text may get: any length in a box that nobody drew, or that holds no two letters. */
export function newBoxColumnHeight(box: Rect, size: number, turn: PageRotation = 0): number | null {
  const height = turn % 180 === 0 ? rectHeight(box) : rectWidth(box);
  const sides = [rectWidth(box), rectHeight(box)].sort((a, b) => b - a); // those of a turned sheet are exchanged
  const isTapped =
    Math.abs(sides[0] - NEW_TEXT_SIZE.width) < SAME_SIDE && Math.abs(sides[1] - NEW_TEXT_SIZE.height) < SAME_SIDE;
  return isTapped || height < 2 * size ? null : height;
}

/** As `newBoxColumnHeight`. Where nobody drew a box, a long text goes on beside itself before it leaves the sheet. */
export function newColumnHeight(page: PageIndex, box: Rect, text: string, size: number): number | null {
  const sheet = engineInFront().readerSpace(page + 1);
  const drawn = newBoxColumnHeight(box, size, sheet?.turn);
  if (drawn !== null || !sheet) return drawn;
  const { fromPage, userUnit } = sheet;
  const room = Math.max(2 * size, transformRect(fromPage, box).y2 / userUnit - size);
  return layout(text, size, null).tallest > room ? room : null;
}

/** The box moved to the left as far as its columns need to end on the sheet. */
export function boxWithRoom(sheet: ReaderSpace, box: Rect, width: number): Rect {
  const seen = transformRect(sheet.fromPage, box);
  const beyond = seen.x1 + width * sheet.userUnit - sheet.width;
  const shift = clamp(beyond, 0, Math.max(0, seen.x1));
  return shift > 0 ? transformRect(sheet.toPage, { ...seen, x1: seen.x1 - shift, x2: seen.x2 - shift }) : box;
}

/** Lines that begin where somebody clicked end with the sheet. They begin further left where their longest word needs it. */
export function boxToSheetEdge(sheet: ReaderSpace, box: Rect, text: string, style: TextStyle): Rect {
  const { size, bold, italic } = style;
  const font = { family: style.family.replace(/^\w+:/, ""), size, bold, italic };
  const longest = Math.max(0, ...text.split(/\s+/).map((word) => textWidth(word, font)));
  const width = rectWidth(transformRect(sheet.fromPage, box)) / sheet.userUnit;
  const edge = EDGE_ROOM * size;
  const moved = boxWithRoom(sheet, box, Math.min(longest + 2 * edge, width));
  const seen = transformRect(sheet.fromPage, moved);
  if (seen.x2 <= sheet.width) return moved;
  return transformRect(sheet.toPage, { ...seen, x2: sheet.width - edge * sheet.userUnit });
}

export function editorColumnHeight({ page, block, box }: TextEditorState, text: string, size: number): number | null {
  if (!block) return newColumnHeight(page, box, text, size);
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
