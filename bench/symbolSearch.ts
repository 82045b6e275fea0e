import { greyPicture } from "@app/adapter/view/page-pictures/pageRenders";
import { matchOptions } from "@app/search/symbols/dialog/findCopies";
import { findSimilarStore } from "@app/search/symbols/dialog/findSimilarStore";
import { SEARCH_ZOOM } from "@app/search/symbols/dialog/searchedPage";
import { cutSymbol, withHue } from "@app/search/symbols/matching/symbolHue";
import { runFindSimilar } from "@app/search/symbols/page-run/runFindSimilar";
import type { GreyPicture } from "@app/state/engine-access/operations/pagePictures";
import type { Point } from "@quorvel/core/geometry/geometry";
import { cmapBaseUrl, openPdfWithRenderer } from "@quorvel/viewer/document/opening";

/** As the dialog is when it opens. */
export const preset = findSimilarStore.get().settings.threshold;

/** The sheet as "Find similar" looks at it. Pages are counted from 1, as in the table of places. */
export async function sheetPicture(address: string, page: number): Promise<GreyPicture> {
  const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer());
  const pdf = await openPdfWithRenderer(bytes, { cMapUrl: cmapBaseUrl() });
  try {
    return (await greyPicture(pdf, page - 1, SEARCH_ZOOM))!;
  } finally {
    await pdf.destroy();
  }
}

/** Boxes the symbol around a place, `side` points wide, and looks for it. All places are parts of the sheet as it is seen. */
export async function findAround(
  sheet: GreyPicture,
  place: Point,
  side: number,
  threshold: number,
): Promise<readonly Point[]> {
  const size = Math.round(side * SEARCH_ZOOM);
  const [left, top] = [place.x * sheet.width, place.y * sheet.height].map((middle) => Math.round(middle - size / 2));
  const { image, hue } = cutSymbol(sheet, { left: left!, top: top!, width: size, height: size });
  const found = await runFindSimilar({
    pages: [0],
    template: image,
    options: matchOptions({ ...findSimilarStore.get().settings, threshold }),
    render: async () => withHue(sheet, hue),
  });
  return found.get(0)!.map(({ match: { x, y, w, h } }) => ({
    x: (x + w / 2) / sheet.width,
    y: (y + h / 2) / sheet.height,
  }));
}
