/*
 * Makes a PDF smaller by recompressing its pictures, estimates what that would save, and writes
 * the outcome as text. A real run loads the file, lets `optimiseImages` change the document, saves
 * it, and keeps the new bytes only if they are fewer; otherwise `keptImages` rewrites the result
 * to match the old file. The estimate goes another way: it only scans the pictures and calculates.
 * Both pass their settings through `settingsOf`, so they work with the same limits. The report
 * holds plain numbers, which `formatShrinkReport` turns into lines.
 */
import { optimiseImages, type ScannedImage, scanImages } from "../content/pictures/optimiseImages";
import type { DownsampleOptions, ImageDetail, ImageResult, LargestImage } from "../content/pictures/pictureReport";
import { clampedDpi, clampedQuality } from "../content/pictures/recompression";
import { loadPdf, loadPdfToChange, savePdf } from "../frame/loadAndSavePdf";

export const SHRINK_PRESETS = {
  light: { jpegQuality: 85, targetDpi: 200 },
  balanced: { jpegQuality: 75, targetDpi: 150 },
  strong: { jpegQuality: 60, targetDpi: 110 },
} as const;

export interface ShrinkOptions
  extends Pick<DownsampleOptions, "jpegQuality" | "targetDpi" | "budgetMs" | "onProgress"> {
  /**
   * Without it a signed file is refused when it is loaded.
   */
  readonly allowSigned?: boolean;
}

/**
 * The estimate takes these two alone, as it encodes nothing that would need a time budget or
 * progress.
 */
type ShrinkSettings = Pick<ShrinkOptions, "jpegQuality" | "targetDpi">;

export interface ShrinkReport {
  /** Of the whole file, in bytes. */
  readonly before: number;
  readonly after: number;
  /**
   * Never negative, because a result that isn't smaller is dropped for the old bytes.
   */
  readonly saved: number;
  /**
   * With one decimal; 0 for empty input.
   */
  readonly savedPercent: number;
  readonly images: number;
  readonly changed: number;
  /**
   * Together with `changed` this makes `images`.
   */
  readonly skipped: number;
  readonly skippedBecause: Readonly<Record<string, number>>;
  readonly largest?: LargestImage;
  readonly details: readonly ImageDetail[];
  /**
   * The settings after clamping, which may differ from those the caller gave.
   */
  readonly options: Required<ShrinkSettings>;
}

export interface ShrinkEstimate {
  readonly images: number;
  readonly imageBytes: number;
  readonly saveAbout: number;
}

/** Smaller pictures, in bytes, aren't worth the work. */
const LEAST_BYTES = 4096;
/**
 * An hour-glass of 90 seconds, unless the caller sets `budgetMs`.
 */
const BUDGET_MS = 90_000;
/**
 * Both the key in the counts and the reason in the details, so that the two agree.
 */
const NOT_SMALLER = "the whole file did not get smaller";

function settingsOf({ jpegQuality, targetDpi }: ShrinkSettings): Required<ShrinkSettings> {
  return { jpegQuality: clampedQuality(jpegQuality), targetDpi: clampedDpi(targetDpi) };
}

/** Makes a drawing smaller by its pictures alone. The very bytes come back when that doesn't help. */
export async function shrinkImagesOnly(
  bytes: Uint8Array,
  { allowSigned, budgetMs = BUDGET_MS, onProgress, ...chosen }: ShrinkOptions = {},
): Promise<{ readonly bytes: Uint8Array; readonly report: ShrinkReport }> {
  const document = await loadPdfToChange(bytes, allowSigned);
  const options = settingsOf(chosen);
  const result = await optimiseImages(document, {
    ...options,
    lossy: true,
    threshold: 1,
    minBytes: LEAST_BYTES,
    inline: true,
    details: true,
    budgetMs,
    onProgress,
  });
  // With no picture recompressed there is nothing to save, and `written` is the input itself.
  const written = result.recompressed > 0 ? await savePdf(document) : bytes;
  // Equal length counts as no gain, so the old file wins a tie.
  const isSmaller = written.length < bytes.length;
  const shrunk = isSmaller ? written : bytes;
  const saved = bytes.length - shrunk.length;
  // When the old file is kept, the counts must not tell of pictures that changed only in the
  // dropped document.
  const { images, recompressed, skipped, details = [], largest } = isSmaller ? result : keptImages(result);
  // The percentage is rounded in tenths: 2 MB saved of 3 MB gives 666.67, then 667, then 66.7.
  const report = {
    before: bytes.length,
    after: shrunk.length,
    saved,
    savedPercent: bytes.length > 0 ? Math.round((saved / bytes.length) * 1000) / 10 : 0,
    images,
    changed: recompressed,
    skipped: images - recompressed,
    skippedBecause: skipped,
    ...(largest && { largest }),
    details,
    options,
  };
  return { bytes: shrunk, report };
}

