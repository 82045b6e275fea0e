import { clamp } from "@quorvel/core/geometry/numbers";

const MIB = 1_048_576;

/** From this size on a file is read lazily, page by page, and never held in memory as a whole. */
export const LAZY_OPEN_MIN_BYTES = 128 * MIB;

/** From this size on a page's drawing list counts as big. */
export const VECTOR_PAGE_BYTES = 16 * MIB;

const ASSUMED_DEVICE_GIB = 4;
const PICTURE_CACHE_BYTES = 50 * MIB;
const SMALL_PICTURE_BYTES = 4 * MIB;
const MIN_IMAGE_AREA_BYTES = 4 * MIB;

/** How the page shares out the memory of the device. Bytes, unless the name says pages. */
export interface MemoryBudget {
  readonly totalBytes: number;
  /** For pictures of whole pages and regions. */
  readonly bitmapBytes: number;
  readonly thumbnailBytes: number;
  /** For the one small picture kept of each page. */
  readonly pictureBytes: number;
  /** The largest picture of a file that is decoded at full size. */
  readonly imageMaxAreaBytes: number;
  readonly keepPageObjects: number;
  /** Pages before and after the one looked at that keep their parsed state. */
  readonly keepBehind: number;
  readonly keepAhead: number;
}

/** The budget for a device memory in GiB, as browsers report it; 4 when they don't. */
export function budgetForMemory(deviceMemory: unknown): MemoryBudget {
  const known = typeof deviceMemory === "number" && Number.isFinite(deviceMemory) && deviceMemory > 0;
  const totalBytes = clamp(Math.round((known ? deviceMemory : ASSUMED_DEVICE_GIB) * 64), 256, 1024) * MIB;
  return {
    totalBytes,
    bitmapBytes: Math.max(PICTURE_CACHE_BYTES, Math.floor(totalBytes / 4)),
    thumbnailBytes: Math.floor(totalBytes / 16) - SMALL_PICTURE_BYTES,
    pictureBytes: SMALL_PICTURE_BYTES,
    imageMaxAreaBytes: Math.max(128 * MIB, Math.floor(totalBytes / 4)),
    keepPageObjects: totalBytes >= 512 * MIB ? 3 : 2,
    keepBehind: 1,
    keepAhead: 2,
  };
}

export function deviceMemoryBudget(): MemoryBudget {
  const navigator = globalThis.navigator as { readonly deviceMemory?: unknown } | undefined;
  return budgetForMemory(navigator?.deviceMemory);
}

export interface ViewerBudgets {
  readonly bitmapBytes: number;
  /** Pages whose text stays in memory. */
  readonly textPages: number;
  readonly pictureBytes: number;
}

export function viewerBudgets(
  budget: Pick<MemoryBudget, "bitmapBytes"> & Partial<Pick<MemoryBudget, "pictureBytes">>,
  fileSize: number,
): ViewerBudgets {
  return {
    bitmapBytes: Math.min(PICTURE_CACHE_BYTES, budget.bitmapBytes),
    textPages: fileSize >= LAZY_OPEN_MIN_BYTES ? 6 : 20,
    pictureBytes: Math.min(SMALL_PICTURE_BYTES, budget.pictureBytes ?? SMALL_PICTURE_BYTES),
  };
}

/** How much of the file the parsing worker may keep. */
export function chunkBudget({ totalBytes }: Pick<MemoryBudget, "totalBytes">): number {
  return clamp(Math.floor(totalBytes / 4), 64 * MIB, 96 * MIB);
}

/** How large a decoded picture a render of that many device pixels can use, in bytes. */
export function imageAreaBudget(pixels: number, budget: Pick<MemoryBudget, "imageMaxAreaBytes">): number {
  const most = Math.max(MIN_IMAGE_AREA_BYTES, Math.floor(budget.imageMaxAreaBytes / 4));
  if (!Number.isFinite(pixels) || pixels <= 0) return most;
  return clamp(Math.ceil(pixels * 4), MIN_IMAGE_AREA_BYTES, most);
}

/** Whether pictures decoded for one area are too coarse, or far too large, for the next. */
export function imageAreaChanged(previous: number | undefined, next: number): boolean {
  return previous !== undefined && (next >= previous * 1.5 || previous >= next * 16);
}

/** How many pages of a file may keep their parsed state. */
export function heldPagesLimit(fileSize: number): number {
  return fileSize >= LAZY_OPEN_MIN_BYTES ? 3 : Number.POSITIVE_INFINITY;
}

export function wholeReadAllowed(size: number): boolean {
  return size >= 0 && size < LAZY_OPEN_MIN_BYTES;
}
