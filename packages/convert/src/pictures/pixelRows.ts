/** Rows of a picture, each pixel in four bytes. */
export type PixelRows = (top: number, count: number) => Uint8Array | Uint8ClampedArray;

/** Read at a time. */
const BAND = 256;

/** Gives the pixels of a canvas without ever copying all of them. */
export function canvasRows(source: HTMLCanvasElement): PixelRows {
  const { width, height } = source;
  const context = new OffscreenCanvas(width, BAND).getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("No drawing surface for the image");
  let from = 0;
  let band = new Uint8ClampedArray();
  return (top, count) => {
    const rowLength = width * 4;
    if (top < from || (top + count - from) * rowLength > band.length) {
      const rows = Math.min(height - top, Math.max(BAND, count));
      if (rows > context.canvas.height) context.canvas.height = rows;
      context.clearRect(0, 0, width, rows);
      context.drawImage(source, 0, -top);
      band = context.getImageData(0, 0, width, rows).data;
      from = top;
    }
    return band.subarray((top - from) * rowLength, (top - from + count) * rowLength);
  };
}

/** Red, green and blue of each pixel. */
export function withoutAlpha(rgba: Uint8Array | Uint8ClampedArray): Uint8Array {
  const rgb = new Uint8Array((rgba.length / 4) * 3);
  for (let from = 0, to = 0; from < rgba.length; from += 4) {
    rgb[to++] = rgba[from];
    rgb[to++] = rgba[from + 1];
    rgb[to++] = rgba[from + 2];
  }
  return rgb;
}
