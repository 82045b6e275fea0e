/*
 * Paints a text item line by line, in a frame that is turned and moved but not scaled: the scale
 * goes into the font size and the box instead. `paintText` sets up the canvas, places the
 * baselines from the top down, then draws the halo and the lines. Plain lines go to the canvas
 * whole, while styled ones, and justified ones the canvas can't widen properly, go to
 * `paintSpans`. The choice of text rendering is remembered between calls, by font and text.
 */
import type { TextItem, TextSpan } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { justifySpacing, lineAlign } from "@quorvel/annotations/drawing/free-text-layout/justify";
import { FREE_TEXT_LINE_HEIGHT } from "@quorvel/annotations/drawing/free-text-layout/size";
import { baseDirectionOf } from "@quorvel/core/bidi/text-order/textDirection";
import { cssColour } from "@quorvel/core/geometry/colour";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { matrixScale, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { boxFrame, type CanvasContext } from "./canvas";
import { canvasFont, placeLettersAsSaved } from "./canvasFont";
import { decorate, lineStart, type PaintedLine, type TextFrame } from "./textFrame";
import { paintSpans } from "./textSpans";

/** From a line's top down to its baseline, in line sizes. */
const BASELINE = 0.95;

/**
 * The canvas spells the middle one differently from the items.
 */
const CANVAS_ALIGNMENTS = { left: "left", centre: "center", right: "right" } as const;

/** Draws the whole text, also what its box has no room for: saved appearances show that too. */
export function paintText(context: CanvasContext, item: TextItem, viewMatrix: Matrix): void {
  const { text, font, box } = item;
  const [a, b, c, d, e, f] = multiplyMatrices(boxFrame(box, item.rotation), viewMatrix);
  const scale = matrixScale([a, b, c, d, e, f]);
  // Written as `!(… > 0)` so that NaN stops here as well. The scale is a divisor below, so this
  // check must come first.
  if (text === "" || !(font.size > 0) || !(scale > 0 && Number.isFinite(scale))) return;

  // Only the turn is divided, since `e` and `f` are in device pixels already. At scale 2, a font
  // of size 10 is drawn at 20 pixels, and a box 100 wide becomes 200.
  const matrix: Matrix = [a / scale, b / scale, c / scale, d / scale, e, f];
  const width = rectWidth(box) * scale;
  const height = rectHeight(box) * scale;
  context.setTransform(...matrix);
  // The colour's alpha goes in here, and fill styles are set opaque, so it isn't applied twice. It
  // thereby holds for the halo and for styled spans too.
  context.globalAlpha = clamp(item.opacity * font.colour.a, 0, 1);

  const lines = text.split(/\r\n|\r|\n/);
  context.font = canvasFont({ ...font, size: font.size * scale });
  placeLettersAsSaved(context);
  // Needs the font to be set already: it is part of the key, and the lines are measured with it.
  context.textRendering = textRenderingOf(context, lines);
  context.fillStyle = cssColour({ ...font.colour, a: 1 });
  context.textBaseline = "alphabetic";

  const frame: TextFrame = { context, item, matrix, scale, width };
  // Sizes of their own count only if there is exactly one for each line.
  const ownSizes = item.lineSizes?.length === lines.length ? item.lineSizes : lines.map(() => font.size);
  const sizes = ownSizes.map((size) => size * scale);
  let top = blockTop(item, height, sizes);
  const placed = lines.map((line, index): PaintedLine => {
    // A line of 20 pixels has its baseline 19 below its top.
    const baseline = top + BASELINE * sizes[index];
    top += FREE_TEXT_LINE_HEIGHT * sizes[index];
    return { text: line, baseline, endsParagraph: item.align !== "justify" || (item.paragraphEnds?.[index] ?? true) };
  });
  // All halos come before any letters, else a line's halo could cover the letters of the line
  // above.
  if (item.halo) paintHalo(frame, placed, item.halo);
  for (const [index, line] of placed.entries()) paintLine(frame, line, item.lineSpans?.[index]);
}

/** One line round the letters takes a small part of the time that white copies of them would take. */
function paintHalo(frame: TextFrame, lines: readonly PaintedLine[], reach: number): void {
  const { context, scale } = frame;
  context.strokeStyle = "#ffffff";
  // The stroke is centred on the outline, so half of it lies outside: a reach of 1 at scale 2
  // gives a width of 4, with 2 pixels showing round the letters.
  context.lineWidth = 2 * reach * scale;
  context.lineJoin = "round";
  for (const line of lines) {
    alignTo(frame, line);
    // With a width of 0, `lineStart` gives the box's left edge, centre or right edge, which is the
    // point the canvas aligns to.
    context.strokeText(line.text, lineStart(frame, line, 0), line.baseline);
  }
}

/** Sets from which side the canvas draws the line. */
function alignTo({ context, item }: TextFrame, { text }: PaintedLine): void {
  context.direction = baseDirectionOf(text);
  context.textAlign = CANVAS_ALIGNMENTS[lineAlign(item.align, text)];
}

/**
 * Measured from the box's centre. For a box 100 high and lines that take 40, the block starts at
 * -50 for top, 10 for bottom and -20 otherwise. Lines that take 140 start at -90 for bottom, so
 * they run out above the box.
 */
function blockTop({ verticalAlign }: TextItem, boxHeight: number, sizes: readonly number[]): number {
  const height = sizes.reduce((sum, size) => sum + FREE_TEXT_LINE_HEIGHT * size, 0);
  if (verticalAlign === "top") return -boxHeight / 2;
  return verticalAlign === "bottom" ? boxHeight / 2 - height : -height / 2;
}

function paintLine(frame: TextFrame, line: PaintedLine, spans: readonly TextSpan[] | undefined): void {
  const { context, item, width } = frame;
  if (line.text === "") return;
  if (spans?.length) {
    paintSpans(frame, line, spans);
    return;
  }
  alignTo(frame, line);
  // Blanks at the end don't count towards the width of a justified line.
  const words = line.text.trimEnd();
  const spacing = line.endsParagraph ? 0 : justifySpacing(words, width, context.measureText(words).width, false);
  if (spacing > 0 && !canWidenBlanks(context, words)) {
    paintSpans(frame, line, [{ text: line.text, style: {} }]);
    return;
  }
  context.wordSpacing = `${spacing}px`;
  context.fillText(spacing > 0 ? words : line.text, lineStart(frame, line, 0), line.baseline);
  // Reset before the width is measured below, and so that later texts don't inherit it.
  context.wordSpacing = "0px";
  if (!item.font.underline && !item.font.strikeout) return;
  const drawnWidth = spacing > 0 ? width : context.measureText(line.text).width;
  // `fillRect` needs the real left edge, not the alignment point: 80 pixels centred start at -40.
  decorate(frame, item.font, lineStart(frame, line, drawnWidth), line.baseline, drawnWidth);
}

/** Whether the canvas widens just the blanks between the words: it would widen an indent and no-break spaces too. */
function canWidenBlanks(context: CanvasContext, words: string): boolean {
  return "wordSpacing" in context && !/^\s|\u00a0/.test(words);
}

/** A page of labels may have thousands of texts, and is painted again and again. */
const MAX_REMEMBERED = 20_000;
/**
 * The font in the key holds the scaled size, so each zoom level has an entry of its own.
 */
const renderings = new Map<string, CanvasTextRendering>();

/** `auto` looks crisper. It is taken where it moves no letter: else text would shift against its box while zooming. */
function textRenderingOf(context: CanvasContext, lines: readonly string[]): CanvasTextRendering {
  const key = [context.font, ...lines].join("\n");
  const known = renderings.get(key);
  if (known) return known;
  // Leaves the context in the rendering it measured with. The caller sets the final one.
  const widthsWith = (rendering: CanvasTextRendering) => {
    context.textRendering = rendering;
    return lines.map((line) => (line === "" ? 0 : context.measureText(line).width));
  };
  const exact = widthsWith("geometricPrecision");
  // One line that differs by more than 0.05 pixels decides for the whole text.
  const isSame = widthsWith("auto").every((width, index) => Math.abs(width - exact[index]) <= 0.05);
  const rendering = isSame ? "auto" : "geometricPrecision";
  if (renderings.size >= MAX_REMEMBERED) renderings.clear();
  renderings.set(key, rendering);
  return rendering;
}
