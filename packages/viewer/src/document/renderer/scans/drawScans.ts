import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix, matrixScale, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import {
  inflateRect,
  rectFromCoords,
  rectHeight,
  rectOverlap,
  rectWidth,
  transformRect,
} from "@quorvel/core/geometry/rect";
import { letGo, PackedScan } from "./packedScan";

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;
type DrawImage = (picture: unknown, ...places: readonly (number | undefined)[]) => void;

const changed = new WeakSet<object>();

/**
 * Has canvases draw packed scans, which the renderer takes for decoded pictures: as much of one as the canvas shows, no
 * larger than it needs it.
 */
export function drawScans(...kinds: readonly ({ readonly prototype: object } | undefined)[]): void {
  // The renderer closes its pictures when it has done with them.
  Object.defineProperty(ArrayBuffer.prototype, "close", {
    value(this: ArrayBuffer) {
      letGo(this);
    },
    configurable: true,
  });
  for (const kind of kinds) {
    if (!kind || changed.has(kind)) continue;
    changed.add(kind);
    const prototype = kind.prototype as { drawImage: DrawImage };
    const { drawImage } = prototype;
    prototype.drawImage = function (this: Context, picture, ...places) {
      if (picture instanceof ArrayBuffer) drawScan(this, new PackedScan(picture), places, drawImage);
      else drawImage.call(this, picture, ...places);
    };
  }
}

/** `places` are those of `drawImage`. The renderer gives all of them, or none but zeros. */
function drawScan(context: Context, scan: PackedScan, places: readonly (number | undefined)[], draw: DrawImage): void {
  const [left = 0, top = 0, width = scan.width, height = scan.height, ...drawn] = places;
  const [x = 0, y = 0, drawnWidth = width, drawnHeight = height] = drawn;
  const [scaleX, scaleY] = [drawnWidth / width, drawnHeight / height];
  const placed: Matrix = [scaleX, 0, 0, scaleY, x - left * scaleX, y - top * scaleY];
  const { a, b, c, d, e, f } = context.getTransform();
  const toCanvas = multiplyMatrices(placed, [a, b, c, d, e, f]);
  const scale = matrixScale(toCanvas);
  if (!(scale > 0)) return;

  const step = Math.max(1, Math.floor(1 / scale));
  const canvas = rectFromCoords(0, 0, context.canvas.width, context.canvas.height);
  const seen = inflateRect(transformRect(invertMatrix(toCanvas), canvas), 2 * step); // smoothing looks at what is beside
  const part = rectOverlap(seen, rectFromCoords(left, top, left + width, top + height));
  if (!part) return;
  const area = scan.areaAround(part, step);
  const picture = reducedPicture(scan, area, step, context.fillStyle);
  const from = [part.x1 - area.x1, part.y1 - area.y1, rectWidth(part), rectHeight(part)].map((length) => length / step);
  const to = transformRect(placed, part);
  draw.call(context, picture, ...from, to.x1, to.y1, rectWidth(to), rectHeight(to));
}

function reducedPicture(scan: PackedScan, area: Rect, step: number, ink: Context["fillStyle"]): OffscreenCanvas {
  const pixels = scan.reduced(area, step);
  const picture = new OffscreenCanvas(pixels.width, pixels.height);
  const context = picture.getContext("2d")!;
  context.putImageData(pixels, 0, 0);
  if (scan.isStencil) {
    context.globalCompositeOperation = "source-in";
    context.fillStyle = ink;
    context.fillRect(0, 0, pixels.width, pixels.height);
  }
  return picture;
}
