/*
 * Reads the pictures that a content stream draws and paints them on the canvas. Each is looked up
 * in the context's cache first, then decoded as a PNG file or as a stored image object, with its
 * size checked before the costly decoding. Drawing hands the canvas a shader that maps each sample
 * back into the unit square and picks the nearest picture pixel there.
 */
import { viewBytes } from "@quorvel/core/bytes";
import type { Colour, Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { transformRect } from "@quorvel/core/geometry/rect";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { entryNumber, type MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import { decodeImageXObject } from "../codecs/imageObject";
import { decodeJpegPicture } from "../codecs/jpeg";
import { decodePng, PNG_SIGNATURE } from "../codecs/png";
import type { PictureSize, RasterPicture } from "../picture";
import { fromSamples } from "../shadings/gradients";
import type { RasterContext } from "./context";
import { type Painting, SAMPLES, type Shader } from "./rasterCanvas";
import type { DrawnImage } from "./readParts";
import { filterNames, readStoredStream, resourceIdOf } from "./streamObject";

const MAX_IMAGES = 64;
const MAX_DATA = 4_194_304;
const MAX_PIXELS = 4_000_000;
const UNIT: Rect = { x1: 0, y1: 0, x2: 1, y2: 1 };

/**
 * Looks for the subtype in the first 2048 bytes only. The word boundary keeps longer names such as
 * /ImageMask from matching.
 */
export function isImage(bytes: Uint8Array): boolean {
  return isPng(bytes) || /\/Subtype\s*\/Image\b/.test(latin1Text(bytes.subarray(0, 2048)));
}

function isPng(bytes: Uint8Array): boolean {
  return PNG_SIGNATURE.every((byte, i) => bytes[i] === byte);
}

/** Read once for a picture; null for one that can't be read or is too much. */
export function readImage(context: RasterContext, id: string): DrawnImage | null {
  const known = context.images.get(id);
  // Null is a remembered failure and is returned too; only undefined means that the picture wasn't
  // tried yet.
  if (known !== undefined) return known;
  if (context.images.size >= MAX_IMAGES || !context.hasRoomForPictures) return null;
  const image = imageIn(context, id);
  context.images.set(id, image);
  // Charged after decoding, so one picture may pass the limit and the next new one is refused.
  context.addDecoded((image?.picture.data.length ?? 0) + (image?.mask?.data.length ?? 0));
  return image;
}

function imageIn(context: RasterContext, id: string): DrawnImage | null {
  const bytes = context.resource(id);
  if (!bytes || bytes.length > MAX_DATA) return null;
  if (isPng(bytes)) {
    const view = viewBytes(bytes);
    // Width and height stand at 16 and 20, behind the signature of 8 bytes and the length and type
    // of the header chunk.
    const size = bytes.length >= 24 ? { width: view.getUint32(16), height: view.getUint32(20) } : null;
    const picture = size && isSmallEnough(size) ? decodePng(bytes) : null;
    return picture && { picture, mask: null };
  }
  const picture = pictureIn(context, bytes);
  return picture && { picture, mask: maskOf(context, bytes) };
}

function isSmallEnough({ width, height }: PictureSize): boolean {
  return width >= 1 && height >= 1 && width * height <= MAX_PIXELS;
}

function pictureIn(context: RasterContext, bytes: Uint8Array): RasterPicture | null {
  const stored = readStoredStream(bytes);
  if (!stored?.data || !isSmallEnough(sizeIn(stored.dictionary))) return null;
  const [filter, ...others] = filterNames(stored.dictionary) ?? [];
  // Only a lone DCT filter leaves plain JPEG bytes in the stream. Chains of filters go to the
  // general decoder.
  const isJpeg = others.length === 0 && (filter === "DCTDecode" || filter === "DCT");
  return isJpeg ? decodeJpegPicture(stored.data) : decodeImageXObject(bytes, (id) => context.resource(id));
}

/**
 * A missing width or height becomes 0, which `isSmallEnough` refuses.
 */
function sizeIn(dictionary: MarkupDictionary): PictureSize {
  return { width: entryNumber(dictionary.get("Width")) ?? 0, height: entryNumber(dictionary.get("Height")) ?? 0 };
}

/**
 * A mask that can't be read or has more than one channel is dropped, and the picture is drawn
 * without it.
 */
function maskOf(context: RasterContext, bytes: Uint8Array): RasterPicture | null {
  const id = resourceIdOf(readStoredStream(bytes)?.dictionary.get("SMask"));
  const data = id === null ? null : context.resource(id);
  const mask = data && data.length <= MAX_DATA ? pictureIn(context, data) : null;
  return mask?.channels === 1 ? mask : null;
}

/** `matrix` maps the unit square, which the picture fills, to the canvas's pixels. */
export function drawImage(
  context: RasterContext,
  { picture, mask }: DrawnImage,
  matrix: Matrix,
  painting: Omit<Painting, "paint">,
): void {
  // Leads from the canvas's samples back to the unit square. Where there is no way back, nothing
  // is drawn.
  const back = fromSamples(matrix);
  if (!back) return;
  const paint: Shader = (x, y) => {
    const place = transformPoint(back, { x, y });
    // Written as a negation so that NaN is refused as well.
    if (!(place.x >= 0 && place.x < 1 && place.y >= 0 && place.y < 1)) return null;
    // Rows are stored from the top while y grows upwards in the unit square: y 0.75 in a picture
    // of 4 rows gives 0.25 and so row 1.
    const colour = colourAt(picture, place.x, 1 - place.y);
    // The mask is read by the same relative place, so its size may differ from the picture's. A
    // grey of 51 leaves 51 / 255 = 0.2 of the alpha.
    return mask ? { ...colour, a: (colour.a * colourAt(mask, place.x, 1 - place.y).r) / 255 } : colour;
  };
  const pixels = transformRect(matrix, UNIT);
  const box = { x1: pixels.x1 * SAMPLES, y1: pixels.y1 * SAMPLES, x2: pixels.x2 * SAMPLES, y2: pixels.y2 * SAMPLES };
  context.canvas.shade(box, { ...painting, paint });
}

/**
 * `across` and `down` run from 0 to 1. `down` is exactly 1 at the lower edge, so the row is held
 * at the last one. Colours stay 0 to 255, but alpha becomes 0 to 1.
 */
function colourAt({ width, height, channels, data }: RasterPicture, across: number, down: number): Colour {
  const column = Math.min(width - 1, Math.floor(across * width));
  const at = channels * (Math.min(height - 1, Math.floor(down * height)) * width + column);
  const [r, second, third] = [data[at], data[at + 1], data[at + 2]];
  if (channels >= 3) return { r, g: second, b: third, a: channels === 4 ? data[at + 3] / 255 : 1 };
  return { r, g: r, b: r, a: channels === 2 ? second / 255 : 1 };
}
