/*
 * Judges one picture at a time and, given a converter, replaces its red, green and blue by inks of
 * eight bits. `convert` settles masks, other colours and palettes early; pictures that store their
 * colours directly go through `#obstacle` and then `#convertPixels`. The count of pixels and the
 * table of known inks carry over from picture to picture, so one instance has to serve the whole
 * document. Without a converter the checks are the same, but pixels aren't decoded, so a picture
 * reported as "rgb" can still fail later.
 */
import { entryOf, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFDocument, PDFName, type PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { decodeJpeg } from "../../content/pictures/jpeg";
import { jpegTransform } from "../../content/pictures/pictureFacts";
import { withContent } from "../../content/rewriting/rewriteContent";
import { decodedStreamBytes, filtersOf } from "../../content/streams/storedStreams";
import type { InkConverter } from "../colour-profiles/pressProfile";
import { colourClass, inkByte, inkPalette, isPalette } from "./colourClasses";

/**
 * The limit itself is allowed: 6000 by 6000 pixels just pass.
 */
const MAX_PIXELS = 36_000_000;
const MAX_ALL_PIXELS = 120_000_000;
/**
 * Bounds the memory of the table. Colours beyond it are still converted, but computed again at
 * every pixel.
 */
const MAX_KNOWN_COLOURS = 500_000;

const [COLOUR_SPACE, INTENT] = [PDFName.of("ColorSpace"), PDFName.of("Intent")];

/** Converts the pictures of a document one after the other, within limits that they share. */
export class PictureConverter {
  #pixels = 0;
  readonly #knownInks = new Map<number, readonly number[]>();

  constructor(
    private readonly document: PDFDocument,
    private readonly converter: InkConverter | null,
  ) {}

  /** "none" for a picture without red, green and blue, "rgb" for one that is or could be converted, else why it can't be. */
  convert(ref: PDFRef, picture: PDFStream): "none" | "rgb" | { readonly reason: string } {
    const { context } = this.document;
    const { dict } = picture;
    // A stencil has no colours of its own; it is painted in the colour that is in force.
    if (entryOf(dict, "ImageMask")?.toString() === "true") return "none";
    const space = dict.get(COLOUR_SPACE);
    const filters = filtersOf(dict);
    if (space === undefined && filters.includes("JPXDecode"))
      return { reason: "its colours are told only by its own data" };
    const colours = colourClass(context, space);
    if (colours !== "rgb") {
      // Grey that is written as a list, such as one with a profile, becomes plain grey without
      // touching the pixels. A palette is left out because its pixels are indexes and not shades.
      const isList = !(context.lookup(space) instanceof PDFName) && !isPalette(context, space);
      if (this.converter && colours === "gray" && isList) dict.set(COLOUR_SPACE, PDFName.of("DeviceGray"));
      return "none";
    }
    if (isPalette(context, space)) {
      // The pixels stay as they are, since they are indexes into the new table, and so no pixel
      // limit applies. Without a converter the call still tells whether the palette can be read.
      const palette = inkPalette(context, space, this.converter);
      if (!palette) return { reason: "an indexed palette that cannot be read" };
      if (this.converter) dict.set(COLOUR_SPACE, palette);
      return "rgb";
    }
    const reason = this.#obstacle(picture, filters);
    if (reason) return { reason };
    return this.converter ? this.#convertPixels(ref, picture, filters, this.converter) : "rgb";
  }

  /**
   * Gives the first reason against converting. It adds to the shared pixel count, so it must run
   * once for each picture.
   */
  #obstacle({ dict }: PDFStream, filters: readonly string[]): string | null {
    // A missing width or height counts as 0 and is refused below together with pictures that are
    // too large.
    const pixels = (numberEntry(dict, "Width") ?? 0) * (numberEntry(dict, "Height") ?? 0);
    if (!(pixels > 0 && pixels <= MAX_PIXELS && this.#pixels + pixels <= MAX_ALL_PIXELS)) {
      return "larger than the conversion limit";
    }
    this.#pixels += pixels;
    if (dict.has(PDFName.of("Decode"))) return "has a Decode array";
    const softMask = entryOf(dict, "SMask");
    const hasMatte = softMask instanceof PDFStream && softMask.dict.has(PDFName.of("Matte"));
    // Both hold colours of the picture as it is.
    if (hasMatte || (dict.has(PDFName.of("Mask")) && !(entryOf(dict, "Mask") instanceof PDFStream))) {
      return "is masked by its colours";
    }
    // At most one filter is accepted, so FlateDecode followed by DCTDecode is refused even though
    // each alone would pass.
    const isConverted =
      filters.length === 0 || (filters.length === 1 && /^(?:DCT|Flate)Decode$|^DCT$|^Fl$/.test(filters[0]));
    if (!isConverted) return `filter ${filters.join(",") || "unknown"} is not converted`;
    // `#convertPixels` reads one byte for each component. The entry isn't asked for in a JPEG,
    // whose data tells its own depth.
    const isEightBit = isJpeg(filters) || numberEntry(dict, "BitsPerComponent") === 8;
    return isEightBit ? null : "not 8 bits per colour";
  }

  #convertPixels(
    ref: PDFRef,
    picture: PDFStream,
    filters: readonly string[],
    converter: InkConverter,
  ): "rgb" | { readonly reason: string } {
    const [width, height] = [numberEntry(picture.dict, "Width")!, numberEntry(picture.dict, "Height")!];
    const length = 3 * width * height;
    const pixels = isJpeg(filters)
      ? jpegPixels(picture, width, height)
      : decodedStreamBytes(picture, length + height + 1024);
    // Too few bytes are refused, while bytes beyond the last pixel are ignored.
    if (!pixels || pixels.length < length) return { reason: "could not be decoded" };
    const inks = new Uint8Array(4 * width * height);
    // Three bytes in give four bytes out, so the pixel at 3 is written to 4 and the one at 6 to 8.
    for (let from = 0, to = 0; from < length; from += 3, to += 4) {
      inks.set(this.#inksOf(pixels[from], pixels[from + 1], pixels[from + 2], converter), to);
    }
    const stream = withContent(this.document, picture, inks);
    stream.dict.set(COLOUR_SPACE, PDFName.of("DeviceCMYK"));
    // Set even when it seems to be there, because a JPEG gets this far without its entry being
    // checked.
    stream.dict.set(PDFName.of("BitsPerComponent"), this.document.context.obj(8));
    stream.dict.delete(INTENT);
    // The new stream takes over the old reference, so whatever draws the picture needs no change.
    this.document.context.assign(ref, stream);
    return "rgb";
  }

  #inksOf(red: number, green: number, blue: number, converter: InkConverter): readonly number[] {
    // Packs the three bytes into one number: 255, 128, 0 gives 16744448.
    const key = (red << 16) | (green << 8) | blue;
    const known = this.#knownInks.get(key);
    if (known) return known;
    const inks = converter.rgbToCmyk(red / 255, green / 255, blue / 255).map(inkByte);
    if (this.#knownInks.size < MAX_KNOWN_COLOURS) this.#knownInks.set(key, inks);
    return inks;
  }
}

const isJpeg = (filters: readonly string[]) => filters[0]?.startsWith("DCT") ?? false;

/**
 * The size in the JPEG must match the dictionary, from which the caller works out how many bytes
 * to expect.
 */
function jpegPixels(picture: PDFStream, width: number, height: number): Uint8Array | null {
  const decoded = decodeJpeg(picture.getContents(), jpegTransform(picture.dict));
  return decoded?.width === width && decoded.height === height ? decoded.data : null;
}
