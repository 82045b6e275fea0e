/*
 * Turns a free-text markup into a flat list of drawing items in painting order: the callout line
 * with its ending, the box outline, then the text. The text is wrapped first, and the same wrapped
 * lines then serve the plain text, the paragraph flags and the rich-text runs, so that these agree
 * on where a line begins. Parts that come out as null are dropped at the end.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { isCloudy } from "../../geometry/bounds/boxKinds";
import { boxOutlinePath } from "../../geometry/paths/clouds";
import { pathFromPoints } from "../../geometry/paths/path";
import { paperPointOf } from "../../model/data-records/textPoint";
import type { FreeTextMarkup } from "../../model/markupRecord";
import { lineSizes, runsOnLines } from "../../rich-text/styled/styledLines";
import type { DrawingItem, PathItem, TextItem } from "../drawing-lists/drawingList";
import { lineEndingItem, markupFill, markupStroke, pathItem, present, shapeItems } from "../drawing-lists/shapes";
import { freeTextLines, richSpansOf } from "../free-text-layout/freeTextLines";
import { paragraphEndFlags } from "../free-text-layout/justify";
import { freeTextInset, freeTextPadding } from "../free-text-layout/size";

/** The callout line, the box over it, and the text. */
export function freeTextDrawing(markup: FreeTextMarkup): DrawingItem[] {
  const cloudy = isCloudy(markup);
  // A cloudy border keeps its stroke at width 0, where a plain box loses its outline.
  const stroke = markup.strokeWidth > 0 || cloudy ? markupStroke(markup) : null;
  return present<DrawingItem>([
    ...calloutItems(markup),
    ...shapeItems(markup, boxOutlinePath(markup, cloudy), markupFill(markup), stroke),
    markup.contents === "" ? null : textItem(markup),
  ]);
}

function calloutItems(markup: FreeTextMarkup): (PathItem | null)[] {
  const { callout } = markup;
  // The first two points give the ending its place and direction, so a shorter callout draws
  // nothing.
  if (!callout || callout.points.length < 2) return [];
  const [tip, knee] = callout.points;
  return [
    pathItem(markup, pathFromPoints(callout.points, false), null, markupStroke(markup)),
    lineEndingItem(markup, callout.ending, tip, knee),
  ];
}

function textItem(markup: FreeTextMarkup): TextItem {
  const { rotation, font, align, verticalAlign, opacity, contents } = markup;
  const lines = freeTextLines(markup);
  const point = paperPointOf(markup);
  return {
    kind: "text",
    text: lines.join("\n"),
    box: textBox(markup),
    rotation,
    font,
    align,
    verticalAlign,
    opacity,
    ...(point !== 1 && { point }),
    ...(align === "justify" && { paragraphEnds: paragraphEndFlags(contents, lines) }),
    ...richLines(markup, lines),
  };
}

/** Never inverted, however small the markup's box is. */
function textBox(markup: FreeTextMarkup): Rect {
  const { x1, y1, x2, y2 } = markup.box;
  // With an inset and padding of 2, a box 60 by 50 leaves 2 to 58 and 2 to 48. One that is 1 high
  // would give 2 to -1, so its top is held at 2.
  const left = x1 + freeTextInset(markup);
  const bottom = y1 + freeTextPadding(markup);
  return {
    x1: left,
    y1: bottom,
    x2: Math.max(left, x2 - freeTextInset(markup)),
    y2: Math.max(bottom, y2 - freeTextPadding(markup)),
  };
}

function richLines(markup: FreeTextMarkup, lines: readonly string[]): Pick<TextItem, "lineSpans" | "lineSizes"> {
  const spans = richSpansOf(markup);
  if (!spans) return {};
  const lineSpans = runsOnLines(lines, spans.text, spans.runs);
  const sizes = lineSizes(lineSpans, markup.font);
  // Sizes are passed on only when some line differs from the markup's own font size; otherwise the
  // item has no such key.
  return { lineSpans, ...(sizes.some((size) => size !== markup.font.size) && { lineSizes: sizes }) };
}
