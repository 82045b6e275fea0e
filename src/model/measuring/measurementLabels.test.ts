/*
 * Checks how a measured quantity becomes label text and how a choice of units or precision is
 * stored on markups and read back. Pure conversions come first: quantity to text, choice to
 * precision record, stored data to choice. Labels built from take-off data follow, on markups that
 * `measured` or `createAnnotation` makes, and then relabelling across pages and the measure
 * written into files. Most scales come from `settings`, where one inch of page, 72 points, stands
 * for `worldValue` units, so expected sizes can be worked out from the coordinates.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { derivedLabel } from "@quorvel/annotations/model/quantities/derivedLabel";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import type { LengthUnit } from "@quorvel/measure/units/units";
import { describe, expect, test } from "vitest";
import {
  derivedLabelText,
  labelMeasureRecord,
  labelMeasureSettings,
  labelPrecisionOf,
  labelUnitsOf,
  markupsWithLabelUnits,
  markupsWithPrecision,
  precisionRecord,
  quantityText,
  quantityUnitOf,
} from "./measurementLabels";
import { parseToolScaleText } from "./toolScaleText";

const decimal = (places: number) => ({ display: "decimal", places }) as const;
/**
 * A world in millimetres gets a page side of 1 mm, any other world 1 in. `settings(1, "m")`
 * therefore means that 72 points are 1 m.
 */
const settings = (worldValue: number, worldUnit: LengthUnit, places = 2): MeasureSettings => {
  return { scale: makeScale(1, worldUnit === "mm" ? "mm" : "in", worldValue, worldUnit), precision: decimal(places) };
};

// Feet-and-inches labels take fractions: 10.03125 ft is 10 ft and 0.375 in, so precision 3, a
// count of decimal places, is replaced by sixteenths and gives ⅜, while the decimal step 0.1 is
// kept and gives 0.4. With "both", the system of the measured unit comes first. Hectares apply to
// areas alone, so the length in the last row falls back to metres.
test.each([
  [3.048, "length", "m", "metric", 2, "3.05 m"],
  [3.048, "length", "m", "both", 2, "3.05 m (10'-0\")"],
  [10.5, "length", "ft", "both", 1, "10'-6\" (3.2 m)"],
  [10.03125, "length", "ft", "imperial", 3, "10'-⅜\""],
  [10.03125, "length", "ft", "imperial", 0.1, "10'-0.4\""],
  [100.1234, "area", "ft", "imperial", 3, "100.123 sq ft"],
  [1.5, "length", "ft", "in", 16, '18"'],
  [20_000, "area", "m", "ha", 2, "2.0 ha"],
  [20_000, "length", "m", "ha", 2, "20,000.0 m"],
] as const)("%f (%s in %s) in units %s at %f", (value, quantity, unit, choice, precision, text) => {
  expect(quantityText({ value, quantity, unit }, choice, precision)).toBe(text);
});

// Fractions need inches or feet and inches: 16 becomes a denominator for "ft-in", but for metres
// it is no count of places and ends as 2. A step of 0.0001 means 4 places, and 7 is held to 6.
test("precisions by unit", () => {
  expect([
    precisionRecord(16, "m"),
    precisionRecord(16, "ft-in"),
    precisionRecord(0.0001, "in"),
    precisionRecord(7, "m"),
  ]).toEqual([decimal(2), { display: "fraction", denominator: 16 }, decimal(4), decimal(6)]);
});

