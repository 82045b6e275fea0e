import { isTransparent } from "@quorvel/core/geometry/colour";
import type { FreeTextMarkup } from "../../model/markupRecord";
import { daFontName } from "../../model/moves-and-reactions/daFontName";

import { colourOperands, numberText } from "../../model/numberTexts";
import { colourText } from "./attributeTexts";

const ALIGN_WORDS = { left: "left", centre: "center", right: "right", justify: "justify" };

/** A free text's default appearance: its border colour, which the text takes over from a border that isn't drawn. */
export function defaultAppearanceText({ colour, font }: Pick<FreeTextMarkup, "colour" | "font">): string {
  const operands = colourOperands(isTransparent(colour) ? font.colour : colour);
  return `${operands} rg /${daFontName(font.family, font.bold, font.italic)} ${numberText(font.size)} Tf`;
}

/** A free text's default style, as XFDF and PDF annotations hold it. */
export function defaultStyleText({
  font,
  align,
  verticalAlign,
}: Pick<FreeTextMarkup, "font" | "align" | "verticalAlign">): string {
  const family = /\s/.test(font.family) ? `'${font.family}'` : font.family;
  const decorations = [font.underline && "underline", font.strikeout && "line-through"].filter(Boolean);
  const declarations = [
    `font: ${family} ${numberText(font.size)}pt`,
    `text-align: ${ALIGN_WORDS[align]}`,
    `text-vertical-align: ${verticalAlign}`,
    `color: ${colourText(font.colour) ?? "#000000"}`,
    font.bold && "font-weight: bold",
    font.italic && "font-style: italic",
    decorations.length > 0 && `text-decoration: ${decorations.join(" ")}`,
  ];
  return declarations.filter(Boolean).join("; ");
}
