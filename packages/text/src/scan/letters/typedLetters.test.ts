/*
 * Checks the measuring of a scan's lettering, the painting of words in the same look, and the
 * comparison of a painted word with what was read from it. Most pictures are made from a formula
 * for each pixel, so the expected numbers can be worked out by hand. One test goes full circle: it
 * paints words with a known `ScanLook`, measures the result and compares the two.
 */
import { expect, test } from "vitest";
import { paintedPicture, wholeBox, writtenWords } from "../testScans";
import { refineScanLook } from "./refineLook";
import { measureScanShape, rankScanFaces, type ScanShape } from "./scanShape";
import { scanStroke } from "./strokes";
import {
  measureScanLook,
  paintTypedWord,
  patchPaperLevel,
  readsBackAs,
  ringPaperLevel,
  type ScanLook,
} from "./typedLetters";

const LEVELS = { paper: 255, ink: 0 };

test("measures the shape of lettering, and ranks typefaces by it", () => {
  const plain = writtenWords(["HILL", "TIME"], { height: 40, stroke: 4 });
  const shape = measureScanShape(plain.pixels, plain.words, LEVELS)!;
  // Capitals alone give no x-height. The stroke is a share of the height: 4 / 40 = 0.1.
  expect(shape).toMatchObject({ height: 40, xHeight: null, words: 2, serif: 0 });
  expect(shape.stroke).toBeCloseTo(0.1, 1);

  // A face differs from the measured shape in the given fields alone, so its score shows what that
  // one difference costs. Equal scores keep the order of the list.
  const face = (id: string, change: Partial<ScanShape>) => ({ id, shape: { ...shape, ...change } });
  const faces = [
    face("wide", { width: shape.width + 0.08 }),
    face("a", {}),
    face("b", {}),
    face("serif", { serif: 1 }),
  ];
  const ranked = rankScanFaces(shape, faces);
  expect(ranked.map(({ id, score }) => [id, score])).toEqual([
    ["a", 0],
    ["b", 0],
    ["wide", 0.7],
    ["serif", 5.71],
  ]);
});

test("tells serifs from the feet of letters", () => {
  const shapeOf = (footWidth: number) => {
    // Two stems and a foot that reaches to one side alone, as an L has
    const pixels = paintedPicture(90, 40, (x, y) => {
      const isStem = [20, 50].some((left) => x >= left && x < left + 4);
      // Rows 37 to 39 widen both stems to both sides. With a width of 0 this adds nothing, and
      // only the one-sided foot of the L is left, which must not count as a serif.
      const isSerif = y > 36 && [20, 50].some((left) => x >= left - footWidth && x < left + 4 + footWidth);
      return isStem || isSerif || (y > 36 && x >= 50 && x < 70) ? 0 : 255;
    });
    return measureScanShape(pixels, [{ text: "IL", box: wholeBox(pixels) }], LEVELS)!.serif;
  };
  expect([shapeOf(0), shapeOf(4)]).toEqual([0, 1]);
});

test.each([
  [5, false],
  [6, true],
])("a word %i rows high is measured: %s", (height, isMeasured) => {
  const pixels = paintedPicture(20, height, (x) => (x % 5 === 0 ? 0 : 255));
  // Six rows is the least height that gets a shape; below it the result is null.
  expect(measureScanShape(pixels, [{ text: "ll", box: wholeBox(pixels) }], LEVELS) !== null).toBe(isMeasured);
});

test("finds the softness of edges, where they aren't too wide to be any", () => {
  const ramp = (width: number) =>
    paintedPicture(80, 20, (x) => 255 - 255 * Math.min(1, Math.max(0, (x - 20) / (width + 1))));
  const blurOf = (width: number) => measureScanLook(ramp(width), [wholeBox(ramp(width))], LEVELS).blur;
  // Three pixels lie between nearly paper and nearly ink, and 3 / 2.56 rounds to 1.17.
  expect(blurOf(3)).toBe(1.17);
  // Ten pixels of this ramp lie between the two cuts, more than the 7 an edge may have. No edge is
  // counted, and the blur falls to its lower bound of 0.3.
  expect(blurOf(12)).toBe(0.3);
});

