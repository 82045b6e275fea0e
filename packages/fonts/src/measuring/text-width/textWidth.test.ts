/*
 * Tests measuring without a browser: the choice of metrics, the built-in widths, kerning, the
 * installed measurer with its fallback, and the CSS form of a font. Most expected widths are sums
 * of table values at size 10, so they can be worked out by hand.
 */
import { afterEach, expect, test, vi } from "vitest";
import { cssFont } from "./cssFont";
import { interTable, metricsFamily } from "./families";
import type { FontSpec } from "./fontSpec";
import { setTextMeasurer, textWidth } from "./installedMeasurer";
import { kerningFace, kerningOf, kerningPair } from "./kerning";
import { standardTextWidth } from "./standardWidth";

// The measurer is module-wide state and would otherwise carry over into the next test.
afterEach(() => setTextMeasurer(null));

// "constructor" guards the lookup by name: a plain object would find an inherited property there,
// a `Map` does not.
test.each([
  [undefined, "helvetica"],
  [" , ", "helvetica"],
  ["Arial", "helvetica"],
  ["'Times New Roman'", "times"],
  ['"Open Sans", sans-serif', "open-sans"],
  ["Calibri", "carlito"],
  ["Cambria", "caladea"],
  ["Inter Variable", "inter"],
  ["Comic Sans MS, Helvetica", "other"],
  ["constructor", "other"],
])("measures %j as %s", (family, metrics) => expect(metricsFamily(family)).toBe(metrics));

// Kerned "AV" is 667 + 667 - 70 = 1264 thousandths, so 12.64 at size 10. The guessed character
// takes the 1.18 margin twice, once for the guess and once for the family. East Asian widths take
// neither margin nor bold factor: 1 + 1 + 0.5 em gives 25.
test.each<[string, string, Omit<FontSpec, "size">, number]>([
  ["kerned Helvetica", "AV", {}, 12.64],
  ["kerning across a soft hyphen", "A\u00adV", {}, 12.64],
  ["Courier by count", "a\u00adb\u{1f3d7}", { family: "Courier" }, 18],
  ["a family without metrics", "A", { family: "Papyrus" }, 6.67 * 1.18],
  ["a character without metrics in it", "\u{1f3d7}", { family: "Papyrus" }, 5.6 * 1.18 * 1.18],
  ["the standard fonts' own punctuation and signs", "–•…€™Š≤", {}, 46.78],
  ["a Vietnamese letter as the plain one, whole or in parts", "\u1ea1a\u0323", {}, 2 * 5.56],
  ["East Asian squares and half squares, whatever the font", "漢、ｱ", { family: "Papyrus", bold: true }, 25],
  ["Times bold italic", "A", { family: "Times", bold: true, italic: true }, 6.67],
  ["Carlito", "A", { family: "Calibri" }, 5.79],
  ["Arabic in its own face", "\u0628", { family: "Papyrus" }, 9.93],
  ["a non-joiner, which has no width", "\u0628\u200c", {}, 9.93],
])("measures %s", (_, text, font, width) =>
  expect(standardTextWidth(text, { ...font, size: 10 })).toBeCloseTo(width, 6),
);

test("takes Inter's widths and kerning by weight", () => {
  // Weights beyond the tables take the nearest end: 200 that of 300, and 900 that of 800. Midway,
  // 750 takes 700, hence 237.
  expect([200, 350, 400, 450, 550, 750, 900].map((weight) => interTable(weight)[0])).toEqual([
    281, 281, 281, 281, 267, 237, 219,
  ]);
  expect([549, 550].map((weight) => kerningFace({ family: "Inter", size: 9, weight }))).toEqual([
    "inter",
    "inter-bold",
  ]);
});

test("keeps every pair's own adjustment, digits and signs included", () => {
  expect(kerningPair("helvetica", "T", "-")).toBe(-140);
  // The no-break space must kern as the plain space does.
  expect(kerningPair("helvetica", "\u00a0", "T")).toBe(kerningPair("helvetica", " ", "T"));
  expect([kerningPair("inter", ".", "0"), kerningPair("inter", ".", "1"), kerningPair("inter", "7", "7")]).toEqual([
    -25, -86, 20,
  ]);
  expect(kerningPair("inter", "4", "\u00ad")).toBe(0);
  expect(kerningPair(null, "A", "V")).toBe(0);
  // One entry per UTF-16 unit: the A carries -70 across the soft hyphen, whose own entry stays 0,
  // and the last character has no successor.
  expect(kerningOf("A\u00adV.", { size: 9 })).toEqual([-70, 0, -125, 0]);
  expect(kerningOf("AV", { family: "Courier", size: 9 })).toEqual([0, 0]);
});

test("asks the installed measurer first and passes over what it cannot use", () => {
  const font = { size: 10 };
  const measurer = vi.fn(() => 42);
  setTextMeasurer(measurer);
  expect(textWidth("AV", font)).toBe(42);
  expect([textWidth("", font), textWidth("AV", { size: 0 })]).toEqual([0, 0]);
  // The empty text and the zero size return before the measurer is asked, so only the first call
  // counts.
  expect(measurer).toHaveBeenCalledTimes(1);
  const failing = () => {
    throw new Error("no canvas");
  };
  // NaN, a negative width, a throw and no measurer at all each lead to the built-in width.
  for (const useless of [() => Number.NaN, () => -1, failing, null]) {
    setTextMeasurer(useless);
    expect(textWidth("AV", font)).toBeCloseTo(12.64, 6);
  }
});

// The last case has a `weight`, which is written as a number, and a family known by name, which
// becomes a whole stack.
test.each<[FontSpec, string]>([
  [{ family: "Roboto Mono", size: 9, bold: true }, 'bold 9px "Roboto Mono"'],
  [{ family: "Inter, sans-serif", size: 9 }, "9px Inter, sans-serif"],
  [
    { family: "Cambria", size: 12, italic: true, weight: 600 },
    'italic 600 12px Cambria, Caladea, "Noto Sans Arabic", "Noto Sans JP", "Noto Sans KR", "Noto Sans SC", serif',
  ],
])("writes %j as CSS", (font, css) => expect(cssFont(font)).toBe(css));
