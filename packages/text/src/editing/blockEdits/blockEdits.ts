/*
 * Changes, deletes and moves the text blocks of a PDF page. An edit takes the first way that fits
 * it, beginning with those that leave the letters in place (a new link, a new colour) and going on
 * to vertical, flowed, right-to-left and ordinary text. Writing anew means that the old text's
 * look and tag are taken over, its drawn objects are deleted and the new ones are written, so the
 * look has to be taken while the old text is still there. A block holds the ids and bounds from
 * when it was read, so after a change the page must be read again.
 */
import type { Colour, Point } from "@quorvel/core/geometry/geometry";
import { invertMatrix, transformPoint } from "@quorvel/core/geometry/matrix";
import { nearestQuarter } from "@quorvel/core/geometry/page";
import { moveRect, rectUnionAll, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { colourOperator } from "@quorvel/editing/content/fonts/standardFaces";
import {
  deletePageObjects,
  movePageObjects,
  recolourTexts,
} from "@quorvel/editing/content/objects/object-edits/changeObjects";
import { openPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import { defaultTextStyle, type TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { checkContentIsWhole, pageByIndex } from "@quorvel/editing/content/stream/pageContents";
import type { CjkRegion } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/cjkRegions";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { flowedEdit, writeFlowed } from "../flowing/flowText";
import { MOST_EXTRA } from "../paragraphs/wrapParagraphs";
import { type BoxPlace, rtlTexts } from "../right-to-left/addRightToLeftText";
import { changedRtlLine } from "../right-to-left/changedLine";
import { hasRightToLeftChars } from "../right-to-left/editDirection";
import { isSameText, logicalBlockText } from "../right-to-left/logicalText";
import { layoutRightToLeft, layoutRtlLine } from "../right-to-left/rtlLayout";
import { decorationIds } from "../text-blocks/decorations";
import {
  type BlockEdit,
  blockWrapWidth,
  isVerticalBlock,
  type KeptLook,
  type TextBlock,
} from "../text-blocks/textBlock";
import { measureText } from "../textFaces/faceUse";
import { laidOutBounds, layoutText, textAnew, textMatrix, textSize } from "../textWriter/layoutText";
import { type WrittenText, writeText } from "../textWriter/textWriter";
import { moveWordLinks, replaceLinks } from "../textWriter/uriLinks";
import { writeTexts } from "../textWriter/writeTexts";
import { addVerticalText, REGION_FONTS } from "../vertical-text/addVerticalText";
import { moveVerticalText, removeVerticalText } from "../vertical-text/changeRecords";
import { cjkScriptOf, VERTICAL_TEXT_REFUSAL, withoutLineBreaks } from "../vertical-text/verticalCharacters";
import { isAlignmentChosen, isLinkOnly, onlyColour, RIGHT_TO_LEFT_REFUSAL, textEditRefusal } from "./refusal";
import { takeTag } from "./takeTag";

/** Writes a block anew with another text, width or style. Throws the refusal where that can't be done. */
export function editTextBlock(document: PDFDocument, block: TextBlock, edit: BlockEdit): WrittenText {
  // A link is an annotation over the text, so the page's content isn't touched and no refusal is
  // asked for.
  if (isLinkOnly(edit)) {
    replaceLinks(document, pageByIndex(document, block.page), block.bounds, edit.style?.link ?? null);
    return { bounds: block.bounds, substituted: false, face: null };
  }
  // A colour alone is changed on the drawn objects themselves, underlines included. This too comes
  // before the refusal, since no letter has to be written again.
  const colour = onlyColour(block, edit);
  if (colour) {
    recolourTexts(document, block.page, drawnIds(document, block), colour);
    return { bounds: block.bounds, substituted: false, face: null };
  }
  // Must stay ahead of all the steps below, as they may change the page.
  const refusal = textEditRefusal(document, block, edit);
  if (refusal !== null) throw new Error(refusal);
  const style = editedStyle(block, edit);
  // Goes before the test for `vertical` in the edit, since a block that is vertical already has
  // its own box and region to keep.
  if (isVerticalBlock(block)) return editVerticalBlock(document, block, edit, style);
  if (edit.style?.vertical) return makeVertical(document, block, edit.text ?? block.text, style);
  // Null means that the edit doesn't flow, and the ways below are tried.
  const flowed = flowedEdit(document, block, edit);
  if (flowed) {
    writeFlowed(document, [flowed]);
    const { bounds, face } = flowed;
    return { bounds, face, substituted: face !== null };
  }
  // Null stands for an unchanged text, also where the caller passes the old text along with a new
  // style.
  const text = edit.text !== undefined && !isSameText(block, edit.text) ? edit.text : null;
  // Old and new text are tested together, because right-to-left letters on either side rule out
  // the plain layout.
  if (hasRightToLeftChars(block.text + (text ?? ""))) {
    // Where a single line was changed, only that one is written anew, and the other lines of the
    // block aren't touched.
    const changed = changedRtlLine(document, block, edit);
    if (changed) {
      // The part to write may itself take up several lines, and then needs the layout that wraps.
      const write = changed.line.lines.length > 1 ? editRightToLeftLines : editRightToLeftLine;
      // The style is worked out again from the changed line, whose own look may differ from that
      // of the whole block.
      const written = write(document, changed.line, edit, changed.text, editedStyle(changed.line, edit));
      // The line was given one of its own.
      if (style.link !== null) replaceLinks(document, pageByIndex(document, block.page), changed.bounds, style.link);
      // The bounds returned are those given with the change, not those of the rewritten line.
      return { ...written, bounds: changed.bounds };
    }
    // The layout wants the letters in reading order, which `logicalBlockText` gives when the edit
    // brings no text.
    if (block.lines.length > 1)
      return editRightToLeftLines(document, block, edit, text ?? logicalBlockText(block), style);
    // One line whose text stays isn't laid out from right to left again; it goes on to the
    // ordinary way with `block.text`.
    if (text !== null) return editRightToLeftLine(document, block, edit, text, style);
  }
  // What can fail comes before the old text is gone.
  const request = textAnew(block, { ...edit, text: text ?? block.text }, style);
  const layout = layoutText(document, pageByIndex(document, block.page), request);
  // Needs the old text on the page, as the tag is taken from it, and so comes before the deletion.
  const kept = takeLook(document, block, style);
  deleteTextBlock(document, block);
  // The alignment is stored again only for a block that had it stored. Otherwise the spread below
  // adds nothing.
  const storedAlign = block.alignStored && style.align;
  return writeText(document, block.page, { ...layout, look: kept, ...(storedAlign && { storedAlign }) });
}

function editedStyle(block: TextBlock, edit: BlockEdit): TextStyle {
  // A stored alignment goes before the one read from the lines, which may be a guess for short
  // texts, and one chosen in the edit goes before both.
  const align = block.alignStored ?? block.style.align;
  return { ...defaultTextStyle, ...block.style, align, ...edit.style };
}

/** The layers stay, and the exact colour unless another is chosen. An outline in the colour of the letters follows them. */
function keptLook({ look, style }: TextBlock, { colour }: TextStyle): KeptLook {
  // Keeps the original colour operators, so that a CMYK grey stays exactly that after a change of
  // text or size.
  if (isSameColour(colour, style.colour)) return look;
  const { outline } = look;
  // Red letters with a red outline turned blue get a blue outline; a black outline around them
  // stays black.
  const follows = outline?.ink.colour && isSameColour(outline.ink.colour, style.colour);
  const ink = { colour, operators: colourOperator(colour, true) };
  // Without `ink`, the letters are written in the colour of the style.
  return { ...look, ink: null, ...(follows && { outline: { ...outline, ink } }) };
}

/** As `keptLook`, with the text's tag, which it has no longer then. */
function takeLook(document: PDFDocument, block: TextBlock, style: TextStyle): KeptLook {
  // This changes the page, so it is called only once the text is sure to be replaced, and only
  // once for it.
  const tag = takeTag(document, block);
  return { ...keptLook(block, style), ...(tag !== null && { tag }) };
}

function isSameColour(a: Colour, b: Colour): boolean {
  // Transparency isn't compared here.
  return a.r === b.r && a.g === b.g && a.b === b.b;
}

function regionOf({ verticalBox, runs }: TextBlock): CjkRegion {
  const regions = Object.keys(REGION_FONTS) as CjkRegion[];
  const baseFont = runs[0]?.baseFont ?? "";
  // The region stored with the box is the surest. Failing that, the end of the font name is
  // compared, since embedded subsets have a prefix such as "ABCDEF+" before the name. Japanese is
  // the last resort.
  return verticalBox?.region ?? regions.find((region) => baseFont.endsWith(REGION_FONTS[region].baseFont)) ?? "jp";
}

function editVerticalBlock(document: PDFDocument, block: TextBlock, edit: BlockEdit, style: TextStyle): WrittenText {
  const { page, verticalBox } = block;
  // Vertical text without a stored box is taken as upright, starting at the upper left corner of
  // its bounds and with no limit to its height.
  const origin = verticalBox?.origin ?? { x: block.bounds.x1, y: block.bounds.y2 };
  const angle = verticalBox?.angle ?? 0;
  const height = verticalBox?.height ?? null;
  const text = edit.text ?? block.text;
  const look = takeLook(document, block, style);
  deleteTextBlock(document, block);
  // Being set to false differs from not being mentioned: an edit of, say, the size alone leaves
  // the text vertical.
  if (edit.style && "vertical" in edit.style && !edit.style.vertical) {
    const { vertical: _, ...level } = style;
    // The box begins at its upper left corner, but level text begins at its baseline. At size 10
    // that is 8 units lower, measured along the turned axes of the box.
    const baseline = transformPoint(textMatrix(origin, angle), { x: 0, y: -0.8 * textSize(style) });
    // The height of the columns becomes the width of the lines. Without a height, the text is
    // never wrapped.
    const width = height ?? Number.POSITIVE_INFINITY;
    const request = { origin: baseline, width, text: withoutLineBreaks(text), style: level, angle };
    const layout = layoutText(document, pageByIndex(document, page), request);
    return writeText(document, page, { ...layout, look });
  }
  const region = regionOf(block);
  const written = addVerticalText(document, page, {
    text,
    origin,
    angle,
    style: { ...style, vertical: true },
    height,
    region,
    look,
  });
  if (!written) throw new Error(VERTICAL_TEXT_REFUSAL);
  return written;
}

/**
 * Turns level text into columns that start at the upper left corner of the old box. The width at
 * which the lines wrapped becomes the height of the columns, the angle is rounded to a quarter
 * turn, and the region comes from the characters, as level text has none stored.
 */
function makeVertical(document: PDFDocument, block: TextBlock, text: string, style: TextStyle): WrittenText {
  const look = takeLook(document, block, style);
  deleteTextBlock(document, block);
  const written = addVerticalText(document, block.page, {
    text,
    origin: boxOf(block).upperLeft,
    angle: nearestQuarter(block.angle),
    style: { ...style, vertical: true },
    region: cjkScriptOf(text),
    height: blockWrapWidth(block),
    look,
  });
  if (!written) throw new Error(VERTICAL_TEXT_REFUSAL);
  return written;
}

interface BlockBox {
  /** Where its lines may begin, and the room that they have from there. */
  readonly place: BoxPlace;
  /**
   * Measured along the baseline, which for turned text isn't the width of the bounds.
   */
  readonly width: number;
  /**
   * The corner above the start of the first line, as seen along the text.
   */
  readonly upperLeft: Point;
}

/** The box of a block as it is read. */
function boxOf({ origin, angle, bounds }: TextBlock): BlockBox {
  // In the coordinates of this matrix the first baseline is y 0, whatever the angle.
  const matrix = textMatrix(origin, angle);
  // Bounds are upright on the page, so they are turned back into those coordinates.
  const box = transformRect(invertMatrix(matrix), bounds);
  // Level text at 10 50 with bounds from 10 48 to 28 58 has its box from 0 -2 to 18 8. Its line
  // starts at 10 50, and its upper left corner is 10 58.
  const [start, upperLeft] = [0, box.y2].map((y) => transformPoint(matrix, { x: box.x1, y }));
  return { place: { origin: start, angle }, width: rectWidth(box), upperLeft };
}

function editRightToLeftLines(
  document: PDFDocument,
  block: TextBlock,
  edit: BlockEdit,
  text: string,
  style: TextStyle,
): WrittenText {
  // Without a chosen alignment none is passed on to the lines, so that none is stored for them.
  const keepAlignment = isAlignmentChosen(block, edit);
  const layout = layoutRightToLeft(document, block, text, style, { keepAlignment });
  // Thrown while the old text is still in place.
  if (!layout) throw new Error(RIGHT_TO_LEFT_REFUSAL);
  const page = pageByIndex(document, block.page);
  const lines = rtlTexts(layout, style, boxOf(block).place, keepAlignment ? style.align : undefined);
  deleteTextBlock(document, block);
  const look = keptLook(block, style);
  // The lines are separate texts, and each gets the look of the old block.
  writeTexts(
    document,
    page,
    lines.map((line) => ({ ...line, look })),
  );
  const bounds = rectUnionAll(lines.map((line) => line.bounds));
  // Deleting the block took its link away, so it is set again over all the new lines.
  if (style.link !== null) replaceLinks(document, page, bounds, style.link);
  return { bounds, substituted: false, face: null };
}

/** What is added to each blank of a line to fill the room that is left; 0 where that would tear it apart. */
function gapsToFill(line: string, free: number, size: number): number {
  // Three words with 6 units left have two blanks and get 3 for each. The lower limit of 1 avoids
  // a division by zero in a line without blanks.
  const extra = free / Math.max(1, line.split(" ").length - 1);
  // A line that is already too long has a negative rest and gets nothing.
  return free > 0 && extra < MOST_EXTRA * size ? extra : 0;
}

function editRightToLeftLine(
  document: PDFDocument,
  block: TextBlock,
  edit: BlockEdit,
  text: string,
  style: TextStyle,
): WrittenText {
  const set = layoutRtlLine(document, block, text, style);
  if (!set) throw new Error(RIGHT_TO_LEFT_REFUSAL);
  const { use, direction, line } = set;
  const size = textSize(style);
  const own = measureText(use, line.drawn, size);
  // True also where the edit names an alignment other than the present one; naming the same one
  // again doesn't count.
  const isAligned = isAlignmentChosen(block, edit) || (edit.style?.align ?? block.style.align) !== block.style.align;
  const box = boxOf(block);
  // Justified text fills the box by wider blanks. If the gaps would be too large, it keeps its own
  // width and is shifted like any other.
  const extra = style.justify ? gapsToFill(line.drawn, box.width - own, size) : 0;
  const width = extra > 0 ? box.width : own;
  const free = box.width - width;
  // Right-to-left text holds on to its right edge unless told otherwise. In a box of 50, a line of
  // 40 moves by 10, or by 5 if centred. A line of 60 has -10 left and so grows out to the left.
  const shift = !isAligned || style.align === "right" ? free : style.align === "centre" ? free / 2 : 0;
  const start = transformPoint(textMatrix(box.place.origin, block.angle), { x: shift, y: 0 });
  // A line that reads from left to right as a whole keeps its old start, whatever the shift.
  const matrix = textMatrix(direction === "rtl" ? start : block.origin, block.angle);
  const lines = [{ text: line.drawn, width, x: 0, drop: 0, extra }];
  const bounds = laidOutBounds(lines, size, matrix);
  // Stored only if it was chosen, so that a line merely held at its right edge isn't later taken
  // for one aligned on purpose.
  const storedAlign = isAligned && direction === "rtl" ? { storedAlign: style.align } : {};
  // Layout and measures are done by now, so the old text can be given up.
  const look = takeLook(document, block, style);
  deleteTextBlock(document, block);
  const { pieces } = line;
  return writeText(document, block.page, {
    style,
    size,
    use,
    substituted: false,
    lines,
    matrix,
    bounds,
    pieces,
    look,
    ...storedAlign,
  });
}

/** The ids of all that a block is drawn with. */
function drawnIds(document: PDFDocument, block: TextBlock): string[] {
  const runs = block.runs.map(({ id }) => id);
  // Spares reading the page's objects where no underline or similar line has to be found.
  if (block.decorations.length === 0) return runs;
  const opened = openPageObjects(document, block.page);
  // Nothing is changed through the opened page: it is left at once, and only its list of items is
  // used.
  opened.leave();
  return [...runs, ...decorationIds(opened.items, block)];
}

/** Deletes a text with its underlines and its link. */
export function deleteTextBlock(document: PDFDocument, block: TextBlock): void {
  const { page, bounds, style } = block;
  // Ids are those of the last reading, so the block must not be older than the last change to the
  // page.
  deletePageObjects(document, page, drawnIds(document, block));
  if (isVerticalBlock(block)) removeVerticalText(document, page);
  // Only a link of the block's own is removed. One that covers a larger part of the sheet isn't
  // read as the block's and stays.
  if (style.link !== null) replaceLinks(document, pageByIndex(document, page), bounds, null);
}

/** Shifts a text with its underlines and its link. */
export function moveTextBlock(document: PDFDocument, block: TextBlock, by: Point): void {
  const { page, bounds, style, verticalBox } = block;
  const node = pageByIndex(document, page);
  // Gives no result to look at, so it can stop the move only by throwing, and stands before the
  // first change for that reason.
  checkContentIsWhole(node);
  movePageObjects(document, page, drawnIds(document, block), by);
  // The record is found by the origin it had before the move.
  if (verticalBox) moveVerticalText(document, page, verticalBox.origin, by);
  // Without a link over the whole text there may still be some over single words, and these have
  // to shift along.
  if (style.link === null) {
    moveWordLinks(document, node, bounds, by);
    return;
  }
  // Cleared at the old place first, because after a short move the old and the new rectangle
  // overlap.
  replaceLinks(document, node, bounds, null);
  replaceLinks(document, node, moveRect(bounds, by.x, by.y), style.link);
}