/** The result as it is when the old file is kept. */
export function keptImages(result: ImageResult): ImageResult {
  // Pictures that had been recompressed are counted as skipped under one more reason; those
  // skipped before keep theirs. With none recompressed no reason is added, which avoids an entry
  // with a count of 0.
  const { recompressed, skipped, details, largest } = result;
  return {
    ...result,
    downsampled: 0,
    recompressed: 0,
    bytesAfter: result.bytesBefore,
    skipped: recompressed > 0 ? { ...skipped, [NOT_SMALLER]: recompressed } : skipped,
    details: details?.map((detail) => (detail.status === "changed" ? keptDetail(detail) : detail)),
    ...(largest && { largest: { ...largest, after: largest.before } }),
  };
}

/**
 * The PSNR is taken out, since it compares with a picture that is no longer used.
 */
function keptDetail({ psnr: _, ...detail }: ImageDetail): ImageDetail {
  const { width, height, before } = detail;
  return { ...detail, newWidth: width, newHeight: height, after: before, status: "skipped", reason: NOT_SMALLER };
}

/** What shrinking would save, about, without doing it. */
export async function estimateShrink(bytes: Uint8Array, options: ShrinkSettings = {}): Promise<ShrinkEstimate> {
  const pictures = scanImages(await loadPdf(bytes));
  const settings = settingsOf(options);
  // Adds up fractions of bytes; rounding waits until the whole sum is made.
  const sum = (sizeOf: (picture: ScannedImage) => number) =>
    pictures.reduce((total, picture) => total + sizeOf(picture), 0);
  return {
    images: pictures.length,
    imageBytes: sum((picture) => picture.bytes),
    saveAbout: Math.round(sum((picture) => Math.max(0, picture.bytes - newBytes(picture, settings)))),
  };
}

function newBytes(picture: ScannedImage, { jpegQuality, targetDpi }: Required<ShrinkSettings>): number {
  const { bytes, comps, filter, dpi, width, height } = picture;
  // Returning the old size means no saving. That is the answer for small pictures and for those
  // whose components, filter or resolution give nothing to calculate with.
  if (bytes < LEAST_BYTES || comps === 0 || filter === "other" || dpi === undefined) return bytes;
  // Resolution counts in both directions: 300 dpi brought to 150 leaves a quarter of the pixels.
  // Pictures at or below the target are never enlarged, so their share stays 1.
  const area = dpi > targetDpi ? (targetDpi / dpi) ** 2 : 1;
  // The lower of two guesses: the old data scaled by area, or a new JPEG. A million pixels at
  // quality 75, not scaled, take 1,000,000 * 1.6 / 8 = 200,000 bytes.
  if (comps === 3) return Math.min(bytes * area, (width * height * area * bitsPerPixel(jpegQuality)) / 8);
  // Flate data shrinks with the pixels alone. For the rest, a quarter of the area still takes 0.25
  // * 2.5 = 0.625 of the bytes, and from 0.4 of the area on no saving is left.
  if (filter === "Flate") return bytes * area;
  // Grey pictures never become JPEG, so those that were take more room for each pixel.
  return area < 1 ? Math.min(bytes, bytes * area * 2.5) : bytes;
}

/** What a new JPEG takes. */
function bitsPerPixel(quality: number): number {
  // The pieces meet at their ends: 1 bit at quality 50, 1.6 at 75, 2.4 at 85 and 4 from 95 on.
  // Quality 80 lies halfway between two of them, at 2.0.
  if (quality <= 50) return 1;
  if (quality <= 75) return 1 + ((quality - 50) / 25) * 0.6;
  if (quality <= 85) return 1.6 + ((quality - 75) / 10) * 0.8;
  return 2.4 + ((Math.min(quality, 95) - 85) / 10) * 1.6;
}

