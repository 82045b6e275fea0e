import { rectArea } from "@quorvel/core/geometry/rect";
import { type RectilinearMeasure, toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import type { MeasureSettings } from "@quorvel/measure/scales/scale";
import type { PdfViewport } from "../quantities/pdfViewports";
import type { Viewport } from "../quantities/viewports";

/** What the viewport of a whole page is called; other programs give it names of their own. */
export const WHOLE_PAGE = "Page";

export interface ViewportEntry extends PdfViewport {
  readonly measure: RectilinearMeasure;
}

/** A page's viewports as its PDF holds them, the largest box first: readers take the last one under a point. */
export function viewportVpEntries(
  viewports: readonly Viewport[],
  precision: MeasureSettings["precision"],
  userUnit = 1,
): ViewportEntry[] {
  return viewports
    .toSorted((a, b) => rectArea(b.box) - rectArea(a.box))
    .map(({ box, name, scale }) => ({
      bbox: [box.x1, box.y1, box.x2, box.y2],
      name,
      measure: toPdfMeasure({ scale, precision }, userUnit),
    }));
}
