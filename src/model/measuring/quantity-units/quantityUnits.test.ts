/*
 * Checks the helpers behind measuring units: parsing typed numbers, volumes from a length with
 * width and depth, grouping of units, the label units of the tools, scale ratios and the texts of
 * the markup list. The tests share no state and call the helpers directly. Many gather several
 * results into one array, so the order of the expected values has to match the order of the calls.
 */
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { describe, expect, test } from "vitest";
import { colourName } from "./colourNames";
import { chosenLabelUnits } from "./labelUnits";
import { sameFields } from "./measureTools";
import { areaDetailText, riseText, valueText, volumeDetailText } from "./quantityTexts";
import { distinctRatios, ratioText, scaleChoices, scaleRatioText } from "./scaleRatios";
import {
  countAngle,
  countLengthEach,
  countSizeFactor,
  parseWidthOrDepth,
  positiveNumber,
  risesInMetres,
  sizeAsDecimals,
} from "./typedNumbers";
import { groupKey, unitGroupKey, unitRatio } from "./unitRules";
import { convertVolume, volumeDetail, volumeFromMeasure, widthAndDepthOf } from "./volumes";

describe("typed numbers", () => {
  // The second column holds the parsed value when the text is accepted, else the reason for
  // refusing it. Zero and empty text are accepted and mean no width or depth, which is null.
  test.each([
    ["1,200", 1200],
    [" .5 ", 0.5],
    ["0", null],
    ["", null],
    ["0,25", "Decimals take a point"], // dropping the comma would make it 25
    ["0,125", "Decimals take a point"], // no thousands either
    ["1e3", "Enter a number, 0 or more"],
    ["-1", "A width or depth cannot be negative"],
    ["100000.5", "That is too large"],
  ])("a width or depth of '%s'", (text, result) => {
    const typed = parseWidthOrDepth(text);
    expect(typed.ok ? typed.value : typed.reason).toBe(result);
  });

  test("a depth in inches is exact enough for a parking lot", () => {
    const lot = 60_000;
    // Four inches are a third of a foot, so 60,000 sq ft should give 20,000 cu ft. The area
    // magnifies any rounding in the decimal text: to pass, it must lie within about 0.00000001 of
    // a third.
    expect(lot * Number(sizeAsDecimals('4"', "ft"))).toBeCloseTo(20_000, 3);
  });

  test("rises, counts and sizes", () => {
    // `true` marks the input as feet: 1 ft is 0.3048 m and −2 ft is −0.6096 m. Semicolons, commas
    // and spaces all separate rises.
    expect(risesInMetres("1; 0,-2", true)).toEqual([0.3048, 0, -0.6096]);
    // Null comes back for rises that are all zero, for a part that is no number and for a list of
    // 257.
    expect([risesInMetres("0 0", false), risesInMetres("1 x", false), risesInMetres("1 ".repeat(257), false)]).toEqual([
      null,
      null,
      null,
    ]);
    expect(["1,250.5", "0", "-1", "1,5"].map(positiveNumber)).toEqual([1250.5, null, null, null]);
    expect(countLengthEach("1,200")).toEqual({ ok: true, value: 1200 });
    // For a count's length a comma may be a decimal sign: "2,5" is 2.5, although "1,200" is 1200.
    // A tiny length is accepted as null, whereas one above a million is refused.
    expect(["2,5", "0.0000001", "1000001"].map(countLengthEach)).toMatchObject([
      { ok: true, value: 2.5 },
      { ok: true, value: null },
      { ok: false },
    ]);
    // Empty text means no turn, and "-0" must come back as plain 0, since `toEqual` tells the two
    // zeros apart.
    expect(["-12,5", "", "-0", "x"].map(countAngle)).toEqual([-12.5, 0, 0, null]);
    expect(["8", "1", "0.2"].map(countSizeFactor)).toMatchObject([{ value: 8 }, { value: null }, { ok: false }]);
  });
});

test("a width and a depth make a length a volume", () => {
  // 10 × 0.2 × 0.5 = 1. Without a depth or a finite length there is no volume, but the sizes that
  // are known remain.
  expect(volumeDetail(10, "m", 0.2, 0.5)).toEqual({ unit: "m", width: 0.2, depth: 0.5, volume: 1 });
  expect(volumeDetail(10, "m", 0.2, null)).toEqual({ unit: "m", width: 0.2 });
  expect(volumeDetail(Number.NaN, "m", 0.2, 0.5)).toEqual({ unit: "m", width: 0.2, depth: 0.5 });
  expect(volumeDetail(10, "m", null, null)).toBeNull();
  // Width and depth are passed in metres, whatever the unit of the length: 0.3048 m is 1 ft. The 9
  // yd are 27 ft, so the volume is 27 cu ft, or 1 cu yd.
  const yards = volumeFromMeasure(9, "yd", 0.3048, 0.3048, true, "cu yd");
  expect(yards).toMatchObject({ unit: "ft", width: 1, volumeUnit: "cu yd" });
  expect(volumeDetailText(yards)).toBe("Width 1.0 ft, depth 1.0 ft, 1.0 cu yd");
  expect(convertVolume(27, "cu ft", "cu yd")).toBe(1);
  // A stored width of 100,001 is too large and reads as null, without affecting the depth beside
  // it.
  const data = { "quorvel.width": 100_001, "quorvel.thickDepth": 0.3 };
  expect(widthAndDepthOf({ data })).toEqual({ width: null, depth: 0.3 });
});

