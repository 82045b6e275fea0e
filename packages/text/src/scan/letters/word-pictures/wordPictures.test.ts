/*
 * Paints small scans in memory and checks how a word picture is built from them, from cut letters
 * to finished pixels. Written texts are cut into a map of glyphs by letter, which goes into a
 * composing request that either yields RGB pixels or a reason for refusal. Letters that the map
 * lacks can be drawn with strokes during composing, or derived beforehand, which adds them to the
 * same map. The later tests use hand-painted scans, where the expected paper levels and free
 * columns can be worked out from the formula.
 */
import { expect, test } from "vitest";
import { type PixelBox, type RgbPicture, rgbLuminanceAt } from "../../scanPixels";
import { paintedPicture, writtenWords } from "../../testScans";
import { cutWordLetters, type LetterGlyph } from "../letterCutouts";
import { drawStrokeLetter } from "../strokeLetters";
import { composeWordPicture, type WordPictureRequest, wordPicturePlace } from "./composeWordPicture";
import { checkPOrLShape, deriveMissingLetters } from "./derivedLetters";
import { paperAround, patchPaperFromScan, roomToRight } from "./paperPatches";

const LEVELS = { paper: 255, ink: 0 };

function sheet(texts: readonly string[]) {
  const { pixels, words } = writtenWords(texts);
  return { pixels, words, ...cutWordLetters(pixels, words, LEVELS, 40) };
}

/**
 * The change is spread last, so it overrides the defaults; text and glyphs have no default, and
 * the type makes each test give them.
 */
function request(
  change: Partial<WordPictureRequest> & Pick<WordPictureRequest, "text" | "glyphs">,
): WordPictureRequest {
  const paper = Uint8Array.of(255, 255, 255);
  return { width: 200, height: 40, gap: 0.2, paper, ink: [0, 0, 0], stroke: 4, ...change };
}

test("writes a word with the scan's own letters, pixel for pixel", () => {
  const { pixels, words, glyphs, gap } = sheet(["HOLE"]);
  const { box } = words[0]!;
  const [width, height] = [box.x2 - box.x1, box.y2 - box.y1];
  const result = composeWordPicture(request({ text: "HOLE", glyphs, gap, width, height }));
  if (!result.ok) throw new Error(result.why);
  expect([result.drawn, result.scale]).toEqual(["", 1]);
  // Walks the picture row by row and finds the same place in the scan, so pixel 0 is compared with
  // the corner at box.x1, box.y1.
  const off = Array.from({ length: width * height }, (_, pixel) => {
    const source = (box.y1 + Math.floor(pixel / width)) * pixels.width + box.x1 + (pixel % width);
    return Math.abs(rgbLuminanceAt(result.rgb, pixel) - pixels.data[4 * source]!);
  });
  // Up to 8% of the pixels may be more than 40 levels off.
  expect(off.filter((difference) => difference > 40).length).toBeLessThan(0.08 * off.length);
});

test("narrows gaps first, then letters, and tells the width that is missing", () => {
  const { glyphs } = sheet(["HOLE"]);
  // L counts twice here, although the scan holds it once.
  const inked = [..."HELLO"].reduce((sum, letter) => sum + glyphs.get(letter)!.width, 0);
  const compose = (width: number) => composeWordPicture(request({ text: "HELLO", glyphs, width: Math.round(width) }));
  expect(compose(inked + 8)).toMatchObject({ ok: true, scale: 1 });
  expect(compose(0.95 * inked)).toMatchObject({ ok: true, scale: expect.closeTo(0.95, 1) });
  // The width needed is that of the unshrunk letters plus four gaps of 8 pixels, which is 0.2 of
  // the height 40.
  expect(compose(0.85 * inked)).toEqual({ ok: false, why: "too-wide", need: inked + 4 * 8 });
});

test("shrunk letters end inside the picture", () => {
  const { glyphs } = sheet(["HI"]);
  const width = Math.floor(0.92 * (2 * glyphs.get("H")!.width + glyphs.get("I")!.width));
  const result = composeWordPicture(request({ text: "HIH", glyphs, width }));
  if (!result.ok) throw new Error(result.why);
  // Reads the last three columns of row 10. If the final H ran past the edge, its right stem would
  // be missing here and only paper would be found.
  const lastStem = [1, 2, 3].map((fromRight) => rgbLuminanceAt(result.rgb, 10 * width + width - fromRight));
  expect(Math.min(...lastStem)).toBeLessThan(80);
});

test("draws letters that can't be copied, or says that they are missing", () => {
  const { glyphs } = sheet(["HOLE"]);
  expect(composeWordPicture(request({ text: "HAT", glyphs }))).toEqual({ ok: false, why: "missing" });
  const drawMissing = drawStrokeLetter;
  expect(composeWordPicture(request({ text: "HAT", glyphs, drawMissing }))).toMatchObject({ ok: true, drawn: "AT" });
  expect(composeWordPicture(request({ text: "H/", glyphs, drawMissing }))).toEqual({ ok: false, why: "missing" });
  // H has a glyph, so it is the size that is refused: 1001 by 1000 is 1,001,000 pixels.
  expect(composeWordPicture(request({ text: "H", glyphs, width: 1001, height: 1000 }))).toEqual({
    ok: false,
    why: "bad",
  });
});

