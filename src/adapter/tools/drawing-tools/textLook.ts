import type { ToolStyle } from "@app/model/saved-tools/toolStyle";
import type { FreeTextMarkup, MarkupFont, TextAlign, VerticalAlign } from "@quorvel/annotations/model/markupRecord";

export const textDecorations = ["bold", "italic", "underline", "strikeout"] as const;
type Decorations = { readonly [decoration in (typeof textDecorations)[number]]: boolean };

/** How a text looks, apart from its font. */
interface TextStyle extends Decorations {
  readonly align: TextAlign;
  readonly verticalAlign: VerticalAlign;
}

function textStyleOf(style: ToolStyle): TextStyle {
  const { bold = false, italic = false, underline = false, strikeout = false } = style;
  const { textAlign: align = "left", textVerticalAlign: verticalAlign = "top" } = style;
  return { bold, italic, underline, strikeout, align, verticalAlign };
}

type TextStylePatch = Partial<TextStyle>;

/** The given members alone, as a markup's style has them. */
export function textStyleToProps(patch: TextStylePatch): TextStylePatch {
  const members = ["align", "verticalAlign", ...textDecorations] as const;
  return Object.fromEntries(members.filter((member) => patch[member] !== undefined).map((name) => [name, patch[name]]));
}

/** The given members alone, as a tool's style has them. */
export function textStyleToToolStyle(patch: TextStylePatch): Partial<ToolStyle> {
  const { align, verticalAlign, ...decorations } = textStyleToProps(patch);
  return {
    ...decorations,
    ...(align && { textAlign: align }),
    ...(verticalAlign && { textVerticalAlign: verticalAlign }),
  };
}

/** What the drawing tools take of a text's look. */
export function engineTextStyle(style: ToolStyle): Pick<FreeTextMarkup, "align" | "verticalAlign"> & {
  /** Those that are on. */
  readonly font: Partial<Pick<MarkupFont, keyof Decorations>>;
} {
  const { align, verticalAlign, ...decorations } = textStyleOf(style);
  const isOn = textDecorations.filter((decoration) => decorations[decoration]);
  return { font: Object.fromEntries(isOn.map((decoration) => [decoration, true])), align, verticalAlign };
}
