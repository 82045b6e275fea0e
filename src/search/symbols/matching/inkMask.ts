import type { GreyImage } from "./symbolMatch";

/** Darker pixels are ink. */
const INK_BELOW = 176;
const MAX_RUN = 65_535;

/** The four ways along the axes, in the order of `runs`. */
export const AXES = [
  [1, 0],
  [-1, 0],
  [0, 1],
  [0, -1],
] as const;

/**
 * Which pixels are ink, and which lie beside some. Paper of the given width lies round the picture, so that whoever looks
 * no further than that from a pixel only adds to its index.
 */
export class InkMask {
  /** From one row to the next. */
  readonly stride: number;
  /** 1 for ink. */
  readonly ink: Uint8Array;
  /** 1 for ink and for what touches it; ink on the picture's border doesn't count. */
  readonly near: Uint8Array;

  constructor(
    private readonly image: GreyImage,
    private readonly margin: number,
  ) {
    const { width, height, data } = image;
    this.stride = width + 2 * margin;
    this.ink = new Uint8Array(this.stride * (height + 2 * margin));
    this.near = new Uint8Array(this.ink.length);
    for (let y = 0; y < height; y++) {
      for (let x = 0; x < width; x++) {
        if (data[width * y + x]! >= INK_BELOW) continue;
        const index = this.indexOf(x, y);
        this.ink[index] = 1;
        if (x > 0 && y > 0 && x < width - 1 && y < height - 1) this.#touch(index);
      }
    }
  }

  indexOf(x: number, y: number): number {
    return this.stride * (y + this.margin) + x + this.margin;
  }

  /** How many pixels of ink follow each other from each one, for each of the axes. */
  runs(): readonly Uint16Array[] {
    const { ink, stride } = this;
    const first = this.indexOf(0, 0);
    const last = this.indexOf(this.image.width - 1, this.image.height - 1);
    return AXES.map(([dx, dy]) => {
      const runs = new Uint16Array(ink.length);
      const step = stride * dy + dx;
      // Each pixel builds on the next one of its line, which has to be counted before it.
      const [from, to, back] = step > 0 ? [last, first, -1] : [first, last, 1];
      for (let index = from; index !== to + back; index += back) {
        if (ink[index] === 1) runs[index] = Math.min(MAX_RUN, runs[index + step]! + 1);
      }
      return runs;
    });
  }

  /** 1 for each pixel around which the mask holds nothing but this value, as far as the distance to every side. */
  evenAround(mask: Uint8Array, value: 0 | 1, distance: number): Uint8Array {
    const { stride } = this;
    const size = 2 * distance + 1;
    const heights = new Uint32Array(stride);
    const even = new Uint8Array(mask.length);
    const middle = distance * (stride + 1);
    for (let row = 0; row < mask.length; row += stride) {
      let run = 0;
      for (let x = 0; x < stride; x++) {
        const height = mask[row + x] === value ? heights[x]! + 1 : 0;
        heights[x] = height;
        run = height >= size ? run + 1 : 0;
        if (run >= size) even[row + x - middle] = 1;
      }
    }
    return even;
  }

  #touch(index: number): void {
    const { near, stride } = this;
    near[index] = near[index - 1] = near[index + 1] = near[index - stride] = near[index + stride] = 1;
  }
}
