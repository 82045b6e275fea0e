import type { Matrix, PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix, multiplyMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { ORIGIN } from "@quorvel/core/geometry/point";
import { rectCorners, rectFromCoords, rectFromPoints, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { defaultTextStyle, type TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { rotationOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PDFDocument, PDFPageLeaf } from "@quorvel/pdf/library/pdfLibrary";
import { type WrappedLine, wrapParagraphs } from "../paragraphs/wrapParagraphs";
import {
  type BlockEdit,
  blockWrapWidth,
  type KeptLook,
  type LetterSpacing,
  type LetterStretch,
  type TextBlock,
} from "../text-blocks/textBlock";
import { type FaceUse, measureText } from "../textFaces/faceUse";
import { writableText } from "../textFaces/writableText";

/** A paragraph that is to be written onto a page. */
export interface NewText {
  /** The left end of the first baseline. */
  readonly origin: Point;
  /** Where lines break; infinite for lines of any length. */
  readonly width: number;
  /** The box in which lines of any length are placed; as wide as the longest without it. */
  readonly boxWidth?: number;
  /** How much further in the first line begins. */
  readonly indent?: number;
  readonly text: string;
  readonly style: Partial<TextStyle>;
  /** In degrees; absent for text that stands upright on the page as it is shown. */
  readonly angle?: number;
  /** That of the text before. */
  readonly look?: Pick<KeptLook, "stretch" | "spacing" | "baseFont">;
}

export interface LaidOutText {
  readonly style: TextStyle;
  readonly size: number;
  readonly use: FaceUse;
  readonly substituted: boolean;
  readonly lines: readonly WrappedLine[];
  readonly spacing?: LetterSpacing;
  /** From the first baseline to the page. */
  readonly matrix: Matrix;
  readonly bounds: Rect;
}

const USUAL_SHAPE: LetterStretch = { wide: 1, tall: 1 };
const LEAST_SIZE = 0.5;
/** How far letters reach above and below their baseline, as shares of the size. */
const ASCENT = 0.8;
const DESCENT = 0.2;

export function textSize({ size }: Pick<TextStyle, "size">): number {
  return Math.max(LEAST_SIZE, size);
}

/** From a text's own space, with its first baseline on the x axis, to the page. */
export function textMatrix({ x, y }: Point, angle: number): Matrix {
  const [cos, sin] = [Math.cos(degToRad(angle)), Math.sin(degToRad(angle))];
  return [cos, sin, -sin, cos, x, y];
}

/** Where new text begins in a box that was drawn on a page, and the room for its lines there. `turn` is the reader's. */
export function newTextPlace(
  box: Rect,
  size: number,
  turn: PageRotation,
): Pick<NewText, "origin" | "width"> & { readonly angle: PageRotation } {
  const matrix = textMatrix(ORIGIN, turn);
  const shown = transformRect(invertMatrix(matrix), box);
  const origin = transformPoint(matrix, { x: shown.x1, y: shown.y2 - ASCENT * size });
  return { origin, width: rectWidth(shown), angle: turn };
}

/** A block as it is written anew: in its place, with its lines. */
export function textAnew(
  block: TextBlock,
  { width, text = block.text }: BlockEdit,
  style: Partial<TextStyle>,
): NewText {
  const { origin, angle, indent, look } = block;
  const place = { origin, angle, indent, look, style, boxWidth: block.width };
  // On a drawing, people break the lines of what stands in the middle. Another style leaves them alone.
  const keepsLines = width === undefined && text === block.text && block.style.align !== "left";
  if (keepsLines) return { ...place, text: block.lines.join("\n"), width: Number.POSITIVE_INFINITY };
  return { ...place, text, width: width ?? blockWrapWidth(block) ?? Number.POSITIVE_INFINITY };
}

/** Breaks a text into lines and chooses its face. Nothing is written yet. */
export function layoutText(document: PDFDocument, page: PDFPageLeaf, request: NewText): LaidOutText {
  const { origin, angle = rotationOf(page) } = request;
  const { stretch = USUAL_SHAPE, spacing, baseFont } = request.look ?? {};
  // Letters are laid out in their usual shape, and the matrix stretches the whole.
  const across = stretch.wide / stretch.tall;
  const width = request.width / across;
  const style = { ...defaultTextStyle, ...request.style };
  const size = textSize(style);
  const { use, substituted, text } = writableText(document, { ...style, baseFont }, request.text);
  const wrapped = wrapParagraphs(text, {
    width: Number.isFinite(width) ? Math.max(width, size) : width,
    boxWidth: request.boxWidth && request.boxWidth / across,
    size,
    lineSpacing: style.lineSpacing / stretch.tall,
    align: style.align,
    justify: style.justify,
    indent: style.align === "left" ? (request.indent ?? 0) / across : 0,
    measure: (piece) => measureText(use, piece, size) + roomIn(piece, spacing) * size,
  });
  const words = (spacing?.words ?? 0) * size;
  const lines = words === 0 ? wrapped : wrapped.map((line) => ({ ...line, extra: (line.extra ?? 0) + words }));
  const matrix = multiplyMatrices([across, 0, 0, stretch.tall, 0, 0], textMatrix(origin, angle));
  return { style, size, use, substituted, lines, spacing, matrix, bounds: laidOutBounds(lines, size, matrix) };
}

/** What the spacing adds to the width of a piece of a line. */
function roomIn(piece: string, { letters, words }: LetterSpacing = { letters: 0, words: 0 }): number {
  return letters * Math.max(0, [...piece].length - 1) + words * (piece.split(" ").length - 1);
}

export function laidOutBounds(lines: readonly WrappedLine[], size: number, matrix: Matrix): Rect {
  const corners = lines.flatMap(({ x, width, drop }) =>
    rectCorners(rectFromCoords(x, -drop - DESCENT * size, x + width, -drop + ASCENT * size)),
  );
  return rectFromPoints(corners.map((corner) => transformPoint(matrix, corner)));
}
