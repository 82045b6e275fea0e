/*
 * Reads pictures of a PDF into a checked form and writes them as PostScript image commands.
 * `readPsImage` turns a stream into a `PsImage` or refuses it, and `inlineImageStream` gives
 * images within the content the same form of a stream. `writeImage` puts the dictionary and the
 * encoded samples into the page's program. `needsNewerLevel` later searches that text for strings
 * that `writeImage` and `imageDict` wrote, so those have to change together.
 */
import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { hexText } from "@quorvel/core/hexText";
import { frameSize, jpegSegments, jpegSize } from "@quorvel/core/pictures/jpegSegments";
import { type JpegFrame, jpegFrameOf } from "@quorvel/editing/content/pictures/samples/decodedPicture";
import { pictureColourOf } from "@quorvel/editing/content/pictures/samples/sampleColourSpaces";
import {
  type DictOperand,
  isArrayOperand,
  isDictOperand,
  isNameOperand,
  isStringOperand,
  type Operand,
} from "@quorvel/editing/content/stream/operations/contentOp";
import { jpegTransform } from "@quorvel/editing/pages/content/pictures/pictureFacts";
import { filtersOf } from "@quorvel/editing/pages/content/streams/storedStreams";
import { REFUSED_FILTERS, readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import { lookupEntry, resolvedNumbers } from "@quorvel/editing/pages/frame/resolvedValues";
import {
  PDFArray,
  PDFBool,
  type PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  PDFNull,
  PDFNumber,
  type PDFObject,
  PDFRawStream,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { ascii85, runLengthEncode } from "../pictures/encoders";
import { type PageProgram, psNumbers } from "./pageProgram";
import { refuseVector, VECTOR_LIMITS } from "./vectorLimits";

/**
 * Shared by pictures and their masks. It doesn't hold the bits of a sample: a picture has its own
 * number, while a mask is written with one.
 */
interface SampleRows {
  readonly width: number;
  readonly height: number;
  /**
   * Two numbers for each component: what its lowest and its highest sample stand for.
   */
  readonly decode: readonly number[];
  /** Rows begin with whole bytes. */
  readonly data: Uint8Array;
}

/** What isn't painted of a picture: pixels of a mask, or ranges of colours. */
type Cutout =
  ({ readonly kind: "mask" } & SampleRows) | { readonly kind: "colours"; readonly ranges: readonly number[] };

/** A picture in the form in which PostScript takes it. */
export interface PsImage extends SampleRows {
  /**
   * Bits of one component, not of a pixel: 1, 2, 4 or 8.
   */
  readonly bits: number;
  /** As PostScript; empty for a mask, which is drawn in the fill colour. */
  readonly space: string;
  readonly isMask: boolean;
  /** The parameters of its decoder where `data` is a JPEG file. */
  readonly jpeg: string | null;
  /** Whether that file holds the picture in several passes. */
  readonly isProgressive?: boolean;
  /**
   * Null where the whole picture is painted.
   */
  readonly cutout: Cutout | null;
}

/**
 * There is no entry for the kind "tint", so `colourOf` has to refuse it before each lookup.
 */
const DEVICE_SPACES = { gray: "/DeviceGray", rgb: "/DeviceRGB", cmyk: "/DeviceCMYK" } as const;
const MAX_DECODE = 1_000_000;
/** Data may have a byte more in each row, and something behind it. */
const DECODING_SLACK = 1024;

/** Finds a colour space that the page names. */
export type ColourSpaceLookup = (name: string) => PDFObject | undefined;

/** Refuses, with a reason, what PostScript has no form for. */
export function readPsImage(document: PDFDocument, stream: PDFStream, lookup: ColourSpaceLookup): PsImage {
  const { dict } = stream;
  if (dict.has(PDFName.of("OC"))) refuseVector("a layer (optional content) image");
  const size = sizeOf(dict) ?? refuseVector("an image of an unreasonable size");
  const filters = filtersOf(dict);
  // This entry in the list stands for a filter that couldn't be read, so nothing can be said of
  // the data behind it.
  if (filters.includes("?")) refuseVector("an image with unreadable filters");
  const isMask = isMaskDict(dict);
  // A mask has one bit whatever its dictionary says. Other images without the entry count as
  // having 8.
  const bits = isMask ? 1 : (numberEntry(dict, "BitsPerComponent") ?? 8);
  if (![1, 2, 4, 8].includes(bits)) refuseVector(`an image of ${bits} bits`);
  const colour = isMask ? { space: "", components: 1, highest: 1 } : colourOf(document, dict, lookup, bits);
  const decode = decodeOf(document, dict, colour);
  const cutout = cutoutOf(document, dict, isMask, colour.components);
  const image = { ...size, bits, space: colour.space, isMask, decode, cutout };
  // Just a lone DCTDecode is passed on as a file. In a chain with other filters it goes on to the
  // checks below.
  if (filters.length === 1 && filters[0] === "DCTDecode") {
    // Masks, indexed colours and CMYK give null here, which `readJpeg` answers with a refusal.
    const isPlain = !isMask && bits === 8 && (colour.space === "/DeviceGray" || colour.space === "/DeviceRGB");
    return { ...image, ...readJpeg(isPlain ? stream : null, { ...size, components: colour.components }) };
  }
  const refused = filters.find((filter) => REFUSED_FILTERS.includes(filter));
  if (refused) refuseVector(`an image in the ${refused} format`);
  // Each row is filled up to whole bytes before the rows are counted: 3 pixels of RGB with 1 bit
  // are 9 bits, so 2 bytes a row, and 4 such rows make 8.
  const length = Math.ceil((size.width * colour.components * bits) / 8) * size.height;
  // Worked out from the dictionary alone, so that a huge picture is refused before its data are
  // decoded.
  if (length > VECTOR_LIMITS.imageBytes) refuseVector("an image with too many pixels");
  const data = readStreamBytes(stream, length + size.height + DECODING_SLACK);
  if (!data) refuseVector("an image that cannot be decoded");
  if (data.length < length) refuseVector("an image with too little data");
  // What stands behind the last row is cut off, as the data must have just the length that the
  // dictionary announces.
  return { ...image, jpeg: null, data: data.subarray(0, length) };
}

/**
 * Null if a side is missing, zero, broken or above the limit. A missing side reads as 0 and fails
 * the lower bound.
 */
function sizeOf(dict: PDFDict): { readonly width: number; readonly height: number } | null {
  const [width, height] = [numberEntry(dict, "Width") ?? 0, numberEntry(dict, "Height") ?? 0];
  const isSound = [width, height].every(
    (side) => Number.isInteger(side) && side >= 1 && side <= VECTOR_LIMITS.imageSide,
  );
  return isSound ? { width, height } : null;
}

/**
 * Compared with the one object for true, so a missing entry or one of another type counts as no
 * mask.
 */
function isMaskDict(dict: PDFDict): boolean {
  return lookupEntry(dict, "ImageMask") === PDFBool.True;
}

interface ImageColour {
  readonly space: string;
  /**
   * Samples stored for each pixel: 1 for an indexed image, however many its palette has.
   */
  readonly components: number;
  /** What the highest sample stands for. */
  readonly highest: number;
}

function colourOf(document: PDFDocument, dict: PDFDict, lookup: ColourSpaceLookup, bits: number): ImageColour {
  const stored = lookupEntry(dict, "ColorSpace");
  // The page's own names come first. A name that the lookup doesn't know is passed on as it is.
  const named = stored instanceof PDFName ? lookup(stored.decodeText()) : undefined;
  const colour = pictureColourOf(document, named ?? stored);
  if (!colour) refuseVector("an image in a colour space this writer cannot map");
  if ("plain" in colour) {
    const { kind, n } = colour.plain;
    if (kind === "tint") refuseVector("an image in a colour space this writer cannot map");
    return { space: DEVICE_SPACES[kind], components: n, highest: 1 };
  }
  const { base, hival, palette } = colour.indexed;
  if (base.kind === "tint") refuseVector("an indexed colour space this writer cannot map");
  // A palette with `hival` 3 over RGB has 4 colours of 3 bytes, so 12 bytes. A longer one is cut
  // to that, a shorter one refused.
  const length = (hival + 1) * base.n;
  if (palette.length < length) refuseVector("an indexed image with a short palette");
  const space = `[/Indexed ${DEVICE_SPACES[base.kind]} ${hival} <${hexText(palette.subarray(0, length))}>]`;
  // Samples of an indexed image are places in the palette. With 4 bits this gives 15, and the
  // decode array [0 15] leaves each sample as it is.
  return { space, components: 1, highest: 2 ** bits - 1 };
}

function decodeOf(document: PDFDocument, dict: PDFDict, { components, highest }: ImageColour): readonly number[] {
  const stored = resolvedNumbers(document, lookupEntry(dict, "Decode"));
  // An array of the wrong length is passed over like a missing one. The default for RGB is [0 1 0
  // 1 0 1].
  const decode =
    stored.length === 2 * components ? stored : Array.from({ length: components }, () => [0, highest]).flat();
  // The comparison is negated so that NaN fails it too.
  if (decode.some((value) => !(Math.abs(value) <= MAX_DECODE)))
    refuseVector("an image with a decode array out of range");
  return decode;
}

/**
 * A soft mask wins where a picture has both kinds. A picture that is a mask itself may have
 * neither.
 */
function cutoutOf(document: PDFDocument, dict: PDFDict, isMask: boolean, components: number): Cutout | null {
  const [soft, mask] = [lookupEntry(dict, "SMask"), lookupEntry(dict, "Mask")];
  if (!soft && !mask) return null;
  if (isMask) refuseVector("an image with a mask");
  if (soft) return { kind: "mask", ...readSoftMask(soft) };
  if (mask instanceof PDFStream) return { kind: "mask", ...readStencil(document, mask) };
  if (!(mask instanceof PDFArray)) refuseVector("an image with a mask this writer cannot read");
  // A lowest and a highest sample for each component; a pixel is left out if all its samples lie
  // within them. For RGB, [0 0 255 255 0 0] leaves out pure green.
  const ranges = resolvedNumbers(document, mask);
  const isSound = ranges.every((value) => Number.isInteger(value) && value >= 0 && value <= 255);
  if (!isSound || ranges.length !== 2 * components)
    refuseVector("an image with a colour-key mask this writer cannot read");
  return { kind: "colours", ranges };
}

/** Masks have their data as one string. */
function maskBytes(stream: PDFStream, length: number, packed: number, kind: string): Uint8Array {
  // `length` counts the bytes to read, `packed` those that end up in the string. A soft mask of 16
  // by 1 has 16 and 2; for a stencil they are the same.
  if (packed > VECTOR_LIMITS.stringBytes) refuseVector("a mask too large for a PostScript string");
  // The height isn't known here, so the room for one more byte in each row is taken for the
  // tallest mask allowed.
  const data = readStreamBytes(stream, length + VECTOR_LIMITS.imageSide + DECODING_SLACK);
  if (!data || data.length < length) refuseVector(`${kind} with too little data`);
  return data.subarray(0, length);
}

/**
 * A stream with no filters passes, as there is nothing in the list to fail.
 */
function isReadable(dict: PDFDict): boolean {
  return filtersOf(dict).every((filter) => filter !== "?" && !REFUSED_FILTERS.includes(filter));
}

function readStencil(document: PDFDocument, stream: PDFStream): SampleRows {
  const { dict } = stream;
  const size = sizeOf(dict);
  if (!size || !isMaskDict(dict) || !isReadable(dict)) refuseVector("a stencil mask this writer cannot read");
  const length = Math.ceil(size.width / 8) * size.height;
  // A stencil paints where its sample decodes to 0 and cuts where it decodes to 1. The array [1 0]
  // turns that round; a missing one leaves it.
  const isInverted = resolvedNumbers(document, lookupEntry(dict, "Decode"))[0] === 1;
  return {
    ...size,
    decode: isInverted ? [1, 0] : [0, 1],
    data: maskBytes(stream, length, length, "a stencil mask"),
  };
}

/** Only one that shows each pixel whole or not at all. */
function readSoftMask(stream: PDFObject): SampleRows {
  // Anything but a stream becomes null and is refused below, which is what the cast further down
  // relies on.
  const dict = stream instanceof PDFStream ? stream.dict : null;
  const size = dict && sizeOf(dict);
  // Decode would change what 0 and 255 stand for, and Matte means colours already blended with a
  // backdrop. The packing below looks at the stored bytes alone.
  const isPlain =
    dict &&
    numberEntry(dict, "BitsPerComponent") === 8 &&
    isReadable(dict) &&
    !dict.has(PDFName.of("Decode")) &&
    !dict.has(PDFName.of("Matte"));
  if (!size || !isPlain) refuseVector("a soft mask this writer cannot read");
  const { width, height } = size;
  const rowBytes = Math.ceil(width / 8);
  const alpha = maskBytes(stream as PDFStream, width * height, rowBytes * height, "a soft mask");
  // One bit for each pixel can't hold anything between hidden and shown.
  if (alpha.some((value) => value !== 0 && value !== 255)) refuseVector("a soft mask with partly transparent pixels");
  const data = new Uint8Array(rowBytes * height);
  for (let y = 0; y < height; y++) {
    // A set bit cuts its pixel out; shown pixels keep the 0 that the new array starts with. The
    // first pixel of a byte is its highest bit: x = 10 sets 128 >> 2 = 32 in byte 1 of its row.
    for (let x = 0; x < width; x++) if (alpha[y * width + x] === 0) data[y * rowBytes + (x >> 3)] |= 128 >> (x & 7);
  }
  return { ...size, decode: [0, 1], data };
}

/**
 * The JPEG marker that begins a progressive frame.
 */
const PROGRESSIVE_FRAME = 0xc2;

/**
 * What the dictionary says of the picture, to be held against the file's own header.
 */
interface JpegNeeds extends Pick<JpegFrame, "components"> {
  readonly width: number;
  readonly height: number;
}

/** JPEG files are handed on as they are. A printer reads them to their own end, so they must be what is said of them. */
function readJpeg(stream: PDFStream | null, { width, height, components }: JpegNeeds) {
  const data = stream?.getContents();
  if (!stream || !data) refuseVector("a JPEG this writer cannot pass through");
  const size = jpegSize(data);
  if (!size || data.length > VECTOR_LIMITS.imageBytes) refuseVector("a JPEG that cannot be read");
  const isAsSaid = size.width === width && size.height === height && jpegFrameOf(data)?.components === components;
  if (!isAsSaid) refuseVector("a JPEG this writer cannot pass through");
  // The text ends with a space because `writeImage` puts the filter's name right behind it. With
  // no transform known the decoder gets no parameters and keeps its own default.
  const transform = jpegTransform(stream.dict);
  return {
    data,
    jpeg: transform === undefined ? "" : `<< /ColorTransform ${Number(transform)} >> `,
    isProgressive: isProgressiveJpeg(data),
  };
}

/**
 * The first segment that `frameSize` accepts as a frame decides.
 */
function isProgressiveJpeg(data: Uint8Array): boolean {
  for (const segment of jpegSegments(data)) {
    if (frameSize(data, segment)) return segment.marker === PROGRESSIVE_FRAME;
  }
  return false;
}

/**
 * Short keys of inline images. Keys that aren't here, full ones among them, are kept as they
 * stand.
 */
const INLINE_KEYS: Readonly<Record<string, string>> = {
  BPC: "BitsPerComponent",
  CS: "ColorSpace",
  D: "Decode",
  DP: "DecodeParms",
  F: "Filter",
  H: "Height",
  IM: "ImageMask",
  I: "Interpolate",
  W: "Width",
  L: "Length",
};

/**
 * Kept apart from the keys since the same letter differs by place: `I` is Interpolate as a key and
 * Indexed as a value.
 */
const INLINE_NAMES: Readonly<Record<string, string>> = {
  G: "DeviceGray",
  RGB: "DeviceRGB",
  CMYK: "DeviceCMYK",
  I: "Indexed",
  AHx: "ASCIIHexDecode",
  A85: "ASCII85Decode",
  LZW: "LZWDecode",
  Fl: "FlateDecode",
  RL: "RunLengthDecode",
  CCF: "CCITTFaxDecode",
  DCT: "DCTDecode",
};

const MAX_INLINE_DEPTH = 6;
const MAX_INLINE_ITEMS = 1024;

/** An image that stands within the content, as if it were one of its own. */
export function inlineImageStream(document: PDFDocument, { entries }: DictOperand, data: Uint8Array): PDFStream {
  const dict = document.context.obj({});
  // Values start at depth 1, so arrays and dictionaries can be nested while the depth stays within
  // the limit.
  for (const [key, value] of entries) dict.set(PDFName.of(INLINE_KEYS[key] ?? key), objectOf(document, value, 1));
  return PDFRawStream.of(dict, data);
}

function objectOf(document: PDFDocument, value: Operand, depth: number): PDFObject {
  const { context } = document;
  if (depth > MAX_INLINE_DEPTH) refuseVector("an inline image that cannot be read");
  if (isNameOperand(value)) return PDFName.of(INLINE_NAMES[value.name] ?? value.name);
  if (isArrayOperand(value)) {
    if (value.length > MAX_INLINE_ITEMS) refuseVector("an inline image that cannot be read");
    return context.obj(value.map((item) => objectOf(document, item, depth + 1)));
  }
  if (isDictOperand(value)) {
    const dict = context.obj({});
    // Short keys belong to the image's own dictionary, so those of nested ones, such as decode
    // parameters, aren't replaced.
    for (const [key, item] of value.entries) dict.set(PDFName.of(key), objectOf(document, item, depth + 1));
    return dict;
  }
  if (isStringOperand(value)) return PDFHexString.of(hexText(value.bytes));
  if (typeof value === "number") return PDFNumber.of(value);
  if (value === null) return PDFNull;
  return value ? PDFBool.True : PDFBool.False;
}

/**
 * A comment to PostScript, which skips it; it is there for `needsNewerLevel` to find.
 */
const PROGRESSIVE_MARK = "% progressive";

/** Draws an image into the unit square. Its data follow the command that reads them. */
export function writeImage(program: PageProgram, image: PsImage): void {
  const { data, jpeg, space, isMask, cutout } = image;
  // Counted before anything is encoded, so a page with too much data is refused without that work.
  program.countImageBytes(data.length + (cutout?.kind === "mask" ? cutout.data.length : 0));
  if (image.isProgressive) program.write(PROGRESSIVE_MARK);
  // The matching grestore takes back the colour space set here, so the colour that the content
  // writer remembers stays the one in force.
  program.write("gsave");
  if (!isMask) program.write(`${space} setcolorspace`);
  const filter = jpeg === null ? "/RunLengthDecode" : `${jpeg}/DCTDecode`;
  const entries = `${layoutOf(image, image.bits)} /DataSource QV_src ${filter} filter`;
  // Decoders stop where they have all pixels: what is left of the data would be taken for commands.
  program.write("{ /QV_src currentfile /ASCII85Decode filter def");
  // PostScript reads the whole procedure before `exec` runs it, so `currentfile` then stands at
  // the data on the next line. `flushfile` reads on to the end of the ASCII85 text.
  program.write(`${imageDict(entries, cutout)} ${isMask ? "imagemask" : "image"} QV_src flushfile } exec`);
  // Encoded in the reverse of the order in which the printer decodes: run lengths first, ASCII85
  // around them. A JPEG file is packed already and gets ASCII85 alone.
  program.write(latin1Text(ascii85(jpeg === null ? runLengthEncode(data) : data)));
  program.write("grestore");
}

function layoutOf({ width, height, decode }: SampleRows, bits: number): string {
  const size = `/Width ${width} /Height ${height} /BitsPerComponent ${bits} /Decode [${psNumbers(decode)}]`;
  // Rows come from the top while y grows upwards, so the matrix turns y round. For 2 by 1 it is [2
  // 0 0 -1 0 1], which takes the corner (0, 1) to the first sample.
  return `${size} /ImageMatrix [${width} 0 0 -${height} 0 ${height}]`;
}

/**
 * Type 1 is a plain picture, type 4 leaves out colours and type 3 has a mask. Interleave type 3
 * gives the mask a source of its own, here a string in the dictionary, so the page's data hold the
 * picture alone.
 */
function imageDict(entries: string, cutout: Cutout | null): string {
  if (!cutout) return `<< /ImageType 1 ${entries} >>`;
  if (cutout.kind === "colours") return `<< /ImageType 4 ${entries} /MaskColor [${cutout.ranges.join(" ")}] >>`;
  const mask = `<< /ImageType 1 ${layoutOf(cutout, 1)} /DataSource <${hexText(cutout.data)}> >>`;
  return `<< /ImageType 3 /InterleaveType 3 /MaskDict ${mask} /DataDict << /ImageType 1 ${entries} >> >>`;
}

/** Whether a page's program holds images that printers of the older language level don't know. */
export function needsNewerLevel(program: string): boolean {
  // Both patterns depend on the exact spacing written above. The line break behind the mark is
  // there because `writeImage` goes on with gsave.
  return /<< \/ImageType [34] /.test(program) || program.includes(`${PROGRESSIVE_MARK}\n`);
}
