import { frontDrawing } from "@app/state/drawing/front";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectWidth } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { GreyImage, SymbolMatch } from "../matching/symbolMatch";

const ZOOM = 1.5;

/** A page as symbols are looked for on it. */
export interface SearchedPage {
  readonly image: GreyImage;
  /** The left and top edge of the page in PDF units. */
  readonly x1: number;
  readonly y2: number;
  /** Pixels for each PDF unit: fewer on sheets that are too large for a picture. */
  readonly scale: number;
}

/** Null when the page can't be drawn. */
export async function searchedPage(page: PageNumber): Promise<SearchedPage | null> {
  const adapter = currentAdapter();
  const crop = adapter.pageBoxes(page)?.crop;
  const picture = await adapter.renderPageGray49(page, ZOOM);
  if (!picture) return null;
  const { x1, y2, width } = picture;
  const drawn = crop ? width / rectWidth(crop) : ZOOM;
  // Pictures have whole pixels, which is no other scale.
  const isWhole = !crop || Math.abs(width - rectWidth(crop) * ZOOM) <= 1;
  return { image: picture, x1, y2, scale: isWhole ? ZOOM : drawn };
}

/** Where a match stands on its page. */
export function placeOnPage({ x, y, w, h }: SymbolMatch, { x1, y2, scale }: SearchedPage): Rect {
  return { x1: x1 + x / scale, y1: y2 - (y + h) / scale, x2: x1 + (x + w) / scale, y2: y2 - y / scale };
}

/** Whether these are still the pages of the drawing in front. */
export function isInFront(pageIds: readonly string[]): boolean {
  return frontDrawing()?.pageIds === pageIds;
}
