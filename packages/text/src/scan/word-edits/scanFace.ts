/*
 * Guesses which standard font a scan resembles by comparing the measured length of its words with
 * the length each candidate would give them. `runAdvance` supplies the measured side, and the
 * candidate with the smallest mean misfit wins, though a later one must beat the best so far by a
 * clear lead.
 */
import { pointDistance } from "@quorvel/core/geometry/point";
import { standardFaceTextWidth } from "@quorvel/editing/content/fonts/standardFaces";
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { TextBlock } from "../../editing/text-blocks/textBlock";

/**
 * The order counts: the first is the answer when there are no samples, and earlier faces win close
 * calls.
 */
const SCAN_FACE_CANDIDATES = [
  "Helvetica",
  "Times-Roman",
  "Courier",
  "Helvetica-Bold",
  "Times-Bold",
  "Courier-Bold",
] as const;

const MOST_SAMPLES = 400;
const LEAST_EXTENT = 0.1;
/** Another face has to fit so much better. */
const LEAD = 0.02;
/**
 * Stands in as the misfit where a face gives a text no width, since the logarithm would be
 * infinite.
 */
const NO_WIDTH = 10;

/** The standard font whose words are as wide as those of the scan. */
export function guessScanFace({ runs }: TextBlock): string {
  const samples = runs
    .map((run) => ({ text: run.text.trim(), size: run.pageSize, width: runAdvance(run) }))
    .filter(({ text, size, width }) => [...text].length >= 2 && size > LEAST_EXTENT && width > LEAST_EXTENT)
    .slice(0, MOST_SAMPLES);
  if (samples.length === 0) return SCAN_FACE_CANDIDATES[0];
  const misfit = (face: string) => {
    const misfits = samples.map(({ text, size, width }) => {
      const drawn = standardFaceTextWidth(face, text, size);
      // The logarithm weighs too wide and too narrow alike: double and half the width both give
      // 0.69.
      return drawn > 0 ? Math.abs(Math.log(drawn / width)) : NO_WIDTH;
    });
    return misfits.reduce((sum, value) => sum + value, 0) / misfits.length;
  };
  let best: { face: string; misfit: number } = { face: SCAN_FACE_CANDIDATES[0], misfit: Number.POSITIVE_INFINITY };
  for (const face of SCAN_FACE_CANDIDATES) {
    const found = misfit(face);
    // Against a best of 0.10, a misfit of 0.09 changes nothing, while 0.07 takes over.
    if (found < best.misfit - LEAD) best = { face, misfit: found };
  }
  return best.face;
}

/** How long a word is on the page, without the blanks behind it. */
export function runAdvance({ quad, text, pageSize }: TextObject): number {
  const whole = pointDistance(quad[0], quad[1]);
  const word = text.trimEnd();
  if (word === text) return whole;
  // Helvetica only supplies the proportion. If it draws 55 with the blanks and 50 without, a run
  // of 66 gives 60.
  const drawn = standardFaceTextWidth("Helvetica", text, pageSize);
  return drawn > 0 ? (whole * standardFaceTextWidth("Helvetica", word, pageSize)) / drawn : whole;
}
