import { cssFont, type FontSpec } from "@quorvel/fonts/measuring/text-width";

/** Letters first, so that CSS takes it for a name; blanks are no matter, since `cssFont` quotes names with them. */
const PLAIN_NAME = /^[a-z_\u0080-\uffff][\w\s\u0080-\uffff-]*$/i;

/** The font as a canvas takes it. A canvas ignores a text that isn't CSS and would go on in another font. */
export function canvasFont(font: FontSpec): string {
  if (!font.family || font.family.includes(",")) return cssFont(font);
  const name = font.family.replace(/["'\\]/g, "").trim();
  return cssFont({ ...font, family: PLAIN_NAME.test(name) ? name : `"${name}", sans-serif` });
}
