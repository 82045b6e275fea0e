/*
 * Draws a line whose parts differ in font or direction. `paintSpans` splits the spans into pieces
 * in the order they are seen, measures them all to find where the line starts, then draws them
 * from left to right. In a justified line, the blanks at the end are dropped first, the indent is
 * protected, and the words are placed one by one. Sizes and positions are in the device pixels of
 * the frame.
 */
import { visualSpanRuns } from "@quorvel/annotations/drawing/appearance-stream/bidiPieces";
import type { TextSpan } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { justifySpacing } from "@quorvel/annotations/drawing/free-text-layout/justify";
import type { MarkupFont } from "@quorvel/annotations/model/markupRecord";
import { mergeFontStyle } from "@quorvel/annotations/rich-text/styled/runStyle";
import { baseDirectionOf } from "@quorvel/core/bidi/text-order/textDirection";
import { cssColour } from "@quorvel/core/geometry/colour";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { drawApart } from "./canvas";
import { canvasFont } from "./canvasFont";
import { decorate, lineStart, type PaintedLine, type TextFrame } from "./textFrame";

/**
 * `paintWords` splits at plain blanks only, so this one keeps its width.
 */
const NO_BREAK_SPACE = "\u00a0";

interface DrawnPiece {
  readonly text: string;
  readonly font: MarkupFont;
  readonly direction: "ltr" | "rtl";
  /** Whether lines run under or through it: not where its span is blank. */
  readonly isDecorated: boolean;
}

/** Draws a line piece by piece: each has its own font and one direction. */
export function paintSpans(frame: TextFrame, line: PaintedLine, lineSpans: readonly TextSpan[]): void {
  const { context, item, width } = frame;
  const spans = line.endsParagraph ? lineSpans : justifiableSpans(lineSpans);
  const text = spans.map((span) => span.text).join("");
  // `piece.run` is an index into `spans`, so that list must stay as it was passed in. Odd levels
  // run from right to left.
  const pieces = visualSpanRuns(spans, baseDirectionOf(text)).map(
    (piece): DrawnPiece => ({
      text: piece.text,
      font: mergeFontStyle(item.font, spans[piece.run].style),
      direction: piece.level % 2 === 1 ? "rtl" : "ltr",
      isDecorated: spans[piece.run].text.trim() !== "",
    }),
  );
  drawApart(context, () => {
    // `x` is the left edge of a piece, whichever way its text runs.
    context.textAlign = "left";
    const widths = pieces.map((piece) => {
      setPieceFont(frame, piece);
      return context.measureText(piece.text).width;
    });
    const ownWidth = widths.reduce((sum, pieceWidth) => sum + pieceWidth, 0);
    const spacing = justifySpacing(text, width, ownWidth, line.endsParagraph);
    let x = lineStart(frame, line, spacing > 0 ? width : ownWidth);
    for (const [index, piece] of pieces.entries()) {
      // Measuring left the font of the last piece set.
      setPieceFont(frame, piece);
      if (spacing === 0) context.fillText(piece.text, x, line.baseline);
      // The width includes the widened blanks, so that underlines and the next piece follow on
      // without a gap.
      const drawnWidth = spacing > 0 ? paintWords(frame, piece, x, line.baseline, spacing) : widths[index];
      if (piece.isDecorated) decorate(frame, piece.font, x, line.baseline, drawnWidth);
      x += drawnWidth;
    }
  });
}

function setPieceFont({ context, scale }: TextFrame, { font, direction }: DrawnPiece): void {
  context.font = canvasFont({ ...font, size: font.size * scale });
  context.direction = direction;
  context.fillStyle = cssColour({ ...font.colour, a: 1 });
}

/** Draws word by word with wider blanks between them, and gives the width that took. */
function paintWords(
  { context, matrix }: TextFrame,
  { text, direction }: DrawnPiece,
  start: number,
  baseline: number,
  spacing: number,
): number {
  // Measured in the piece's own font, which must be set before the call.
  const blank = context.measureText(" ").width + spacing;
  // Two blanks in a row give an empty word between them, and a blank at the end gives an empty
  // last word, so each blank adds its width.
  const words = text.split(" ");
  // The first word stands rightmost here, but `x` runs from the left.
  if (direction === "rtl") words.reverse();
  let x = start;
  for (const [index, word] of words.entries()) {
    if (index > 0) x += blank;
    if (word === "") continue;
    // Only the drawing position is rounded. `x` stays exact, so the rounding doesn't add up along
    // the line.
    context.fillText(word, onWholePixel(matrix, x), baseline);
    x += context.measureText(word).width;
  }
  return x - start;
}

/** The nearest place that begins a device pixel, for text along an axis of the canvas. */
function onWholePixel([a, b, , , e, f]: Matrix, x: number): number {
  // With `e` 10.3, `a` 1 and `x` 5.4, the text would begin at 15.7; it moves to 16, so 5.7 is
  // returned.
  if (Math.abs(b) < 1e-9) return (Math.round(e + a * x) - e) / a;
  // After a quarter turn the text runs along the canvas's y axis, so `f` and `b` take their place.
  if (Math.abs(a) < 1e-9) return (Math.round(f + b * x) - f) / b;
  return x;
}

/** Drops the blanks that end the line, and keeps those before its first word from being widened. */
function justifiableSpans(spans: readonly TextSpan[]): TextSpan[] {
  // For the spans "  ab " and "cd  ", the first word starts at 2 and the text ends at 7. The first
  // span keeps its five characters, with two no-break spaces in front, and the second becomes
  // "cd".
  const line = spans.map((span) => span.text).join("");
  const firstWord = line.length - line.trimStart().length;
  const end = line.trimEnd().length;
  let next = 0;
  // A span that loses all its text stays in the list as an empty one, so the others keep their
  // places.
  return spans.map(({ text, style }) => {
    const start = next;
    next += text.length;
    const kept = text.slice(0, Math.max(end - start, 0));
    const indent = clamp(firstWord - start, 0, kept.length);
    return { text: NO_BREAK_SPACE.repeat(indent) + kept.slice(indent), style };
  });
}
