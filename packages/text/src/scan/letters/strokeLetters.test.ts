/*
 * Checks the masks by arithmetic alone: the letters are computed from points and arcs, without
 * fonts or a canvas, so exact rows and columns can be expected. A pixel counts as ink from half
 * coverage.
 */
import { expect, test } from "vitest";
import type { CoverageMask } from "../scanPixels";
import { drawStrokeLetter, STROKE_LETTERS } from "./strokeLetters";

/** The rows and columns that hold ink: first and last of each. */
function inkOf({ width, coverage }: CoverageMask) {
  const inked = [...coverage.keys()].filter((pixel) => coverage[pixel]! >= 0.5);
  const columns = inked.map((pixel) => pixel % width);
  return {
    rows: [Math.floor(inked[0]! / width), Math.floor(inked.at(-1)! / width)],
    columns: [Math.min(...columns), Math.max(...columns)],
  };
}

test("draws every shape inside its mask, from the cap line to the baseline", () => {
  expect([...STROKE_LETTERS.keys()].sort().join("")).toBe("&',-.0123456789:ABCDEFGHIJKLMNOPQRSTUVWXYZ");
  for (const [character, { width }] of STROKE_LETTERS) {
    const mask = drawStrokeLetter(character, 40, 4)!;
    // The stroke's centre lines span 40 - 4 = 36 pixels, and half a stroke is added on each side:
    // an A takes 0.7 * 36 + 4 = 29.2, so 30 columns.
    expect([character, mask.width, mask.height]).toEqual([character, Math.ceil(width * 36 + 4), 40]);
    if (/[A-Z0-9]/.test(character)) expect([character, ...inkOf(mask).rows]).toEqual([character, 0, 39]);
  }
});

test("a full stop is a round dot on the baseline, and a stroke is no thicker than a quarter of the height", () => {
  const dot = drawStrokeLetter(".", 20, 2)!;
  expect(inkOf(dot)).toEqual({ rows: [18, 19], columns: [0, 1] });
  expect(drawStrokeLetter("I", 20, 10)!.width).toBe(5);
});

test("small letters are small capitals on the same baseline", () => {
  const capital = drawStrokeLetter("A", 44, 4)!;
  // Half of the 40 pixels between centre lines is 20, so the top line runs at 44 - 2 - 20 = 22 and
  // its ink starts 2 higher, at row 20.
  expect(inkOf(drawStrokeLetter("a", 44, 4, 0.5)!).rows).toEqual([20, 43]);
  // A share outside 0.3 to 0.9 is ignored, and the letter gets its full height.
  expect(drawStrokeLetter("a", 44, 4, 0.95)).toEqual(capital);
});

test.each([
  ["/", 20, 2],
  ["É", 20, 2],
  ["A", 3, 2],
  ["A", 2001, 2],
  ["A", 20, 0],
])("draws no %s with height %i and stroke %i", (character, height, stroke) => {
  expect(drawStrokeLetter(character, height, stroke)).toBeNull();
});
