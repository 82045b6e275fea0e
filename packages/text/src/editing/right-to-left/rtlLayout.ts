import { scriptFaceOf } from "@quorvel/editing/content/objects/text-runs/textFaces";
import { defaultTextStyle, type TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { wrapParagraphs } from "../paragraphs/wrapParagraphs";
import { isTilted, type TextBlock } from "../text-blocks/textBlock";
import { arabicMarksOf, hasHebrewOrArabic, onOneLine } from "../textFaces/characterSets";
import { chooseFace, standardCanShow } from "../textFaces/chooseFace";
import { type FaceUse, measureText } from "../textFaces/faceUse";
import { textSize } from "../textWriter/layoutText";
import { type Direction, editDirection, hasRightToLeftChars } from "./editDirection";
import { shapedText, withoutArabicForms } from "./logicalText";
import { MAX_LINE_LENGTH, reversibleReorder, type VisualLine, visualPieces } from "./visualLine";

const RTL_TEXT_LIMIT = 20_000;

const UNSUPPORTED = /[\u06dd\u06de\u06e5\u06e6\u06e9\u08e2\ufe70-\ufe7f\u200c\u200d]/;
const PRIVATE_USE = /[\ue000-\uf8ff]/;

export interface RtlLine extends VisualLine {
  /** From the left edge of the box. */
  readonly x: number;
  readonly drop: number;
  readonly width: number;
  /** What is added to each blank of a spread line. */
  readonly extra?: number;
}

export interface RtlLayout {
  readonly lines: readonly RtlLine[];
  readonly direction: Direction;
  readonly use: FaceUse;
  readonly size: number;
  /** From one baseline to the next. */
  readonly step: number;
  /** The lines of the text, with the empty ones. */
  readonly count: number;
}

/** What text is laid out into: a block, or the room for a new one. */
export interface RtlBox {
  /** What stood there before. */
  readonly text: string;
  readonly width: number;
  /** In degrees. */
  readonly angle: number;
}

/** The first mark that can't be drawn over its letter. */
export function unsupportedMark(document: PDFDocument, text: string): string | null {
  const program = scriptFaceOf(document, "arabic");
  const missing = program && arabicMarksOf(text).find((mark) => program.glyphFor(mark.codePointAt(0)!) === 0);
  return missing ?? UNSUPPORTED.exec(text)?.[0] ?? null;
}

function isSupported(document: PDFDocument, text: string): boolean {
  const isKnown = Array.from(text).every(
    (character) => !hasRightToLeftChars(character) || hasHebrewOrArabic(character),
  );
  if (!isKnown || unsupportedMark(document, text) !== null) return false;
  return arabicMarksOf(text).length === 0 || scriptFaceOf(document, "arabic") !== null;
}

/** The face for a text in its final shapes; null when none draws all of it. */
function faceFor(document: PDFDocument, style: TextStyle, drawn: string): FaceUse | null {
  const { use, substituted } = chooseFace(document, style, drawn);
  return substituted || (use.kind === "standard" && !standardCanShow(use.face, drawn)) ? null : use;
}

export interface RtlSingleLine {
  readonly line: VisualLine;
  readonly use: FaceUse;
  readonly direction: Direction;
}

/** The new text of a block of one line as it is to be drawn; null when it can't be. */
export function layoutRtlLine(
  document: PDFDocument,
  block: TextBlock,
  text: string,
  style: Partial<TextStyle>,
): RtlSingleLine | null {
  const old = block.text;
  if (text.length > MAX_LINE_LENGTH || old.length > MAX_LINE_LENGTH || /[\r\n]/.test(text)) return null;
  if (!isSupported(document, text) || !isSupported(document, withoutArabicForms(old))) return null;
  if (isTilted(block.angle)) return null;
  if (hasRightToLeftChars(old) && reversibleReorder(old, editDirection(old, "")) === null) return null;
  const shaped = shapedText(text);
  const direction = editDirection(old, text);
  const line = PRIVATE_USE.test(shaped) ? null : visualPieces(shaped, direction);
  const use = line && faceFor(document, { ...defaultTextStyle, ...style }, line.drawn);
  return line && use && line.pieces.length > 0 ? { line, use, direction } : null;
}

export function canEditRtlLine(
  document: PDFDocument,
  block: TextBlock,
  text: string,
  style: Partial<TextStyle>,
): boolean {
  return layoutRtlLine(document, block, text, style) !== null;
}

export interface RtlOptions {
  readonly direction?: Direction;
  /** Whether "left" was chosen, and isn't only what texts start with. */
  readonly keepAlignment?: boolean;
}

/** Lays a text out over lines of a box's width; null when it can't be drawn. */
export function layoutRightToLeft(
  document: PDFDocument,
  box: RtlBox,
  text: string,
  partialStyle: Partial<TextStyle>,
  { direction = editDirection(box.text, text), keepAlignment = false }: RtlOptions = {},
): RtlLayout | null {
  if (text.length > RTL_TEXT_LIMIT || box.text.length > RTL_TEXT_LIMIT || isTilted(box.angle)) return null;
  if (!isSupported(document, text) || !isSupported(document, withoutArabicForms(box.text))) return null;
  const style = { ...defaultTextStyle, ...partialStyle };
  const shaped = shapedText(onOneLine(text));
  const use = PRIVATE_USE.test(shaped) ? null : faceFor(document, style, shaped);
  if (!use) return null;
  const size = textSize(style);
  const width = Math.max(size, box.width);
  const drawnOf = (line: string) => visualPieces(shapedText(line), direction);
  const measure = (line: string) => measureText(use, drawnOf(line)?.drawn ?? "", size);
  const justify = style.justify === true && !keepAlignment;
  const wrapped = wrapParagraphs(text, {
    width,
    size,
    lineSpacing: style.lineSpacing,
    align: "left",
    justify,
    measure,
  });
  const flipsAlignment = direction === "rtl" && !keepAlignment && !hasRightToLeftChars(box.text);
  const isAtRight = (justify && direction === "rtl") || (style.align === "left" && flipsAlignment);
  const align = isAtRight ? "right" : style.align;
  const lines: RtlLine[] = [];
  for (const { text: line, drop, extra, width: spread } of wrapped) {
    if (line.trim() === "") continue;
    const visual = drawnOf(line);
    if (!visual || visual.pieces.length === 0) return null;
    if (use.kind === "standard" && !standardCanShow(use.face, visual.drawn)) return null;
    const own = extra === undefined ? measureText(use, visual.drawn, size) : spread;
    const x = align === "left" ? 0 : align === "right" ? width - own : (width - own) / 2;
    lines.push({ ...visual, x, drop, width: own, ...(extra !== undefined && { extra }) });
  }
  if (lines.length === 0) return null;
  return { lines, direction, use, size, step: size * style.lineSpacing, count: wrapped.length };
}