/** In points. */
const UNIT_LENGTHS: Readonly<Record<string, number>> = {
  mm: 72 / 25.4,
  cm: 72 / 2.54,
  in: 72,
  pt: 1,
  m: 72 / 0.0254,
  km: 72 / 0.0000254,
  ft: 864,
  yd: 2592,
  mi: 4_561_920,
};

/**
 * "metric" has no length of its own; `describeImage` makes it metres or millimetres for each
 * picture.
 */
export type ShrinkUnit = "mm" | "cm" | "in" | "pt" | "m" | "km" | "ft" | "yd" | "mi" | "metric";

/** Says where a picture is. */
export function describeImage(
  { id, inline, at }: Pick<ImageDetail, "id" | "inline" | "at">,
  unit: ShrinkUnit = "mm",
): string {
  if (!at) return inline ? "Inline image" : `Image ${id}`;
  const { page, left, top, width, height } = at;
  // One length of a metre or more, about 2835 points, is enough to change the unit for all four.
  const isLong = Math.max(left, top, width, height) >= UNIT_LENGTHS.m;
  const shown = unit !== "metric" ? unit : isLong ? "m" : "mm";
  // `Number` drops the zeros that `toFixed` leaves: 36 points in inches are "0.50", shown as 0.5.
  const length = (points: number) => String(Number((points / UNIT_LENGTHS[shown]).toFixed(2)));
  const place = `left ${length(left)} ${shown}, top ${length(top)} ${shown}`;
  return `Page ${page}, ${place}, ${length(width)} x ${length(height)} ${shown}${inline ? " (inline)" : ""}`;
}

const MEGABYTE = 1024 * 1024;

function sizeText(bytes: number): string {
  return bytes >= MEGABYTE ? `${(bytes / MEGABYTE).toFixed(2)} MB` : `${(bytes / 1024).toFixed(1)} KB`;
}

/** The report as a text for people, each line ended. */
export function formatShrinkReport(report: ShrinkReport, name = "drawing.pdf", unit: ShrinkUnit = "mm"): string {
  const { before, after, saved, savedPercent, images, changed, skipped, skippedBecause, largest, details } = report;
  const { jpegQuality, targetDpi } = report.options;
  const lines = [
    `Shrink images only - ${name}`,
    `Settings: JPEG quality ${jpegQuality}, maximum ${targetDpi} dpi. ` +
      "Text, fonts, vectors, annotations, fields, bookmarks and layers were not touched.",
    `Size: ${sizeText(before)} before, ${sizeText(after)} after, saved ${savedPercent}% (${sizeText(saved)}).`,
    `Images: ${images} found, ${changed} changed, ${skipped} left as they were.`,
    ...Object.entries(skippedBecause).map(([reason, count]) => `  - ${count} left: ${reason}`),
  ];
  if (largest) {
    const sizes = `${sizeText(largest.before)} before, ${sizeText(largest.after)} after`;
    lines.push(`Largest image (${describeImage(asDetail(largest), unit)}): ${sizes}.`);
  }
  // Skipped pictures aren't listed one by one; the counts by reason above stand for them.
  if (changed > 0) {
    lines.push(
      "Changed images (quality is PSNR in dB on a small copy; above 40 is hard to tell from the original):",
      ...details.filter(({ status }) => status === "changed").map((detail) => changedLine(detail, unit)),
    );
  }
  return lines.map((line) => `${line}\n`).join("");
}

/**
 * `describeImage` asks for an `inline` flag, which is read from the id here. Otherwise the text
 * would be "Image inline".
 */
const asDetail = (image: LargestImage) => ({ ...image, inline: image.id === "inline" });

function changedLine(detail: ImageDetail, unit: ShrinkUnit): string {
  const { width, height, newWidth, newHeight, before, after, kind, psnr } = detail;
  const sizes = `${width}x${height} to ${newWidth}x${newHeight}, ${sizeText(before)} to ${sizeText(after)}`;
  // Only a missing value is left out; a PSNR of 0 would still be shown.
  const quality = psnr === undefined ? "" : `, quality ${psnr} dB`;
  return `  - ${describeImage(detail, unit)}: ${sizes}${kind ? `, ${kind}` : ""}${quality}`;
}
