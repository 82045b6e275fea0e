/*
 * Pins down how measurements become text, how typed text becomes numbers and units, and how
 * lengths and areas convert. Tables of input and expected result drive most cases, with `places`
 * and `over` building the two kinds of precision. Nothing is shared between cases, so they may run
 * in any order.
 */
import { describe, expect, test } from "vitest";
import { formatArea, formatLength, formatNumber } from "./format";
import { plainFractions } from "./fractionGlyphs";
import { parseNumberText, parseUnitName } from "./parse";
import { type NumberStyle, normalisePrecision, type Precision } from "./precision";
import { significantText } from "./significant";
import { convertArea, convertLength, type LengthUnit } from "./units";

const places = (count: number): Precision => ({ display: "decimal", places: count });
const over = (denominator: number): Precision => ({ display: "fraction", denominator });

describe("lengths", () => {
  // Without `fixedPlaces` trailing zeros go, but one decimal stays, and a value that rounds to
  // zero loses its minus sign: -0.004 gives "0.0 m". Feet and inches must carry: 0.99999 ft is
  // 11.99988 in, which rounds to 12 in and so reads 1'-0", not 0'-12".
  test.each<[value: number, unit: LengthUnit, precision: Precision, style: NumberStyle, text: string]>([
    [0.125, "in", over(8), { inchMarks: true }, '⅛"'],
    [0.125, "in", over(8), {}, "1/8 in"],
    [1.5, "in", over(2), { inchMarks: true }, '1½"'],
    [1.5, "in", over(2), {}, "1 1/2 in"],
    [5 / 32, "in", over(32), { inchMarks: true, unitPosition: "none" }, "⁵⁄₃₂"],
    [-0.004, "m", places(2), {}, "0.0 m"],
    [-12.5, "m", places(2), {}, "-12.5 m"],
    [1234567.891, "m", places(2), {}, "1,234,567.89 m"],
    [1234567.891, "m", places(2), { thousandsSymbol: "", decimalSymbol: "," }, "1234567,89 m"],
    [1234.5, "m", places(2), { fixedPlaces: true, unitPosition: "prefix" }, "m 1,234.50"],
    [2.7, "mm", { display: "truncate" }, {}, "2 mm"],
    [2.5, "mm", { display: "round" }, {}, "3 mm"],
    [2.25, "mm", over(16), {}, "2.3 mm"], // millimetres take no fractions
    [12.2916667, "ft-in", over(2), {}, `12'-3 1/2"`],
    [12.2916667, "ft-in", places(2), {}, `12'-3.50"`],
    [0.99999, "ft-in", over(16), {}, `1'-0"`],
    [-1234.5, "ft-in", over(16), { inchMarks: true }, `-1,234'-6"`],
    [-0.0001, "ft-in", over(16), {}, `0'-0"`],
  ])("%d %s", (value, unit, precision, style, text) => {
    expect(formatLength(value, unit, precision, style)).toBe(text);
  });

  test("refuses what has no text", () => {
    expect(() => formatLength(Number.NaN, "m")).toThrow("cannot format a non-finite measurement value: NaN");
    // The cast gets a unit past the type checker that only untyped data could bring.
    expect(() => formatLength(1, "ell" as LengthUnit)).toThrow("unknown length unit: ell");
  });
});

test("areas are never shown in fractions or in feet and inches", () => {
  expect(formatArea(12.25, "ft-in", over(16))).toBe("12.3 sq ft");
  expect(formatArea(2, "acre", places(0))).toBe("2 acre");
});

test("plain numbers round as they were typed, without grouping", () => {
  // The nearest binary number lies just below 2.675, so rounding that value itself would give
  // 2.67.
  expect(formatNumber(2.675)).toBe("2.68");
  expect(formatNumber(1234.5)).toBe("1234.5");
  // 1e308 has 309 digits, and JavaScript's own text for it would be in exponent form.
  expect(formatNumber(1e308)).toMatch(/^\d{309}\.0$/);
  expect(formatNumber(-9999.999, 2, { thousandsSymbol: " " })).toBe("-10 000.0");
});

test("converts lengths and areas", () => {
  expect(convertLength(1, "mi", "km")).toBe(1.609344);
  // A foot is 12 in, so the ratio is squared: 2 × 144 = 288.
  expect(convertArea(2, "ft-in", "in")).toBe(288);
  // An acre goes through square metres in floating point, so only closeness is asked for.
  expect(convertArea(1, "acre", "ft")).toBeCloseTo(43560, 6);
  expect(convertArea(1, "ha", "m")).toBe(10000);
});

// Places are rounded and stop at 6; unusable input falls back to 2. A fraction that the unit or
// denominator rules out becomes one decimal place.
test.each<[given: unknown, unit: LengthUnit, sound: Precision]>([
  [places(7.4), "m", places(6)],
  [places(2.4), "m", places(2)],
  [places(Number.NaN), "m", places(2)],
  [over(16), "mm", places(1)],
  [over(12), "in", places(1)],
  [over(16), "in", over(16)],
  [null, "m", places(2)],
])("makes a precision sound: %o for %s", (given, unit, sound) => {
  expect(normalisePrecision(given, unit)).toEqual(sound);
});

// "constructor" is inherited by plain objects, so a bare lookup in a table would find something.
test.each([
  ["  Feet   And Inches ", "ft-in"],
  ["IN", "in"],
  ["″", "in"],
  ["metres", "m"],
  ["", null],
  ["constructor", null],
  [12, null],
])("reads the unit %j", (name, unit) => expect(parseUnitName(name)).toBe(unit));

// A comma must have three digits behind it. Four hundred nines overflow to Infinity and 0/0 is
// NaN; both must give null.
test.each([
  ["1,250.5", 1250.5],
  [".5", 0.5],
  ["3½", 3.5],
  ["1-1/2", 1.5],
  ["1.5/2", 0.75],
  ["⁵⁄₃₂", 5 / 32],
  ["1,25", null],
  ["5.", null],
  ["-5", null],
  ["1e5", null],
  ["3/0", null],
  ["1 0/0", null],
  ["9".repeat(400), null],
  ["", null],
])("reads the number %s", (text, value) => expect(parseNumberText(text)).toBe(value));

test("spells out fractions, all of them or those beyond Latin-1", () => {
  expect(plainFractions("12½ by ⅜ and 2⁵⁄₃₂, 4 m²")).toBe("12 1/2 by 3/8 and 2 5/32, 4 m²");
  expect(plainFractions("12½ by ⅜", true)).toBe("12½ by 3/8");
});

// Twelve digits hide the binary error in 0.1 + 0.2. For 1.5e-7 six zeros go between the point and
// "15".
test.each([
  [1e21, "1000000000000000000000"],
  [1.5e-7, "0.00000015"],
  [0.1 + 0.2, "0.3"],
  [-120.5, "-120.5"],
  [0, "0"],
])("writes %d without an exponent", (value, text) => expect(significantText(value)).toBe(text));
