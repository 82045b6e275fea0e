import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, type PDFContext, PDFName, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";

export type PlainColours = "gray" | "rgb" | "cmyk";

const COLOURS_BY_NAME: ReadonlyMap<string, PlainColours> = new Map<string, PlainColours>([
  ["DeviceGray", "gray"],
  ["CalGray", "gray"],
  ["G", "gray"],
  ["DeviceRGB", "rgb"],
  ["CalRGB", "rgb"],
  ["RGB", "rgb"],
  ["DeviceCMYK", "cmyk"],
  ["CMYK", "cmyk"],
]);

const COLOURS_BY_COMPONENTS: Readonly<Record<number, PlainColours>> = { 1: "gray", 3: "rgb", 4: "cmyk" };

/** The family of a colour space, whether it is a name or a list that begins with one. */
export function colourFamily(context: PDFContext, value: PDFObject | undefined): string | null {
  const space = context.lookup(value);
  const name = space instanceof PDFArray && space.size() > 0 ? space.lookup(0) : space;
  return name instanceof PDFName ? name.decodeText() : null;
}

/** Null for a colour space whose components aren't simply grey, RGB or CMYK. */
export function plainColoursOf(context: PDFContext, value: PDFObject | undefined): PlainColours | null {
  const family = colourFamily(context, value);
  if (family !== "ICCBased") return COLOURS_BY_NAME.get(family ?? "") ?? null;
  const space = context.lookup(value);
  const profile = space instanceof PDFArray && space.size() > 1 ? space.lookup(1) : undefined;
  return (profile instanceof PDFStream && COLOURS_BY_COMPONENTS[numberEntry(profile.dict, "N") ?? 0]) || null;
}
