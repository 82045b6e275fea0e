/*
 * Checks how letters are cut out of words on a scan and put together into new words. The words are
 * drawn by `writtenWords`, which hands over pixels together with texts and boxes, so the right
 * answer is known beforehand. `traceLetters` turns these into a map from character to letter,
 * `measureTracedWord` finds the baseline and unit of a word, and `composeTracedWord` takes both to
 * make a mask. The later tests cover what happens when a letter is missing, misread or hollow, or
 * when another block has to lend it.
 */
import { expect, test } from "vitest";
import type { CoverageMask, ScanPixels } from "../../scanPixels";
import { paintedPicture, writtenWords } from "../../testScans";
import type { FaceLetter } from "../scanFaces";
import { composeTracedWord } from "./composeTracedWord";
import { hollowLettering } from "./hollowLettering";
import { misreadLetters } from "./misreadLetters";
import { borrowSheetLetters, compareLettering } from "./sheetLetters";
import { measureTracedWord, type TracedLetters, tracedLettersEnabled, traceLetters } from "./traceLetters";

const LEVELS = { ink: 128, paper: 255 };
const noFace = () => null;

function lettersOf(texts: readonly string[], options?: Parameters<typeof writtenWords>[1]): TracedLetters {
  const { pixels, words } = writtenWords(texts, options);
  return traceLetters(pixels, words, LEVELS);
}

/** The share of pixels that are ink in one of them alone. */
function difference({ width, coverage }: CoverageMask, pixels: ScanPixels, left: number, top: number): number {
  let [inked, off] = [0, 0];
  for (let pixel = 0; pixel < coverage.length; pixel++) {
    // A mask 10 wide has its pixel 23 in row 2, column 3; `top` and `left` then move that place to
    // where the box lies on the scan.
    const source = (top + Math.floor(pixel / width)) * pixels.width + left + (pixel % width);
    const isInk = pixels.data[4 * source]! < 128;
    if (isInk) inked++;
    if (isInk !== coverage[pixel]! >= 0.5) off++;
  }
  // The divisor is the scan's ink and not the area, so empty paper round the letters can't hide a
  // bad match: 20 wrong pixels on 100 inked ones give 0.2. A mask with much surplus ink can exceed
  // 1.
  return off / inked;
}

test("draws a word again as it stands on the scan", () => {
  const { pixels, words } = writtenWords(["BAD", "ROUND", "SIGN"]);
  const letters = traceLetters(pixels, words, LEVELS);
  // Twelve letters are written, but D and N occur twice and share one entry each, which leaves
  // ten.
  expect([...letters.keys()].sort().join("")).toBe("ABDGINORSU");
  const [, round] = words;
  const metrics = measureTracedWord(pixels, round!, LEVELS, letters)!;
  expect(metrics).toEqual({ baseline: round!.box.y2, unit: 40 });
  const { x1, y1, x2, y2 } = round!.box;
  // `composeTracedWord` counts the baseline from the top of the mask, while `measureTracedWord`
  // gives it in rows of the scan, hence the subtraction of `y1`.
  const place = { width: x2 - x1, height: y2 - y1, baseline: metrics.baseline - y1, unit: metrics.unit };
  const { mask, traced } = composeTracedWord("ROUND", letters, noFace, place);
  expect(traced).toBe("ROUND");
  expect(difference(mask!, pixels, x1, y1)).toBeLessThan(0.2);
});

test("feet and inches are told apart, and stand on the baseline of their digits", () => {
  const { pixels, words } = writtenWords(["3'-0''", "DOOR"]);
  // The inch mark is drawn as two single strokes but read as one character, so the text is
  // replaced and the box kept.
  const read = [{ ...words[0]!, text: "3'-0\"" }, words[1]!];
  const letters = traceLetters(pixels, read, LEVELS);
  const widths = ["'", "-", "0", '"'].map((character) => letters.get(character)!.width);
  // With a precision of -1, `closeTo` allows a difference of up to 5. The two marks are exact: one
  // stroke is 4 wide, the pair 16.
  expect(widths).toEqual([4, expect.closeTo(15, -1), expect.closeTo(23, -1), 16]);
  expect(measureTracedWord(pixels, read[0]!, LEVELS, letters)).toEqual({ baseline: words[0]!.box.y2, unit: 40 });
});

test("capitals of a mixed word are as high as those of a word in capitals", () => {
  const letters = lettersOf(["HOT", "PIN"]);
  const halved = writtenWords(["HOT"], { height: 20, stroke: 2, gap: 4 });
  // The picture still shows three capitals; the reading "Hot" alone makes it a mixed word. If its
  // unit were taken wrongly, the H would no longer match once brought to a unit of 40.
  const small = traceLetters(halved.pixels, [{ ...halved.words[0]!, text: "Hot" }], LEVELS);
  const heightAt40 = (traced: TracedLetters) => (-traced.get("H")!.top * 40) / traced.get("H")!.unit;
  expect(heightAt40(small)).toBeCloseTo(heightAt40(letters));
});

