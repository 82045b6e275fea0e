/*
 * Checks that letters are cut out of pictures of words at the right places, and that the areas
 * planned for rendering more letters stay within their pixel limit. Cutting cases draw a word,
 * split it and compare boxes, characters or places on the line; planning cases need rectangles
 * alone.
 */
import { rectArea } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { pictureOf, wholeBox, writtenWords } from "../testScans";
import { planLetterBands } from "./letterBands";
import { copiedLettersOn, cutLibraryLetters, cutWordLetters, glyphInkGrey } from "./letterCutouts";
import { isolateLetter, splitWordByWidths, splitWordEvenly } from "./wordSplitting";

const LEVELS = { paper: 255, ink: 0 };

test("cuts touching letters where there is least ink", () => {
  const word = pictureOf([
    "##..........######.",
    "###........##......",
    "####......####.....",
    "##.##....##.######.",
    "#####..###.##......",
    "##..#####..#######.",
  ]);
  // Columns 5 and 6 have ink only in the bottom row, and the cut falls between them. The last
  // column is blank, so the E ends at 18.
  const letters = splitWordByWidths(word, wholeBox(word), 128, 2, "AE")!;
  expect(letters.map(({ x1, x2 }) => [x1, x2])).toEqual([
    [0, 6],
    [6, 18],
  ]);
  expect(splitWordByWidths(word, wholeBox(word), 128, 65, "A".repeat(65))).toBeNull();
  expect(splitWordByWidths(word, { ...wholeBox(word), x2: 40 }, 128, 2, "AE")).toBeNull();
  expect(splitWordEvenly(word, wholeBox(word), 128, 10)).toBeNull();
});

test("takes the letters of plain words, each with its place on the line", () => {
  const { pixels, words } = writtenWords(["HOLE", "12B", "LAD", "A-1"], { gap: 4 });
  // A-1 is passed over for its hyphen, and the L of LAD adds no second key. The map keeps the
  // order in which characters first turn up.
  const { glyphs, gap } = cutWordLetters(pixels, words, LEVELS, 40);
  expect([...glyphs.keys()].join("")).toBe("HOLE12BAD");
  expect(gap).toBe(0.125);
  const letter = glyphs.get("L")!;
  expect([letter.height, letter.top, letter.bottom]).toEqual([40, 0, 1]);
  expect(glyphInkGrey(letter)).toBeLessThan(20);
  expect(cutWordLetters(pixels, [], LEVELS, null).gap).toBe(0.12);
});

test("small letters keep their place beside capitals, whatever word they come from", () => {
  const rows = (text: string) => pictureOf(text.split("/"), 4);
  const [plain, tailed] = [
    rows("####.####/#..#.#..#/####.####"),
    rows("####.####/#..#.#..#/####.####/...#...../.###....."),
  ];
  const cut = (text: string, pixels: typeof plain) =>
    cutWordLetters(pixels, [{ text, box: wholeBox(pixels) }], LEVELS, null).glyphs.get("o")!;
  // Both words put the top of the o at 0.28: three rows / 0.72 make a line of 4.17 rows, five rows
  // / 1.02 one of 4.9.
  for (const letter of [cut("no", plain), cut("yo", tailed)]) {
    expect(letter.top).toBeCloseTo(0.25, 0);
    expect(letter.bottom).toBeCloseTo(1, 0);
  }
});

test("drops pieces of a neighbour and keeps dots", () => {
  const box = pictureOf([
    "#....##..", //
    "#........",
    "#....##..",
    "#....##..",
    "#....##..",
  ]);
  const letter = isolateLetter(box, wholeBox(box), 128)!;
  // The dot in row 0 stays with the stem below the blank row; the stroke in column 0 is left out.
  expect(letter.box).toEqual({ x1: 5, y1: 0, x2: 7, y2: 5 });
  expect(isolateLetter(box, { x1: 2, y1: 0, x2: 4, y2: 5 }, 128)).toBeNull();
});

test("tells a U from a V, and calls library letters by their shape", () => {
  const { pixels, words } = writtenWords(["DUV"], { gap: 6 });
  // Shape decides only between U and V. The D brings the word to the three letters that the
  // library asks for.
  const misread = [{ ...words[0]!, text: "DVU" }];
  expect(cutLibraryLetters(pixels, misread, LEVELS).map(({ character }) => character)).toEqual(["D", "U", "V"]);
});

test("renders the nearest blocks in one area, or in bands where they lie far apart", () => {
  const block = (y: number) => ({ x1: 100, y1: y, x2: 200, y2: y + 10 });
  const page = { x1: 0, y1: 0, x2: 3000, y2: 40_000 };
  const near = Array.from({ length: 40 }, (_, index) => block(1000 + 20 * index));
  expect(planLetterBands(near, page, 4)).toMatchObject({ count: 40, bands: [{ blocks: [...near.keys()] }] });

  const far = Array.from({ length: 20 }, (_, index) => block(50 + 1900 * index));
  // Four padded blocks take 108 x 5718 x 16, about 9.9 million pixels, and a fifth goes over the
  // limit. Four are fewer than the eight that are enough for a single band, so the page is split.
  const plan = planLetterBands(far, page, 4)!;
  expect(plan.bands.map(({ blocks }) => blocks[0])).toHaveLength(3);
  for (const { rect } of plan.bands) expect(rectArea(rect) * 16).toBeLessThanOrEqual(12_000_000);
  expect(planLetterBands([block(-500)], page, 4)).toBeNull();
});

test.each([
  ["1", true],
  ["1 ", false],
  ["true", false],
  [null, false],
])("the setting %j turns copied letters on: %s", (value, isOn) => {
  // Any other key gives null, so this holds the setting's name as well.
  expect(copiedLettersOn((key) => (key === "quorvel.scanCopiedLetters" ? value : null))).toBe(isOn);
});