test("quantities are added up when their units convert", () => {
  // Units that convert into one another share a key that starts with "~", however they are
  // spelled. Others get "=" and their trimmed, lower-case text, so "ea" adds up just with "ea".
  expect(["Sq. FT", "square m", "acre"].map(unitGroupKey)).toEqual(["~Area", "~Area", "~Area"]);
  expect([unitGroupKey("cu yd"), unitGroupKey("km"), unitGroupKey(" Ea ")]).toEqual(["~Volume", "~Length", "=ea"]);
  // The ratio is null between a length and an area. Cubic yards to cubic feet is compared loosely
  // because of floating-point rounding.
  expect([unitRatio("ft", "m"), unitRatio("cu yd", "cu ft"), unitRatio("m", "sq m"), unitRatio("ea", "ea")]).toEqual([
    0.3048,
    expect.closeTo(27, 9),
    null,
    1,
  ]);
  // The "e" and its combining accent are joined into one character, so both ways of writing "é"
  // fall into one group.
  expect(groupKey("  Cafe\u0301\n Wall ")).toBe("café wall");
});

test("label units follow the scale until the user chooses", () => {
  const chosen = (unitsChosen: boolean) => ({ units: "both", unitsChosen }) as const;
  expect([
    chosenLabelUnits(chosen(true), "in"),
    chosenLabelUnits(chosen(false), "in"),
    chosenLabelUnits(chosen(false), "mm"),
  ]).toEqual(["both", "ft", "metric"]);
  // Without a scale there is nothing to follow, so the given units stand even though they were not
  // chosen.
  expect(chosenLabelUnits(chosen(false))).toBe("both");
});

describe("scales as ratios", () => {
  // Ratios are rounded to two places unless that would mislead: 100.004 keeps its digits beside
  // 100, which would read the same, and 0.002 keeps them because it would round to 0.
  test.each([
    [100, [100.004], "1:100"],
    [100.004, [100], "1:100.004"],
    [100.004, [], "1:100"],
    [2.5, [], "1:2.5"],
    [1 / 3, [], "1:0.33"],
    [0.002, [], "1:0.002"],
  ])("%f beside %j", (ratio, others, text) => expect(ratioText(ratio, others)).toBe(text));

  test("and the choices of a scale menu", () => {
    const fifty = customScale(1, "mm", 50, "mm");
    expect(scaleRatioText({ ...fifty, worldUnit: "m", label: "x (calibrated)" })).toBe("x");
    expect([scaleRatioText(fifty), scaleRatioText(null)]).toEqual(["1:50", "No scale"]);
    // Of the three scales just one remains in `used`, and its ratio is then left out of the
    // presets so that the menu does not offer 1:50 twice.
    const { used, presets } = scaleChoices(null, [fifty, { ...fifty, source: "preset" }, { ...fifty, pageValue: 0 }]);
    expect(used).toEqual([fifty]);
    expect(presets.map(({ label }) => label)).not.toContain("1:50");
    // Ratios that differ by a rounding error count as one, and zero and NaN are dropped.
    expect(distinctRatios([100, 100 + 1e-8, 0, Number.NaN, 50])).toEqual([100, 50]);
  });
});

test("the texts of the markup list", () => {
  const rise = { run: 10, total: -1.5, segments: [-1, -0.5] };
  expect(riseText({ unit: "m", rise })).toBe("Run 10.0 m, drop 1.5 m (-1.0, -0.5)");
  expect(areaDetailText({ area: { total: 6, each: 2, unit: "m" } })).toBe("6.0 m2 (2.0 m2 each)");
  expect(areaDetailText({ area: { total: 6.125, unit: "ha" } })).toBe("6.13 ha");
  expect([valueText(1234.5, "m", "length"), valueText(3, "ea", "count"), valueText(90, "deg", "angle")]).toEqual([
    "1,234.5 m",
    "3 ea",
    "",
  ]);
  // The first two have equal channels, so brightness decides: 119 is grey and 16 is black.
  // "0f67e0" is read as a colour without its "#", while "teal" is no hex colour and is returned
  // unchanged.
  expect(["#777777", "#101010", "#d0312d", "0f67e0", "teal"].map(colourName)).toEqual([
    "Grey",
    "Black",
    "Red",
    "Blue",
    "teal",
  ]);
  // An undefined member equals a missing one, and the order of the members does not matter.
  expect([sameFields({ a: 1, b: undefined }, { a: 1 }), sameFields({ b: 2, a: 1 }, { a: 1, b: 2 })]).toEqual([
    true,
    true,
  ]);
  expect(sameFields({ a: 1 }, { a: 2 })).toBe(false);
});
