import { luminance } from "@quorvel/core/geometry/colour";
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import { inflateRect } from "@quorvel/core/geometry/rect";
import { inkMapOf } from "../inkMap";
import {
  type CoverageMask,
  clipBox,
  type InkLevels,
  isEmptyBox,
  luminanceAt,
  type PixelBox,
  type ScanPixels,
} from "../scanPixels";
import { blurMask, type ScanLook } from "./typedLetters";

const MOST_WORDS = 8;
const MOST_PIXELS = 100_000;
/** The soft edge of letters reaches so far out of their boxes. */
const MARGIN = 4;
const [LEAST_BLUR, MOST_BLUR] = [0.3, 3];
const BLUR_STEPS = [0.4, 0.1];

/** A word of the scan as it would be painted anew. */
interface WordSample {
  readonly letters: CoverageMask;
  /** How much darker than the paper each pixel is. */
  readonly darkness: Float32Array;
}

/**
 * Thin strokes of a soft scan nowhere get as dark as its ink. This finds the softness and the ink with which the scan's own
 * words, painted anew, come nearest to what it shows.
 */
export function refineScanLook(
  pixels: ScanPixels,
  boxes: readonly PixelBox[],
  { paper, ink }: InkLevels,
  look: ScanLook,
): ScanLook {
  const samples = boxes.slice(0, MOST_WORDS).flatMap((box) => {
    const area = clipBox(inflateRect(box, MARGIN), pixels);
    const [width, height] = [area.x2 - area.x1, area.y2 - area.y1];
    if (isEmptyBox(area) || width * height > MOST_PIXELS) return [];
    const coverage = Float32Array.from(inkMapOf(pixels, area, (paper + ink) / 2).on);
    const darkness = coverage.map((_, pixel) => {
      const source = (area.y1 + Math.floor(pixel / width)) * pixels.width + area.x1 + (pixel % width);
      return look.paper - luminanceAt(pixels, source);
    });
    return { letters: { width, height, coverage }, darkness };
  });
  let best = paintedLike(samples, look.blur);
  for (const step of BLUR_STEPS) {
    for (const direction of [-step, step]) {
      let next = paintedLike(samples, best.blur + direction);
      while (next.error < best.error) {
        best = next;
        next = paintedLike(samples, best.blur + direction);
      }
    }
  }
  if (!(best.contrast > 0)) return look;
  const lighter = look.paper - best.contrast - luminance(...look.ink);
  const channel = (value: number) => clamp(Math.round(value + lighter), 0, 255);
  const [red, green, blue] = look.ink;
  return { ...look, blur: roundTo(best.blur, 2), ink: [channel(red), channel(green), channel(blue)] };
}

/** The best ink for a softness, and how far the painted words are from the scan's. */
function paintedLike(samples: readonly WordSample[], blur: number): { blur: number; contrast: number; error: number } {
  if (blur < LEAST_BLUR || blur > MOST_BLUR) return { blur, contrast: 0, error: Number.POSITIVE_INFINITY };
  let [both, squares, total] = [0, 0, 0];
  for (const { letters, darkness } of samples) {
    const { coverage } = blurMask(letters, blur);
    for (let pixel = 0; pixel < coverage.length; pixel++) {
      both += coverage[pixel]! * darkness[pixel]!;
      squares += coverage[pixel]! ** 2;
      total += darkness[pixel]! ** 2;
    }
  }
  const contrast = squares === 0 ? 0 : both / squares;
  return { blur, contrast, error: total - contrast * both };
}
