import { firstIndexInSorted } from "@quorvel/core/sortedList";
import { isSameInk } from "./inks";
import type { FramedRun } from "./textFrames";

/** Figures from 0 to 9. */
const RAISED = "⁰¹²³⁴⁵⁶⁷⁸⁹";
const FIGURES = /^\d{1,2}$/;

/** As shares of the size of the text before. */
const SIZES = { least: 0.4, most: 0.85 };
const RISES = { least: 0.15, most: 0.7 };
const GAPS = { least: -0.1, most: 0.15 };
/** How far below the line a denominator may stand. */
const LOWEST = 0.4;

/** Many programs draw the figure of m² apart, small and over the line. It belongs to the text before it. */
export function withRaisedFigures(runs: readonly FramedRun[]): FramedRun[] {
  const byEnd = runs.toSorted((a, b) => a.right - b.right);
  const endingWithin = (least: number, most: number) =>
    byEnd.slice(
      firstIndexInSorted(byEnd, ({ right }) => right >= least),
      firstIndexInSorted(byEnd, ({ right }) => right > most),
    );
  return runs.map((run) => {
    if (run.run.invisible || !FIGURES.test(run.text)) return run;
    const largest = run.size / SIZES.least;
    const beside = endingWithin(run.left - GAPS.most * largest, run.left - GAPS.least * largest);
    const base = beside.find((other) => isRaisedBeside(run, other));
    const isFraction = base && endingWithin(run.left, run.right + largest).some((other) => isUnder(run, other, base));
    return base && !isFraction ? raised(run, base) : run;
  });
}

function isRaisedBeside(run: FramedRun, base: FramedRun): boolean {
  const isWithin = (length: number, { least, most }: typeof SIZES) =>
    length >= least * base.size && length <= most * base.size;
  return (
    isWithin(run.size, SIZES) &&
    isWithin(run.baseline - base.baseline, RISES) &&
    isWithin(run.left - base.right, GAPS) &&
    !base.run.vertical &&
    !/\s$/.test(base.text) &&
    isSameInk(run.ink, base.ink)
  );
}

/** Feet and inches have fractions, whose figures stand one over the other: 6½ is no 6¹. */
function isUnder({ left, right, size, baseline }: FramedRun, run: FramedRun, base: FramedRun): boolean {
  const isLower = run.baseline < baseline - size / 2 && run.baseline > base.baseline - LOWEST * base.size;
  return isLower && FIGURES.test(run.text) && run.size < base.size && run.left < right && run.right > left;
}

function raised(run: FramedRun, { size, baseline }: FramedRun): FramedRun {
  const asRaised = (text: string) => text.replace(/\d/g, (figure) => RAISED[Number(figure)]);
  const glyphs = run.glyphs.map((glyph) => ({ ...glyph, unicode: glyph.unicode && asRaised(glyph.unicode) }));
  return { ...run, text: asRaised(run.text), glyphs, size, baseline, isRaised: true };
}
