/*
 * Draws single annotations of a page on canvases with a clear ground, one by one or many in a
 * pass. `markupAppearance` limits the scale and asks `markupPictures` for the picture under a key,
 * with `draw` as the way to make it. `markupAppearances` has the renderer make the canvases of
 * moderate size together, then sends the large ones through `markupAppearance`. Each picture
 * carries the rectangle that was asked for and the scale at which it was drawn.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectArea, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { annotationOperatorFilter } from "../../widget-looks/icon-looks/operatorFilter";
import { WIDGET_LIMITS } from "../../widget-looks/icon-looks/widgetLimits";
import { ANNOTATION_MODE, type RendererPage } from "../renderer/rendererLibrary";
import { CLEAR, drawAnnotations, pictureOf } from "./drawAnnotations";
import type { WidgetDocument } from "./widgetDocument";
import type { FoundAnnotation, MarkupAppearance } from "./widgetRecords";

const MIN_SCALE = 0.125;

/** One annotation as the file itself draws it, on a clear ground; null when it draws nothing. */
export function markupAppearance(
  document: WidgetDocument,
  page: number,
  annotationId: string,
  rect: Rect,
  scale: number,
  annotationMode: number = ANNOTATION_MODE.appearances,
): Promise<MarkupAppearance | null> {
  const [width, height] = [rectWidth(rect), rectHeight(rect)];
  // The negation also refuses NaN, and an infinite area would make the scale below 0.
  if (!annotationId || !(width > 0 && height > 0 && Number.isFinite(width * height))) return Promise.resolve(null);
  const wanted = usableScale(scale);
  // Pixels grow with the square of the scale, so the root gives the largest scale that fits. If
  // the limit were 4,000,000 pixels, a rectangle of 1000 by 1000 could be drawn at 2 at most.
  const drawn = Math.min(wanted, Math.sqrt(WIDGET_LIMITS.maxPixels / (width * height)));
  // Holds the limited scale and not the wanted one, so that requests beyond the limit share one
  // picture.
  const key = `${page}:${annotationId}@${drawn}:${rect.x1},${rect.y1},${rect.x2},${rect.y2}`;
  return document.widgetState.markupPictures.get(key, async () => {
    try {
      const rendererPage = await document.readPage(page);
      return (
        rendererPage &&
        (await document.unlessClosed(draw(document, rendererPage, { id: annotationId, rect }, drawn, annotationMode)))
      );
    } catch {
      return null; // the markup is drawn without the file's look
    }
  });
}

/**
 * Several annotations of a page at once, by their ids: each by itself would have the renderer walk through all that the
 * page draws. Those that draw nothing are missing.
 */
export async function markupAppearances(
  document: WidgetDocument,
  page: number,
  annotations: readonly FoundAnnotation[],
  scale: number,
): Promise<ReadonlyMap<string, MarkupAppearance>> {
  const pictures = new Map<string, MarkupAppearance>();
  const wanted = usableScale(scale);
  const isLarge = ({ rect }: FoundAnnotation) => rectArea(rect) * wanted ** 2 > WIDGET_LIMITS.maxPixels;
  // Keyed by id, so an annotation that is listed twice is drawn once, with its last rectangle.
  const together = new Map(annotations.filter((one) => !isLarge(one)).map(({ id, rect }) => [id, rect]));
  const rendererPage = await document.readPage(page);
  if (!rendererPage) return pictures;
  const { rendererDocument, optionalContentConfig } = document;
  const hidden = annotations.filter(({ isHidden }) => isHidden);
  // The stored value overrides the flag that hides the annotation, and counts only in the mode
  // that reads the storage. One hidden annotation therefore switches the mode for the whole pass.
  for (const { id } of hidden) rendererDocument.annotationStorage.setValue(id, { noView: false });
  const annotationMode = hidden.length > 0 ? ANNOTATION_MODE.withStorage : ANNOTATION_MODE.appearances;
  const options = { scale: wanted, annotationMode, optionalContentConfig };
  const canvases = await document.unlessClosed(
    drawAnnotations(rendererDocument, rendererPage, [...together.keys()], options),
  );
  for (const [id, canvas] of canvases) {
    const rect = together.get(id);
    if (rect && !Array.isArray(canvas)) pictures.set(id, { ...pictureOf(canvas, wanted), rect });
  }
  // One after the other, so that this call never draws two large canvases at a time. Their
  // pictures can have a smaller scale than `wanted`.
  for (const { id, rect } of annotations.filter(isLarge)) {
    const picture = await markupAppearance(document, page, id, rect, wanted, annotationMode);
    if (picture) pictures.set(id, picture);
  }
  return pictures;
}

/**
 * NaN and infinite scales become 1, while 0 and negative ones are raised to `MIN_SCALE`.
 */
function usableScale(scale: number): number {
  return clamp(Number.isFinite(scale) ? scale : 1, MIN_SCALE, WIDGET_LIMITS.maxScale);
}

async function draw(
  { rendererDocument, optionalContentConfig }: WidgetDocument,
  page: RendererPage,
  { id, rect }: FoundAnnotation,
  scale: number,
  annotationMode: number,
): Promise<MarkupAppearance | null> {
  const { canvasFactory } = rendererDocument;
  // Rounded up so that the last, partly covered pixel isn't cut off: a width of 10.2 at scale 2 is
  // 20.4 and takes 21 pixels.
  const width = Math.max(1, Math.ceil(rectWidth(rect) * scale));
  const height = Math.max(1, Math.ceil(rectHeight(rect) * scale));
  const target = canvasFactory.create(width, height);
  const filter = annotationOperatorFilter(new Set([id]));
  let isFound = false;
  let picture: MarkupAppearance | null = null;
  try {
    // The renderer multiplies by the user unit itself, so it is divided out first.
    const view = { scale: scale / page.userUnit, rotation: 0 };
    // Finds where the rectangle's upper left corner would fall, so that the offsets below can move
    // it to the canvas's origin.
    const [left, top] = page.getViewport(view).convertToViewportPoint(rect.x1, rect.y2);
    await page.render({
      canvasContext: target.context,
      viewport: page.getViewport({ ...view, offsetX: -left, offsetY: -top }),
      annotationMode,
      background: CLEAR,
      ...(optionalContentConfig && { optionalContentConfigPromise: optionalContentConfig }),
      operationsFilter(index, operatorList) {
        const isKept = filter(index, operatorList);
        // Tells an annotation that draws nothing from one that does, as the canvas alone would be
        // clear without a hint why.
        isFound ||= isKept;
        return isKept;
      },
    }).promise;
    if (isFound) picture = { ...pictureOf(target.canvas, scale), rect };
    return picture;
  } finally {
    // A canvas that is returned belongs to the picture from then on. In all other cases, a failed
    // render included, it is given back here.
    if (!picture) canvasFactory.destroy(target);
  }
}
