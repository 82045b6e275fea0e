import {
  PDFArray,
  type PDFContext,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { pictureBytes } from "../../content/pictures";
import { numberEntry } from "../../frame";

/** Turns red, green and blue into inks. All components are 0 to 1. */
export interface InkConverter {
  rgbToCmyk(red: number, green: number, blue: number): readonly number[];
}

export type ColourClass = "rgb" | "gray" | "cmyk" | "other";

const NAMED_CLASSES: ReadonlyMap<string, ColourClass> = new Map<string, ColourClass>([
  ["DeviceRGB", "rgb"],
  ["RGB", "rgb"],
  ["CalRGB", "rgb"],
  ["DeviceGray", "gray"],
  ["G", "gray"],
  ["CalGray", "gray"],
  ["DeviceCMYK", "cmyk"],
  ["CMYK", "cmyk"],
]);

const PROFILE_CLASSES: Readonly<Record<number, ColourClass>> = { 1: "gray", 3: "rgb", 4: "cmyk" };

/** What the colours of a colour space are made of. A palette counts as "rgb" when its entries are. */
export function colourClass(context: PDFContext, value: PDFObject | undefined, depth = 0): ColourClass {
  const space = context.lookup(value);
  if (space instanceof PDFName) return NAMED_CLASSES.get(space.decodeText()) ?? "other";
  const kind = spaceKind(space);
  if (!(space instanceof PDFArray) || kind === null || depth > 1) return "other";
  if (kind === "ICCBased") {
    const profile = space.size() > 1 ? space.lookup(1) : undefined;
    return profile instanceof PDFStream ? (PROFILE_CLASSES[numberEntry(profile.dict, "N") ?? 0] ?? "other") : "other";
  }
  if (kind === "Indexed" || kind === "I") {
    return space.size() > 1 && colourClass(context, space.get(1), depth + 1) === "rgb" ? "rgb" : "other";
  }
  return kind === "CalRGB" ? "rgb" : kind === "CalGray" ? "gray" : "other";
}

/** The family of a colour space that is written as a list. */
export function spaceKind(space: PDFObject | undefined): string | null {
  const kind = space instanceof PDFArray && space.size() > 0 ? space.lookup(0) : null;
  return kind instanceof PDFName ? kind.decodeText() : null;
}

export function isPalette(context: PDFContext, value: PDFObject | undefined): boolean {
  const kind = spaceKind(context.lookup(value));
  return kind === "Indexed" || kind === "I";
}

/** Whether a colour space takes red, green and blue for patterns that have no colours of their own. */
export function isRgbPattern(context: PDFContext, value: PDFObject | undefined): boolean {
  const space = context.lookup(value);
  return space instanceof PDFArray && spaceKind(space) === "Pattern" && space.size() > 1
    ? colourClass(context, space.get(1)) === "rgb"
    : false;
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
    for (const ink of entry) inks += inkByte(ink).toString(16).padStart(2, "0");
  }
  return context.obj([PDFName.of("Indexed"), PDFName.of("DeviceCMYK"), highest, PDFHexString.of(inks)]);
}

export const inkByte = (ink: number) => Math.round(Math.min(1, Math.max(0, ink)) * 255);

export const roundedInk = (ink: number) => Number(ink.toFixed(4)) + 0;
