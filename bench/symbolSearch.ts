import { greyPicture } from "@app/adapter/view/page-pictures/pageRenders";
import { matchOptions } from "@app/search/symbols/dialog/findCopies";
import { findSimilarStore } from "@app/search/symbols/dialog/findSimilarStore";
import { SEARCH_ZOOM } from "@app/search/symbols/dialog/searchedPage";
import { matchSymbol } from "@app/search/symbols/matching/matchSymbol";
import type { GreyImage } from "@app/search/symbols/matching/symbolMatch";
import type { Point } from "@quorvel/core/geometry/geometry";
import { cmapBaseUrl, openPdfWithRenderer } from "@quorvel/viewer/document/opening";

export interface FoundSymbol extends Point {
  readonly score: number;
}

/** As the dialog is when it opens. */
export const preset = findSimilarStore.get().settings.threshold;

/** The sheet as "Find similar" looks at it. Pages are counted from 1, as in the table of places. */
export async function sheetPicture(address: string, page: number): Promise<GreyImage> {
  const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer());
  const pdf = await openPdfWithRenderer(bytes, { cMapUrl: cmapBaseUrl() });
  try {
    return (await greyPicture(pdf, page - 1, SEARCH_ZOOM))!;
  } finally {
    await pdf.destroy();
  }
}

/** Boxes the symbol around a place, `side` points wide, and looks for it. All places are parts of the sheet as it is seen. */
export function findAround(sheet: GreyImage, place: Point, side: number, threshold: number): readonly FoundSymbol[] {
  const size = Math.round(side * SEARCH_ZOOM);
  const [left, top] = [place.x * sheet.width, place.y * sheet.height].map((middle) => Math.round(middle - size / 2));
  const data = new Uint8Array(size * size);
  for (let row = 0; row < size; row++) {
    data.set(sheet.data.subarray(sheet.width * (top! + row) + left!).subarray(0, size), size * row);
  }
  const options = matchOptions({ ...findSimilarStore.get().settings, threshold });
  return matchSymbol(sheet, { width: size, height: size, data }, options).map(({ x, y, w, h, score }) => ({
    ...{ x: (x + w / 2) / sheet.width, y: (y + h / 2) / sheet.height, score },
  }));
}
