import { entryOf, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFStream,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { decodedStreamBytes, filtersOf } from "../streams/storedStreams";
import { MAX_PIXELS } from "./jpeg";

export type PictureKind = "JPEG" | "Flate";

export interface Palette {
  /** The colour space that the entries are in. */
  readonly base: PDFObject;
  readonly colours: Uint8Array;
}

/** A picture that can be worked on. */
export interface PictureFacts {
  readonly width: number;
  readonly height: number;
  /** 1 for grey, 3 for colours: those of the palette where there is one. */
  readonly comps: 1 | 3;
  readonly bits: 8 | 16;
  readonly kind: PictureKind;
  readonly palette: Palette | null;
}

/** Why a picture is left alone. */
export type Reason = string;

const MAX_PALETTE_BYTES = 1024 * 1024;

/** The largest picture that is read at all: a sheet of A0 scanned with 600 dpi has 557 million pixels. */
export const MAX_SCAN_PIXELS = 600_000_000;

export function sizeReason(width: number | null, height: number | null, maxPixels = MAX_PIXELS): Reason | null {
  const isSide = (side: number | null) => side !== null && Number.isInteger(side) && side > 0;
  if (!isSide(width) || !isSide(height)) return "size missing or not valid";
  return width! * height! > maxPixels ? "larger than the pixel limit" : null;
}

export function maskReason(dict: PDFDict): Reason | null {
  if (entryOf(dict, "ImageMask")?.toString() === "true") return "image mask";
  const softMask = entryOf(dict, "SMask");
  // Colours that were mixed with a matte go pixel by pixel with their mask.
  const hasMatte = softMask instanceof PDFStream && softMask.dict.has(PDFName.of("Matte"));
  const isMasked = dict.has(PDFName.of("Mask")) || dict.has(PDFName.of("Decode")) || hasMatte;
  return isMasked ? "mask or decode array" : null;
}

/** What a picture object holds, from its colours to its filter, or why that can't be handled. */
export function pictureFacts(dict: PDFDict): PictureFacts | Reason {
  const stored = dict.get(PDFName.of("ColorSpace"));
  const bits = numberEntry(dict, "BitsPerComponent") ?? 8;
  const palette = bits === 8 ? paletteOf(dict, stored) : null;
  const comps = componentsOf(dict, palette?.base ?? stored);
  if (!comps) return colourReason(isIndexed(dict, stored));
  if (bits !== 8 && (bits !== 16 || palette)) return "not 8 bits";
  const kind = kindOf(filtersOf(dict));
  if (kind !== "JPEG" && kind !== "Flate") return kind;
  if (bits === 16 && kind !== "Flate") return "not 8 bits";
  const [width, height] = [numberEntry(dict, "Width")!, numberEntry(dict, "Height")!];
  return { width, height, comps, bits: bits as 8 | 16, kind, palette };
}

export function colourReason(isPalette: boolean): Reason {
  return isPalette ? "indexed colours (kept as they are)" : "colour space other than RGB or grey";
}

/** The components of a plain colour space; null for any other. */
export function componentsOf({ context }: PDFDict, stored: PDFObject | undefined): 1 | 3 | null {
  const space = context.lookup(stored);
  if (space instanceof PDFName) {
    const name = space.decodeText();
    if (name === "DeviceRGB" || name === "RGB") return 3;
    return name === "DeviceGray" || name === "G" ? 1 : null;
  }
  if (!(space instanceof PDFArray) || space.size() < 2 || space.lookup(0) !== PDFName.of("ICCBased")) return null;
  const profile = space.lookup(1);
  const comps = profile instanceof PDFStream ? numberEntry(profile.dict, "N") : null;
  return comps === 1 || comps === 3 ? comps : null;
}

function isIndexed({ context }: PDFDict, stored: PDFObject | undefined): boolean {
  const space = context.lookup(stored);
  return space instanceof PDFArray && ["/Indexed", "/I"].includes(String(space.lookup(0)));
}

function paletteOf(dict: PDFDict, stored: PDFObject | undefined): Palette | null {
  const space = dict.context.lookup(stored);
  if (!isIndexed(dict, stored) || !(space instanceof PDFArray) || space.size() < 4) return null;
  const base = space.get(1);
  const comps = componentsOf(dict, base);
  const high = Number(String(space.lookup(2)));
  const colours = pictureBytes(space.lookup(3));
  const isWhole = comps && high >= 0 && high <= 255 && colours && colours.length >= (high + 1) * comps;
  return isWhole ? { base, colours: colours.subarray(0, (high + 1) * comps) } : null;
}

/** The bytes of a string or of a stream. */
export function pictureBytes(value: PDFObject | undefined): Uint8Array | null {
  if (value instanceof PDFString || value instanceof PDFHexString) return value.asBytes();
  return value instanceof PDFStream ? decodedStreamBytes(value, MAX_PALETTE_BYTES) : null;
}

const OWN_FORMATS = ["JBIG2Decode", "CCITTFaxDecode", "JPXDecode", "CCF"];

export function kindOf(filters: readonly string[]): PictureKind | Reason {
  if (filters.length === 0) return "uncompressed";
  if (filters.length === 1 && filters[0] === "DCTDecode") return "JPEG";
  if (filters.length === 1 && filters[0] === "FlateDecode") return "Flate";
  const names = filters.join("+");
  const isOwnFormat = filters.some((filter) => OWN_FORMATS.includes(filter));
  return isOwnFormat ? `${names} cannot be recompressed here` : `filter ${names}`;
}

/** The parameters of a stream's first filter. */
export function decodeParameters(dict: PDFDict): PDFDict | null {
  const stored = entryOf(dict, "DecodeParms");
  const first = stored instanceof PDFArray && stored.size() > 0 ? stored.lookup(0) : stored;
  return first instanceof PDFDict ? first : null;
}

/** What a JPEG's parameters say of its colours; nothing where the picture itself tells. */
export function jpegTransform(dict: PDFDict): boolean | undefined {
  const transform = decodeParameters(dict);
  const value = transform && numberEntry(transform, "ColorTransform");
  return value === null ? undefined : value !== 0;
}
