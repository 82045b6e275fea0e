import { roomForGrowth, sizeForNewText } from "@app/adapter/markups/creation/freeTextBoxes";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { type Callout, fitCalloutToBox } from "@quorvel/annotations/drawing/free-text-layout/callout";
import {
  fitFreeTextWidth,
  freeTextBoxFor,
  growFreeTextHeight,
} from "@quorvel/annotations/drawing/free-text-layout/fitting";
import { freeTextInset, freeTextPadding, freeTextSize } from "@quorvel/annotations/drawing/free-text-layout/size";
import { textPointOf } from "@quorvel/annotations/model/data-records/textPoint";
import type { FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import type { Rect, Size } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectsEqual, rectWidth } from "@quorvel/core/geometry/rect";

/** How a text box grows while its text is typed. The stored markup changes once typing ends. */

export interface TypingSize extends Size {
  /** The text wraps at the edge of the page. */
  readonly capped: boolean;
}

function isTurned({ rotation }: FreeTextMarkup): boolean {
  return Number.isFinite(rotation) && rotation % 360 !== 0;
}

/** How wide a box that follows its text may get; null for no limit. */
export function roomWhileTyping(markup: FreeTextMarkup): number | null {
  const { autoSize, rotation, box, font, page } = markup;
  if (autoSize !== "auto" || !Number.isFinite(rotation)) return null;
  try {
    return roomForGrowth(box, font.size, engineInFront().pageBoxes(page + 1)?.crop ?? null, rotation);
  } catch {
    return null; // the drawing is being left
  }
}

function textBoxSizeWhileTyping(markup: FreeTextMarkup, text: string, maxWidth: number | null): TypingSize {
  const { box, font, strokeWidth, border, autoSize, contents } = markup;
  const current = { width: rectWidth(box), height: rectHeight(box), capped: false };
  if (text === contents) return current;
  if (autoSize !== "auto") {
    return { ...current, height: Math.max(current.height, rectHeight(growFreeTextHeight(markup, text))) };
  }
  if (!isTurned(markup)) return sizeForNewText(markup, text, maxWidth);
  const needed = freeTextSize(text, font, strokeWidth, border, { point: textPointOf(markup) });
  if (!maxWidth || needed.width <= maxWidth) return { ...needed, capped: false };
  const wrapped = fitFreeTextWidth(markup, text, maxWidth);
  return { width: rectWidth(wrapped), height: rectHeight(wrapped), capped: true };
}

/** Where box and leader of a callout go meanwhile; null when they stay. */
export function calloutBoxWhileTyping(
  markup: FreeTextMarkup,
  text: string,
  maxWidth: number | null,
): { readonly box: Rect; readonly callout: Callout } | null {
  const { callout, rotation, autoSize, box } = markup;
  if (!callout || !Number.isFinite(rotation) || autoSize === "fixed-height") return null;
  const grown = grownBox(markup, text, maxWidth);
  if (!grown || !Object.values(grown).every(Number.isFinite) || rectsEqual(grown, box, 0)) return null;
  return { box: grown, callout: fitCalloutToBox(markup, grown).callout ?? callout };
}

function grownBox(markup: FreeTextMarkup, text: string, maxWidth: number | null): Rect | null {
  const { box, autoSize, contents } = markup;
  if (isTurned(markup) && text === contents) return null;
  if (autoSize !== "auto") return growFreeTextHeight(markup, text);
  if (isTurned(markup)) return freeTextBoxFor(markup, text);
  const { width, height } = sizeForNewText(markup, text, maxWidth);
  return { x1: box.x1, y1: box.y2 - height, x2: box.x1 + width, y2: box.y2 };
}

export interface TypingLayout extends TypingSize {
  /** Between the box's edge and its text, in points. */
  readonly inset: number;
  readonly padding: number;
  /** The width at which lines wrap; 0 where the box follows its text. */
  readonly wrapWidth: number;
}

/** How the text is laid out in its box at this moment. */
export function typingLayout(markup: FreeTextMarkup, text: string): TypingLayout {
  const size = textBoxSizeWhileTyping(markup, text, roomWhileTyping(markup));
  const padding = freeTextPadding(markup);
  const followsText = markup.autoSize === "auto" && !size.capped;
  const inset = size.capped ? padding : freeTextInset(markup);
  return { ...size, padding, inset, wrapWidth: followsText ? 0 : Math.max(0, size.width - 2 * inset) };
}
