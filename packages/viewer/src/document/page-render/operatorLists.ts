import { operatorListBytes, VECTOR_PAGE_BYTES } from "../../rendering/memoryBudget";
import { builtOperatorLists } from "../renderer/innerState";
import { COMMON_OBJECT_PREFIX, OPERATION } from "../renderer/operations";
import type { OperatorList, RendererPage, RendererPicture } from "../renderer/rendererLibrary";

export interface DecodedImageSize {
  /** The renderer's. */
  readonly id: string;
  readonly width: number;
  readonly height: number;
}

/** In operations. */
const STRETCH = 1000;
const MAX_LOOKED_AT = 50_000;

const PICTURE_OPERATIONS: readonly number[] = [OPERATION.paintPicture, OPERATION.paintPictureRepeatedly];

export function paintsPictures(page: RendererPage): boolean {
  return builtOperatorLists(page).some(({ fnArray }) => PICTURE_OPERATIONS.some((code) => fnArray.includes(code)));
}

/** The pictures that a page's drawing lists paint, once each, as far as they are at hand. */
export function decodedImageSizes(page: RendererPage | null): DecodedImageSize[] {
  const ids = new Set<string>();
  for (const { fnArray, argsArray } of page ? builtOperatorLists(page) : []) {
    for (const [index, code] of fnArray.entries()) {
      const id = PICTURE_OPERATIONS.includes(code) ? argsArray[index]?.[0] : null;
      if (typeof id === "string") ids.add(id);
    }
  }
  return [...ids].flatMap((id) => {
    const objects = id.startsWith(COMMON_OBJECT_PREFIX) ? page!.commonObjs : page!.objs;
    const picture = objects.has(id) ? (objects.get(id) as RendererPicture | null) : null;
    const { width, height } = picture?.bitmap ?? picture ?? {};
    return typeof width === "number" && typeof height === "number" ? [{ id, width, height }] : [];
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