test("what is painted anew looks like the scan it was measured on", () => {
  const soft = writtenWords(["SECTION", "DETAIL"], { height: 30, stroke: 3 });
  const { width, height } = soft.pixels;
  const look: ScanLook = { ink: [60, 60, 60], blur: 1.2, grain: 0, paper: 240 };
  const coverage = Float32Array.from({ length: width * height }, (_, at) => 1 - soft.pixels.data[4 * at]! / 255);
  const scan = { width, height, rgb: new Uint8Array(3 * width * height).fill(240) };
  paintTypedWord(scan, { width, height, coverage }, look, 1);
  const pixels = paintedPicture(width, height, (x, y) => scan.rgb[3 * (y * width + x)]!);

  const boxes = soft.words.map(({ box }) => box);
  // Blurred by 1.2, a stroke of 3 no longer reaches the full ink of 60 even in its middle, so the
  // levels name a lighter one.
  const levels = { paper: 240, ink: 100 };
  const refined = refineScanLook(pixels, boxes, levels, measureScanLook(pixels, boxes, levels));
  expect(Math.abs(refined.blur - look.blur)).toBeLessThan(0.25);
  // Ink and thickness go together: lighter ink has to be drawn thicker.
  const inkOfStroke = scanStroke(pixels, boxes, refined) * (240 - refined.ink[0]);
  // The painted product is 3 * 180 = 540. A stroke of 4 with a contrast of 135 gives the same, so
  // neither is checked alone; a precision of 0 lets the ratio be off by up to 0.5.
  expect(inkOfStroke / (3 * (240 - 60))).toBeCloseTo(1, 0);
});

test("the same seed paints the same word, and paper without ink stays as it is", () => {
  const look: ScanLook = { ink: [20, 30, 40], blur: 0.05, grain: 5, paper: 250 };
  // The first pixel is below the least coverage of 0.004 and is skipped. So small a blur leaves
  // the mask unspread; otherwise ink from its neighbour would reach it.
  const mask = { width: 3, height: 1, coverage: Float32Array.of(0.003, 1, 1) };
  const paint = (seed: number) => {
    const paper = { width: 3, height: 1, rgb: new Uint8Array(9).fill(250) };
    paintTypedWord(paper, mask, look, seed);
    return [...paper.rgb];
  };
  expect(paint(7)).toEqual(paint(7));
  expect(paint(7)).not.toEqual(paint(8));
  const [first, , , red, green, blue] = paint(7);
  // Grain is drawn once for a pixel and added to all three channels, so the steps of 10 between
  // the ink's channels survive it.
  expect([first, green! - red!, blue! - green!]).toEqual([250, 10, 10]);
});

test("compares the paper of a patch with that round it", () => {
  const pixels = paintedPicture(20, 20, (x, y) => (x > 5 && x < 14 && y > 5 && y < 14 ? 90 : x === 0 ? 10 : 230));
  // The ring reaches the dark column at x = 0, but its level of 10 is under the cut of 100 and
  // doesn't count as paper.
  expect(ringPaperLevel(pixels, { x1: 6, y1: 6, x2: 14, y2: 14 }, 6, 100)).toBeCloseTo(230);
  expect(patchPaperLevel({ width: 2, height: 1, rgb: Uint8Array.of(200, 200, 200, 9, 9, 9) }, 100)).toBeCloseTo(200);
  expect(patchPaperLevel({ width: 1, height: 1, rgb: Uint8Array.of(9, 9, 9) }, 100)).toBe(0);
});

// A mark missing from the reading is forgiven, an added one isn't: W-101 may be read as W101, but
// not the reverse. A speck is dropped only beside a letter or digit, so ".-12" keeps its dot and
// fails.
test.each([
  ["Wall", "\u201cWall.", true],
  ["Wall", " Wall ", true],
  ["Wall", "Wall!", false],
  ["Wall", "Wa11", false],
  ["-12", ".-12", false],
  ["W-101", "W101", true],
  ["W101", "W-101", false],
  ["#", "", false],
  ["É4", "'É4\u00b7", true],
  ["3'-6\"", "3-6\u201d", true],
  ["6'", '6"', true],
  ["3'-6\"", "3'-0\"", false],
])("%s read back as %s passes: %s", (word, read, passes) => {
  // Quotes are removed from both sides first, which makes 6' and 6" equal, while a wrong digit
  // still fails.
  expect(readsBackAs(word, read)).toBe(passes);
});
