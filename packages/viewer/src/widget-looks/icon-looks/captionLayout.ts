/*
 * Divides a button's box between its icon and its caption. The font is settled first, because one
 * with vertical advances hands the whole task to the column layout. Otherwise the caption is
 * measured at size 1, given a size that fits, measured again at that size and placed by `mode`,
 * and the icon gets what is left.
 */
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width/standardWidth";
import { fontCharWidth } from "@quorvel/fonts/pdf-fonts/document-fonts/documentFont";
import { type CaptionFont, usableCaptionFont } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";
import {
  CAPTION_GAP,
  type CaptionBox,
  type CaptionLayout,
  captionInset,
  captionRoom,
  isSideBySide,
  sizeWithin,
  wantedSize,
} from "./captionBox";
import { withLatin1Only } from "./captionText";
import { symbolCaptionGlyphs } from "./symbolGlyphs";
import { verticalCaptionLayout } from "./verticalLayout";

/**
 * Frozen because callers share this one object.
 */
export const DEFAULT_CAPTION_FONT: CaptionFont = Object.freeze({
  base: "Helvetica",
  family: "Helvetica",
  bold: false,
  italic: false,
});

/** In parts of the text size. */
const LINE_HEIGHT = 1.15;
/**
 * Lifts the baseline off the bottom of the line: by 2.2 at size 10.
 */
const DESCENT = 0.22;

/** Shares a box between icon and caption. `mode` is a `TextPosition`; with any other number there is no caption. */
export function captionLayout(
  mode: number,
  box: CaptionBox,
  caption: string | null,
  captionSize: number,
  captionFont: CaptionFont = DEFAULT_CAPTION_FONT,
): CaptionLayout {
  // A mode such as 2.5 lies in the range but is no position, hence the test for an integer.
  const hasCaption = caption !== null && Number.isInteger(mode) && mode >= 2 && mode <= 6;
  // Written as a negation so that a width or height of NaN ends here too.
  if (!hasCaption || !(box.w > 0 && box.h > 0)) return { icon: box, caption: null };
  const font = usableCaptionFont(captionFont, caption);
  if (font.embedded?.verticalAdvances) return verticalCaptionLayout(mode, box, caption, captionSize, font);

  // Bounds an automatic size only: a box 32 high gives 10 when the caption is above or below the
  // icon.
  const highest = isSideBySide(mode) ? 0.8 * box.h : box.h / 3.2;
  // Width grows in step with size, so the width at size 1 tells `sizeWithin` how large the text
  // may get.
  const size = sizeWithin(
    wantedSize(captionSize, highest),
    captionRoom(mode, box),
    buttonCaptionWidth(caption, 1, font),
  );
  const width = buttonCaptionWidth(caption, size, font);
  const inset = captionInset(box);
  const line = LINE_HEIGHT * size;
  const descent = DESCENT * size;
  // The least size can make a caption wider than its box, so the column stops at the box's width.
  const column = Math.min(width + inset, box.w);
  // A caption that is too wide starts at the left edge instead of sticking out on both sides.
  const centred = box.x + Math.max(0, (box.w - width) / 2);
  const middle = box.y + (box.h - line) / 2 + descent;
  const iconHeight = Math.max(0, box.h - line - CAPTION_GAP);
  const iconWidth = Math.max(0, box.w - column - CAPTION_GAP);

  const placed = (icon: Partial<CaptionBox>, x: number, y: number): CaptionLayout => ({
    icon: { ...box, ...icon },
    caption: { x, y, size, width },
  });
  switch (mode) {
    case 2:
      return placed({ y: box.y + line + CAPTION_GAP, h: iconHeight }, centred, box.y + descent);
    case 3:
      return placed({ h: iconHeight }, centred, box.y + box.h - line + descent);
    case 4:
      // With a box from 10 to 110, an inset of 1 and a width of 28.88, the text starts at 80.12.
      return placed({ w: iconWidth }, Math.max(box.x, box.x + box.w - inset - width), middle);
    case 5:
      return placed({ x: box.x + column + CAPTION_GAP, w: iconWidth }, box.x + inset, middle);
    default:
      // Mode 6 lays the caption over the icon, which keeps the whole box.
      return placed({}, centred, middle);
  }
}

/** In points, as the caption is drawn. */
function buttonCaptionWidth(caption: string, size: number, captionFont: CaptionFont): number {
  const font = usableCaptionFont(captionFont, caption);
  const glyphs = symbolCaptionGlyphs(font, caption);
  if (glyphs) return (glyphs.reduce((sum, { advance }) => sum + advance, 0) * size) / 1000;
  const { embedded, family, bold, italic } = font;
  if (!embedded) return standardTextWidth(withLatin1Only(caption), { family, size, bold, italic }, { kern: false });
  // Spreading goes by code point, so a surrogate pair counts as one character.
  const units = [...caption].reduce((sum, character) => sum + fontCharWidth(embedded, character.codePointAt(0)!), 0);
  return (units * size) / 1000;
}