test("units and precision read back from a markup, else from its scale", () => {
  // "x" is no label unit, so the yards of the scale decide. "ft-in" is not among the single units
  // and becomes "imperial".
  expect([
    labelUnitsOf("acre"),
    labelUnitsOf("x", settings(1, "yd")),
    labelUnitsOf(null, settings(1, "ft-in")),
  ]).toEqual(["acre", "yd", "imperial"]);
  expect([labelUnitsOf(null), labelUnitsOf(null, settings(1, "m"))]).toEqual(["both", "metric"]);
  const read = (stored: unknown, measure?: MeasureSettings) => labelPrecisionOf(stored, measure);
  // 7 is not a choice on offer, so the 3 places of the settings count. On a scale in inches, 2
  // places come back as the step 0.01, but 5 places have no matching step and stay 5.
  expect([
    read(0.1),
    read(7, settings(1, "m", 3)),
    read(null, settings(1, "in", 2)),
    read(null, settings(1, "in", 5)),
  ]).toEqual([0.1, 3, 0.01, 5]);
  // A stored 2 is fitted to imperial units as sixteenths. With nothing stored and no settings the
  // answer is 2, and a display that is neither fraction nor decimal gives 0.
  expect([
    labelPrecisionOf(2, null, "imperial"),
    read(null),
    read(null, { ...settings(1, "m"), precision: { display: "round" } }),
  ]).toEqual([16, 2, 0]);
});

/**
 * 144 points are 2 in, so the circle is 2 m across at 1 in = 1 m.
 */
const box = { x1: 0, y1: 0, x2: 144, y2: 144 };
/**
 * `data` is set after `...more` so that extra data is merged with the take-off kind and does not
 * replace it.
 */
const measured = (kind: string, more: Partial<Annotation> = {}) =>
  createAnnotation("circle", {
    page: 0,
    box,
    measure: { kind: "area", settings: settings(1, "m"), label: "" },
    ...more,
    data: { "takeoff.kind": kind, ...more.data },
  } as Parameters<typeof createAnnotation<"circle">>[1]);

test("labels that take-off data decides", () => {
  expect(derivedLabelText(measured("radius"), "metric", 2)).toBe("R 1.0 m");
  expect(derivedLabelText(measured("diameter"), "both", 2)).toBe("Ø 2.0 m (6'-6¾\")");
  // The circumference is 2π × 1 m = 6.28 m; times 0.5 m and 2 m that is 6.28 cu m, the same digits
  // by coincidence of these sizes.
  const thick = { "quorvel.labelVolume": true, "quorvel.width": 0.5, "quorvel.thickDepth": 2 };
  expect(derivedLabelText(measured("closed-perimeter", { data: thick }), "metric", 2)).toBe("6.28 m, 6.28 cu m");
  expect(derivedLabelText(measured("volume"), "metric", 2)).toBeNull();
  const points = [0, 1, 1, 0].map((x, index) => ({ x: 72 * x, y: index < 2 ? 0 : 72 }));
  const measure = { kind: "area" as const, label: "", settings: settings(1, "m") };
  // The square is 1 m by 1 m and the cutout 36 points, or 0.5 m, each way: 1 − 0.25 = 0.75 sq m.
  // The label must keep both units although something is cut out.
  const data = { "takeoff.cutouts": [[0, 0, 36, 0, 36, 36, 0, 36]] };
  const room = createAnnotation("polygon", { page: 0, points, shape: "free", cloudArcs: "equal", measure, data });
  expect(derivedLabelText(room, "both", 2)).toBe("0.75 sq m (8.07 sq ft)");
});

test("volumes are told in cubic yards where yards were chosen", () => {
  // One inch is 20 ft here, so the slab is 20 × 20 × 9 = 3,600 cu ft, and divided by 27 that is
  // 133.33 cu yd. `quantityUnitOf` is handed to `derivedLabel`, and it answers "yd" for a volume
  // whose stored label units are yards.
  const volume = (units: string, worldUnit: LengthUnit) => {
    const measure = { kind: "area" as const, label: "", settings: settings(20, worldUnit) };
    const data = {
      "takeoff.kind": "volume",
      "takeoff.depth": 9,
      "takeoff.depthUnit": "ft",
      "quorvel.labelUnits": units,
    };
    const points = [0, 1, 1, 0].map((x, index) => ({ x: 72 * x, y: index < 2 ? 0 : 72 }));
    const slab = createAnnotation("polygon", { page: 0, points, shape: "free", cloudArcs: "equal", measure, data });
    return derivedLabel(slab, undefined, quantityUnitOf);
  };
  expect([volume("yd", "ft"), volume("ft", "ft"), volume("imperial", "ft-in")]).toEqual([
    "133.33 cu yd",
    "3,600.0 cu ft",
    "3,600.0 cu ft",
  ]);
});

