import type { Size } from "@quorvel/core/geometry/geometry";
import type { PixelBox } from "../scanPixels";

/** Sums of one value a pixel over any box of a picture, each in the same short time. */
export class SummedArea {
  readonly #sums: Float64Array;
  readonly #stride: number;

  constructor({ width, height }: Size, valueAt: (pixel: number) => number) {
    this.#stride = width + 1;
    this.#sums = new Float64Array(this.#stride * (height + 1));
    for (let y = 0; y < height; y++) {
      let row = 0;
      for (let x = 0; x < width; x++) {
        row += valueAt(y * width + x);
        const at = (y + 1) * this.#stride + x + 1;
        this.#sums[at] = this.#sums[at - this.#stride]! + row;
      }
    }
  }

  /** The box has whole coordinates and lies inside the picture. */
  sum({ x1, y1, x2, y2 }: PixelBox): number {
    const [top, bottom] = [y1 * this.#stride, y2 * this.#stride];
    return this.#sums[bottom + x2]! - this.#sums[bottom + x1]! - this.#sums[top + x2]! + this.#sums[top + x1]!;
  }
}
