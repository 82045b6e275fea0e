/*
 * Checks the helpers for measuring: rows of details, typed lengths and angles, precisions, the
 * scale menu and places on a page. Nearly all of it is plain input and expected output, with one
 * sample measurement that tests vary by spreading changes over it. The last test differs: it works
 * on the shared app store through a fake engine, and its steps build on one another.
 */
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { customScale, imperialScalePresets } from "@quorvel/measure/scales/drawingScale";
import { expect, test } from "vitest";
import { angleBetween, type DetailInput, detailFieldsFor, detailFieldText, parseAngle } from "./detailFields";
import { choosePageScale, chooseUnits } from "./measuringChoices";
import { rayPointInRect, squareInBounds } from "./placesInBounds";
import { calibrationPrecisionChange, precisionLabel, precisionOptions } from "./precisionOptions";
import { scaleDeletedText, scaleDeletionNote, scaleMenuItems } from "./scaleMenu";
import { knownLengthScale, thousandsText, unitInText, unreadLengthText, unusualScaleText } from "./typedLengths";

/**
 * Ten points at 0.5 metres per point make 5 metres. `formatLength` doesn't round here, so a
 * computed "5 m" can be told from the given `valueText`, "5.00 m".
 */
const input: DetailInput = {
  ...{
    icon: "length",
    scaleText: "1:100",
    precision: 2,
    metresPerPoint: 0.5,
    valueText: "5.00 m",
    valueLabel: "Length",
  },
  ...{ editable: true, drafting: false, formatLength: (metres: number) => `${metres} m` },
  shape: { kind: "distance", start: { x: 0, y: 0 }, end: { x: 0, y: -10 } },
};

test("each kind of measurement shows its own rows", () => {
  const rows = (change: Partial<DetailInput>) => detailFieldsFor({ ...input, ...change }).map(({ text }) => text);
  expect(rows({})).toEqual(["1:100", "0.01", "5.00 m", "270.00°", "0 m", "5 m"]);
  // The line falls just short of level, at about 359.9994 degrees. Rounded to two decimals that is
  // 360, which has to read as 0.00°.
  const level = { kind: "distance", start: { x: 0, y: 0 }, end: { x: 1000, y: -0.01 } } as const;
  expect(rows({ shape: level })[3]).toBe("0.00°");
  expect(rows({ icon: "area" })).toEqual(["1:100", "0.01", "5.00 m"]);
  // Without a scale the lengths turn into "-", yet the angle is still there.
  expect(rows({ metresPerPoint: 0, scaleText: "", valueText: "" })).toEqual(["None", "0.01", "-", "270.00°", "-", "-"]);
  expect(rows({ icon: "count", shape: { kind: "count", count: 7 } })).toEqual(["7"]);
  // The points are (0, 0), (1, 0) and (1, 1), a right angle at the middle one.
  const ends = [0, 1, 1].map((x, index) => ({ x, y: index === 2 ? 1 : 0 }));
  expect(rows({ icon: "polylength", shape: { kind: "path", points: ends } }).at(-1)).toBe("90.00°");
  expect(detailFieldsFor({ ...input, editable: false }).some(({ edit }) => edit)).toBe(false);
});

test("a row that is typed into begins with a plain number", () => {
  // The first two rows, scale and precision, are skipped.
  const [, , length, angle] = detailFieldsFor(input);
  expect(detailFieldText(length, "metric", 2)).toBe("5.00");
  expect(detailFieldText(length, "metric", 2, "mm")).toBe("5000.00");
  // Imperial with no unit given hands back the row's text as it is, even with metres in it.
  expect(detailFieldText(length, "imperial", 16)).toBe("5.00 m");
  expect(detailFieldText({ ...length, text: '6 1/2"' }, "imperial", 16, "in")).toBe("6 1/2");
  // An angle has two decimals whatever the precision, here 5.
  expect(detailFieldText(angle, "metric", 5)).toBe("270.00");
});

// "1e3" is refused although `Number` could read it.
test.each([
  ["-90deg", 270],
  ["12.5 deg", 12.5],
  [".5", 0.5],
  ["45°", 45],
  ["abc", null],
  ["1e3", null],
])("the angle %j is %j", (typed, degrees) => expect(parseAngle(typed)).toBe(degrees));

// Where feet and inches stand together, feet are expected. Full stops after a unit do no harm, and
// a bare number or "pt" gives null.
test.each([
  [`12' 6 1/2"`, "ft"],
  ['6 1/2"', "in"],
  ["3 metres", "m"],
  ["3 millimetres", "mm"],
  ["3 centimeters", "cm"],
  ["3 kilometres", "km"],
  ["250mm", "mm"],
  ["2 km", "km"],
  ["6 in.", "in"],
  ["6 1/2 in.", "in"],
  ["6 ft. 3 in.", "ft"],
  ["3 yds.", "yd"],
  ["12 mm.", "mm"],
  ["3", null],
  ["3.", null],
  ["3 pt", null],
])("%j is in %j", (typed, unit) => expect(unitInText(typed)).toBe(unit));

// "50.000" may mean 50 or 50000, so the answer asks for another way of typing it instead of
// choosing.
test.each([
  ["12,5", "Decimals take a point: 12.5"],
  ["1.500,25 mm", "Decimals take a point: 1500.25 mm"],
  ["50.000", "Type 50000 without a point, or with other decimals."],
  ["1/50", "Type a scale as 1:50"],
  ["5 kg", `Type a length above 0, such as 5 m or 12' 6".`],
])("people are told what is wrong with %j", (typed, text) => expect(unreadLengthText(typed)).toBe(text));

