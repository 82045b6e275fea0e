import { editorColumnHeight } from "@app/commands/content/edit-commands/verticalBoxes";
import type { TextEditorState } from "@app/commands/content/redaction-marks/pageEditStore";
import { standardFontCss } from "@app/widgets/view-aids/authorAndTime";
import { cssColour } from "@quorvel/core/geometry/colour";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { CSSProperties } from "react";

/** Around the letters, in pixels. */
export const FIELD_PADDING = 2;
const LEAST_WIDTH = 80;
/** Keeps a line that just fits from breaking. */
const SPARE_WIDTH = 2 * FIELD_PADDING + 1;

/** How the text looks in the field: as it will on the page. */
export function textFieldCss(style: TextStyle, align: TextStyle["align"], scale: number): CSSProperties {
  const lines = [style.underline && "underline", style.strike && "line-through"].filter(Boolean).join(" ");
  return {
    fontFamily: standardFontCss(style.family),
    fontSize: style.size * scale,
    fontWeight: style.bold ? 700 : 400,
    fontStyle: style.italic ? "italic" : "normal",
    textDecoration: lines || "none",
    textAlign: style.justify ? "justify" : align === "centre" ? "center" : align,
    lineHeight: style.vertical ? Math.max(1, style.lineSpacing) : style.lineSpacing,
    color: cssColour(style.colour),
    ...(style.vertical && { writingMode: "vertical-rl", textOrientation: "mixed" }),
  };
}

/** Light letters are typed on a dark ground, or nobody would see them. */
export function isLight({ colour: { r, g, b } }: TextStyle): boolean {
  return 0.3 * r + 0.59 * g + 0.11 * b > 200;
}

/** Fits the field to its text. `wrapWidth` is in pixels, and null for lines of any length. */
export function fitField(
  field: HTMLTextAreaElement,
  editing: TextEditorState,
  { style, scale, wrapWidth }: { readonly style: TextStyle; readonly scale: number; readonly wrapWidth: number | null },
): void {
  const letter = style.size * scale;
  if (style.vertical) {
    const column = editorColumnHeight(editing, field.value, style.size);
    const length = field.value.replace(/\n/g, "").length;
    field.style.height = `${column === null ? Math.max(3 * letter, length * letter + 10) : column * scale + SPARE_WIDTH}px`;
    field.style.width = `${letter + 12}px`;
    field.style.width = `${Math.max(letter + 12, field.scrollWidth)}px`;
    return;
  }
  if (wrapWidth === null) {
    field.style.width = "0";
    field.style.width = `${Math.max(LEAST_WIDTH, field.scrollWidth + letter)}px`;
  } else field.style.width = `${wrapWidth + SPARE_WIDTH}px`;
  field.style.height = "0";
  field.style.height = `${field.scrollHeight}px`;
}

/** How far the first baseline lies under the upper edge of the field, in pixels. */
export function firstBaseline(field: HTMLTextAreaElement, style: TextStyle, scale: number): number {
  const context = document.createElement("canvas").getContext("2d")!;
  const { fontStyle, fontWeight, fontSize, fontFamily } = getComputedStyle(field);
  context.font = `${fontStyle} ${fontWeight} ${fontSize} ${fontFamily}`;
  const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = context.measureText("x");
  const line = style.size * scale * style.lineSpacing;
  return FIELD_PADDING + (line - ascent - descent) / 2 + ascent;
}