describe("relabelling", () => {
  const here = measured("radius");
  const elsewhere = { ...measured("radius"), page: 3 };
  const otherScale = { ...elsewhere, measure: { ...here.measure!, settings: settings(7, "m") } };
  const markups = [here, elsewhere, otherScale];
  // The key matches the scale of `here` and `elsewhere`. `otherScale` lies on page 3 with 7 m to
  // the inch, so neither its page nor its key matches.
  const target = { page: 0, scaleKey: "in=m:1" };

  test("finds the markups of a page and of its scale", () => {
    const changed = markupsWithPrecision(markups, target, 3);
    expect(changed.map(({ id }) => id)).toEqual([here.id, elsewhere.id]);
    expect(changed[0]).toMatchObject({
      data: { "quorvel.precision": 3 },
      measure: { settings: { precision: decimal(3) } },
    });
    // A second run finds both the stored choice and the precision record already in place, so it
    // returns no markups.
    expect(markupsWithPrecision(changed, target, 3)).toEqual([]);
  });

  test("leaves markups alone that have the units already, unless they follow their scale", () => {
    expect(markupsWithLabelUnits(markups, target, "metric")).toEqual([]);
    // The automatic flag forces a change even though the units already read as metric. The result
    // loses the flag and holds the choice itself, so the units no longer follow the scale.
    const following = { ...here, data: { ...here.data, "quorvel.labelUnitsAuto": true } };
    const [changed] = markupsWithLabelUnits([following], target, "metric");
    expect(changed.data).toEqual({ ...here.data, "quorvel.labelUnits": "metric" });
  });
});

test("the measure written into files speaks the label units", () => {
  const sides = ({ scale: { page, world } }: MeasureSettings) => [page.value, world.value, world.unit];
  expect(sides(labelMeasureSettings(settings(500, "mm"), "cm", 2))).toEqual([1, 50, "cm"]);
  // 500 mm is 0.0005 km, which is below 1, so both sides are multiplied by 10 ** 4. The ratio
  // stays the same while the world side becomes 5.
  expect(sides(labelMeasureSettings(settings(500, "mm"), "km", 2))).toEqual([10_000, 5, "km"]);
  const { scaleText, distance } = labelMeasureRecord(settings(10, "m"), "imperial", 2);
  // 10 m is 32.808 ft: a "ft-in" value is counted in feet. The marks on the two distance units are
  // added after the PDF measure is made.
  expect(scaleText).toBe("1 in = 32.8083989501 ft-in");
  expect(distance.map(({ unit, display, precision }) => [unit, display, precision])).toEqual([
    ["ft'", "F", 16],
    ['in"', "F", 16],
  ]);
});

// The results list page value, page unit, world value and world unit; null means the text is
// refused. Metres on the page side, a zero, text padded to 65 characters and a value that is no
// string are all refused.
test.each([
  ["1:50", [1, "mm", 50, "mm"]],
  ['1/4"=1\'-0"', [0.25, "in", 1, "ft"]],
  ["1 in = 20 ft", [1, "in", 20, "ft"]],
  ["1 in = 4 ft' in\"", [1, "in", 4, "ft"]],
  ["2PT=3KM", [2, "pt", 3, "km"]],
  ["1 m = 10 m", null],
  ["0 in = 1 ft", null],
  [`1:50${" ".repeat(61)}`, null],
  [50, null],
])("the tool scale %s", (text, sides) => {
  const scale = parseToolScaleText(text);
  // `scale &&` lets a null pass through, so refused texts compare with null directly.
  expect(scale && [scale.pageValue, scale.pageUnit, scale.worldValue, scale.worldUnit]).toEqual(sides);
});
