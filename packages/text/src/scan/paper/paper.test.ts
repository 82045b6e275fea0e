/*
 * Checks on a synthetic grainy scan that words can be erased and patches refilled without harm to
 * what lies around them. Most tests paint ink boxes onto the paper, run one step and compare the
 * result with the scan by pixel; two work on bare pixel maps instead. Erased or altered patches
 * also go through the checks of paper thirds and border steps, which must accept good paper and
 * refuse paper that is visibly off. Scans have four bytes a pixel and results three, hence the
 * different strides in the comparisons.
 */
import { seededNoise } from "@quorvel/annotations/geometry/paths/randomSource";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { inflateRect, rectContainsPoint } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { extentOf, pixelMap, withoutLines } from "../pixelMaps";
import type { PixelBox, ScanPicture } from "../scanPixels";
import { refillPatches } from "./paperRefill";
import { scanPatch } from "./patches";
import { borderSteps, paperThirds } from "./wordChecks";
import { eraseScannedWord, growInkBox, wordPictureAlpha } from "./wordErasing";

const [WIDTH, HEIGHT] = [200, 100];
const INK = 40;

/** Paper that gets lighter to the right, with grain, and with ink in the boxes. A page unit is a pixel. */
function scanOf(...ink: readonly PixelBox[]): ScanPicture {
  // A fixed seed gives each scan the same grain, so results can be compared exactly.
  const random = seededNoise(7);
  const data = new Uint8Array(4 * WIDTH * HEIGHT);
  for (let pixel = 0; pixel < WIDTH * HEIGHT; pixel++) {
    const [x, y] = [pixel % WIDTH, Math.floor(pixel / WIDTH)];
    const isInk = ink.some(({ x1, y1, x2, y2 }) => x >= x1 && x < x2 && y >= y1 && y < y2);
    // The end is exclusive, so three channels are set and the fourth stays 0. The slope adds from
    // 0 at the left to almost 10 at the right.
    data.fill(isInk ? INK : 215 + x / 20 + 8 * random(), 4 * pixel, 4 * pixel + 3);
  }
  return { width: WIDTH, height: HEIGHT, data, rect: { x1: 0, y1: 0, x2: WIDTH, y2: HEIGHT } };
}

const box = (x1: number, y1: number, x2: number, y2: number): PixelBox => ({ x1, y1, x2, y2 });
/** Four stems, the last with a tail that leaves the word's box. */
const WORD = box(60, 40, 100, 60);
const STEMS = [box(60, 40, 64, 60), box(72, 40, 76, 60), box(84, 40, 88, 60), box(96, 40, 100, 64)];
const LEVELS = { ink: 180, paper: 130 };
const LOOK = { blur: 0.5, grain: 2.5 };

test("a word goes with its tail, and the lines of the drawing stay", () => {
  // Both lines cross the patch, which spans columns 48 to 111 and rows 28 to 71, so erasing has to
  // tell them from the word.
  const [rule, wall] = [box(0, 67, WIDTH, 69), box(104, 0, 106, HEIGHT)];
  const scan = scanOf(...STEMS, rule, wall);
  const place = { patch: inflateRect(WORD, 12), word: WORD };
  const erased = eraseScannedWord(scan, place, LEVELS, LOOK, 3);
  const before = scanPatch(scan, erased.box);
  const isPaper = (x: number, y: number) =>
    erased.rgb[3 * ((y - erased.box.y1) * erased.width + x - erased.box.x1)]! > 200;
  // The points lie in the first stem, in the tail below the word's box, in the rule and in the
  // wall.
  expect([isPaper(62, 50), isPaper(98, 62), isPaper(62, 68), isPaper(105, 50)]).toEqual([true, true, false, false]);
  const changed = [...before.rgb.keys()].filter((at) => before.rgb[at] !== erased.rgb[at]);
  // Three values make a pixel, so a third of the index finds its place in the mask; nothing
  // outside the mask may change.
  expect(changed.every((at) => erased.mask.on[Math.floor(at / 3)])).toBe(true);
  expect(paperThirds(erased, scan, LEVELS.ink).ok).toBe(true);
  expect(borderSteps(erased, scan, LEVELS.ink).ok).toBe(true);
  expect(eraseScannedWord(scan, place, LEVELS, LOOK, 3).rgb).toEqual(erased.rgb);
});

test("ink that is joined to a word belongs to it, a line that runs past doesn't", () => {
  const scan = scanOf(...STEMS, box(100, 50, 108, 54), box(0, 58, WIDTH, 59));
  // The box grows to 108 with the ink that touches the last stem. Had the line in row 58 been
  // followed, the left side would have moved out to the limit at 40.
  expect(growInkBox(scan, WORD, inflateRect(WORD, 20), LEVELS.ink)).toEqual({ ...WORD, x2: 108 });
  // An empty limit leaves the word's box as it is instead of shrinking it.
  expect(growInkBox(scan, WORD, box(0, 0, 0, 0), LEVELS.ink)).toEqual(WORD);
});

