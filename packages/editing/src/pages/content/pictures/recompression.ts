import type { Size } from "@quorvel/core/geometry/geometry";
import { zlibSync } from "fflate";
import type { ImageDraw } from "./drawnPictures";
import { decodeJpeg, encodeJpeg } from "./jpeg";
import type { PictureKind, Reason } from "./pictureFacts";
import type { DownsampleOptions } from "./pictureReport";
import { type Pixels, resized, smallCopyQuality } from "./resizePixels";

/** The options with their defaults, and what is left of the budgets that all pictures of a document share. */
export class PictureWork {
  readonly targetDpi: number;
  readonly jpegQuality: number;
  readonly isLossy: boolean;
  readonly threshold: number;
  readonly minBytes: number;
  readonly wantsQuality: boolean;
  readonly #end: number;
  #decodedBytesLeft: number;

  constructor({
    targetDpi,
    jpegQuality,
    lossy,
    threshold,
    minBytes = 0,
    budgetMs,
    decodeBudgetBytes = 768 * 1024 * 1024,
    details,
  }: DownsampleOptions) {
    this.targetDpi = clampedDpi(targetDpi);
    this.jpegQuality = clampedQuality(jpegQuality);
    this.isLossy = lossy !== false;
    this.threshold = clamped(threshold, 1.5, 1, 4);
    this.minBytes = minBytes;
    this.wantsQuality = details === true;
    this.#end = budgetMs === undefined ? Number.POSITIVE_INFINITY : performance.now() + budgetMs;
    this.#decodedBytesLeft = decodeBudgetBytes;
  }

  get isOutOfTime(): boolean {
    return performance.now() > this.#end;
  }

  /** Takes room for a decoded picture; false when there isn't enough. */
  takeBytes(bytes: number): boolean {
    if (bytes > this.#decodedBytesLeft) return false;
    this.#decodedBytesLeft -= bytes;
    return true;
  }
}

export const clampedDpi = (dpi: number | undefined) => clamped(dpi, 150, 36, 1200);
export const clampedQuality = (quality: number | undefined) => Math.round(clamped(quality, 75, 1, 100));

function clamped(value: number | undefined, standard: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, Number.isFinite(value) ? value! : standard));
}

/** Sides that are shorter, in points, tell nothing of a resolution. */
const LEAST_SIDE = 0.01;

/** The lowest resolution at which a picture is drawn, in dots per inch; infinite when it isn't drawn. */
export function drawnDpi(width: number, height: number, draws: readonly ImageDraw[]): number {
  return draws.reduce((lowest, { w, h }) => {
    const across = w < LEAST_SIDE ? Number.POSITIVE_INFINITY : (width * 72) / w;
    const down = h < LEAST_SIDE ? Number.POSITIVE_INFINITY : (height * 72) / h;
    return Math.min(lowest, across, down);
  }, Number.POSITIVE_INFINITY);
}

export function isTooFine(dpi: number, { targetDpi, threshold }: PictureWork): boolean {
  return Number.isFinite(dpi) && dpi > targetDpi * threshold;
}

export interface Recompressed {
  readonly bytes: Uint8Array;
  readonly kind: PictureKind;
  readonly width: number;
  readonly height: number;
  readonly psnr?: number;
}

export interface RecompressionNeeds {
  /** At which the picture is drawn. */
  readonly dpi: number;
  readonly storedLength: number;
  /** Whether the pixels were made fewer already. */
  readonly isReduced?: boolean;
  /** Whether its pixels must be written anew even at the same size. */
  readonly isOddlyStored: boolean;
  /** Whether another size or a loss is the only reason to call a longer result that. */
  readonly countsOddlyStored?: boolean;
}

/** Fewer pixels where there are too many, and a shorter way to write them. */
export function recompress(pixels: Pixels, needs: RecompressionNeeds, work: PictureWork): Recompressed | Reason {
  const small = needs.isReduced || !isTooFine(needs.dpi, work) ? pixels : reduced(pixels, needs.dpi, work);
  const isResized = needs.isReduced || small !== pixels;
  const packed = packedPixels(small, isResized || needs.isOddlyStored, needs.storedLength, work);
  if (!packed) {
    const isTried = isResized || work.isLossy || (needs.isOddlyStored && needs.countsOddlyStored !== false);
    return isTried ? "no smaller result" : "nothing to do";
  }
  const { width, height } = small;
  if (!work.wantsQuality) return { ...packed, width, height };
  const now = packed.kind === "JPEG" ? decodeJpeg(packed.bytes) : small;
  return { ...packed, width, height, ...(now && { psnr: smallCopyQuality(pixels, now) }) };
}

function reduced(pixels: Pixels, dpi: number, work: PictureWork): Pixels {
  const { width, height } = reducedSize(pixels, dpi, work);
  return resized(pixels, width, height);
}

/** The size that a picture has with as many dots per inch as are wanted. */
export function reducedSize({ width, height }: Size, dpi: number, { targetDpi }: PictureWork): Size {
  const side = (length: number) => Math.max(1, Math.min(length, Math.round((length * targetDpi) / dpi)));
  return { width: side(width), height: side(height) };
}

/** A JPEG that is hardly shorter isn't worth what it loses. */
const WORTHWHILE = 0.9;

function packedPixels(
  pixels: Pixels,
  mustRewrite: boolean,
  storedLength: number,
  { isLossy, jpegQuality }: PictureWork,
): { readonly bytes: Uint8Array; readonly kind: PictureKind } | null {
  if (isLossy && pixels.comps === 3) {
    const bytes = encodeJpeg(pixels, jpegQuality);
    if (bytes.length < WORTHWHILE * storedLength) return { bytes, kind: "JPEG" };
  }
  if (!mustRewrite) return null;
  const bytes = zlibSync(pixels.data);
  return bytes.length < storedLength ? { bytes, kind: "Flate" } : null;
}
