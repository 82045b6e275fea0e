import type { PageView, Rect, Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { normaliseRotation, pageToViewMatrix, viewSize } from "@quorvel/core/geometry/page";
import { rectIntersection, transformRect } from "@quorvel/core/geometry/rect";
import type { RenderProgress } from "../../document/renderer/innerState";
import type { RenderCanvas, RenderContext } from "../../document/renderer/rendererLibrary";
import type { RenderRequest } from "./renderRequest";

/** In device pixels of the whole page as drawn at the request's zoom. */
export interface PixelRect extends Size {
  readonly x: number;
  readonly y: number;
}

/** Keeps rounding from adding a row of pixels. */
const HAIR = 1e-6;

/** What a request draws. */
export function pixelRect(cropBox: Rect, request: RenderRequest): PixelRect {
  const view: PageView = {
    box: [cropBox.x1, cropBox.y1, cropBox.x2, cropBox.y2],
    rotation: normaliseRotation(request.rotation),
    zoom: request.zoom * request.devicePixelRatio,
    offsetX: 0,
    offsetY: 0,
  };
  if (!request.region) {
    const { width, height } = viewSize(view);
    return { x: 0, y: 0, width: wholePixels(width), height: wholePixels(height) };
  }
  const corner = { x1: cropBox.x1, y1: cropBox.y1, x2: cropBox.x1, y2: cropBox.y1 };
  const drawn = transformRect(pageToViewMatrix(view), rectIntersection(request.region, cropBox) ?? corner);
  const x = Math.floor(drawn.x1 + HAIR);
  const y = Math.floor(drawn.y1 + HAIR);
  return {
    x,
    y,
    width: Math.max(Math.ceil(drawn.x2 - HAIR) - x, 1),
    height: Math.max(Math.ceil(drawn.y2 - HAIR) - y, 1),
  };
}

function wholePixels(length: number): number {
  return Math.max(Math.round(length), 1);
}

export interface AllocatedCanvas<Target> extends Size {
  readonly target: Target;
  /** Of the wanted size; the drawing's transform takes it over. */
  readonly scale: number;
}

export interface CanvasLimits {
  readonly maxPixels?: number;
  /** How much smaller each further try is, as a share of the first one's scale. */
  readonly step?: number;
}

const MIN_SCALE = 1e-6;

/** The largest canvas up to the wanted size that really draws: browsers may refuse a large one without a word. */
export function allocateRenderCanvas<Target>(
  width: number,
  height: number,
  create: (width: number, height: number) => Target | null | undefined,
  contextOf: (target: Target) => RenderContext | null,
  destroy: (target: Target) => void,
  { maxPixels = 64_000_000, step = 0.25 }: CanvasLimits = {},
): AllocatedCanvas<Target> | null {
  const wanted = { width: wholePixels(width), height: wholePixels(height) };
  const firstScale = Math.min(Math.sqrt(maxPixels / (wanted.width * wanted.height)), 1);
  for (let attempt = 0; ; attempt++) {
    const scale = firstScale * (1 - attempt * clamp(step, 0.05, 1));
    if (!(scale > MIN_SCALE)) return null;
    const size = {
      width: Math.max(Math.floor(wanted.width * scale), 1),
      height: Math.max(Math.floor(wanted.height * scale), 1),
    };
    const target = createdOrNull(() => create(size.width, size.height));
    if (target === null) continue;
    if (!isLargeCanvas(size.width, size.height) || canvasDraws(contextOf(target), size.width, size.height)) {
      return { target, ...size, scale };
    }
    destroy(target);
  }
}

function createdOrNull<Target>(create: () => Target | null | undefined): Target | null {
  try {
    return create() ?? null;
  } catch {
    return null; // too large, like a canvas that doesn't draw: a smaller one may do
  }
}

/** A canvas of this size may be one that the browser made but doesn't draw on. */
function isLargeCanvas(width: number, height: number): boolean {
  return width * height > 4_000_000 || Math.max(width, height) > 16_384;
}

/** Whether a pixel in the far corner takes colour. */
function canvasDraws(context: RenderContext | null | undefined, width: number, height: number): boolean {
  if (!context || !(width >= 1 && height >= 1)) return false;
  const x = Math.floor(width) - 1;
  const y = Math.floor(height) - 1;
  try {
    context.save();
    context.resetTransform();
    context.globalAlpha = 1;
    context.globalCompositeOperation = "source-over";
    context.fillStyle = "#ffffff";
    context.fillRect(x, y, 1, 1);
    const alpha = context.getImageData(x, y, 1, 1).data[3];
    context.clearRect(x, y, 1, 1);
    context.restore();
    return alpha > 0;
  } catch {
    return false;
  }
}

/** The canvas that gathers a page's transparent groups while it is drawn; null while there is none to copy from. */
export function transparentCanvasOf(progress: Pick<RenderProgress, "overlay"> | null): RenderCanvas | null {
  const canvas = progress?.overlay;
  return canvas && canvas.width > 0 && canvas.height > 0 ? canvas : null;
}
