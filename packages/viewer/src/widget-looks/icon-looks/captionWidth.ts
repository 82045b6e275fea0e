/*
 * Measures a caption by the same choice of font that draws it: symbol outlines if there are any,
 * else the standard widths, else those of the embedded font.
 */
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width";
import { type CaptionFont, fontCharWidth, usableCaptionFont } from "@quorvel/fonts/pdf-fonts/document-fonts";
import { withLatin1Only } from "./captionText";
import { symbolCaptionGlyphs } from "./symbolGlyphs";

/** In points, as the caption is drawn. */
export function buttonCaptionWidth(caption: string, size: number, captionFont: CaptionFont): number {
  const font = usableCaptionFont(captionFont, caption);
  const glyphs = symbolCaptionGlyphs(font, caption);
  // Advances are in thousandths of the text size: three of 1000 at size 10 make 30 points.
  if (glyphs) return (glyphs.reduce((sum, { advance }) => sum + advance, 0) * size) / 1000;
  const { embedded, family, bold, italic } = font;
  if (!embedded) return standardTextWidth(withLatin1Only(caption), { family, size, bold, italic }, { kern: false });
  const units = [...caption].reduce((sum, character) => sum + fontCharWidth(embedded, character.codePointAt(0)!), 0);
  return (units * size) / 1000;
}
