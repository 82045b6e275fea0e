/** Interleaved samples of 8 bits, `comps` to a pixel. */
export interface Pixels {
  readonly data: Uint8Array;
  readonly width: number;
  readonly height: number;
  readonly comps: number;
}

/** Each new pixel is the mean of the old ones that it covers. */
export function downsample(
  pixels: Uint8Array,
  width: number,
  height: number,
  comps: number,
  newWidth: number,
  newHeight: number,
): Uint8Array {
  const result = new Uint8Array(newWidth * newHeight * comps);
  const columns = coveredRanges(width, newWidth);
  const rows = coveredRanges(height, newHeight);
  let at = 0;
  for (const [top, bottom] of rows) {
    for (const [left, right] of columns) {
      const area = (bottom - top) * (right - left);
      for (let comp = 0; comp < comps; comp++) {
        let sum = 0;
        for (let row = top; row < bottom; row++) {
          const end = (row * width + right) * comps;
          for (let from = (row * width + left) * comps + comp; from < end; from += comps) sum += pixels[from];
        }
        result[at++] = area > 0 ? Math.round(sum / area) : 0;
      }
    }
  }
  return result;
}

/** For each of the new places, the first and the one behind the last old one that it covers. */
function coveredRanges(length: number, newLength: number): [from: number, to: number][] {
  return Array.from({ length: newLength }, (_, index) => {
    const from = Math.floor((index * length) / newLength);
    return [from, Math.max(from + 1, Math.ceil(((index + 1) * length) / newLength))];
  });
}

const BEST_QUALITY = 99;

/** How alike two sets of samples are, in dB: the peak signal-to-noise ratio. */
export function psnr(a: Uint8Array, b: Uint8Array): number {
  const length = Math.min(a.length, b.length);
  if (length === 0) return 0;
  let squares = 0;
  for (let index = 0; index < length; index++) squares += (a[index] - b[index]) ** 2;
  return squares === 0 ? BEST_QUALITY : Math.min(BEST_QUALITY, 10 * Math.log10((255 * 255 * length) / squares));
}

const SMALL_COPY_SIDE = 96;

/** The same of small copies of two pictures, which may differ in size. */
export function smallCopyQuality(old: Pixels, now: Pixels): number {
  const scale = Math.min(1, SMALL_COPY_SIDE / Math.max(old.width, old.height));
  const width = Math.max(1, Math.round(old.width * scale));
  const height = Math.max(1, Math.round(old.height * scale));
  return Math.round(10 * psnr(resized(old, width, height).data, resized(now, width, height).data)) / 10;
}

export function resized(pixels: Pixels, width: number, height: number): Pixels {
  if (pixels.width === width && pixels.height === height) return pixels;
  const data = downsample(pixels.data, pixels.width, pixels.height, pixels.comps, width, height);
  return { data, width, height, comps: pixels.comps };
}
