import { frontDrawing } from "@app/state/drawing/front";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import type { GreyPicture } from "@app/state/engine-access/operations/pagePictures";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { composeMatrices } from "@quorvel/core/geometry/matrix";
import { transformRect } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { SymbolMatch } from "../matching/symbolMatch";

export const SEARCH_ZOOM = 1.5;

/** A page as symbols are looked for on it: as it is seen, in real size. */
export interface SearchedPage {
  readonly image: GreyPicture;
  /** From its pixels, y downwards. */
  readonly toPage: Matrix;
  /** Pixels for each point of paper: fewer on sheets that are too large for a picture. */
  readonly scale: number;
}

/** Null when the page can't be drawn. */
export async function searchedPage(engine: DrawingEngine, page: PageNumber): Promise<SearchedPage | null> {
  const sheet = engine.readerSpace(page);
  const image = await engine.renderPageGray49(page, SEARCH_ZOOM);
  if (!image || !sheet) return null;
  // Pictures have whole pixels, which is no other scale.
  const isWhole = Math.abs(image.width - sheet.width * SEARCH_ZOOM) <= 1;
  const scale = isWhole ? SEARCH_ZOOM : image.width / sheet.width;
  return { image, scale, toPage: composeMatrices([1 / scale, 0, 0, -1 / scale, 0, sheet.height], sheet.toPage) };
}

/** Where a match stands on its page. */
export function placeOnPage({ x, y, w, h }: SymbolMatch, { toPage }: Pick<SearchedPage, "toPage">): Rect {
  return transformRect(toPage, { x1: x, y1: y, x2: x + w, y2: y + h });
}

/** Whether these are still the pages of the drawing in front. */
export function isInFront(pageIds: readonly string[]): boolean {
  return frontDrawing()?.pageIds === pageIds;
}
