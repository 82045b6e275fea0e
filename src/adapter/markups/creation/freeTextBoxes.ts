import { cloudMargin } from "@quorvel/annotations/drawing/borderStyles";
import { fitCalloutToBox } from "@quorvel/annotations/drawing/free-text-layout/callout";
import {
  fitFreeTextWidth,
  freeTextBoxFor,
  growFreeTextHeight,
} from "@quorvel/annotations/drawing/free-text-layout/fitting";
import { freeTextLines } from "@quorvel/annotations/drawing/free-text-layout/freeTextLines";
import {
  FREE_TEXT_LINE_HEIGHT,
  freeTextPadding,
  freeTextSize,
} from "@quorvel/annotations/drawing/free-text-layout/size";
import { roomToEdge } from "@quorvel/annotations/drawing/free-text-layout/textBox";
import { textPointOf } from "@quorvel/annotations/model/data-records/textPoint";
import type { FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { type MarkupPatch, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { Rect, Size } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectHeight, rectsEqual, rectWidth } from "@quorvel/core/geometry/rect";

/** A box that stops following its text has reached the width that there was room for. */
export interface FittedBox {
  readonly box: Rect;
  readonly capped: boolean;
}

/** The least room worth wrapping a text to, in font sizes. */
const LEAST_ROOM = 4;
/** How far a box grows for a thicker border. */
const MAX_GROWTH = 72;
const NO_GROWTH = 1e-6;

/** One dimension of a box after its text changed: room that somebody gave it stays. */
function keepGrowth(current: number, neededBefore: number, needed: number): number {
  return Math.max(needed, current - Math.max(0, neededBefore - needed));
}

/** The size of a text box while its text is typed. */
export function sizeForNewText(
  markup: FreeTextMarkup,
  text: string,
  widthLimit?: number | null,
): Size & { readonly capped: boolean } {
  const { box, font, strokeWidth, border, contents } = markup;
  const point = textPointOf(markup);
  const before = freeTextSize(contents, font, strokeWidth, border, { point });
  const needed = freeTextSize(text, font, strokeWidth, border, { point });
  const width = keepGrowth(rectWidth(box), before.width, needed.width);
  const height = keepGrowth(rectHeight(box), before.height, needed.height);
  if (!widthLimit || width <= widthLimit) return { width, height, capped: false };
  const wrapped = fitFreeTextWidth(markup, text, widthLimit);
  return { width: rectWidth(wrapped), height: rectHeight(wrapped), capped: true };
}

/** How wide the box may get before it leaves the page; null for no limit. */
export function roomForGrowth(box: Rect, fontSize: number, page: Rect | null, rotation: number): number | null {
  const room = page && roomToEdge(box, rotation, page);
  return room !== null && room >= LEAST_ROOM * fontSize ? room : null;
}

/** The box that the text needs, wrapped where it would get too wide. */
export function boxForText(markup: FreeTextMarkup, text: string, widthLimit?: number | null): FittedBox {
  const box = freeTextBoxFor(markup, text);
  if (!widthLimit || rectWidth(box) <= widthLimit) return { box, capped: false };
  return { box: fitFreeTextWidth(markup, text, widthLimit), capped: true };
}

/** What else changes in a free text whose look or text was changed, so that the text still fits its box. */
export function refitFreeText(before: FreeTextMarkup, after: FreeTextMarkup, page: Rect | null): MarkupPatch {
  if (!Number.isFinite(after.rotation)) return {};
  const needsRoom = after.contents !== "" && !hasSameText(before, after);
  if (after.autoSize === "auto") return needsRoom ? fitToText(after, page) : {};
  const patch = fitToBorder(before, after);
  if (!needsRoom || after.autoSize === "fixed-height") return patch;
  const bordered = updateAnnotation(after, patch);
  return { ...patch, ...fitCalloutToBox(bordered, growFreeTextHeight(bordered, after.contents)) };
}

/** Whether the text takes as much room as before. */
function hasSameText(before: FreeTextMarkup, after: FreeTextMarkup): boolean {
  const isSameFont = (["family", "size", "bold", "italic"] as const).every(
    (name) => after.font[name] === before.font[name],
  );
  const isSameText = after.contents === before.contents && after.richContents === before.richContents;
  const isSameMargin = cloudMargin(after.strokeWidth, after.border) === cloudMargin(before.strokeWidth, before.border);
  return isSameFont && isSameText && isSameMargin && after.strokeWidth === before.strokeWidth;
}

function fitToText(markup: FreeTextMarkup, page: Rect | null): MarkupPatch {
  const { font, contents, box, rotation } = markup;
  const fitted = boxForText(markup, contents, roomForGrowth(box, font.size, page, rotation));
  if (rectsEqual(fitted.box, box)) return {};
  return { ...fitCalloutToBox(markup, fitted.box), ...(fitted.capped && { autoSize: "none" }) };
}

function fitToBorder(before: FreeTextMarkup, after: FreeTextMarkup): MarkupPatch {
  const { box, font, verticalAlign, strokeWidth } = after;
  const growth = Math.min(MAX_GROWTH, freeTextPadding(after) - freeTextPadding(before));
  if (!(growth > NO_GROWTH)) return {};
  const grown = inflateRect(box, growth);
  const padding = freeTextPadding({ ...before, strokeWidth });
  const needed = Math.max(1, freeTextLines(after).length) * font.size * FREE_TEXT_LINE_HEIGHT + 2 * padding;
  const centres = verticalAlign === "top" && rectHeight(grown) > needed + 1;
  return { ...fitCalloutToBox(after, grown), ...(centres && { verticalAlign: "middle" }) };
}
