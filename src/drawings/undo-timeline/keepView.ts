import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectContainsPoint } from "@quorvel/core/geometry/rect";

/** A place of the drawing, by the name of its page. */
export interface PlaceOnPage extends Point {
  readonly pageId: string;
}

/** What lies in the middle of the window; null between the pages, and where there is no window. */
export function centreOfView({ pageIds }: Pick<Drawing, "pageIds">): PlaceOnPage | null {
  const at = middleOfWindow();
  const found = at && engineInFront().clientToPdf(at.x, at.y);
  return found && { pageId: pageIds[found.page - 1], x: found.x, y: found.y };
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
  if (now) viewer?.scrollBy(now.x - middle.x, now.y - middle.y);
}

/** Runs a change of the drawing in front, and keeps what the person looks at where it is. */
export async function keepView<Result>(change: () => Promise<Result>): Promise<Result> {
  const before = frontDrawing();
  const place = before && centreOfView(before);
  const result = await change();
  if (before && frontDrawing() === before) scrollBackTo(before, place);
  return result;
}

function middleOfWindow(): Point | null {
  return typeof window === "undefined" ? null : { x: window.innerWidth / 2, y: window.innerHeight / 2 };
}
