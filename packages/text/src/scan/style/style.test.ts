/*
 * Checks the measures of scanned lettering on painted pictures whose colours, strokes and lean are
 * known beforehand. The first tests cover colours and the ink cut, the next the measuring of whole
 * words, and the last two the choice of a face and of an edited style, which need no pixels. Many
 * inputs sit right at a threshold, so a change to a constant in the measuring code is likely to
 * show here.
 */
import { BLACK } from "@quorvel/core/geometry/colour";
import { expect, test } from "vitest";
import { paintedPicture, writtenWords } from "../testScans";
import { type EditedStyle, guessScanFamily, resolveEditStyle } from "./familyGuess";
import { measureScanLettering, type ScanLettering } from "./lettering";
import { scanInkCut, scanPaperAndInk } from "./paperAndInk";

const grey = (level: number) => ({ r: level, g: level, b: level, a: 1 });

test("paper is what frames the lettering, ink its darkest part", () => {
  // The stripe has 117 of the 1600 pixels inside the frame, fewer than the tenth that may be
  // taken. Only the limit on darkness keeps paper out of the mean.
  const striped = paintedPicture(60, 60, (x, y) => (x > 20 && x < 24 && y > 10 && y < 50 ? 30 : 220));
  expect(scanPaperAndInk(striped, 10)).toEqual({ paper: grey(220), ink: grey(30) });
  // 190 is just 30 below the paper, short of the least contrast of 40, so the ink falls back to
  // black.
  const faint = paintedPicture(60, 60, (x) => (x === 30 ? 190 : 220));
  expect(scanPaperAndInk(faint, 10)).toEqual({ paper: grey(220), ink: BLACK });
  const missing = { width: 60, height: 60, data: new Uint8Array(8) };
  expect(scanPaperAndInk(missing, 10)).toEqual({ paper: grey(255), ink: BLACK });
});

test("faint ink is found by the darkest pixels of the words, if it is dark enough", () => {
  const word = [{ x1: 0, y1: 0, x2: 40, y2: 40 }];
  const colours = { paper: grey(255), ink: grey(225) };
  // Four of forty columns are a tenth of the word, well over the two in a hundred needed. Level
  // 205 gives (255 + 205) / 2 = 230, while 225 is too near the paper.
  const faint = (level: number) => paintedPicture(40, 40, (x) => (x < 4 ? level : 255));
  expect(scanInkCut(faint(205), word, colours)).toBeCloseTo(230);
  expect(scanInkCut(faint(225), word, colours)).toBeNull();
});

test("measures strokes, height and slant", () => {
  const colours = { paper: grey(255), ink: BLACK };
  const measure = (options: Parameters<typeof writtenWords>[1]) => {
    const { pixels, words } = writtenWords(["HILT", "FILE"], options);
    const boxes = words.map(({ box }) => ({ ...box, x1: box.x1 - 8, x2: box.x2 + 8 }));
    return measureScanLettering(pixels, boxes, colours);
  };
  const upright = measure({ height: 40, stroke: 4 })!;
  expect(upright).toMatchObject({ height: 40, slant: 0, words: 2 });
  expect(upright.stroke).toBeCloseTo(0.1, 1);
  // Shears are tried in steps of 0.03, so 0.2 itself can't come out; 0.21 is the nearest.
  expect(measure({ slant: 0.2 })!.slant).toBeCloseTo(0.2, 1);
  // Sixteen rows of ink are the fewest that are measured, and fifteen give null.
  expect(measure({ height: 16, stroke: 2 })?.height).toBe(16);
  expect(measure({ height: 15, stroke: 2 })).toBeNull();
});

/**
 * Neither bold, slanted nor hollow. Its contrast lies between 1.2 and 1.7, so that serifs decide
 * between Helvetica and Times.
 */
const LETTERING: ScanLettering = { stroke: 0.12, contrast: 1.3, slant: 0, height: 30, words: 4, outline: 0 };

test.each<[string, (Partial<ScanLettering> & { serif?: number }) | null, string, string]>([
  ["Times-BoldItalic", null, "Times bold italic", "widths only"],
  ["Helvetica", { serif: 0.41 }, "Times", "widths Helvetica, serif 0.41, stroke 0.120 regular, slant 0.00"],
  ["Helvetica", { contrast: 1.7 }, "Times", "widths Helvetica, contrast 1.70 serif, stroke 0.120 regular, slant 0.00"],
  ["Times-Roman", {}, "Helvetica", "widths Times, contrast 1.30 sans, stroke 0.120 regular, slant 0.00"],
  ["Courier-Bold", { serif: 0.5, stroke: 0.16 }, "Courier bold", "widths Courier, stroke 0.160 bold, slant 0.00"],
  ["Courier", { stroke: 0.14 }, "Courier bold", "widths Courier, stroke 0.140 bold, slant 0.00"],
  ["Helvetica", { slant: 0.2 }, "Helvetica italic", "widths Helvetica, stroke 0.120 regular, slant 0.20"],
  [
    "Helvetica-Bold",
    { outline: 0.45, stroke: 0.3 },
    "Helvetica outline",
    "widths Helvetica, outline 0.45, stroke 0.300 regular, slant 0.00",
  ],
])("%s with %j is taken for %s", (name, lettering, expected, why) => {
  // A null lettering stays null and takes the path by name alone. `serif` is handed over
  // separately, and is 0 where a case leaves it out.
  const guess = guessScanFamily(name, lettering && { ...LETTERING, ...lettering }, lettering?.serif);
  const flags = (["bold", "italic", "outline"] as const).filter((flag) => guess[flag]);
  expect([guess.family, ...flags].join(" ")).toBe(expected);
  expect(guess.why).toBe(why);
});

test("a changed style keeps the scan's look where it was left alone", () => {
  const own: EditedStyle = { family: "std:Helvetica", bold: false, italic: false, size: 10, colour: BLACK };
  // The font name differs from the family in `own` on purpose: what was left alone has to come
  // from the name.
  const resolve = (change: Partial<EditedStyle>) => resolveEditStyle({ ...own, ...change }, own, "Times-Bold");
  const kept = { family: "Times", bold: true, italic: false };
  expect(resolve({ size: 600 })).toEqual({ ...kept, size: 500 });
  // Alpha isn't compared, so a change to it alone is no new colour.
  expect(resolve({ colour: { ...BLACK, a: 0.5 } })).toEqual(kept);
  expect(resolve({ colour: grey(9) })).toEqual({ ...kept, colour: grey(9) });
  expect(resolve({ family: "std:Courier", bold: true })).toEqual({ ...kept, family: "Courier" });
  // Only the three standard families can be chosen; another one falls back to the font name.
  expect(resolve({ family: "doc:Arial" })).toEqual(kept);
});
