import { clamp } from "@quorvel/core/geometry/numbers";
import { VECTOR_PAGE_BYTES } from "../../rendering/memoryBudget";
import { builtOperatorLists } from "../renderer/innerState";
import { COMMON_OBJECT_PREFIX, OPERATION } from "../renderer/operations";
import type { OperatorList, RendererPage, RendererPicture } from "../renderer/rendererLibrary";

export interface DecodedImageSize {
  /** The renderer's. */
  readonly id: string;
  readonly width: number;
  readonly height: number;
}

const MIB = 1_048_576;
/** In operations. */
const STRETCH = 1000;
const MAX_LOOKED_AT = 50_000;

const PICTURE_OPERATIONS: readonly number[] = [OPERATION.paintPicture, OPERATION.paintPictureRepeatedly];

export function paintsPictures(page: RendererPage): boolean {
  return builtOperatorLists(page).some(({ fnArray }) => PICTURE_OPERATIONS.some((code) => fnArray.includes(code)));
}

/** The pictures that a page's drawing lists paint, once each, as far as they are at hand. */
export function decodedImageSizes(page: RendererPage | null): DecodedImageSize[] {
  return paintedPictures(page).flatMap(({ id, picture }) => {
    const { width, height } = picture?.bitmap ?? picture ?? {};
    return typeof width === "number" && typeof height === "number" ? [{ id, width, height }] : [];
  });
}

/** Whether a page that was drawn lacks a picture: the renderer has nothing in place of one that can't be decoded. */
export function lacksPicture(page: RendererPage): boolean {
  return paintedPictures(page).some(({ picture }) => picture === null);
}

interface PaintedPicture {
  /** The renderer's. */
  readonly id: string;
  readonly picture: RendererPicture | null;
}

/** Those that are at hand, once each. */
function paintedPictures(page: RendererPage | null): PaintedPicture[] {
  const ids = new Set<string>();
  for (const { fnArray, argsArray } of page ? builtOperatorLists(page) : []) {
    for (const code of PICTURE_OPERATIONS) {
      // Browsers search lists of millions many times faster than a loop does.
      for (let index = fnArray.indexOf(code); index >= 0; index = fnArray.indexOf(code, index + 1)) {
        const id = argsArray[index]?.[0];
        if (typeof id === "string") ids.add(id);
      }
    }
  }
  return [...ids].flatMap((id) => {
    const objects = id.startsWith(COMMON_OBJECT_PREFIX) ? page!.commonObjs : page!.objs;
    return objects.has(id) ? { id, picture: objects.get(id) as RendererPicture | null } : [];
  });
}

/** The places of the pages that hold a drawing list. */
export function drawingListPages(pages: readonly (RendererPage | null)[]): number[] {
  return pages.flatMap((page, place) =>
    page && builtOperatorLists(page).some(({ fnArray }) => fnArray.length > 0) ? place : [],
  );
}

/** An estimate. */
export function drawingListBytes(page: RendererPage): number {
  return builtOperatorLists(page).reduce((sum, list) => sum + listBytes(list), 0);
}

/** What an operation takes on average where lines are drawn one by one. */
const OPERATION_BYTES = 76;

/** An estimate for a heavy page whose operands are with the renderer worker alone. Its list always counts as big. */
export function givenListBytes(page: RendererPage): number {
  const operations = builtOperatorLists(page).reduce((sum, { fnArray }) => sum + fnArray.length, 0);
  return operations === 0 ? 0 : Math.max(operations * OPERATION_BYTES, VECTOR_PAGE_BYTES);
}

/** A long list is judged by stretches of it: to look at half a million operations would hold up the page. */
function listBytes({ fnArray, argsArray }: OperatorList): number {
  const { length } = fnArray;
  const stride = STRETCH * Math.ceil(length / MAX_LOOKED_AT);
  let bytes = 0;
  let lookedAt = 0;
  for (let start = 0; start < length; start += stride) {
    const end = Math.min(start + STRETCH, length);
    bytes += operatorListBytes({ fnArray: fnArray.slice(start, end), argsArray: argsArray.slice(start, end) });
    lookedAt += end - start;
  }
  return length > 0 ? Math.round((bytes / lookedAt) * length) : 0;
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
