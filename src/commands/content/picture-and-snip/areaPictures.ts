import { copyOfOpenPdf } from "@app/drawings/exporting/pdfCopies";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { ANNOTATION_MODE } from "@quorvel/viewer/document/renderer/rendererLibrary";

const MOST_PIXELS = 40_000_000;
const LONGEST_SIDE = 16_384;
const POINTS_PER_INCH = 72;

/** How many pixels a point of paper gets in a picture: as on the screen, twice as many, or as in print. */
export function snipExportScale(option: "screen" | "2x" | "dpi300", box: Rect, screenScale: number): number {
  const wanted = { screen: screenScale, "2x": 2 * screenScale, dpi300: 300 / POINTS_PER_INCH }[option];
  const [width, height] = [rectWidth(box), rectHeight(box)];
  return Math.min(
    Math.max(0.1, Math.min(wanted, 20)),
    Math.sqrt(MOST_PIXELS / (width * height)),
    LONGEST_SIDE / Math.max(width, height),
  );
}

/** Draws an area of a page as it would be saved now, with the markups that are in view. `turn` is that of the view, clockwise. */
export async function renderPageArea(page: PageIndex, area: Rect, scale: number, turn = 0): Promise<OffscreenCanvas> {
  const { bytes } = await copyOfOpenPdf({ forPictures: true });
  const { cmapBaseUrl, openPdfWithRenderer } = await import("@quorvel/viewer/document/opening");
  const document = await openPdfWithRenderer(bytes, { cMapUrl: cmapBaseUrl() });
  try {
    const drawn = await document.rendererDocument.getPage(page + 1);
    const viewport = drawn.getViewport({ scale, rotation: drawn.rotate + turn });
    const corners = [
      [area.x1, area.y1],
      [area.x2, area.y2],
    ].map(([x, y]) => {
      const [left, top] = viewport.convertToViewportPoint(x, y);
      return { x: left, y: top };
    });
    const box = rectFromPoints(corners); // a turned page has other sides
    const canvas = new OffscreenCanvas(
      Math.max(1, Math.round(rectWidth(box))),
      Math.max(1, Math.round(rectHeight(box))),
    );
    const canvasContext = canvas.getContext("2d");
    if (!canvasContext) throw new Error("the image could not be made");
    const transform = [1, 0, 0, 1, -box.x1, -box.y1];
    const annotationMode = ANNOTATION_MODE.appearances;
    await drawn.render({ canvasContext, viewport, transform, background: "#fff", annotationMode }).promise;
    return canvas;
  } finally {
    await document.destroy();
  }
}