test("leaves out what can't be told apart", () => {
  // The negative gap draws N and O into each other, so there is no paper between them to cut
  // along.
  expect([...lettersOf(["NO"], { gap: -3 }).keys()]).toEqual([]);
  const { pixels, words } = writtenWords(["I".repeat(41)]);
  expect(traceLetters(pixels, words, LEVELS).size).toBe(0);
  // Here 41 strokes stand against a reading of two letters, and strict tracing takes none of them.
  expect(traceLetters(pixels, [{ ...words[0]!, text: "II" }], LEVELS, { isStrict: true }).size).toBe(0);
});

test("takes letters from words that look like the old one", () => {
  const plain = writtenWords(["OIL", "OIL", "OIL"], { stroke: 3 });
  const bold = writtenWords(["OIL"], { stroke: 8 });
  const width = plain.pixels.width + bold.pixels.width;
  const both = paintedPicture(width, plain.pixels.height, (x, y) => {
    const isLeft = x < plain.pixels.width;
    const { pixels } = isLeft ? plain : bold;
    // Right of the seam, x has to be counted from the bold picture's own left edge; the box of the
    // bold word is shifted by the same width the other way.
    return pixels.data[4 * (y * pixels.width + (isLeft ? x : x - plain.pixels.width))]!;
  });
  const { text, box } = bold.words[0]!;
  const boldWord = { text, box: { ...box, x1: box.x1 + plain.pixels.width, x2: box.x2 + plain.pixels.width } };
  const strokeLike = (like: (typeof plain.words)[number]) =>
    traceLetters(both, [...plain.words, boldWord], LEVELS, { like }).get("I")!.stroke;
  // Three thin words stand against one bold word, with strokes of 3 and 8. If `like` had no
  // effect, both calls would give the same stroke and the ratio would be 1.
  expect(strokeLike(boldWord)).toBeGreaterThan(2 * strokeLike(plain.words[0]!));
});

test("a letter that was misread once is held against its other copies", () => {
  const { pixels, words } = writtenWords(["ION", "LAD", "OLD"]);
  const misread = [{ ...words[0]!, text: "LON" }, ...words.slice(1)];
  expect(traceLetters(pixels, misread, LEVELS).get("L")!.width).toBeGreaterThan(15);
});

test("squeezes a word a little, and refuses one that is far too wide", () => {
  const letters = lettersOf(["HOLE"]);
  const compose = (width: number) =>
    composeTracedWord("HOLE", letters, noFace, { width, height: 60, baseline: 50, unit: 40 });
  const { need } = compose(1000);
  // A width of need / 1.1 asks for 1 - 1 / 1.1 = 0.091 of squeezing, which is accepted; need /
  // 1.15 asks for 0.13 and gets no mask. The limit lies between the two.
  expect(compose(Math.round(need / 1.1))).toMatchObject({
    mask: expect.anything(),
    condense: expect.closeTo(0.091, 2),
  });
  expect(compose(Math.round(need / 1.15))).toMatchObject({ mask: null, need });
  // HOLE has no A or T and `noFace` offers none, so no width would do and the need is infinite.
  const missing = composeTracedWord("HAT", letters, noFace, { width: 500, height: 60, baseline: 50, unit: 40 });
  expect(missing).toMatchObject({ mask: null, need: Number.POSITIVE_INFINITY });
});

test("letters of the typeface get the height and the strokes of the others", () => {
  const letters = lettersOf(["HOLE"], { height: 40, stroke: 6 });
  // A stem 6 wide and 80 high at a unit of 80. Brought to the unit of 40 it would be 40 high but
  // only 3 wide, half the stroke of the traced letters.
  const thinStem = (): FaceLetter => {
    const coverage = Float32Array.from({ length: 20 * 88 }, (_, at) => {
      const [x, y] = [at % 20, Math.floor(at / 20)];
      return x >= 7 && x < 13 && y >= 4 && y < 84 ? 1 : 0;
    });
    return { width: 20, height: 88, coverage, base: 84, unit: 80, capHeight: 80, stroke: 6 };
  };
  const { mask, faced } = composeTracedWord("T", letters, thinStem, { width: 30, height: 60, baseline: 50, unit: 40 });
  expect(faced).toBe("T");
  const inkAt = (x: number, y: number) => mask!.coverage[y * 30 + x]!;
  const rows = Array.from({ length: 60 }, (_, y) => Math.max(...Array.from({ length: 30 }, (_, x) => inkAt(x, y))));
  // With the baseline at 50 and a height of 40, ink has to fill rows 10 to 49.
  expect([rows.findIndex((ink) => ink >= 0.5), rows.findLastIndex((ink) => ink >= 0.5)]).toEqual([10, 49]);
  const width = Array.from({ length: 30 }, (_, x) => inkAt(x, 30)).reduce((sum, ink) => sum + ink, 0);
  // Adding up coverage along row 30 gives the stem's width, soft edges included. Scaling alone
  // would give about 3, so more than 5 shows that the stroke was thickened.
  expect(width).toBeGreaterThan(5);
});

