import { askWorker } from "../inWorker";
import { type ChangeRegion, diffSheets, type SheetDiffOptions } from "./diffSheets";
import { bestShift, type Raster, sheetMarksOf } from "./inkMasks";

export interface RasterRequest {
  readonly first: Raster;
  readonly second: Raster;
  /** How many pixels the second picture may be moved to fit the first; 0 leaves it where it is. */
  readonly largestShift: number;
  readonly options: SheetDiffOptions;
}

export interface RasterAnswer {
  readonly image: Raster;
  readonly regions: readonly ChangeRegion[];
  /** How far the second picture was moved. */
  readonly shift: { readonly dx: number; readonly dy: number };
  /** How much of their ink the pictures share there, from 0 to 1. What only one of them has beside that doesn't count. */
  readonly fit: number;
}

export function compareHere({ first, second, largestShift, options }: RasterRequest): RasterAnswer {
  const [before, after] = [sheetMarksOf(first), sheetMarksOf(second)];
  const { dx, dy } = largestShift > 0 ? bestShift(before, after, largestShift) : { dx: 0, dy: 0 };
  const { image, regions, removed, added, same } = diffSheets(before, after, { ...options, offset: { dx, dy } });
  const moved = Math.min(removed, added);
  return { image, regions, shift: { dx, dy }, fit: moved === 0 ? 1 : same / (same + moved) };
}

/** Takes both pictures over: they are empty afterwards. */
export function compareRasters(request: RasterRequest, signal?: AbortSignal): Promise<RasterAnswer> {
  return askWorker({
    createWorker: () =>
      new Worker(new URL("./rasterWorker.ts", import.meta.url), { type: "module", name: "quorvel-sheet-diff" }),
    request,
    transfer: [request.first.data.buffer, request.second.data.buffer],
    workHere: compareHere,
    signal,
  });
}
