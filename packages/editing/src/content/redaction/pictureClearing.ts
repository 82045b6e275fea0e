import { BLACK, luminance } from "@quorvel/core/geometry/colour";
import type { Colour, Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { inflateRect, rectContainsPoint, rectContainsRect, rectsOverlap } from "@quorvel/core/geometry/rect";
import {
  type PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { encodeJpeg, MAX_PIXELS } from "../../pages/content/pictures/jpeg";
import { keepEntries } from "../../pages/content/rewriting/rewriteContent";
import { filtersOf } from "../../pages/content/streams/storedStreams";
import { lookupEntry, resolvedNumbers } from "../../pages/frame/resolvedValues";
import { polygonRectOverlapArea } from "../geometry/pathCutting";
import {
  type DecodedPicture,
  decodePicture,
  hasInvertedDecode,
  isStencilMask,
  type JpegCodec,
} from "../pictures/samples/decodedPicture";
import { isFourComponentSpace, sampleColourSpaceOf } from "../pictures/samples/sampleColourSpaces";
import type { PlacedImage } from "../stream/interpreter";
import { type ContentOp, nameOperand } from "../stream/operations/contentOp";
import type { OwnResources } from "./ownResources";

export interface PictureTally {
  imagesRemoved: number;
  imagesCleared: number;
  pixelsCleared: number;
  inlineImagesRemoved: number;
  /** Pictures that stayed whole, though areas cover a part of them. */
  imagesLeft: number;
}

export interface PictureRedaction {
  readonly document: PDFDocument;
  readonly areas: readonly Rect[];
  /** Black if there is none. */
  readonly fill: Colour | null;
  readonly codec: JpegCodec | null;
  /** See the options of a redaction. */
  readonly leavesUncut: boolean;
  /** What has to look as before, where the areas are all around it: whatever reaches into it stays as a whole. */
  readonly seen?: Rect;
  readonly tally: PictureTally;
}

const MIN_OVERLAP = 1e-9;

/** What tells of a picture, or repeats it, and stays out of the copy. */
const REPEATING_ENTRIES = ["Alternates", "Metadata", "OPI", "PieceInfo", "AF", "Measure", "PtData"];

/** What is drawn in a picture's place; null where it stays. One that can't be cut is dropped as a whole, or left. */
export async function redactPicture(
  redaction: PictureRedaction,
  image: PlacedImage,
  resources: OwnResources,
): Promise<ContentOp[] | null> {
  const { areas, tally, leavesUncut } = redaction;
  const isTouched = (area: Rect) =>
    rectsOverlap(image.bounds, area) && polygonRectOverlapArea(image.quad, area) > MIN_OVERLAP;
  if (!areas.some(isTouched)) return null;
  const isCovered = areas.some((area) => rectContainsRect(area, image.bounds));
  const copy = isCovered || !image.stream ? null : await clearedCopy(redaction, image.stream, image.ctm);
  if (copy === "untouched") return null;
  if (!copy) {
    if (leavesUncut && !isCovered) {
      tally.imagesLeft++;
      return null;
    }
    if (image.stream) tally.imagesRemoved++;
    else tally.inlineImagesRemoved++;
    return [];
  }
  tally.imagesCleared++;
  tally.pixelsCleared += copy.pixels;
  return [{ op: "Do", args: [nameOperand(resources.add("XObject", "QwRedImg", copy.ref))] }];
}

interface ClearedCopy {
  readonly ref: PDFRef;
  readonly pixels: number;
}

/** Null when the picture or a mask of it can't be read. */
async function clearedCopy(
  redaction: PictureRedaction,
  stream: PDFStream,
  ctm: Matrix,
): Promise<ClearedCopy | "untouched" | null> {
  const { document, fill, codec } = redaction;
  const picture = await decodeSafely(document, stream, codec);
  if (!picture) return null;
  const paintsNothing = isStencilMask(stream.dict) ? unpaintedValue(document, stream.dict) : null;
  const values = fillValues(document, stream.dict, picture, fill, paintsNothing);
  const pixels = clearPixels(picture, ctm, areasFor(redaction, picture, ctm), values);
  const masks = new Map<string, PDFRef>();
  let maskPixels = 0;
  for (const key of ["SMask", "Mask"]) {
    const mask = lookupEntry(stream.dict, key);
    if (!(mask instanceof PDFStream)) continue;
    const decoded = await decodeSafely(document, mask, codec);
    if (!decoded) return null;
    // A soft mask shows nothing where it is 0, a stencil where it doesn't paint.
    const hidden =
      key === "Mask" ? unpaintedValue(document, mask.dict) : transparentValue(document, mask.dict, decoded);
    const unseen = new Array<number>(decoded.components).fill(hidden);
    maskPixels += clearPixels(decoded, ctm, areasFor(redaction, decoded, ctm), unseen);
    masks.set(key, writePictureStream(document, mask, decoded));
  }
  if (pixels === 0 && maskPixels === 0) return "untouched";
  return { ref: writePictureStream(document, stream, picture, masks, redaction.seen !== undefined), pixels };
}

/** Smoothing mixes the pixels next to what is seen into it. */
function areasFor(
  { areas, seen }: PictureRedaction,
  { width, height }: DecodedPicture,
  [a, b, c, d]: Matrix,
): readonly Rect[] {
  if (!seen) return areas;
  const across = Math.abs(a / width) + Math.abs(c / height);
  const up = Math.abs(b / width) + Math.abs(d / height);
  return areasAround(inflateRect(seen, across, up));
}

const FAR = 1_000_000;

/** All that lies outside of a box. */
export function areasAround({ x1, y1, x2, y2 }: Rect): Rect[] {
  return [
    { x1: x1 - FAR, y1: y1 - FAR, x2: x1, y2: y2 + FAR },
    { x1: x2, y1: y1 - FAR, x2: x2 + FAR, y2: y2 + FAR },
    { x1, y1: y1 - FAR, x2, y2: y1 },
    { x1, y1: y2, x2, y2: y2 + FAR },
  ];
}

async function decodeSafely(
  document: PDFDocument,
  stream: PDFStream,
  codec: JpegCodec | null,
): Promise<DecodedPicture | null> {
  try {
    const picture = await decodePicture(document, stream, codec);
    if (!picture) return null;
    // Decoders take the inks of a JPEG for inverted. Others would come out as a negative.
    const isInk =
      filtersOf(stream.dict).at(-1) === "DCTDecode" &&
      isFourComponentSpace(document, lookupEntry(stream.dict, "ColorSpace"));
    if (isInk && !hasInvertedDecode(document, stream.dict, 4)) return null;
    return { ...picture, data: picture.data.slice() };
  } catch {
    return null; // a decoder that fails has read nothing
  }
}

/** What a sample of a stencil mask is where it paints nothing. */
function unpaintedValue(document: PDFDocument, mask: PDFDict): number {
  return resolvedNumbers(document, lookupEntry(mask, "Decode"))[0] === 1 ? 0 : 1;
}

function transparentValue(document: PDFDocument, mask: PDFDict, { bpc }: DecodedPicture): number {
  return hasInvertedDecode(document, mask, 1) ? 2 ** bpc - 1 : 0;
}

function fillValues(
  document: PDFDocument,
  dict: PDFDict,
  picture: DecodedPicture,
  fill: Colour | null,
  paintsNothing: number | null,
): number[] {
  if (paintsNothing !== null) return [paintsNothing];
  const values = fillSampleValues(picture, fill);
  const isInverted = picture.colourSpace !== "keep" && hasInvertedDecode(document, dict, picture.components);
  return isInverted ? values.map((value) => 2 ** picture.bpc - 1 - value) : values;
}

/** The samples of a pixel in a colour. Palettes and special inks get their first entry, or no ink. */
export function fillSampleValues(
  { colourSpace, components, bpc }: Pick<DecodedPicture, "colourSpace" | "components" | "bpc">,
  colour: Colour | null,
): number[] {
  const largest = 2 ** bpc - 1;
  const { r, g, b } = colour ?? BLACK;
  const channels = [r / 255, g / 255, b / 255];
  const samples = (values: readonly number[]) => values.map((value) => Math.floor(value * largest + 0.5));
  if (colourSpace === "DeviceGray") return samples([luminance(r / 255, g / 255, b / 255)]);
  if (colourSpace === "DeviceRGB") return samples(channels);
  if (colourSpace === "keep") return new Array<number>(components).fill(0);
  const black = 1 - Math.max(...channels);
  return samples([...channels.map((channel) => (1 - channel - black) / (1 - black || 1)), black]);
}

/** Overwrites the pixels whose middle lies in an area, and gives their number. */
function clearPixels(
  { width, height, components, bpc, data }: DecodedPicture,
  ctm: Matrix,
  areas: readonly Rect[],
  values: readonly number[],
): number {
  const rowBytes = Math.ceil((width * components * bpc) / 8);
  let cleared = 0;
  for (let row = 0; row < height; row++) {
    const y = 1 - (row + 0.5) / height;
    const [start, end] = [0.5 / width, 1 - 0.5 / width].map((x) => transformPoint(ctm, { x, y }));
    const line: Rect = {
      x1: Math.min(start.x, end.x),
      y1: Math.min(start.y, end.y),
      x2: Math.max(start.x, end.x),
      y2: Math.max(start.y, end.y),
    };
    const near = areas.filter((a) => a.x1 <= line.x2 && line.x1 <= a.x2 && a.y1 <= line.y2 && line.y1 <= a.y2);
    if (near.length === 0) continue;
    for (let column = 0; column < width; column++) {
      const centre = transformPoint(ctm, { x: (column + 0.5) / width, y });
      if (!near.some((area) => rectContainsPoint(area, centre))) continue;
      cleared++;
      for (let component = 0; component < components; component++) {
        writeSample(data, row * rowBytes, column * components + component, bpc, values[component] ?? 0);
      }
    }
  }
  return cleared;
}

/** Writes behind the end of the data are lost, as is the rest of a picture that is shorter than it says. */
function writeSample(data: Uint8Array, rowStart: number, index: number, bits: number, value: number): void {
  if (bits === 16) {
    data[rowStart + 2 * index] = value >> 8;
    data[rowStart + 2 * index + 1] = value & 255;
  } else if (bits === 8) data[rowStart + index] = value;
  else {
    const place = index * bits;
    const at = rowStart + (place >> 3);
    const shift = 8 - bits - (place & 7);
    const field = (2 ** bits - 1) << shift;
    data[at] = (data[at] & ~field) | ((value << shift) & field);
  }
}

/** Of 100: nobody sees a difference to the photo that it was. */
const PHOTO_QUALITY = 92;

/**
 * Stores a picture that was changed as a new object, with everything that the old one said of how it is drawn. One that
 * `staysPhoto` may lose a little: most of it is there still, and its samples would take several times the room of the JPEG.
 */
function writePictureStream(
  document: PDFDocument,
  old: PDFStream,
  picture: DecodedPicture,
  masks: ReadonlyMap<string, PDFRef> = new Map(),
  staysPhoto = false,
): PDFRef {
  const { data, width, height, fromJpeg, components } = picture;
  const isPhoto = staysPhoto && fromJpeg && components === 3 && width * height <= MAX_PIXELS;
  const stream = isPhoto
    ? document.context.stream(encodeJpeg({ data, width, height, comps: 3 }, PHOTO_QUALITY), { Filter: "DCTDecode" })
    : document.context.flateStream(data);
  keepEntries(old, stream);
  const { dict } = stream;
  for (const key of [...REPEATING_ENTRIES, "DP", "Length1"]) dict.delete(PDFName.of(key));
  if (picture.fromJpeg) {
    dict.set(PDFName.of("BitsPerComponent"), PDFNumber.of(8));
    dict.set(PDFName.of("Width"), PDFNumber.of(picture.width));
    dict.set(PDFName.of("Height"), PDFNumber.of(picture.height));
    const space = lookupEntry(dict, "ColorSpace");
    // Where the samples are those of the old colour space, it stays, and so does how they are read.
    if (!space || sampleColourSpaceOf(document, space).n !== picture.components) {
      dict.set(PDFName.of("ColorSpace"), PDFName.of(picture.colourSpace));
      dict.delete(PDFName.of("Decode"));
    }
  }
  for (const [key, ref] of masks) dict.set(PDFName.of(key), ref);
  return document.context.register(stream);
}
