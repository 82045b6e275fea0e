/*
 * Checks scale texts, PDF measure dictionaries, drawing scales, length texts and the registry.
 * Most tables pair an input with the result it must give, and null marks input that must be
 * refused. Values that pass through feet, points or rounded factors are compared with toBeCloseTo,
 * since exact equality would fail on floating-point error. The two scales declared first are
 * shared by many tests, so no test should change them.
 */
import { describe, expect, test, vi } from "vitest";
import { calibratedScale, customScale, imperialScalePresets, metresPerPoint } from "./drawingScale";
import { type DrawingUnit, formatFeetInchesFromMetres, parseLengthText } from "./lengthText";
import { fromPdfMeasure, toPdfMeasure } from "./pdfMeasure";
import { type MeasureSettings, makeScale, type Scale, scaleKey, withUserUnit, worldPerPoint } from "./scale";
import { ScaleRegistry } from "./scaleRegistry";
import { parseScaleText, scaleText } from "./scaleText";

const oneToHundred = makeScale(1, "mm", 100, "mm");
const quarterInch = makeScale(0.25, "in", 1, "ft-in");

describe("scale texts", () => {
  // The rows reach different branches: 1.5 in is 96 sixty-fourths and becomes 1 1/2", while 0.3 in
  // is 19.2 of them and stays decimal. The last row lies just under two feet and must carry into
  // the next foot.
  test.each<[scale: Scale, text: string]>([
    [oneToHundred, "1 mm = 100 mm"],
    [quarterInch, `1/4" = 1'-0"`],
    [makeScale(1, "in", 1, "ft-in"), `1" = 1'-0"`],
    [makeScale(1, "in", 10, "ft"), "1 in = 10 ft"],
    [makeScale(1.5, "in", 10, "ft"), `1 1/2" = 10 ft`],
    [makeScale(0.3, "in", 1, "ft-in"), `0.3 in = 1'-0"`],
    [makeScale(1, "in", 100.3, "ft-in"), `1" = 100'-3.6"`],
    [makeScale(1, "in", 2 - 1e-13, "ft-in"), `1" = 2'-0"`],
  ])("writes and reads back %o", (scale, text) => {
    expect(scaleText(scale)).toBe(text);
    const read = parseScaleText(text);
    expect(read?.page).toEqual(scale.page);
    expect(read?.world.unit).toBe(scale.world.unit);
    // The world value may differ slightly: 100'-3.6" is read as 100 + 3.6 / 12, and 2 - 1e-13
    // comes back as 2.
    expect(read?.world.value).toBeCloseTo(scale.world.value, 9);
  });

  // One separator followed by three digits is ambiguous and gives null, but the two commas of
  // 1:1,250,000 and the single decimal of 1:12.5 leave no doubt. "1 = 100" fails because without a
  // colon each side must name its unit.
  test.each([
    ["1 : 1250", makeScale(1, "mm", 1250, "mm")],
    ["1:1,250,000", makeScale(1, "mm", 1_250_000, "mm")],
    ["1:12.5", makeScale(1, "mm", 12.5, "mm")],
    ["1:2.500", null], // 2500 or two and a half
    ["1:2,500", null],
    ["1/4” = 1’-0”", quarterInch],
    ["1/4'' = 1'-0''", quarterInch],
    ["½\" = 1'", makeScale(0.5, "in", 1, "ft")],
    ["1 inch = 5 feet 6 inches", makeScale(1, "in", 5.5, "ft-in")],
    ["1 = 100", null],
    ["1 in = 0 ft", null],
    ["1 cm = 0,125 m", null], // never 125 m
    ["1 cm = 1 m = 2 m", null],
    ["1:", null],
    [100, null],
  ])("reads %s", (text, scale) => expect(parseScaleText(text)).toEqual(scale));
});

test("measures in world units per unit of user space", () => {
  const scale = makeScale(1, "in", 8, "ft");
  // An inch has 72 points, so 72 times the world length of one point is what an inch of paper
  // stands for, here 8 ft.
  expect(worldPerPoint(scale) * 72).toBeCloseTo(8, 12);
  // A user unit of 2 makes each unit of user space twice as long on paper, hence 16 ft.
  expect(worldPerPoint(scale, 2) * 72).toBeCloseTo(16, 12);
  expect(() => worldPerPoint(scale, 0)).toThrow("invalid /UserUnit: 0");
  expect(() => worldPerPoint(makeScale(0, "in", 8, "ft"))).toThrow("invalid scale");
  expect(scaleKey(scale)).toBe("in=ft:8");
  // Keys hold the units and the ratio, not the two values; the registry relies on this to put
  // equal scales into one group.
  expect(scaleKey(makeScale(2, "mm", 200, "mm"))).toBe(scaleKey(oneToHundred));
});

