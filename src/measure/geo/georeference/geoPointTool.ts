import { showToast } from "@app/state/app-store/toasts";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { CountTool } from "@quorvel/tools/drawing/placement/iconTools";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { formatPosition, readingAt } from "../geoStore";

/** Latitude and longitude of a point; null where the page is no map. */
function positionTextAt(page: PageIndex, { x, y }: Point): string | null {
  const position = readingAt(page, x, y);
  if (!position || !Number.isFinite(position.lat) || !Number.isFinite(position.lon)) return null;
  return formatPosition(position);
}

/** Marks a point on a map with its position. */
export class GeoPointTool extends CountTool {
  constructor() {
    super({ name: "geoPoint", group: "Quorvel point" });
  }

  protected override startPress(pointer: ViewerPointer): void {
    const { page, pdf } = pointer;
    if (page === null || !pdf) return;
    if (positionTextAt(page, pdf) !== null) super.startPress(pointer);
    else showToast("There is no map here, so a point has no position.", "error");
  }

  protected override beforeAdd(markup: Annotation): Annotation | null {
    if (markup.type !== "text") return super.beforeAdd(markup);
    const text = positionTextAt(markup.page, markup.position);
    if (text === null) return null;
    const countStyle = { shape: "cross", size: 16, label: text, numbered: false };
    const data = { ...markup.data, [TAKEOFF_KEYS.countStyle]: countStyle };
    return super.beforeAdd(updateAnnotation(markup, { contents: text, subject: "Point", data }));
  }
}
