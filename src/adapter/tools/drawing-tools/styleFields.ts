import type { ToolStyle } from "@app/model/saved-tools/toolStyle";
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";

/** What the number fields of the style panels read and write. A text that is no number gives null. */

const MIN_WIDTH = 0.25;
const MAX_WIDTH = 48;

export function typedNumber(text: string): number | null {
  const typed = text.trim().replace(",", ".");
  const value = typed === "" ? Number.NaN : Number(typed);
  return Number.isFinite(value) ? value : null;
}

export function parseLineWidth(text: string): number | null {
  const width = typedNumber(text);
  return width === null ? null : roundTo(clamp(width, MIN_WIDTH, MAX_WIDTH), 2);
}

/** 0 takes the border away. */
export function parseBorderWidth(text: string): number | null {
  const width = typedNumber(text.trim().replace(/pt$/i, ""));
  if (width === null) return null;
  return width <= 0 ? 0 : roundTo(clamp(width, MIN_WIDTH, MAX_WIDTH), 2);
}

/** "80 %" gives 0.8. */
export function parseOpacityPercent(text: string): number | null {
  const percent = typedNumber(text.replace("%", ""));
  return percent === null ? null : Math.round(clamp(percent, 5, 100)) / 100;
}

export const borderWidthChoices: readonly number[] = [
  0, 0.25, 0.5, 0.75, 1, 1.5, 2, 2.5, 3, 4, 5, 6, 8, 10, 12, 14, 16, 18, 20,
];

type BorderedText = Pick<ToolStyle, "textBorder" | "width">;

export function hasTextBorder({ textBorder }: Pick<ToolStyle, "textBorder">): boolean {
  return textBorder === true;
}

export function textBorderWidth(style: BorderedText): number {
  return hasTextBorder(style) ? style.width : 0;
}

export function borderColourOf({ borderColor, color }: Pick<ToolStyle, "borderColor" | "color">): string {
  return borderColor ?? color;
}

/** A text without a border keeps the width that its border had. */
export function textBorderFields(width: number): Partial<BorderedText> {
  return width > 0 ? { textBorder: true, width } : { textBorder: false };
}