test("a line goes with its ragged edge, and the letters that stand on it stay", () => {
  const isCrumb = (x: number, y: number) => y === 14 && (x < 4 || (x > 10 && x < 13));
  const isStem = (x: number, y: number) => x >= 30 && x < 33 && y >= 5 && y < 15;
  const map = pixelMap({ width: 60, height: 20 }, (x, y) => y === 15 || isCrumb(x, y) || isStem(x, y));
  // Had a crumb stayed, x1 would be below 30. The stem keeps its row 14, right above the line,
  // since y2 is exclusive.
  expect(extentOf(withoutLines(map, 10))).toEqual(box(30, 5, 33, 15));
});

test("a word's picture fades out around its ink and towards its edge", () => {
  const map = (isOn: (x: number) => boolean) => ({
    width: 12,
    height: 9,
    on: Uint8Array.from({ length: 108 }, (_, pixel) => (isOn(pixel % 12) ? 1 : 0)),
  });
  const alpha = wordPictureAlpha({ mask: map((x) => x === 5), ink: map(() => false) }, null);
  // Row 4 is far enough from the top and bottom to show only the fade around the mask: 255 falls
  // by a quarter with each column, to 191, 128, 64 and 0.
  expect([...alpha.subarray(4 * 12, 5 * 12)]).toEqual([0, 0, 64, 128, 191, 255, 191, 128, 64, 0, 0, 0]);
  // The same column in the top row is masked as well, but the edge brings it down to 64.
  expect(alpha[5]).toBe(64);
  expect(wordPictureAlpha({ mask: map(() => true), ink: map(() => true) }, new Float32Array(3))).toEqual(
    new Uint8Array(108),
  );
});

test.each([
  [2, true],
  [5, false],
])("paper that is %d grey levels off in a third of a patch: %s", (off, ok) => {
  const scan = scanOf();
  const patch = scanPatch(scan, box(60, 40, 120, 60));
  for (let pixel = 0; pixel < patch.width * patch.height; pixel++) {
    // The patch is 60 wide, so columns 40 to 59 are its right third, which also touches the right
    // border.
    if (pixel % patch.width >= 40) for (let at = 3 * pixel; at < 3 * pixel + 3; at++) patch.rgb[at]! += off;
  }
  expect(paperThirds(patch, scan, LEVELS.ink).ok).toBe(ok);
  expect(borderSteps(patch, scan, LEVELS.ink).sides.find(({ side }) => side === "right")?.ok).toBe(ok);
});

test("patches are filled with clean paper from beside them", () => {
  const paper = { r: 220, g: 220, b: 220, a: 1 };
  const scan = scanOf(...STEMS);
  // Page heights count from the bottom, so this covers the scan's rows 38 to 65, including the
  // tail that ends at row 63.
  const patch = quadFromRect(box(58, HEIGHT - 66, 102, HEIGHT - 38));
  const { rgb, filled } = refillPatches(scan, [patch], paper);
  expect(filled).toBe(44 * 28);
  expect(Math.min(...rgb)).toBeGreaterThan(200);
  // One flat colour would give at most three different values here.
  expect(new Set(rgb.subarray(3 * (50 * WIDTH + 60), 3 * (50 * WIDTH + 90))).size).toBeGreaterThan(3); // grain
  // The halves keep column 102 and row 66 outside, as the patch ends with column 101 and row 65.
  const isOutside = (pixel: number) =>
    !rectContainsPoint(box(58, 38, 101.5, 65.5), { x: pixel % WIDTH, y: Math.floor(pixel / WIDTH) });
  const touched = Array.from({ length: WIDTH * HEIGHT }, (_, pixel) => pixel).filter(
    (pixel) => isOutside(pixel) && rgb[3 * pixel] !== scan.data[4 * pixel],
  );
  expect(touched).toEqual([]);

  const whole = quadFromRect(scan.rect);
  expect(refillPatches(scan, [whole], paper).rgb.every((value) => value === 220)).toBe(true); // no paper is left to copy
  // Two corners instead of four, a place off the page, and 65 points: each is passed over without
  // an error.
  const unusable = [patch.slice(0, 2), quadFromRect(box(900, 900, 950, 950)), Array(65).fill(patch[0])];
  expect(refillPatches(scan, unusable, paper).filled).toBe(0);
  // One patch of the whole page is painted above, but nine of them are refused altogether, not
  // filled in part.
  expect(refillPatches(scan, Array(9).fill(whole), paper).filled).toBe(0);
});
