/** Makes letters of a typeface as thick as those of the scan beside them. */
import type { CoverageMask } from "../../scanPixels";
import type { FaceLetter } from "../scanFaces";
import { grownMask, strokeGrowth } from "../strokes";

/** A letter of a typeface at the size and the strength of the scan's letters. */
export interface MatchedLetter extends CoverageMask {
  readonly baseline: number;
  /** From the typeface's own size. */
  readonly scale: number;
}

const MARGIN = 2;

/** `unit`: how high the letters that the face's unit measures are to be. A stroke of 0 leaves the face's own. */
export function matchFaceStroke(letter: FaceLetter, unit: number, stroke: number): MatchedLetter {
  const growth = strokeGrowth(stroke, letter.stroke / letter.unit, unit);
  const ready = resampled(letter, Math.max(0.05, (unit - 2 * growth) / letter.unit));
  return { ...ready, ...grownMask(ready, growth), baseline: ready.baseline + growth };
}

function resampled(letter: FaceLetter, scale: number): MatchedLetter {
  const width = Math.ceil(letter.width * scale) + 2 * MARGIN;
  const height = Math.ceil(letter.height * scale) + 2 * MARGIN;
  const coverage = new Float32Array(width * height);
  // Large steps would jump over thin strokes: each pixel is the mean of what it covers.
  const samples = Math.max(1, Math.ceil(1 / scale));
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      let sum = 0;
      for (let part = 0; part < samples ** 2; part++) {
        const [across, down] = [((part % samples) + 0.5) / samples, (Math.floor(part / samples) + 0.5) / samples];
        sum += sampleMask(letter, (x - MARGIN + across) / scale - 0.5, (y - MARGIN + down) / scale - 0.5);
      }
      coverage[y * width + x] = sum / samples ** 2;
    }
  }
  return { width, height, coverage, baseline: letter.base * scale + MARGIN, scale };
}

/** Between pixels it is mixed of the four nearest; outside there is nothing. */
export function sampleMask({ width, height, coverage }: CoverageMask, x: number, y: number): number {
  const [left, top] = [Math.floor(x), Math.floor(y)];
  const at = (column: number, row: number) =>
    column < 0 || row < 0 || column >= width || row >= height ? 0 : coverage[row * width + column]!;
  const [shareX, shareY] = [x - left, y - top];
  return (
    (1 - shareY) * ((1 - shareX) * at(left, top) + shareX * at(left + 1, top)) +
    shareY * ((1 - shareX) * at(left, top + 1) + shareX * at(left + 1, top + 1))
  );
}
