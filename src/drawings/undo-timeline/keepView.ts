import type { Drawing } from "@app/state/drawing/drawing";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectContainsPoint, rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** A place of the drawing, by the name of its page. */
export interface PlaceOnPage extends Point {
  readonly pageId: string;
  /** Whether all of the page is seen. */
  readonly isWhole?: boolean;
}

/** What lies in the middle of the window; null between the pages, and where there is no window. */
export function centreOfView({ pageIds }: Pick<Drawing, "pageIds">): PlaceOnPage | null {
  const at = middleOfWindow();
  const found = at && engineInFront().clientToPdf(at.x, at.y);
  if (!found) return null;
  const space = spaceAround(found.page);
  const isWhole = space !== null && Object.values(space).every((pixels) => pixels > -1);
  return { pageId: pageIds[found.page - 1], x: found.x, y: found.y, isWhole };
}

/** How far the edges of a page are inside the view, in pixels; negative where they are outside. */
function spaceAround(page: PageNumber) {
  const adapter = engineInFront();
  const crop = adapter.pageBoxes(page)?.crop;
  const view = adapter.engineHandles()?.viewer.element;
  const one = crop && adapter.pdfToClient(page - 1, crop.x1, crop.y1);
  const other = crop && adapter.pdfToClient(page - 1, crop.x2, crop.y2);
  if (!view || !one || !other) return null;
  const { left, top } = view.getBoundingClientRect();
  const { x1, y1, x2, y2 } = rectFromTwoPoints(one, other);
  // Without the scroll bars.
  return { left: x1 - left, right: left + view.clientWidth - x2, top: y1 - top, bottom: top + view.clientHeight - y2 };
}

/** Scrolls until the place is in the middle again, if its page is still there. */
export function scrollBackTo({ pageIds }: Pick<Drawing, "pageIds">, place: PlaceOnPage | null): void {
  const middle = middleOfWindow();
  const page = place ? pageIds.indexOf(place.pageId) : -1;
  if (!place || !middle || page < 0) return;
  const adapter = engineInFront();
  const viewer = adapter.engineHandles()?.viewer;
  const crop = adapter.pageBoxes(page + 1)?.crop;
  if (crop && !rectContainsPoint(crop, place)) {
    viewer?.goToPage(page); // it was cut off, or the sheet that took its place is smaller
    return;
  }
  const now = adapter.pdfToClient(page, place.x, place.y);
  if (!now) return;
  const [right, down] = [now.x - middle.x, now.y - middle.y];
  const space = place.isWhole ? spaceAround(page + 1) : null;
  if (!space) viewer?.scrollBy(right, down);
  else viewer?.scrollBy(heldIn(right, space.left, space.right), heldIn(down, space.top, space.bottom));
}

/** A sheet that was seen whole stays so, where it fits: in the middle when it would be cut. */
function heldIn(way: number, before: number, after: number): number {
  const isSeen = way <= before && way >= -after;
  return isSeen || before + after < 0 ? way : (before - after) / 2;
}

function middleOfWindow(): Point | null {
  return typeof window === "undefined" ? null : { x: window.innerWidth / 2, y: window.innerHeight / 2 };
}
