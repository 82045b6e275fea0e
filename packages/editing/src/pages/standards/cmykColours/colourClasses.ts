import { hexText } from "@quorvel/core/hexText";
import {
  PDFArray,
  type PDFContext,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
} from "@quorvel/pdf/library/pdfLibrary";
import { pictureBytes } from "../../content/pictures/pictureFacts";
import { colourFamily, type PlainColours, plainColoursOf } from "../../content/pictures/plainColours";
import type { InkConverter } from "../colour-profiles/pressProfile";

export type ColourClass = PlainColours | "other";

/** What the colours of a colour space are made of. A palette counts as "rgb" when its entries are. */
export function colourClass(context: PDFContext, value: PDFObject | undefined): ColourClass {
  const plain = plainColoursOf(context, value);
  return plain ?? (isPalette(context, value) && isBasedOnRgb(context, value) ? "rgb" : "other");
}

export function isPalette(context: PDFContext, value: PDFObject | undefined): boolean {
  return ["Indexed", "I"].includes(colourFamily(context, value) ?? "");
}

/** Whether the space that a palette or a pattern builds on is one of red, green and blue. */
function isBasedOnRgb(context: PDFContext, value: PDFObject | undefined): boolean {
  const space = context.lookup(value);
  return space instanceof PDFArray && space.size() > 1 && plainColoursOf(context, space.get(1)) === "rgb";
}

/** Whether a colour space takes red, green and blue for patterns that have no colours of their own. */
export function isRgbPattern(context: PDFContext, value: PDFObject | undefined): boolean {
  return colourFamily(context, value) === "Pattern" && isBasedOnRgb(context, value);
}

/**
 * A palette of red, green and blue with inks in their place; without a converter the palette itself. Null for one that can't
 * be read.
 */
export function inkPalette(
  context: PDFContext,
  value: PDFObject | undefined,
  converter: InkConverter | null,
): PDFObject | null {
  const space = context.lookup(value);
  if (!(space instanceof PDFArray) || space.size() < 4) return null;
  const highest = space.lookup(2);
  const colours = pictureBytes(space.lookup(3));
  if (!(highest instanceof PDFNumber) || !colours || colours.length < 3 * (highest.asNumber() + 1)) return null;
  if (!converter) return space;
  let inks = "";
  for (let at = 0; at < 3 * (highest.asNumber() + 1); at += 3) {
    const entry = converter.rgbToCmyk(colours[at] / 255, colours[at + 1] / 255, colours[at + 2] / 255);
    inks += hexText(entry.map(inkByte));
  }
  return context.obj([PDFName.of("Indexed"), PDFName.of("DeviceCMYK"), highest, PDFHexString.of(inks)]);
}

export const inkByte = (ink: number) => Math.round(Math.min(1, Math.max(0, ink)) * 255);

export const roundedInk = (ink: number) => Number(ink.toFixed(4)) + 0;
