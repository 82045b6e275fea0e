import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { type TextMeasurer, textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { textPointOf } from "../../model/data-records/textPoint";
import type { FreeTextMarkup } from "../../model/markupRecord";
import { clampStroke, MAX_FREE_TEXT } from "../borderStyles";
import { type Callout, moveCalloutEnd } from "./callout";
import { freeTextLines, lineHeightsOf, richSpansOf, wrappedLines } from "./freeTextLines";
import { type FreeTextSize, fittedHeight, freeTextPadding, freeTextSize, minPadding } from "./size";
import { anchoredBox, growBoxDown } from "./textBox";

/** A box within this of the size that it needs is left alone. */
const GROWTH_TOLERANCE = 1e-6;

function sizeFor(markup: FreeTextMarkup, text: string): FreeTextSize {
  const { font, strokeWidth, border } = markup;
  const runs = richSpansOf(markup, text)?.runs;
  return freeTextSize(text, font, strokeWidth, border, { runs, point: textPointOf(markup) });
}

/** The box that follows the text. */
export function freeTextBoxFor(markup: FreeTextMarkup, text: string): Rect {
  const { width, height } = sizeFor(markup, text);
  return anchoredBox(markup.box, markup.rotation, width, height);
}

/** The box that follows the text up to a width, at which the text wraps. */
export function fitFreeTextWidth(markup: FreeTextMarkup, text: string, limit: number): Rect {
  const free = freeTextBoxFor(markup, text);
  if (!(limit > 0) || rectWidth(free) <= limit) return free;
  const { box, font, strokeWidth, border } = markup;
  const fixed: FreeTextMarkup = { ...markup, autoSize: "none", box: { ...box, x2: box.x1 + limit } };
  const lines = freeTextLines(fixed, text);
  const height = Math.max(
    freeTextSize(lines.join("\n"), font, strokeWidth, border, { point: textPointOf(markup) }).height,
    fittedHeight(fixed, lines.length, freeTextPadding(fixed), lineHeightsOf(fixed, lines, text)),
  );
  return anchoredBox(box, markup.rotation, limit, height);
}

/** The larger box of a free text that has outgrown the one that follows it; null when nothing changes. */
function growAutoFreeText(markup: FreeTextMarkup): Rect | null {
  const { box, rotation, contents } = markup;
  if (markup.autoSize !== "auto" || contents === "" || !Number.isFinite(rotation)) return null;
  const needed = sizeFor(markup, contents);
  const width = Math.max(rectWidth(box), needed.width);
  const height = Math.max(rectHeight(box), needed.height);
  const grows = width > rectWidth(box) + GROWTH_TOLERANCE || height > rectHeight(box) + GROWTH_TOLERANCE;
  return grows && width <= MAX_FREE_TEXT && height <= MAX_FREE_TEXT ? anchoredBox(box, rotation, width, height) : null;
}

/**
 * The higher box of a free text that has outgrown its fixed width; null when nothing changes. It only grows when the
 * text overflows by both measures, the one that the lines are laid out by and the given one.
 */
function growFixedFreeText(markup: FreeTextMarkup, measure: TextMeasurer): Rect | null {
  const { box, rotation, contents, autoSize } = markup;
  if (autoSize !== "none" && autoSize !== "fixed-width") return null;
  if (contents === "" || !Number.isFinite(rotation)) return null;
  const height = heightOfLines(markup, contents, freeTextLines(markup));
  if (!(height > rectHeight(box) && height <= MAX_FREE_TEXT)) return null;

  const padding = minPadding(clampStroke(markup.strokeWidth), textPointOf(markup));
  const lines = wrappedLines(markup, contents, rectWidth(box) - 2 * padding, usableWidth(measure));
  const fits = heightOfLines(markup, contents, lines, padding) <= rectHeight(box) + GROWTH_TOLERANCE;
  return fits ? null : growBoxDown(box, rotation, height);
}

function heightOfLines(markup: FreeTextMarkup, text: string, lines: readonly string[], padding?: number): number {
  return fittedHeight(markup, lines.length, padding, lineHeightsOf(markup, lines, text));
}

function usableWidth(measure: TextMeasurer): TextMeasurer {
  return (text, font) => {
    const width = measure(text, font);
    return Number.isFinite(width) && width >= 0 ? width : textWidth(text, font);
  };
}

/** The box, made higher where a text at its width needs that. */
export function growFreeTextHeight(markup: FreeTextMarkup, text: string): Rect {
  const height = heightOfLines(markup, text, freeTextLines(markup, text));
  return height > rectHeight(markup.box) ? growBoxDown(markup.box, markup.rotation, height) : markup.box;
}

/** The box after an edit; null when it stays. Fixed boxes need a measure. */
function autoFitBox(markup: FreeTextMarkup, measure?: TextMeasurer | null): Rect | null {
  if (markup.autoSize === "auto") return growAutoFreeText(markup);
  return measure ? growFixedFreeText(markup, measure) : null;
}

export interface FittedFreeText {
  readonly box: Rect;
  readonly callout: Callout | null;
}

/** The box after an edit, and the callout that goes with it; null when the box stays. */
export function autoFitFreeText(markup: FreeTextMarkup, measure?: TextMeasurer | null): FittedFreeText | null {
  const box = autoFitBox(markup, measure);
  if (!box) return null;
  return { box, callout: markup.callout && moveCalloutEnd(markup.callout, markup.box, box, markup.rotation) };
}
