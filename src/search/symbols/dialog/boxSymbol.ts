/*
 * Cuts the boxed symbol out of a picture of its page and stores it as what to look for. Picking
 * ends at once, and each way to fail shows a message and stores no new symbol.
 */
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine, engineFor } from "@app/state/engine-access/adapterAccess";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectFromTwoPoints, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { type CutSymbol, cutSymbol } from "../matching/symbolHue";
import { findSimilarStore, pickSymbol } from "./findSimilarStore";
import { isInFront, type SearchedPage, searchedPage } from "./searchedPage";

/** A smaller box is a slip of the hand. In pixels of the page's picture. */
const LEAST_SIDE = 4;

/** Takes what lies between two points of the window as the symbol to look for. */
export async function boxSymbol(start: Point, end: Point): Promise<void> {
  findSimilarStore.set({ isPicking: false });
  const [from, to] = [start, end].map(({ x, y }) => callEngine("Find similar", (adapter) => adapter.clientToPdf(x, y)));
  const drawing = frontDrawing();
  // The box has to start and end on the same page, as only one page is rendered.
  if (!drawing || !from || !to || from.page !== to.page) {
    showToast("Box the symbol on one page", "error");
    return;
  }
  // Kept from before the wait, so that a change of pages while the picture is made is noticed
  // after it.
  const { pageIds } = drawing;
  const picture = await searchedPage(engineFor(drawing), from.page).catch((error) => {
    console.error("Find similar:", error);
    return null;
  });
  if (!picture || !isInFront(pageIds)) {
    showToast("Could not read that page", "error");
    return;
  }
  const rect = rectFromTwoPoints(from, to);
  const symbol = cutOut(picture, rect);
  if (symbol) pickSymbol({ page: from.page, rect, ...symbol, scale: picture.scale });
  else showToast("Draw the box round one symbol", "error");
}

/** Null when hardly anything is left. */
function cutOut({ image, toPage }: SearchedPage, rect: Rect): CutSymbol | null {
  // toPage leads from picture pixels to the page, so its inverse gives the box in pixels.
  const box = transformRect(invertMatrix(toPage), rect);
  const [wide, high] = [Math.round(rectWidth(box)), Math.round(rectHeight(box))];
  if (wide < LEAST_SIDE || high < LEAST_SIDE) return null;
  // The box may reach past the picture. With a width of 1000, a box from 990 that is 30 wide is
  // cut to 10.
  const left = clamp(Math.round(box.x1), 0, image.width - 1);
  const top = clamp(Math.round(box.y1), 0, image.height - 1);
  const [width, height] = [Math.min(wide, image.width - left), Math.min(high, image.height - top)];
  return cutSymbol(image, { left, top, width, height });
}