test("makes letters of others, which pass for what they are", () => {
  const { glyphs } = sheet(["PAN", "HE"]);
  // R and L are added to the map that was passed in, which the checks below rely on. Y is missing
  // too but can't be derived, and the double L is reported once.
  expect(deriveMissingLetters(glyphs, "REALLY")).toBe("RL");
  expect(checkPOrLShape("L", glyphs.get("L")!)).toBe(true);
  expect(checkPOrLShape("P", glyphs.get("P")!)).toBe(true);
  expect(checkPOrLShape("P", glyphs.get("R")!)).toBe(false);
  expect(checkPOrLShape("L", glyphs.get("E")!)).toBe(false);

  // Here the derivation runs the other way, from an R to a P.
  const other = new Map<string, LetterGlyph>([["R", sheet(["RAN"]).glyphs.get("R")!]]);
  expect(deriveMissingLetters(other, "P")).toBe("P");
  expect(checkPOrLShape("P", other.get("P")!)).toBe(true);
  expect(deriveMissingLetters(new Map(), "PRL")).toBe("");
});

/** Shaded paper with a word in the middle. */
const shaded = paintedPicture(300, 160, (x, y) =>
  x >= 120 && x < 180 && y >= 70 && y < 90 ? 20 : 200 + x / 10 + ((x * 7 + y * 13) % 5),
);
/**
 * The box is 3 pixels wider than the painted word on each side, and the cut of 150 lies between
 * ink at 20 and paper from 200 up.
 */
const around = { pixels: shaded, box: { x1: 117, y1: 67, x2: 183, y2: 93 }, paperCut: 150 };

test("the paper of a new word matches that round it", () => {
  const compose = (seed: number) => {
    const size = { width: 66, height: 26 };
    const paper = paperAround(around, 6, 20);
    const result = composeWordPicture(
      request({ text: "", glyphs: new Map(), ...size, around, paper, patchPaper: patchPaperFromScan, seed }),
    );
    if (!result.ok) throw new Error(result.why);
    return { ...size, rgb: result.rgb };
  };
  const picture = compose(1);
  expect(compose(1)).toEqual(picture);
  const levelAt = (column: number) => meanOfColumn(picture, column);
  // Column 2 is x = 117 + 2 = 119, so the shading adds 11.9, and the grain of 0 to 4 adds 2 on
  // average. Column 63 is x = 180. The two levels are 6.1 apart, so one flat colour can't be
  // within 2.5 of both.
  expect(Math.abs(levelAt(2) - (200 + 11.9 + 2))).toBeLessThan(2.5);
  expect(Math.abs(levelAt(63) - (200 + 18 + 2))).toBeLessThan(2.5);
});

function meanOfColumn({ width, height, rgb }: RgbPicture, column: number): number {
  let sum = 0;
  for (let y = 0; y < height; y++) sum += rgb[3 * (y * width + column)]!;
  return sum / height;
}

test("without clean paper near there are no pieces to fill with", () => {
  const dark = paintedPicture(100, 100, () => 20);
  const patch = { width: 20, height: 10, rgb: new Uint8Array(600) };
  expect(patchPaperFromScan(patch, { pixels: dark, box: { x1: 40, y1: 40, x2: 60, y2: 50 }, paperCut: 150 })).toBe(0);
});

test("counts the free columns beyond the word's own soft edge", () => {
  const line = paintedPicture(60, 20, (x) => (x < 22 ? 100 : x === 40 ? 0 : 255));
  // Counts from the box's right side to the ink at column 40, so 40 - 20. Columns 20 and 21 are
  // still dark but pass as the word's own edge; with x2 at 10 the dark goes on for 12 columns, and
  // no room is left.
  expect(roomToRight(line, { x1: 5, y1: 5, x2: 20, y2: 15 }, 190)).toBe(20);
  expect(roomToRight(line, { x1: 5, y1: 5, x2: 10, y2: 15 }, 190)).toBe(0);
});

test("a picture takes in the old word's edge and the new word's tail, as far as it may", () => {
  const old = { text: "Wall", box: { x1: 100, y1: 50, x2: 160, y2: 80 } };
  const place = (limit: PixelBox) => wordPicturePlace(old, "Page", limit);
  const line = { top: 3, height: 30, margin: 3 };
  // The margin is 3 at the left, top and right, but the bottom grows by 12, from 80 to 92, for the
  // tail of the g. The line's top is 50 - 47 = 3.
  expect(place({ x1: 0, y1: 0, x2: 500, y2: 500 })).toEqual({ box: { x1: 97, y1: 47, x2: 163, y2: 92 }, line });
  const tight = { x1: 99, y1: 48, x2: 162, y2: 85 };
  // The limit cuts the picture, and the line moves with it: its top is 50 - 48 = 2 and its margin
  // 100 - 99 = 1.
  expect(place(tight)).toEqual({ box: tight, line: { top: 2, height: 30, margin: 1 } });
});
