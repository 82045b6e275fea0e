import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectArea, rectFromArray, rectHeight, rectIntersection, rectWidth } from "@quorvel/core/geometry/rect";
import { fromPdfMeasure, type NumberFormat } from "@quorvel/measure/scales/pdfMeasure";
import type { Scale } from "@quorvel/measure/scales/scale";
import { cleanViewportName, type Viewport } from "./viewports";

type ScaleFactors = readonly Pick<NumberFormat, "unit" | "factor">[];

/** What of a `RectilinearMeasure` tells the scale. */
interface ScaleSource {
  readonly scaleText: string;
  readonly axis: ScaleFactors;
  readonly distance: ScaleFactors;
  readonly area: ScaleFactors;
}

/** A viewport dictionary of a PDF page. */
export interface PdfViewport {
  readonly bbox: readonly number[];
  readonly name: string;
  readonly measure: ScaleSource | null;
}

export interface PageViewports {
  /** The scale of the whole page, where one viewport covers it. */
  readonly pageScale: Scale | null;
  readonly viewports: readonly Viewport[];
  readonly skipped: number;
}

/** Narrower or lower boxes are specks left by other programs. */
const MIN_SIDE = 0.5;
/** The share of the page that a viewport covers to count as the page's own scale. */
const WHOLE_PAGE_SHARE = 0.9;

export function viewportsFromPdf(
  entries: readonly PdfViewport[],
  page: number,
  pageBox: Rect,
  userUnit = 1,
): PageViewports {
  const viewports: Viewport[] = [];
  let pageScale: Scale | null = null;
  let skipped = 0;
  for (const [index, entry] of entries.entries()) {
    const scale = fromPdfMeasure(entry.measure, "length", userUnit)?.scale;
    const box = boxOnPage(entry.bbox, pageBox);
    if (!scale || !box) skipped++;
    else if (coversPage(entry.bbox, pageBox)) pageScale = scale;
    else {
      const name = cleanViewportName(entry.name) || `Viewport ${viewports.length + 1}`;
      viewports.push({ id: `pdf-vp-${page}-${index}`, page, name, box, scale });
    }
  }
  return { pageScale, viewports, skipped };
}

/** The viewport tells the scale of the whole page, though it may leave out the margins. */
export function coversPage(bbox: readonly number[], pageBox: Rect): boolean {
  const box = boxOnPage(bbox, pageBox);
  return box !== null && rectArea(box) >= WHOLE_PAGE_SHARE * Math.max(rectArea(pageBox), 1e-9);
}

function boxOnPage(bbox: readonly number[], pageBox: Rect): Rect | null {
  if (bbox.length !== 4 || !bbox.every(Number.isFinite)) return null;
  const box = rectIntersection(rectFromArray(bbox), pageBox);
  return box && rectWidth(box) > MIN_SIDE && rectHeight(box) > MIN_SIDE ? box : null;
}
