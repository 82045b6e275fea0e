import { type CoverageMask, upperMedian } from "../../scanPixels";
import { blurMask } from "../typedLetters";
import { fillOutline } from "./letterOutlines";
import type { TracedLetter } from "./traceLetters";

/** How high capitals are drawn to be compared, and how soft: half a pixel more or less says nothing. */
const UNIT = 24;
const BLUR = 1;

/** Copies of a letter differ by a fifth, those of other typefaces by two fifths. */
const MOST_DIFFERENT = 0.33;

/** Whether letters that both have look the same; also where they have none in common. */
export function isSameLettering(one: readonly TracedLetter[], other: readonly TracedLetter[]): boolean {
  const differences = one.flatMap((letter) => {
    const same = other.find(({ character }) => character === letter.character);
    return same ? letterDifference(letter, same) : [];
  });
  return upperMedian(differences) <= MOST_DIFFERENT;
}

/** From 0 to 1. */
function letterDifference(one: TracedLetter, other: TracedLetter): number {
  const width = Math.ceil(UNIT * Math.max(one.width / one.unit, other.width / other.unit)) + 4;
  const [a, b] = [drawnLetter(one, width), drawnLetter(other, width)];
  let [apart, together] = [0, 0];
  for (let pixel = 0; pixel < a.coverage.length; pixel++) {
    apart += Math.abs(a.coverage[pixel]! - b.coverage[pixel]!);
    together += Math.max(a.coverage[pixel]!, b.coverage[pixel]!);
  }
  return together === 0 ? 0 : apart / together;
}

function drawnLetter({ outline, width: own, unit }: TracedLetter, width: number): CoverageMask {
  const scale = UNIT / unit;
  const left = (width - own * scale) / 2;
  const height = 2 * UNIT;
  const mask = { width, height, coverage: new Float32Array(width * height) };
  fillOutline(mask, outline, ({ x, y }) => ({ x: left + x * scale, y: 1.5 * UNIT + y * scale }));
  return blurMask(mask, BLUR);
}
