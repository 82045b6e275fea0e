import { drawnStandardFont } from "@quorvel/annotations/drawing/appearance-stream/standardFonts";
import { cssFont } from "@quorvel/fonts/measuring/text-width/cssFont";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import type { CanvasContext } from "./canvas";

/** Letters first, so that CSS takes it for a name; blanks are no matter, since `cssFont` quotes names with them. */
const PLAIN_NAME = /^[a-z_\u0080-\uffff][\w\s\u0080-\uffff-]*$/i;

/** The font as a canvas takes it. A canvas ignores a text that isn't CSS and would go on in another font. */
export function canvasFont(font: FontSpec): string {
  if (!font.family || font.family.includes(",")) return cssFont(font);
  const name = font.family.replace(/["'\\]/g, "").trim();
  const standIns = standInsFor({ ...font, family: name });
  const css = cssFont({ ...font, family: PLAIN_NAME.test(name) ? name : `"${name}", ${standIns}` });
  return css.includes(",") ? css : `${css}, ${standIns}`;
}

/** The families that draw a font which this machine lacks: those that draw it in saved appearances. */
function standInsFor(font: FontSpec): string {
  const { family } = drawnStandardFont(font);
  return cssFont({ family, size: 1 }).slice("1px ".length);
}

/** Has the canvas place letters as saved files do: with kerning, but each as a glyph of its own, without ligatures. */
export function placeLettersAsSaved(context: CanvasContext): void {
  context.letterSpacing = "0.001px"; // letters that are spaced, however little, aren't joined to ligatures
  context.wordSpacing = "0px";
  context.fontKerning = "normal";
  context.textRendering = "geometricPrecision";
}
