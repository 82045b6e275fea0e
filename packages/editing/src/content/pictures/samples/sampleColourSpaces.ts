/*
 * Reads the colour spaces of pictures for two purposes. One is the layout of the samples, which
 * gets an answer even for a space that can't be read; the other is a way to red, green and blue,
 * which is null where none is found. Both ask plainColoursOf first and look into the array form
 * only when that finds nothing. A converter found this way is applied by toRgb, which takes tints
 * through their alternate space.
 */
import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { colourFromPdf } from "@quorvel/core/geometry/colour";
import { PDFArray, type PDFDocument, PDFName, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { type PdfFunction, readPdfFunction } from "../../../pages/content/functions/pdfFunctions";
import { pictureBytes } from "../../../pages/content/pictures/pictureFacts";
import { type PlainColours, plainColoursOf } from "../../../pages/content/pictures/plainColours";
import { resolvedItems, resolveNumber, resolveObject } from "../../../pages/frame/resolvedValues";

export type PlainConverter =
  | { readonly n: 1; readonly kind: "gray" }
  | { readonly n: 3; readonly kind: "rgb" }
  | { readonly n: 4; readonly kind: "cmyk" };

/** How the components of a colour become red, green and blue. */
export type SampleConverter =
  | PlainConverter
  | {
      readonly n: number;
      readonly kind: "tint";
      /**
       * The alternate is a plain space by type, so toRgb calls itself once at most.
       */
      readonly tint: { readonly fn: PdfFunction; readonly alt: PlainConverter };
    };

export interface PaletteColours {
  readonly base: SampleConverter;
  /** The highest entry that a sample may name. */
  readonly hival: number;
  /**
   * Entries follow one another without gaps, with a byte for each component of the base.
   */
  readonly palette: Uint8Array;
}

export type PictureColour = { readonly plain: SampleConverter } | { readonly indexed: PaletteColours };

/** What a colour space means for how samples are stored. `keep` is one whose samples are only handed on. */
export interface SampleColourSpace {
  readonly n: number;
  readonly kind: "DeviceGray" | "DeviceRGB" | "DeviceCMYK" | "keep";
  readonly indexed: boolean;
}

/**
 * A DeviceN space with more names than this gets no converter.
 */
const MAX_COLORANTS = 32;

const CONVERTERS: Readonly<Record<PlainColours, PlainConverter>> = {
  gray: { n: 1, kind: "gray" },
  rgb: { n: 3, kind: "rgb" },
  cmyk: { n: 4, kind: "cmyk" },
};

const LAYOUT_KINDS = { gray: "DeviceGray", rgb: "DeviceRGB", cmyk: "DeviceCMYK" } as const;

interface ReadSpace {
  readonly family: string;
  /** Empty for a space that is a name alone. */
  readonly items: readonly PDFObject[];
}

/**
 * Brings both ways of writing a space to one form: a name alone, or an array that starts with its
 * family name. Anything else gives null. In an array the family stays at index 0 of the items, so
 * its parameters start at 1.
 */
function readSpace(document: PDFDocument, value: PDFObject | undefined): ReadSpace | null {
  const space = resolveObject(document, value);
  if (space instanceof PDFName) return { family: space.decodeText(), items: [] };
  const items = space instanceof PDFArray ? resolvedItems(document, space) : [];
  const [family] = items;
  return family instanceof PDFName ? { family: family.decodeText(), items } : null;
}

const isPaletteFamily = (family: string) => family === "Indexed" || family === "I";

export function sampleColourSpaceOf(document: PDFDocument, colourSpace: PDFObject | undefined): SampleColourSpace {
  const plain = plainColoursOf(document.context, colourSpace);
  if (plain) return { n: CONVERTERS[plain].n, kind: LAYOUT_KINDS[plain], indexed: false };
  const { family, items } = readSpace(document, colourSpace) ?? { family: "", items: [] };
  const kept = (n: number, indexed = false): SampleColourSpace => ({ n, kind: "keep", indexed });
  // A name that isn't plain and a value that can't be read both end here, and count as three
  // components.
  if (items.length === 0) return kept(3);
  if (isPaletteFamily(family)) return kept(1, true);
  if (family === "Separation") return kept(1);
  // DeviceN stores one sample for each name in its list, so [/Cyan /Spot] means two to a pixel.
  if (family === "DeviceN") return kept(items[1] instanceof PDFArray ? items[1].size() : 1);
  if (family !== "ICCBased") return kept(3);
  const [, profile] = items;
  const n = profile instanceof PDFStream ? numberEntry(profile.dict, "N") : null;
  return { n: n ?? 3, kind: "DeviceRGB", indexed: false };
}

/** Null for palettes, patterns and spaces that aren't read here. */
export function colourConverterOf(document: PDFDocument, colourSpace: PDFObject | undefined): SampleConverter | null {
  const plain = plainColoursOf(document.context, colourSpace);
  if (plain) return CONVERTERS[plain];
  const space = readSpace(document, colourSpace);
  return space && isTintFamily(space.family) ? tintConverter(document, space) : null;
}

const isTintFamily = (family: string) => family === "Separation" || family === "DeviceN";

function tintConverter(document: PDFDocument, { family, items }: ReadSpace): SampleConverter | null {
  const [, names, alternate, transform] = items;
  const n = family === "Separation" ? 1 : names instanceof PDFArray ? names.size() : 0;
  // Refusing a tint as alternate before the call below also stops the recursion, which a space
  // naming itself as its alternate would otherwise keep going. The count is 0, and refused, when a
  // DeviceN space has no array of names.
  if (n < 1 || n > MAX_COLORANTS || isTintSpace(document, alternate)) return null;
  const alt = colourConverterOf(document, alternate);
  const fn = readPdfFunction(document, transform);
  // The test of the kind narrows the alternate to a plain converter, as the type asks.
  return fn && alt && alt.kind !== "tint" ? { n, kind: "tint", tint: { fn, alt } } : null;
}

export function isTintSpace(document: PDFDocument, colourSpace: PDFObject | undefined): boolean {
  const space = readSpace(document, colourSpace);
  return space !== null && space.items.length > 0 && isTintFamily(space.family);
}

/**
 * Palettes are tried only after colourConverterOf has found nothing. Their base goes through that
 * same function, which gives null for a palette, so one palette can't rest on another.
 */
export function pictureColourOf(document: PDFDocument, colourSpace: PDFObject | undefined): PictureColour | null {
  const plain = colourConverterOf(document, colourSpace);
  if (plain) return { plain };
  const space = readSpace(document, colourSpace);
  if (!space || space.items.length === 0 || !isPaletteFamily(space.family)) return null;
  const base = colourConverterOf(document, space.items[1]);
  const highest = resolveNumber(document, space.items[2]);
  const palette = pictureBytes(space.items[3]);
  // Written as a negated range so that NaN is refused too.
  if (!base || highest === undefined || !(highest >= 0 && highest <= 255)) return null;
  // One whole entry is enough here; paletteReader limits the count to what the bytes hold.
  return palette && palette.length >= base.n ? { indexed: { base, hival: Math.floor(highest), palette } } : null;
}

/**
 * True for a DeviceN space of four colorants as well as for CMYK, but false for a palette, even
 * over a CMYK base, because its pixels store one sample.
 */
export function isFourComponentSpace(document: PDFDocument, colourSpace: PDFObject | undefined): boolean {
  const colour = pictureColourOf(document, colourSpace);
  return colour !== null && "plain" in colour && colour.plain.n === 4;
}

/** Components run from 0 to 1, what comes out from 0 to 255. */
export function toRgb(converter: SampleConverter, components: readonly number[]): [number, number, number] {
  if (converter.kind === "tint") return toRgb(converter.tint.alt, converter.tint.fn(components));
  // colourFromPdf is given nothing but the numbers, so their count has to match the space. A tint
  // function that returns two values for an RGB alternate gets 0 as the third, and surplus values
  // are dropped.
  const { r, g, b } = colourFromPdf(Array.from({ length: converter.n }, (_, index) => components[index] ?? 0));
  return [r, g, b];
}
