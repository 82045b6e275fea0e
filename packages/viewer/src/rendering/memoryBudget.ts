import { clamp } from "@quorvel/core/geometry/numbers";
import type { OperatorList } from "../document/renderer/rendererLibrary";
import { pageDistance } from "./picture-cache/pageDistance";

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

/**
 * The pages whose parsed state goes when a render of page `current` begins.
 * `held` gives each page's last use by a running count, `focus` is the page that the user looks at.
 */
export function pagesToRelease(
  held: ReadonlyMap<number, number>,
  current: number,
  focus: number,
  behind: number,
  ahead: number,
  maxHeld = Number.POSITIVE_INFINITY,
): number[] {
  const farthestFirst = [...held].sort(
    ([page, use], [other, otherUse]) => pageDistance(focus, other) - pageDistance(focus, page) || use - otherUse,
  );
  const outside = (page: number) => page !== current && (page < focus - behind || page > focus + ahead);
  const released = new Set<number>();
  for (const [page] of farthestFirst) if (outside(page)) released.add(page);
  const most = Math.max(1, Math.floor(maxHeld));
  for (const [page] of farthestFirst) {
    if (held.size - released.size <= most) break;
    if (page !== current && page !== focus) released.add(page);
  }
  return [...released];
}

/** The pages whose drawing lists go because they are big: all but the `keep` nearest besides the page looked at. */
export function vectorPagesToRelease(
  sizes: ReadonlyMap<number, number>,
  focus: number,
  threshold = VECTOR_PAGE_BYTES,
  keep = 1,
): number[] {
  return [...sizes]
    .filter(([page, size]) => page !== focus && Number.isFinite(size) && size >= threshold)
    .map(([page]) => page)
    .sort((page, other) => pageDistance(focus, page) - pageDistance(focus, other))
    .slice(keep);
}

/** Moves what is recorded by page index to the pages' new indices; `dropped` lists old pages that are gone. */
export function remapPageMap<Value>(
  map: ReadonlyMap<number, Value>,
  newIndexOfOldPage: ReadonlyMap<number, number>,
): { readonly held: Map<number, Value>; readonly dropped: number[] } {
  const held = new Map<number, Value>();
  const dropped: number[] = [];
  for (const [page, value] of map) {
    const index = newIndexOfOldPage.get(page);
    if (index === undefined) dropped.push(page);
    else held.set(index, value);
  }
  return { held, dropped };
}

/** Estimates what a drawing list takes in memory. A list too long to look at whole is judged by its beginning. */
export function operatorListBytes(
  list: Pick<OperatorList, "fnArray"> & { readonly argsArray?: readonly unknown[] | null },
  visitLimit = 2_000_000,
): number {
  const operationBytes = list.fnArray.length * 4;
  if (!list.argsArray) return operationBytes;
  const walk = { visitsLeft: visitLimit };
  let bytes = 0;
  let walked = 0;
  for (const operands of list.argsArray) {
    bytes += valueBytes(operands, 0, walk);
    walked++;
    if (walk.visitsLeft <= 0) break;
  }
  if (walked === list.argsArray.length) return operationBytes + bytes;
  const estimate = operationBytes + (bytes / walked) * list.argsArray.length;
  return clamp(Math.round(estimate), 16 * MIB, 4096 * MIB);
}

/** Nested lists are followed two levels deep, which is where paths keep their coordinates. */
function valueBytes(value: unknown, depth: number, walk: { visitsLeft: number }): number {
  walk.visitsLeft--;
  if (value === null || value === undefined) return 0;
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return value.byteLength;
  if (!Array.isArray(value)) return 8;
  let bytes = value.length * 8;
  if (depth === 2) return bytes;
  for (const member of value) {
    if (walk.visitsLeft <= 0) break;
    if (typeof member === "object") bytes += valueBytes(member, depth + 1, walk);
    else walk.visitsLeft--;
  }
  return bytes;
}
