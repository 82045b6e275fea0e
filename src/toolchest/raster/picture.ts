/** A picture in plain samples of 8 bits: rows from the top, channels side by side, colours not multiplied by alpha. */
export interface RasterPicture {
  readonly width: number;
  readonly height: number;
  /** Grey, grey and alpha, RGB, or RGB and alpha. */
  readonly channels: 1 | 2 | 3 | 4;
  readonly data: Uint8Array;
}

export interface PictureSize {
  readonly width: number;
  readonly height: number;
}

const MAX_SIDE = 16_384;
const MAX_PIXELS = 50_000_000;

export function isPictureSize({ width, height }: PictureSize): boolean {
  const isSide = (side: number) => Number.isInteger(side) && side >= 1 && side <= MAX_SIDE;
  return isSide(width) && isSide(height) && width * height <= MAX_PIXELS;
}
