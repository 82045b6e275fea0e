import { hardLines } from "@quorvel/fonts/measuring/lineBreaking";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { textPointOf } from "../../model/data-records/textPoint";
import type { FreeTextMarkup, MarkupBorder, MarkupFont } from "../../model/markupRecord";
import type { StyledRun } from "../../rich-text/styled/runStyle";
import { lineSizes, runsOnLines, styledWidth } from "../../rich-text/styled/styledLines";
import { clampStroke, cloudMargin, INK_BLACK } from "../borderStyles";

/** The height of a line, in font sizes. */
export const FREE_TEXT_LINE_HEIGHT = 1.2;

/** In points of paper. */
const MIN_PADDING = 2;
const SIDE_ROOM = 40;
/** The width of an empty box that follows its text, in font sizes. */
const EMPTY_WIDTH = 4;

type Bordered = Pick<FreeTextMarkup, "strokeWidth" | "border" | "autoSize" | "data">;

export function minPadding(stroke: number, point: number): number {
  return Math.max(MIN_PADDING * point, stroke);
}

/** Between the border and the text: above and below it, and at its sides in boxes that don't follow their text. */
export function freeTextPadding(markup: Bordered): number {
  const { strokeWidth, border, autoSize } = markup;
  const stroke = clampStroke(strokeWidth);
  if (autoSize === "auto") return minPadding(stroke, textPointOf(markup)) + cloudMargin(strokeWidth, border);
  return border.style === "cloudy" ? stroke : 2 * stroke;
}

/** How much wider a box that follows its text is than the text. */
function sideAllowance(stroke: number, point: number): number {
  return Math.max(2 * minPadding(stroke, point), SIDE_ROOM * point + Math.max(4.1 * stroke, 0.07 * point));
}

/** Between the box's left and right edges and its text. */
export function freeTextInset(markup: Bordered): number {
  if (markup.autoSize !== "auto") return freeTextPadding(markup);
  const { strokeWidth, border } = markup;
  return sideAllowance(clampStroke(strokeWidth), textPointOf(markup)) / 2 + cloudMargin(strokeWidth, border);
}

export interface FreeTextSize {
  readonly width: number;
  readonly height: number;
}

/** The size of a box that follows its text, which breaks at hard breaks only. `point` is that of `textPointOf`. */
export function freeTextSize(
  text: string,
  font: FontSpec,
  strokeWidth: number,
  border: MarkupBorder,
  { runs, point = 1 }: { readonly runs?: readonly StyledRun[] | null; readonly point?: number } = {},
): FreeTextSize {
  const stroke = clampStroke(strokeWidth);
  const clouds = 2 * cloudMargin(strokeWidth, border);
  const lines = hardLines(text);
  const sizes = runs ? styledLineSizes(lines, lines.join("\n"), runs, font) : null;
  const room = Math.max(2 * minPadding(stroke, point) + 0.2 * font.size, 0.4 * font.size + 3.6 * stroke);
  return {
    width:
      Math.ceil((widestLine(lines, font, runs) || EMPTY_WIDTH * font.size) / point) * point +
      sideAllowance(stroke, point) +
      clouds,
    height: linesHeight(lines.length, font.size, sizes) + room + clouds,
  };
}

function widestLine(lines: readonly string[], font: FontSpec, runs?: readonly StyledRun[] | null): number {
  const measure = runs ? styledWidth(runs, asMarkupFont(font), textWidth) : (line: string) => textWidth(line, font);
  let widest = 0;
  let offset = 0;
  for (const line of lines) {
    widest = Math.max(widest, measure(line, offset));
    offset += line.length + 1;
  }
  return widest;
}

/** The largest size on each line; null when no run sets one. */
export function styledLineSizes(
  lines: readonly string[],
  text: string,
  runs: readonly StyledRun[],
  font: FontSpec,
): number[] | null {
  if (!runs.some(({ style }) => style.size !== undefined)) return null;
  return lineSizes(runsOnLines(lines, text, runs), asMarkupFont(font));
}

function asMarkupFont(font: FontSpec): MarkupFont {
  return { family: "Helvetica", colour: INK_BLACK, ...font };
}

function linesHeight(count: number, size: number, sizes?: readonly number[] | null): number {
  const sum = sizes?.length ? sizes.reduce((total, lineSize) => total + lineSize, 0) : count * size;
  return sum * FREE_TEXT_LINE_HEIGHT;
}

/** The height that a box needs for its lines. */
export function fittedHeight(
  markup: FreeTextMarkup,
  lineCount: number,
  padding = freeTextPadding(markup),
  sizes?: readonly number[] | null,
): number {
  const { size } = markup.font;
  return linesHeight(Math.max(1, lineCount), size, sizes) + 2 * padding + 0.2 * size;
}
