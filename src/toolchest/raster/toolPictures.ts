/*
 * Finds or makes the one picture that stands for a stamp tool. `stampToolPicture` prefers the
 * drawn appearance where it has shapes of its own, then the first usable picture among the
 * resources, and last a drawing of pictures alone. Drawing goes through `drawAppearance`, which
 * charges its cost to the current raster budget, shared by the stamps of an import, and checks it
 * before and after. Whatever isn't passed on as a ready file is encoded as PNG and shrunk until it
 * fits. `largeJpegResource` serves apart from this, for JPEG files that are over the tool limit.
 */
import type { MarkupPicture } from "@quorvel/annotations/model/markupRecord";
import { bytesToBase64 } from "@quorvel/core/bytes";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { rectFromArray, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { jpegSize } from "@quorvel/core/pictures/jpegSegments";
import { pngSize } from "@quorvel/core/pictures/pictureHeader";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { MAX_TOOL_PICTURE } from "../btx/dictionary/fromMarkup";
import { dictionaryOf, entryNumbers } from "../btx/dictionary/markupDictionary";
import { findMarkupDictionary } from "../btx/dictionary/syntax";
import type { BtxItem } from "../btx/file/btxToolSet";
import type { FindResource } from "./codecs/colourSpaces";
import { decodeImageXObject } from "./codecs/imageObject";
import { isJpeg } from "./codecs/jpeg";
import { decodePng, encodePng, PNG_SIGNATURE } from "./codecs/png";
import { chargePictureBytes, checkRasterBudget, currentRasterBudget } from "./content/budget";
import { RasterContext } from "./content/context";
import { formBoxOf, ownMatrix } from "./content/graphicsState";
import { RasterCanvas, WorkMeter } from "./content/rasterCanvas";
import { rasteriseAppearance } from "./content/rasteriseAppearance";
import { isPictureSize, type PictureSize, type RasterPicture } from "./picture";

const MAX_RESOURCES = 64;
const LARGEST_JPEG = 8_000_000;
const STREAM_HEAD = 4096;
const END_OF_JPEG = [0xff, 0xd9];
const MAX_SCALE = 4;
/**
 * With `MAX_SCALE`, this draws tools of up to 96 points at 4 pixels a point and larger ones at 384
 * pixels along their longer side.
 */
const MAX_DRAWN_SIDE = 384;
const SAMPLES_PER_PIXEL = 9;
const MAX_RAW_PNG = 16_777_216;
const MAX_FACTOR = 4096;
const MAX_TRIES = 12;

interface PictureFile {
  readonly type: MarkupPicture["mimeType"];
  readonly bytes: Uint8Array;
}

/** The picture file that a resource is, or that stands in it; null for any other. */
function pictureFileOf(data: Uint8Array): PictureFile | null {
  if (PNG_SIGNATURE.every((byte, i) => data[i] === byte)) return { type: "image/png", bytes: data };
  if (isJpeg(data)) return { type: "image/jpeg", bytes: data };
  // Latin-1 gives one character for each byte, so an index in the text is also an index in the
  // data. The word `stream` has to come within the first `STREAM_HEAD` bytes.
  const head = /\/DCTDecode[\s\S]*?stream(?:\r\n|\n|\r)/.exec(latin1Text(data.subarray(0, STREAM_HEAD)));
  const rest = head && data.subarray(head.index + head[0].length);
  // Data that is still wrapped in another filter doesn't begin as a JPEG file and is turned down
  // here.
  if (!rest || !isJpeg(rest)) return null;
  // Searches backwards for the last end marker, to cut off what follows the file, such as a line
  // break and `endstream`. Without a marker, all the data is kept.
  let end = rest.length - 2;
  while (end > 0 && !END_OF_JPEG.every((byte, i) => rest[end + i] === byte)) end--;
  return { type: "image/jpeg", bytes: end > 0 ? rest.subarray(0, end + 2) : rest };
}

/** Null where the file's head doesn't tell it, or tells one that is too large. */
function pictureSizeOf({ type, bytes }: PictureFile): PictureSize | null {
  const size = type === "image/png" ? pngSize(bytes) : jpegSize(bytes);
  return size && isPictureSize(size) ? size : null;
}

/** The picture of a stamp tool; null when it has none that can be used. Throws when the import costs too much. */
export function stampToolPicture(item: BtxItem, maxBytes = MAX_TOOL_PICTURE["image/jpeg"]): MarkupPicture | null {
  checkRasterBudget(currentRasterBudget());
  // A caller can lower the limit of a file type but not raise it.
  const limitOf = (type: PictureFile["type"]) => Math.min(maxBytes, MAX_TOOL_PICTURE[type]);
  const fitted = (picture: RasterPicture | null) => picture && fitPictureToPng(picture, limitOf("image/png"));
  // A picture can be a mere part of a stamp, beside its words and lines.
  const stamp = item.type.endsWith("AnnotationBRXStamp") ? drawAppearance(item) : null;
  const whole = stamp?.hasShapes ? fitted(stamp.picture) : null;
  if (whole) return whole;
  // Looks through all resources, not just the first `MAX_RESOURCES`, since a picture may refer to
  // a later one.
  const find: FindResource = (id) => item.resources.find((resource) => resource.id === id)?.data ?? null;
  for (const { data } of item.resources.slice(0, MAX_RESOURCES)) {
    // Charged before any decoding, so that resources which turn out to hold no picture count too.
    chargePictureBytes(data.length);
    const file = pictureFileOf(data);
    if (file && file.bytes.length <= limitOf(file.type)) {
      const size = pictureSizeOf(file);
      if (size) return markupPicture(file, size);
      // A file whose size is unknown or too large is passed over rather than decoded.
      continue;
    }
    // A JPEG file over the limit isn't decoded here; `largeJpegResource` is what finds it.
    if (file?.type === "image/jpeg") continue;
    const picture = fitted(file ? decodePng(file.bytes) : decodeImageXObject(data, find));
    if (picture) return picture;
  }
  // A stamp was drawn above already, and drawing it again would charge the budget twice. Other
  // types are drawn only now, when no resource would do.
  return fitted(stamp ? stamp.picture : appearancePicture(item));
}

function markupPicture({ type, bytes }: PictureFile, { width, height }: PictureSize): MarkupPicture {
  return { mimeType: type, dataBase64: bytesToBase64(bytes), pixelWidth: width, pixelHeight: height };
}

/** A resource that is a JPEG file too large for a tool. */
export interface LargeJpeg {
  /** Its place among the tool's resources. */
  readonly index: number;
  readonly bytes: Uint8Array;
  readonly width: number;
  readonly height: number;
}

/** The first one among the tool's resources. */
export function largeJpegResource({ resources }: BtxItem): LargeJpeg | null {
  for (const [index, { data }] of resources.slice(0, MAX_RESOURCES).entries()) {
    const file = pictureFileOf(data);
    if (file?.type !== "image/jpeg") continue;
    const { bytes } = file;
    // Only files above the tool limit and up to `LARGEST_JPEG` count; smaller ones can be used as
    // they are.
    const size = bytes.length > MAX_TOOL_PICTURE["image/jpeg"] && bytes.length <= LARGEST_JPEG && pictureSizeOf(file);
    if (size) return { index, bytes, ...size };
  }
  return null;
}

type Drawable = Pick<BtxItem, "raw" | "resources">;

/** Draws how a tool looks; null for one that draws nothing. Throws when the import costs too much. */
export function appearancePicture(item: Drawable): RasterPicture | null {
  return drawAppearance(item)?.picture ?? null;
}

interface Appearance {
  readonly picture: RasterPicture;
  /** It consists of more than pictures. */
  readonly hasShapes: boolean;
}

function drawAppearance({ raw, resources }: Drawable): Appearance | null {
  const budget = currentRasterBudget();
  checkRasterBudget(budget);
  const dictionary = findMarkupDictionary(raw);
  const numbers = entryNumbers(dictionary?.get("Rect"));
  if (!dictionary || numbers?.length !== 4) return null;
  const rect = rectFromArray(numbers);
  const [width, height] = [rectWidth(rect), rectHeight(rect)];
  // Put as a negated test so that NaN fails it as well.
  if (!(width >= 1 && height >= 1 && Number.isFinite(width + height))) return null;

  const scale = Math.min(MAX_SCALE, MAX_DRAWN_SIDE / Math.max(width, height));
  // At least one pixel: a tool of 1000 by 1 points has the scale 0.384, and its height would round
  // to 0.
  const side = (length: number) => Math.max(1, Math.round(length * scale));
  const meter = new WorkMeter();
  const canvas = new RasterCanvas(side(width), side(height), meter);
  const context = new RasterContext(canvas, meter, resources, budget);
  const form = context.object(dictionaryOf(dictionary.get("AP"))?.get("N"));
  const box = form && formBoxOf(form.dictionary);
  // The box has to be seen through the form's own matrix, because it is the transformed bounds
  // that are fitted to the canvas.
  const bounds = box && transformRect(ownMatrix(form.dictionary), box);
  if (!form?.body || !bounds || !(rectWidth(bounds) > 0 && rectHeight(bounds) > 0)) return null;
  const whole = { x1: 0, y1: 0, x2: canvas.width, y2: canvas.height };
  rasteriseAppearance(context, form, fittedInto(bounds, canvas), whole, 0);
  const picture = canvas.down();

  if (budget) {
    budget.stamps++;
    // The canvas has a price of its own, even with little on it: 80 by 40 pixels add 28,800 to the
    // work.
    budget.work += meter.used + SAMPLES_PER_PIXEL * canvas.width * canvas.height;
    budget.bytes += context.bytesDecoded;
    checkRasterBudget(budget);
  }
  // Looks at every fourth value, the alpha. The test comes after the charging, so blank drawings
  // cost their share too.
  const isBlank = picture.data.every((value, index) => index % 4 !== 3 || value === 0);
  return isBlank ? null : { picture, hasShapes: context.hasShapes };
}

/** Stretches the bounds over the whole picture, whose rows run downwards. */
function fittedInto(bounds: Rect, { width, height }: PictureSize): Matrix {
  // The top left corner moves to the origin first, then the scaling turns y over. Bounds of 20 by
  // 10 on 80 by 40 pixels send (0, 10) to (0, 0) and (20, 0) to (80, 40). The two scales are
  // independent, so proportions can change.
  const toCorner: Matrix = [1, 0, 0, 1, -bounds.x1, -bounds.y2];
  return multiplyMatrices(toCorner, [width / rectWidth(bounds), 0, 0, -height / rectHeight(bounds), 0, 0]);
}

/** As a PNG file of at most `maxBytes`, in as many pixels as that allows. */
function fitPictureToPng(picture: RasterPicture, maxBytes: number): MarkupPicture | null {
  const rawSize = (factor: number) =>
    (Math.floor(picture.width / factor) * picture.channels + 1) * Math.floor(picture.height / factor);
  let factor = 1;
  // Brings the raw size down before the first encoding, so that no huge picture is encoded just to
  // be thrown away.
  while (rawSize(factor) > MAX_RAW_PNG) factor++;
  for (let attempt = 0; attempt < MAX_TRIES && factor <= MAX_FACTOR; attempt++) {
    const smaller = shrinkPicture(picture, factor);
    const bytes = encodePng(smaller);
    if (bytes.length <= maxBytes) return markupPicture({ type: "image/png", bytes }, smaller);
    if (smaller.width === 1 && smaller.height === 1) return null;
    // The size falls roughly with the square of the factor, so a file of four times the limit goes
    // from factor 1 to 2. Adding at least 1 makes sure that each try is smaller.
    factor = Math.max(factor + 1, Math.ceil(factor * Math.sqrt(bytes.length / maxBytes)));
  }
  return null;
}

/** Each new pixel is the mean of the block that it stands for. */
export function shrinkPicture(picture: RasterPicture, factor: number): RasterPicture {
  // Gives back the same object, not a copy.
  if (factor <= 1) return picture;
  const { channels } = picture;
  // Rounding down drops columns that don't fill a block; a side shorter than the factor still
  // gives one pixel.
  const width = Math.max(1, Math.floor(picture.width / factor));
  const height = Math.max(1, Math.floor(picture.height / factor));
  const data = new Uint8Array(width * height * channels);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const sums = blockSums(picture, column * factor, row * factor, factor);
      // The count has to be taken off before the loop below, which would otherwise write it as one
      // more channel.
      const count = sums.pop()!;
      const at = (row * width + column) * channels;
      for (const [channel, sum] of sums.entries()) data[at + channel] = Math.round(sum / count);
    }
  }
  return { width, height, channels, data };
}

/** Of each channel, and how many pixels of the block lie in the picture. */
function blockSums({ width, height, channels, data }: RasterPicture, left: number, top: number, side: number) {
  const sums: number[] = new Array(channels).fill(0);
  // Cuts the block at the picture's edge, which matters where a side is shorter than the factor: 3
  // columns at factor 4 are divided by 3, not 4.
  const [right, bottom] = [Math.min(width, left + side), Math.min(height, top + side)];
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) {
      for (let channel = 0; channel < channels; channel++) sums[channel] += data[(y * width + x) * channels + channel];
    }
  }
  return [...sums, (right - left) * (bottom - top)];
}
