import { clamp } from "@quorvel/core/geometry/numbers";
import type { PageNumber } from "@quorvel/core/pageCounting";

export const PICTURE_LIMITS = {
  /** Of one page. */
  maxPixels: 40_000_000,
  minDpi: 10,
  maxDpi: 1200,
  maxPages: 500,
  defaultDpi: 150,
} as const;

export const POINTS_PER_INCH = 72;
/** Enough for as many single pages as can be saved. */
const MAX_RANGE_LENGTH = 5000;
const RANGE_ITEM = /^(\d{1,6})?\s*(?:(-)\s*(\d{1,6})?)?$/;
const MAX_NAME_LENGTH = 100;

/** A resolution as it was typed. */
export function clampDpi(typed: number | string): number {
  const dpi = typeof typed === "string" && typed.trim() === "" ? Number.NaN : Number(typed);
  const { minDpi, maxDpi, defaultDpi } = PICTURE_LIMITS;
  return Number.isFinite(dpi) ? Math.round(clamp(dpi, minDpi, maxDpi)) : defaultDpi;
}

/** Percents as the share that encoders take. */
export function clampQuality(percents: number): number {
  return Number.isFinite(percents) ? Math.round(clamp(percents, 10, 100)) / 100 : 0.9;
}

/**
 * The pages of a text such as "1-3, 7, 9-", ascending; null when it can't be read. No text means all pages, but no more than
 * can be saved at once.
 */
export function parsePictureRange(text: string, pageCount: number): PageNumber[] | null {
  const range = text.trim();
  if (range.length > MAX_RANGE_LENGTH) return null;
  if (isWholeRange(range)) {
    return Array.from({ length: Math.min(pageCount, PICTURE_LIMITS.maxPages) }, (_, index) => index + 1);
  }
  const pages = new Set<PageNumber>();
  for (const item of range.split(",")) {
    const [found, first, dash, last] = RANGE_ITEM.exec(item.trim()) ?? [];
    if (!found || (first === undefined && last === undefined)) return null;
    const start = Number(first ?? 1);
    const end = dash ? Number(last ?? pageCount) : start;
    if (start < 1 || end < start || start > pageCount) return null;
    for (let page = start; page <= Math.min(end, pageCount); page++) pages.add(page);
    if (pages.size > PICTURE_LIMITS.maxPages) return null;
  }
  return [...pages].sort((a, b) => a - b);
}

function isWholeRange(range: string): boolean {
  return range === "" || range.toLowerCase() === "all";
}

/** What a person has to know when all pages were asked for and there are too many; empty otherwise. */
export function leftOutPagesText(text: string, pageCount: number): string {
  const { maxPages } = PICTURE_LIMITS;
  if (!isWholeRange(text.trim()) || pageCount <= maxPages) return "";
  return `Only the first ${maxPages} of the drawing's ${pageCount} pages were saved.`;
}

export interface PixelSize {
  /** Pixels of a point. */
  readonly scale: number;
  readonly width: number;
  readonly height: number;
  readonly dpi: number;
  /** Whether the page is too large for the resolution asked for. */
  readonly reduced: boolean;
}

/** The size of a page's picture; the page is measured in points. */
export function pixelSize(width: number, height: number, dpi: number | string): PixelSize {
  const [across, down] = [Math.max(1, width), Math.max(1, height)];
  const wanted = clampDpi(dpi) / POINTS_PER_INCH;
  const reduced = across * down * wanted ** 2 > PICTURE_LIMITS.maxPixels;
  // A little less, so that rounding doesn't pass the limit.
  const scale = reduced ? Math.sqrt(PICTURE_LIMITS.maxPixels / (across * down)) * 0.999 : wanted;
  return {
    scale,
    width: Math.max(1, Math.round(across * scale)),
    height: Math.max(1, Math.round(down * scale)),
    dpi: Math.round(scale * POINTS_PER_INCH),
    reduced,
  };
}

export type ImageFormat = "png" | "jpeg" | "tiff";
const ENDINGS: Readonly<Record<ImageFormat, string>> = { png: ".png", jpeg: ".jpg", tiff: ".tif" };

/** "plan-p07.png": the numbers are as long as that of the last page. */
export function pageImageFileName(base: string, page: PageNumber, lastPage: PageNumber, format: ImageFormat): string {
  const number = String(page).padStart(Math.max(2, String(lastPage).length), "0");
  return `${cleanBase(base)}-p${number}${ENDINGS[format]}`;
}

export function oneTiffName(base: string): string {
  return `${cleanBase(base)}${ENDINGS.tiff}`;
}

/** Without what some systems refuse in names. */
function cleanBase(base: string): string {
  const allowed = base.replace(/[\p{Cc}<>:"/\\|?*]/gu, "_").replace(/^[. ]+|[. ]+$/g, "");
  return (allowed.slice(0, MAX_NAME_LENGTH) || "drawing").replace(/\.pdf$/i, "");
}
