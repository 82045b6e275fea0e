import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { type BackdropPainter, type CanvasContext, drawApart } from "./canvas";
import { type PictureSource, paintImage } from "./paintImage";
import { paintPath } from "./pathItem";
import { paintText } from "./textItem";

/** Paints the items in order; the matrix leads from page space to the canvas's pixels. */
export function paintDrawingList(
  context: CanvasContext,
  items: readonly DrawingItem[],
  matrix: Matrix,
  pictures?: PictureSource | null,
  backdrop?: BackdropPainter | null,
): void {
  for (const item of items) {
    if (item.kind === "text" && item.isHaloCopy) continue; // a canvas draws halos as lines round the letters
    drawApart(context, () => {
      if (item.kind === "path") paintPath(context, item, matrix, backdrop);
      else if (item.kind === "text") paintText(context, item, matrix);
      else if (item.kind === "image") paintImage(context, item, matrix, pictures);
    });
  }
}