test("borrows missing letters from the nearest block with the same lettering", () => {
  const own = lettersOf(["HOLE"]);
  const block = (id: string, distance: number, texts: string[], options?: Parameters<typeof writtenWords>[1]) => {
    const { pixels, words } = writtenWords(texts, options);
    return { id, pixels, words, scale: 4, distance, isOnSameLine: false };
  };
  // The order is deliberately not that of distance. "large" is nearer than "far" but 50 high
  // against 40, thus 25 percent off, and HELLO has none of the missing A, T and !.
  const blocks = [
    block("far", 90, ["TEA"]),
    block("large", 10, ["TEA"], { height: 50, stroke: 5 }),
    block("useless", 5, ["HELLO"]),
  ];
  const borrowed = borrowSheetLetters("HEAT!", own, 4, blocks, LEVELS);
  expect(borrowed.source).toEqual(["own", "own", "far", "far", "face"]);
  expect(borrowed.searched).toBe(2);
  expect([...borrowed.skipped]).toEqual([["large", "height 25 percent off"]]);
  expect(borrowed.letters.get("T")!.unit).toBeCloseTo(40, 0);

  // The picture shows WAXY but is read as HOLT. It could lend the T, yet its H, O and L look
  // nothing like those of HOLE.
  const otherFace = { ...block("other", 1, ["WAXY"]), words: [{ ...block("", 1, ["WAXY"]).words[0]!, text: "HOLT" }] };
  expect([...borrowSheetLetters("HOT", own, 4, [otherFace], LEVELS).skipped]).toEqual([
    ["other", "different lettering"],
  ]);

  // Without A and T nothing is left to look for, so no block is searched and both fall to the
  // typeface.
  const none = borrowSheetLetters("HEAT", own, 4, blocks, LEVELS, { exclude: new Set("AT") });
  expect([none.searched, none.source]).toEqual([0, ["own", "own", "face", "face"]]);
  let clock = 0;
  // Each look at the clock moves it on by 300, so time runs out without any real waiting.
  const late = borrowSheetLetters("HEAT", own, 4, blocks, LEVELS, { now: () => (clock += 300) });
  expect(late.skipped.get("useless")).toBe("time cap");
});

test.each([
  [{ cap: 40, x: null, stroke: 4 }, { cap: null, x: 20, stroke: 4 }, "no height to compare"],
  [{ cap: 40, x: null, stroke: 4 }, { cap: 40, x: null, stroke: 5 }, "stroke 25 percent off"],
  [{ cap: 40, x: 30, stroke: 4 }, { cap: null, x: 33, stroke: 4 }, ""],
])("%j against %j: %s", (own, other, why) => {
  // Heights are compared only where both sides have the same kind: capitals against x-height can't
  // be judged, while 30 against 33 passes.
  expect(compareLettering(own, 4, other, 4)).toMatchObject({ ok: why === "", why });
});

test("tells hollow letters from solid ones", () => {
  const solid = writtenWords(["HILT"], { height: 60, stroke: 12 });
  const { width, height } = solid.pixels;
  const isInk = (x: number, y: number) => solid.pixels.data[4 * (y * width + x)]! < 128;
  const outlined = paintedPicture(width, height, (x, y) => {
    // A pixel is inside if ink also lies 2 pixels away on all sides. A stroke of 12 thus keeps a
    // rim of 2 on either side and loses the 8 between.
    const isInside = [-2, 0, 2].every((dx) => [-2, 0, 2].every((dy) => isInk(x + dx, y + dy)));
    return isInk(x, y) && !isInside ? 0 : 255;
  });
  expect(hollowLettering(solid.pixels, solid.words, 128, null)).toMatchObject({ share: 0, letters: 4 });
  expect(hollowLettering(outlined, solid.words, 128, null)).toMatchObject({ share: 1, hollow: 4 });
});

test("finds the traced letters that were read as others", () => {
  // Marks round the word are ignored and letters compared by place, so o stands against a. "Wal"
  // has another length and can't be lined up; in "Mall" the wrong letter is W, which wasn't
  // traced.
  expect(misreadLetters("Wall", "'Woll.", "al")).toEqual(["a"]);
  expect(misreadLetters("Wall", "Wal", "al")).toEqual([]);
  expect(misreadLetters("Wall", "Mall", "al")).toEqual([]);
});

test.each([
  ["0", false],
  ["1", true],
  [null, true],
])("the setting %j leaves traced letters on: %s", (value, isOn) => {
  // A setting that was never stored reads as null and counts as on.
  expect(tracedLettersEnabled(() => value)).toBe(isOn);
});