test("keeps a user unit only when it says something", () => {
  const settings: MeasureSettings = { scale: oneToHundred, precision: { display: "round" } };
  const doubled = withUserUnit(settings, 2);
  expect(doubled.userUnit).toBe(2);
  // toBe asks for the same object: setting the user unit it already has must not make a copy.
  expect(withUserUnit(doubled, 2)).toBe(doubled);
  // 1 is what PDF assumes without a user unit, and 0 and a text are not usable; each must take
  // away the 2 that is already there.
  for (const none of [1, 0, "2"]) expect(withUserUnit(doubled, none)).toEqual(settings);
});

describe("measure dictionaries", () => {
  test("carry scale, precision and style there and back", () => {
    const settings: MeasureSettings = {
      scale: quarterInch,
      precision: { display: "fraction", denominator: 16 },
      style: { decimalSymbol: ",", thousandsSymbol: "", unitPosition: "prefix" },
      userUnit: 2,
    };
    const measure = toPdfMeasure(settings);
    // The second factor turns what is left of a foot into inches, so it is 12 and not a factor for
    // the whole length.
    expect(measure.distance.map(({ unit, factor }) => [unit, factor])).toEqual([
      ["ft", 1],
      ["in", 12],
    ]);
    // An area takes no sixteenths: the fraction becomes one decimal place, which D with precision
    // 10 expresses.
    expect(measure.area[0]).toMatchObject({ unit: "sq ft", display: "D", precision: 10 });
    expect(fromPdfMeasure(measure, "length", 2)).toEqual(settings);
    // Without its text the scale comes from the factors: the same ratio, told for one foot.
    const { scale } = fromPdfMeasure({ ...measure, scaleText: "as shown" }, "length", 2) ?? {};
    expect(scale?.page.value).toBeCloseTo(0.25, 12);
    expect(scale?.world).toEqual({ value: 1, unit: "ft-in" });
  });

  test("without a readable scale text are read from their factors", () => {
    // The factor is metres per point: 0.0254 * 100 / 72 is about 0.0352777, a scale of 1:100.
    const axis = [{ unit: "m", factor: 0.0352777 }];
    const length = fromPdfMeasure({ axis });
    expect(length && worldPerPoint(length.scale)).toBeCloseTo(0.0352777, 12);
    const area = fromPdfMeasure({ axis, area: [{ unit: "sq. cm", factor: 10000 }] }, "area");
    // For areas the world unit follows the area format, so the same scale is told in centimetres
    // and the number per point is 100 times larger.
    expect(area?.scale.world.unit).toBe("cm");
    expect(area && worldPerPoint(area.scale)).toBeCloseTo(3.52777, 10);
  });

  // The text wins while the factor differs from it by rounding alone: 0.0353 is within 0.1 % of
  // 2.54 / 72. But 0.13 in = 1 ft means 1 / (0.13 * 72) = 0.1068 ft per point against a factor of
  // 0.1111, so the factor wins, as it does where 1,250 m stands against 1.25 m per centimetre.
  test.each([
    ["0.13 in = 1 ft", "ft", 8 / 72, 8 / 72], // an eighth of an inch, rounded by another program
    ["1 cm = 1,250 m", "m", 0.0440972, 0.0440972], // with a decimal comma
    ["1 cm = 1 m", "m", 0.0353, 2.54 / 72], // the factor is the rounded one
  ])("whose text tells %s are read by their factors when these say another scale", (text, unit, factor, expected) => {
    const read = fromPdfMeasure({ scaleText: text, axis: [{ unit, factor }], distance: [{ unit, factor: 1 }] });
    expect(read && worldPerPoint(read.scale)).toBeCloseTo(expected, 12);
  });

  test("whose text speaks of feet alone tell lengths in feet and inches where their formats do", () => {
    const [feet, inches] = ["ft", "in"].map((unit) => ({ unit, display: "F", precision: 8 }));
    const measure = { scaleText: "1 in = 4 ft", distance: [feet, inches], area: [{ unit: "sq ft" }] };
    expect(fromPdfMeasure(measure)).toMatchObject({
      scale: { page: { value: 1, unit: "in" }, world: { value: 4, unit: "ft-in" } },
      precision: { display: "fraction", denominator: 8 },
    });
    // Without the inches format the same text stays in plain feet.
    expect(fromPdfMeasure({ ...measure, distance: [feet] })?.scale.world.unit).toBe("ft");
  });

  // D takes a power of ten, so 1000 means three places, and 0.5 falls back to the default of two.
  // F takes a denominator, but plain feet are not shown in fractions and get one decimal place.
  test.each([
    ["D", 1000, { display: "decimal", places: 3 }],
    ["D", 0.5, { display: "decimal", places: 2 }],
    ["F", 12, { display: "decimal", places: 1 }],
    ["T", 1, { display: "truncate" }],
  ])("with display %s and precision %d", (display, precision, expected) => {
    const measure = { scaleText: "1 in = 10 ft", distance: [{ unit: "ft", display, precision }] };
    expect(fromPdfMeasure(measure)?.precision).toEqual(expected);
  });

  // Wrong types count as unusable too: a text in place of the axis array, or null among the
  // formats, must give null and not throw.
  test.each([[null], [{}], [{ axis: [{ unit: "m", factor: 0 }] }], [{ axis: "m", distance: [null] }]])(
    "that say nothing usable are refused: %o",
    (measure) => expect(fromPdfMeasure(measure)).toBeNull(),
  );
});

