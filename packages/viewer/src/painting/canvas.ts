import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rectCentre } from "@quorvel/core/geometry/rect";

export type CanvasContext = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/**
 * Draws what lies under the canvas, in the canvas's own pixels. It is called clipped to where that is needed, with the
 * context set to draw beneath what the canvas holds.
 */
export type BackdropPainter = (context: CanvasContext) => void;

export function isEmptyCanvas({ width, height }: HTMLCanvasElement): boolean {
  return width === 0 || height === 0;
}

/** Browsers composite an empty canvas like any other. */
export function hideWhileEmpty(canvas: HTMLCanvasElement): void {
  canvas.style.display = isEmptyCanvas(canvas) ? "none" : "";
}

/** Draws and leaves the context as it was, also when drawing fails. */
export function drawApart(context: CanvasContext, draw: () => void): void {
  context.save();
  try {
    draw();
  } finally {
    context.restore();
  }
}

/** Brings the backdrop onto the canvas, so that something can be blended with it. */
export function paintBackdrop(context: CanvasContext, backdrop: BackdropPainter, clip: () => void): void {
  drawApart(context, () => {
    clip();
    context.resetTransform();
    context.globalAlpha = 1;
    context.globalCompositeOperation = "destination-over";
    backdrop(context);
  });
}

/** From a box's own frame to page space: the origin is the box's centre, x runs along the turned box, y down it. */
export function boxFrame(box: Rect, rotation: number): Matrix {
  const { x, y } = rectCentre(box);
  const cos = Math.cos(degToRad(rotation));
  const sin = Math.sin(degToRad(rotation));
  return [cos, sin, sin, -cos, x, y];
}
