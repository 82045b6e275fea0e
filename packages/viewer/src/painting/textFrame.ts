import type { TextItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { lineAlign } from "@quorvel/annotations/drawing/free-text-layout/justify";
import type { MarkupFont } from "@quorvel/annotations/model/markupRecord";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import type { CanvasContext } from "./canvas";

/** Where a text is drawn: in device pixels, with the origin at the centre of its box and y running down it. */
export interface TextFrame {
  readonly context: CanvasContext;
  readonly item: TextItem;
  /** From the frame to the canvas: a turn and a move. */
  readonly matrix: Matrix;
  /** Device pixels per page unit. */
  readonly scale: number;
  readonly width: number;
}

export interface PaintedLine {
  readonly text: string;
  readonly baseline: number;
  /** False only for a line that is justified. */
  readonly endsParagraph: boolean;
}

/** Heights below the baseline, in font sizes. */
const UNDERLINE = 0.12;
const STRIKE_LINE = -0.3;

/** Where a line begins that takes that width. */
export function lineStart({ item, width }: TextFrame, { text }: PaintedLine, lineWidth: number): number {
  const side = lineAlign(item.align, text);
  if (side === "centre") return -lineWidth / 2;
  return side === "right" ? width / 2 - lineWidth : -width / 2;
}

/** Draws the font's lines under and through a stretch of text. */
export function decorate(frame: TextFrame, font: MarkupFont, x: number, baseline: number, width: number): void {
  const { item } = frame;
  const thickness = Math.max(0.5 * (item.point ?? 1), item.font.size / 14) * frame.scale;
  const drawAt = (height: number) =>
    frame.context.fillRect(x, baseline + height * font.size * frame.scale - thickness / 2, width, thickness);
  if (font.underline) drawAt(UNDERLINE);
  if (font.strikeout) drawAt(STRIKE_LINE);
}