test("drawing scales name themselves", () => {
  expect(imperialScalePresets.map((scale) => scale.label)).toEqual(
    expect.arrayContaining([`3/32" = 1'-0"`, `1 1/2" = 1'-0"`, `1" = 40'`]),
  );
  // The label shortens the number to 33.3333.
  expect(customScale(1, "mm", 33.3333333, "mm").label).toBe("1:33.3333");
  expect(customScale(2, "cm", 1.5, "m").label).toBe("2 cm = 1.5 m");
  // 72 points are one inch of paper, and 2.54 m / 0.0254 m = 100.
  const metric = calibratedScale(72, 2.54, "metric");
  expect(metric?.label).toBe("1:100 (calibrated)");
  expect(metric && metresPerPoint(metric) * 72).toBeCloseTo(2.54, 12);
  // 144 points are two inches and 6.096 m are 20 ft, so one inch stands for 10 ft.
  expect(calibratedScale(144, 6.096, "imperial")).toMatchObject({
    worldUnit: "ft",
    label: `1" = 10'-0" (calibrated)`,
  });
  expect(calibratedScale(0, 1, "metric")).toBeNull();
});

// The bare unit counts where the text names none: "2." with ft is 2 * 0.3048 = 0.6096 m. 3 ft 4
// 1/2 in is 40.5 inches, times 0.0254 gives 1.0287 m.
test.each<[text: string, bareUnit: DrawingUnit, metres: number | null]>([
  [`10'-6"`, "m", 3.2004],
  ["10’ 6 1/2”", "m", 3.2131],
  ["3 ft 4 1/2 in", "m", 1.0287],
  ["3 ft. 4 in.", "m", 1.016],
  ["12 mm.", "m", 0.012],
  ["3´ 4´´", "m", 1.016],
  ["3' 4''", "m", 1.016],
  ["10'-", "m", 3.048],
  ["2.5", "m", 2.5],
  ["2.", "ft", 0.6096],
  ["1,250 mm", "m", 1.25],
  ["12,345,678.5 mm", "m", 12345.6785],
  ["3/4 in", "m", 0.01905],
  ["1,25", "m", null], // a comma that parts no thousands is refused, never dropped
  ["1,25 m", "mm", null],
  ["0,125 m", "m", null],
  ["1.234,567", "m", null],
  ["10,5' 6\"", "m", null],
  ["-2 m", "m", null],
  ["0", "m", null],
  ["5 ells", "m", null],
  ["", "m", null],
])("reads the length %s", (text, bareUnit, metres) => {
  const read = parseLengthText(text, bareUnit);
  if (metres === null) expect(read).toBeNull();
  else expect(read).toBeCloseTo(metres, 9);
});

test("writes metres as feet and inches", () => {
  expect(formatFeetInchesFromMetres(1.0287)).toBe(`3'-4 1/2"`);
  // The minus stands before the feet even when these are zero; -0.0127 m is minus half an inch.
  expect(formatFeetInchesFromMetres(-0.0127)).toBe(`-0'-1/2"`);
  // An infinite length gives an empty text here, whereas formatLength throws.
  expect(formatFeetInchesFromMetres(Number.POSITIVE_INFINITY)).toBe("");
});

describe("ScaleRegistry", () => {
  test("groups users by scale and announces each batch once", () => {
    const registry = new ScaleRegistry();
    const changed = vi.fn();
    registry.events.on("scales-changed", changed);
    registry.setMany([
      ["a", oneToHundred],
      ["b", makeScale(2, "mm", 200, "mm")],
      ["c", quarterInch],
    ]);
    expect(changed).toHaveBeenCalledTimes(1);
    expect(registry.groups().map((group) => group.users)).toEqual([["a", "b"], ["c"]]);
    registry.set("a", makeScale(4, "mm", 400, "mm"));
    // 4 mm = 400 mm has the key that "a" already holds, so no second event may come.
    expect(changed).toHaveBeenCalledTimes(1);
    registry.setMany([
      ["a", null],
      ["b", quarterInch],
    ]);
    // Both users leave the first group, which vanishes; "b" stands after "c", who was in the other
    // group before.
    expect(registry.groups()).toEqual([{ key: scaleKey(quarterInch), scale: quarterInch, users: ["c", "b"] }]);
    expect(registry.defaultScale()).toEqual(quarterInch);
    registry.clear();
    registry.clear();
    // Two batches and the first clear make three events; the second clear finds no groups and
    // stays silent.
    expect(changed).toHaveBeenCalledTimes(3);
    expect(registry.defaultScale()).toBeNull();
  });
});
