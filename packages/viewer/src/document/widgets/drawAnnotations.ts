import { annotationOperatorFilter } from "../../widget-looks/icon-looks/operatorFilter";
import {
  ANNOTATION_MODE,
  type AnnotationCanvas,
  type OptionalContentConfig,
  type PageViewport,
  type RendererDocument,
  type RendererPage,
} from "../renderer/rendererLibrary";
import type { AppearancePicture } from "./widgetRecords";

export const CLEAR = "rgba(0,0,0,0)";

/** Annotation flags. */
const HIDDEN = 2;
const NO_VIEW = 32;

interface DrawOptions {
  /** Pixels per page unit. */
  readonly scale: number;
  readonly annotationMode?: number;
  readonly optionalContentConfig?: Promise<OptionalContentConfig> | null;
}

/** Draws annotations of a page, each on canvases of its own, and gives these by annotation id. */
export async function drawAnnotations(
  document: RendererDocument,
  page: RendererPage,
  ids: readonly string[],
  { scale, annotationMode = ANNOTATION_MODE.appearances, optionalContentConfig }: DrawOptions,
): Promise<Map<string, AnnotationCanvas | AnnotationCanvas[]>> {
  const annotationCanvasMap = new Map<string, AnnotationCanvas | AnnotationCanvas[]>();
  if (ids.length === 0) return annotationCanvasMap;
  const target = document.canvasFactory.create(1, 1);
  try {
    await page.render({
      canvasContext: target.context,
      viewport: viewportAt(page, scale),
      annotationMode,
      annotationCanvasMap,
      background: CLEAR,
      operationsFilter: annotationOperatorFilter(new Set(ids)),
      ...(optionalContentConfig && { optionalContentConfigPromise: optionalContentConfig }),
    }).promise;
  } finally {
    document.canvasFactory.destroy(target);
  }
  return annotationCanvasMap;
}

/**
 * The upright page at a scale in pixels per page unit. The renderer multiplies the scale by the user unit where it
 * draws, but not where it sizes an annotation's own canvas, which goes by the viewport's `scale`.
 */
function viewportAt(page: RendererPage, scale: number): PageViewport {
  return Object.assign(page.getViewport({ scale: scale / page.userUnit, rotation: 0 }), { scale });
}

export function pictureOf(canvas: AnnotationCanvas, scale: number): AppearancePicture {
  return { canvas, width: canvas.width, height: canvas.height, scale };
}

export function isHidden(annotationFlags: number): boolean {
  return (annotationFlags & (HIDDEN | NO_VIEW)) !== 0;
}