test("whoever may have typed a decimal comma is told that it parts thousands", () => {
  const told = (typed: string) => thousandsText(typed, unitInText(typed) ?? "m");
  expect(told("1,234")).toBe("This is 1234 m. Decimals take a point: 1.234");
  // The five texts that must bring no remark: one in millimetres, one with two groups of
  // thousands, one that already has a decimal point, one without a comma, and one whose comma
  // can't part thousands.
  expect(["1,234 mm", "1,234,567", "1,234.5", "1234", "12,5"].map(told)).toEqual(Array(5).fill(null));
});

test("millimetres that were taken for metres make a scale that is asked about", () => {
  const scaleOf = (typed: string) => knownLengthScale(typed, "m", 300).scale!;
  // The drawn length stays at 300 while the typed one grows a thousandfold; just the second scale
  // should raise the question.
  expect([scaleOf("5"), scaleOf("5000")].map((scale) => unusualScaleText(scale) === null)).toEqual([true, false]);
});

test("a length that is known gives the scale", () => {
  const known = knownLengthScale("10 ft.", "m", 72);
  // The typed unit wins over the "m" passed in: 10 feet are 10 × 0.3048 = 3.048 metres.
  expect([known.unit, known.metres?.toFixed(3), known.scale?.worldUnit]).toEqual(["ft", "3.048", "ft"]);
  expect(knownLengthScale("", "m", 72).scale).toBeNull();
});

test("precisions are told and offered by the units", () => {
  // One number serves for two kinds of precision: 3 stands for three decimals, 16 for sixteenths.
  expect([3, 0, 16, 0.01].map(precisionLabel)).toEqual(["0.001", "1", "1/16", "0.01"]);
  // The precision in use is 2, decimals among imperial fractions, and is still offered, at the
  // end.
  expect(precisionOptions("imperial", 2).at(-1)).toEqual({ value: 2, label: "0.01" });
  expect(calibrationPrecisionChange(true, "ft", { units: "metric", precision: 2 })).toEqual({
    ...{ units: "imperial", precision: 8 },
  });
  expect(calibrationPrecisionChange(true, "m", { units: "metric", precision: 2 })).toBeNull();
  expect(calibrationPrecisionChange(false, "in", { units: "in", precision: 16 })).toEqual({
    units: "in",
    precision: 0.1,
  });
});

test("the menu of scales begins with the current one where the list lacks it", () => {
  const scales = [{ key: "a", text: "1:50" }];
  const labels = (key: string | null, text = "") => scaleMenuItems(key, text, scales).options.map(({ label }) => label);
  expect(labels(null)).toEqual(["None", "1:50", "Add scale", "Calibrate"]);
  // The key "b" isn't in the list, so its own text leads the menu, and "Delete scale" appears
  // because a scale is set.
  expect(labels("b", "1:20")).toEqual(["1:20", "1:50", "Add scale", "Calibrate", "Delete scale"]);
  expect(scaleMenuItems("a", "", scales).selected).toBe("scale:0");
});

test("what goes with a scale is told", () => {
  expect(scaleDeletionNote([2], 1, [])).toBe("On page 2. Its measurement is deleted too.");
  expect(scaleDeletionNote([1, 2], 1, ["A"])).toBe("On pages 1, 2. Its measurement and viewport A are deleted too.");
  expect(scaleDeletionNote([], 0, ["A", "B"])).toBe("Viewports A, B are deleted too.");
  // Measurements are passed first and viewports second, the reverse of their order in the
  // sentence.
  expect([scaleDeletedText(0, 0), scaleDeletedText(2, 1)]).toEqual([
    "Scale deleted.",
    "Scale deleted with 1 viewport and 2 measurements.",
  ]);
});

test("typed places stay on the page", () => {
  const page = { x1: 0, y1: 0, x2: 100, y2: 50 };
  const start = { x: 50, y: 25 };
  // The ray would run to x = 1050 and is stopped at the page's edge, x = 100.
  expect(rayPointInRect(start, 1000, 0, page)).toEqual({ x: 100, y: 25 });
  expect(rayPointInRect(start, 10, 90, page)).toEqual({ x: 50, y: 35 });
  // A start that is really outside the page comes back unmoved, whereas the next one is off by
  // mere rounding and counts as on the edge.
  expect(rayPointInRect({ x: -1, y: 0 }, 10, 0, page)).toEqual({ x: -1, y: 0 });
  expect(rayPointInRect({ x: -1e-12, y: 25 }, 10, 0, page)).toEqual({ x: 10, y: 25 });
  // The centre (90, 25) is kept and the size gives way: the right edge is 10 away, so the side
  // becomes 20 instead of 40.
  expect(squareInBounds({ x1: 80, y1: 20, x2: 100, y2: 30 }, 40, page)).toEqual({ x1: 80, y1: 15, x2: 100, y2: 35 });
  expect([angleBetween(start, start), angleBetween(start, { x: 50, y: 0 })]).toEqual([0, 270]);
});

test("the precision follows the units and the scale", () => {
  // The fake engine has to be in place first, since `choosePageScale` goes through `callEngine`.
  setCurrentAdapter(fakeAdapter());
  chooseUnits("imperial");
  expect(appStore.get().measure).toEqual({ units: "imperial", precision: 8, unitsChosen: true });
  choosePageScale(1, imperialScalePresets[0]);
  expect(appStore.get().measure.precision).toBe(8);
  // Back to metric before the millimetre scale, because the precision that fits a scale depends on
  // the units chosen by then.
  chooseUnits("metric");
  choosePageScale(1, customScale(1, "mm", 50, "mm"));
  expect(appStore.get().measure.precision).toBe(1);
});
