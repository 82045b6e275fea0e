import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { frameSize, jpegSegments, jpegSize, withoutSegments } from "@quorvel/core/pictures/jpegSegments";
import { PDFArray, PDFDict, type PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { decodeJpegStrips } from "../../../pages/content/pictures/jpegStrips";
import { jpegTransform } from "../../../pages/content/pictures/pictureFacts";
import { filtersOf } from "../../../pages/content/streams/storedStreams";
import { pictureFileIn, readStreamBytes } from "../../../pages/content/streams/streamBytes";
import { lookupEntry, resolvedNumbers } from "../../../pages/frame/resolvedValues";
import { type SampleColourSpace, sampleColourSpaceOf } from "./sampleColourSpaces";

/** What a JPEG holds, as it is stored: not turned by its EXIF data, nor converted by a colour profile. */
export interface DecodedJpeg {
  readonly width: number;
  readonly height: number;
  readonly components: number;
  /** 8 bits a sample, `components` to a pixel. */
  readonly data: Uint8Array;
}

/** A black and white scan in one of the formats that PDF takes over from fax machines and scanners. */
export interface EncodedScan {
  readonly format: "JBIG2Decode" | "CCITTFaxDecode";
  readonly bytes: Uint8Array;
  readonly width: number;
  readonly height: number;
  /** What the scans of a file share, for JBIG2. */
  readonly globals: Uint8Array | null;
  readonly parameters: FaxParameters;
}

export interface FaxParameters {
  readonly K: number;
  readonly EndOfLine: boolean;
  readonly EncodedByteAlign: boolean;
  readonly Columns: number;
  readonly Rows: number;
  readonly BlackIs1: boolean;
}

/** The decoders that the platform has. */
export interface JpegCodec {
  decodeJpeg(bytes: Uint8Array): Promise<DecodedJpeg | null>;
  /** Gives rows of 1 bit samples as PDF defines them, each row padded to whole bytes. */
  decodeScan?(scan: EncodedScan): Promise<Uint8Array | null>;
  /** For JPEG 2000. Without a number of components the picture's own are given. */
  decodeJpx?(bytes: Uint8Array, components?: number, isPalette?: boolean): Promise<DecodedJpeg | null>;
}

export interface DecodedPicture {
  readonly width: number;
  readonly height: number;
  readonly components: number;
  readonly bpc: number;
  /** Rows from the top, each padded to whole bytes. */
  readonly data: Uint8Array;
  readonly colourSpace: SampleColourSpace["kind"];
  readonly fromJpeg: boolean;
  readonly indexed: boolean;
}

const MEGABYTE = 1024 * 1024;
const USUAL_BUDGET = 64 * MEGABYTE;
const LARGEST_BUDGET = 512 * MEGABYTE;
const USUAL_FAX_COLUMNS = 1728;

/** Null for a picture that can't be decoded. Its Decode entry isn't applied: samples are as stored. */
export async function decodePicture(
  document: PDFDocument,
  stream: PDFStream,
  codec: JpegCodec | null,
): Promise<DecodedPicture | null> {
  const { dict } = stream;
  const [width, height] = [numberEntry(dict, "Width") ?? 0, numberEntry(dict, "Height") ?? 0];
  if (!(width > 0 && height > 0)) return null;
  const format = filtersOf(dict).at(-1);
  if (format === "DCTDecode") return decodeJpegPicture(stream, codec);
  if (format === "JPXDecode") return decodeJpxPicture(document, stream, codec);
  const isStencil = isStencilMask(dict);
  const layout: SampleColourSpace = isStencil
    ? { n: 1, kind: "keep", indexed: false }
    : sampleColourSpaceOf(document, lookupEntry(dict, "ColorSpace"));
  const isScan = format === "JBIG2Decode" || format === "CCITTFaxDecode";
  const bpc = isStencil || isScan ? 1 : (numberEntry(dict, "BitsPerComponent") ?? 8);
  const expected = height * (Math.ceil((width * layout.n * Math.max(1, bpc)) / 8) + 1);
  const budget = Math.max(USUAL_BUDGET, Math.min(expected, LARGEST_BUDGET));
  const data = isScan ? await decodeScan(stream, format, width, height, codec) : readStreamBytes(stream, budget);
  if (!data) return null;
  const { n: components, kind: colourSpace, indexed } = layout;
  return { width, height, components, bpc, data, colourSpace, fromJpeg: false, indexed };
}

export function isStencilMask(picture: PDFDict): boolean {
  return lookupEntry(picture, "ImageMask")?.toString() === "true";
}

async function decodeJpegPicture(stream: PDFStream, codec: JpegCodec | null): Promise<DecodedPicture | null> {
  const bytes = codec && pictureFileIn(stream);
  const jpeg = bytes && (await decodeStoredJpeg(bytes, codec, jpegTransform(stream.dict)));
  if (!jpeg || !(jpeg.width > 0 && jpeg.height > 0)) return null;
  // Decoders give grey pictures in colour as well.
  const isGray = jpeg.components === 1 || jpegFrameOf(bytes)?.components === 1;
  const data = isGray ? everyNth(jpeg.data, jpeg.components) : jpeg.data;
  const components = isGray ? 1 : jpeg.components;
  const colourSpace = isGray ? "DeviceGray" : "DeviceRGB";
  const { width, height } = jpeg;
  return { width, height, components, bpc: 8, data, colourSpace, fromJpeg: true, indexed: false };
}

/** EXIF data and colour profiles. */
const OF_NO_USE = [0xe1, 0xe2];

/** The pixels as they are stored. Browsers would turn the picture and convert its colours, and they refuse very large ones. */
async function decodeStoredJpeg(
  bytes: Uint8Array,
  codec: JpegCodec,
  isTransformed: boolean | undefined,
): Promise<DecodedJpeg | null> {
  const plain = withoutSegments(bytes, ({ marker }) => OF_NO_USE.includes(marker));
  const decoded = await codec.decodeJpeg(plain).catch(() => null);
  return decoded ?? decodeInStrips(plain, isTransformed);
}

function decodeInStrips(bytes: Uint8Array, isTransformed: boolean | undefined): DecodedJpeg | null {
  const components = jpegFrameOf(bytes)?.components;
  const { width, height } = jpegSize(bytes) ?? { width: 0, height: 0 };
  const isOffered = components === 1 || components === 3;
  if (!isOffered || !(width * height > 0 && width * height * components <= LARGEST_BUDGET)) return null;
  const data = new Uint8Array(width * height * components);
  let at = 0;
  const isWhole = decodeJpegStrips(bytes, isTransformed, (rows) => {
    data.set(rows.data, at);
    at += rows.data.length;
    return true;
  });
  return isWhole ? { width, height, components, data } : null;
}

/** A picture with its own transparency isn't read: a copy in plain samples would lose it. */
async function decodeJpxPicture(
  document: PDFDocument,
  stream: PDFStream,
  codec: JpegCodec | null,
): Promise<DecodedPicture | null> {
  const bytes = codec?.decodeJpx && (numberEntry(stream.dict, "SMaskInData") ?? 0) === 0 ? pictureFileIn(stream) : null;
  const space = lookupEntry(stream.dict, "ColorSpace");
  const layout = space ? sampleColourSpaceOf(document, space) : null;
  const picture = bytes && (await codec?.decodeJpx?.(bytes, layout?.n, layout?.indexed));
  if (!picture) return null;
  const { width, height, components, data } = picture;
  const own = components === 1 ? "DeviceGray" : components === 3 ? "DeviceRGB" : null;
  const colourSpace = layout?.kind ?? own;
  const indexed = layout?.indexed ?? false;
  return colourSpace && { width, height, components, bpc: 8, data, colourSpace, fromJpeg: true, indexed };
}

const everyNth = (data: Uint8Array, step: number) =>
  step === 1 ? data : Uint8Array.from({ length: Math.floor(data.length / step) }, (_, index) => data[index * step]);

async function decodeScan(
  stream: PDFStream,
  format: EncodedScan["format"],
  width: number,
  height: number,
  codec: JpegCodec | null,
): Promise<Uint8Array | null> {
  const bytes = codec?.decodeScan ? pictureFileIn(stream) : null;
  if (!bytes || !codec?.decodeScan) return null;
  const stored = lookupEntry(stream.dict, "DecodeParms");
  const last = stored instanceof PDFArray ? stored.lookup(stored.size() - 1) : stored;
  const entries = last instanceof PDFDict ? last : undefined;
  const isSet = (key: string) => lookupEntry(entries, key)?.toString() === "true";
  const shared = lookupEntry(entries, "JBIG2Globals");
  const globals = shared instanceof PDFStream ? readStreamBytes(shared) : null;
  if (shared instanceof PDFStream && !globals) return null;
  const number = (key: string, fallback: number) => (entries && numberEntry(entries, key)) ?? fallback;
  const parameters: FaxParameters = {
    K: number("K", 0),
    EndOfLine: isSet("EndOfLine"),
    EncodedByteAlign: isSet("EncodedByteAlign"),
    Columns: number("Columns", USUAL_FAX_COLUMNS),
    Rows: number("Rows", 0),
    BlackIs1: isSet("BlackIs1"),
  };
  const data = await codec.decodeScan({ format, bytes, width, height, globals, parameters });
  return data && data.length >= Math.ceil(width / 8) * height ? data : null;
}

export interface JpegFrame {
  readonly components: number;
  /** Whether the picture said before its frame that its colours are stored as Adobe's programs do. */
  readonly adobe: boolean;
}

const [ADOBE_SEGMENT, END_OF_IMAGE, START_OF_SCAN] = [0xee, 0xd9, 0xda];

export function jpegFrameOf(bytes: Uint8Array): JpegFrame | null {
  if (bytes.length < 4 || bytes[0] !== 0xff || bytes[1] !== 0xd8) return null;
  let adobe = false;
  for (const segment of jpegSegments(bytes)) {
    const { marker, start, end } = segment;
    if (marker === END_OF_IMAGE || marker === START_OF_SCAN) return null;
    if (marker === ADOBE_SEGMENT && end - start >= 5) {
      adobe ||= String.fromCharCode(...bytes.subarray(start, start + 5)) === "Adobe";
    }
    if (frameSize(bytes, segment)) return bytes.length > start + 5 ? { components: bytes[start + 5], adobe } : null;
  }
  return null;
}

/** Whether each of the n components is stored the other way round. */
export function hasInvertedDecode(document: PDFDocument, picture: PDFDict, n: number): boolean {
  const decode = resolvedNumbers(document, lookupEntry(picture, "Decode"));
  return decode.length === 2 * n && decode.every((value, index) => value === 1 - (index % 2));
}
