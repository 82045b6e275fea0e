import { clamp, type Rect, rectHeight, rectWidth } from "@quorvel/core/geometry";
import { annotationOperatorFilter, WIDGET_LIMITS } from "../../widget-looks/icon-looks";
import { ANNOTATION_MODE, type RendererPage } from "../renderer/types";
import { CLEAR, pictureOf } from "./drawAnnotations";
import type { MarkupAppearance } from "./types";
import type { WidgetDocument } from "./widgetDocument";

const MIN_SCALE = 0.125;

/** One annotation as the file itself draws it, on a clear ground; null when it draws nothing. */
export function markupAppearance(
  document: WidgetDocument,
  page: number,
  annotationId: string,
  rect: Rect,
  scale: number,
): Promise<MarkupAppearance | null> {
  const [width, height] = [rectWidth(rect), rectHeight(rect)];
  if (!annotationId || !(width > 0 && height > 0 && Number.isFinite(width * height))) return Promise.resolve(null);
  const wanted = clamp(Number.isFinite(scale) ? scale : 1, MIN_SCALE, WIDGET_LIMITS.maxScale);
  const drawn = Math.min(wanted, Math.sqrt(WIDGET_LIMITS.maxPixels / (width * height)));
  const key = `${page}:${annotationId}@${drawn}:${rect.x1},${rect.y1},${rect.x2},${rect.y2}`;
  return document.widgetState.markupPictures.get(key, async () => {
    try {
      const rendererPage = await document.readPage(page);
      return rendererPage && (await document.unlessClosed(draw(document, rendererPage, annotationId, rect, drawn)));
    } catch {
      return null; // the markup is drawn without the file's look
    }
  });
}

async function draw(
  { rendererDocument, optionalContentConfig }: WidgetDocument,
  page: RendererPage,
  annotationId: string,
  rect: Rect,
  scale: number,
): Promise<MarkupAppearance | null> {
  const { canvasFactory } = rendererDocument;
  const width = Math.max(1, Math.ceil(rectWidth(rect) * scale));
  const height = Math.max(1, Math.ceil(rectHeight(rect) * scale));
  const target = canvasFactory.create(width, height);
  const filter = annotationOperatorFilter(new Set([annotationId]));
  let isFound = false;
  let picture: MarkupAppearance | null = null;
  try {
    const view = { scale: scale / page.userUnit, rotation: 0 };
    const [left, top] = page.getViewport(view).convertToViewportPoint(rect.x1, rect.y2);
    await page.render({
      canvasContext: target.context,
      viewport: page.getViewport({ ...view, offsetX: -left, offsetY: -top }),
      annotationMode: ANNOTATION_MODE.appearances,
      background: CLEAR,
      ...(optionalContentConfig && { optionalContentConfigPromise: optionalContentConfig }),
      operationsFilter(index, operatorList) {
        const isKept = filter(index, operatorList);
        isFound ||= isKept;
        return isKept;
      },
    }).promise;
    if (isFound) picture = { ...pictureOf(target.canvas, scale), rect };
    return picture;
  } finally {
    if (!picture) canvasFactory.destroy(target);
  }
}
