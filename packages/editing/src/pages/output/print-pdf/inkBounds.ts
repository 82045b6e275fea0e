/** In pixels, or as fractions of a picture. */
export interface InkBox {
  readonly left: number;
  readonly top: number;
  /** The first column and row behind the box. */
  readonly right: number;
  readonly bottom: number;
}

/** More transparent pixels don't show. */
const LEAST_ALPHA = 8;

/** The part of a picture, as RGBA bytes, on which something is drawn; null for an empty one. */
export function inkBounds(pixels: ArrayLike<number>, width: number, height: number, threshold = 245): InkBox | null {
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = 4 * (y * width + x);
      if (pixels[at + 3] < LEAST_ALPHA) continue;
      if (pixels[at] >= threshold && pixels[at + 1] >= threshold && pixels[at + 2] >= threshold) continue;
      if (x < left) left = x;
      if (x >= right) right = x + 1;
      if (y < top) top = y;
      bottom = y + 1;
    }
  }
  return bottom > 0 ? { left, top, right, bottom } : null;
}

/** The box as fractions of its picture, a little wider on each side. */
export function boxToFractions(box: InkBox, width: number, height: number, margin = 0.005): InkBox {
  const within = (fraction: number) => Math.min(Math.max(fraction, 0), 1);
  return {
    left: within(box.left / width - margin),
    top: within(box.top / height - margin),
    right: within(box.right / width + margin),
    bottom: within(box.bottom / height + margin),
  };
}
