import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { DEFAULT_FLAGS, type MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { makeScale } from "@quorvel/measure/scales/scale";
import { beforeEach, expect, test } from "vitest";
import {
  canCarryThickness,
  setLabelVolume,
  setSlopeRise,
  setThickness,
  setWallOpenings,
  setWallOrVolumeSize,
  takeoffDetails,
} from "./takeoffInputs";
import { parseOpenings, parseRise } from "./typedInputs";

const measure = (kind: MarkupMeasure["kind"], unit: "m" | "ft" = "m"): MarkupMeasure => ({
  kind,
  label: "",
  settings: { scale: makeScale(1, "in", 10, unit), precision: { display: "decimal", places: 2 } },
});
const points = [
  { x: 0, y: 0 },
  { x: 72, y: 0 },
];
const ends = { startEnding: "None", endEnding: "None" } as const;

let store: AnnotationStore;
const dataOf = (id: string) => store.get(id)?.data;

beforeEach(() => {
  store = new AnnotationStore();
  setCurrentAdapter(fakeAdapter({ annotationStore: () => store }));
  const line = { page: 0, start: points[0]!, end: points[1]!, ...ends, leader: null, caption: null };
  const run = { page: 0, points, ...ends, measure: measure("perimeter", "ft") };
  store.add([
    createAnnotation("line", { ...line, id: "length", measure: measure("distance") }),
    createAnnotation("line", {
      ...line,
      id: "kept",
      measure: measure("distance"),
      flags: { ...DEFAULT_FLAGS, locked: true },
    }),
    createAnnotation("line", { ...line, id: "plain" }),
    createAnnotation("polyline", {
      ...run,
      id: "wall",
      data: { "takeoff.kind": "wall", "takeoff.height": 8, "takeoff.heightUnit": "ft" },
    }),
    createAnnotation("polyline", {
      ...run,
      id: "slope",
      data: { "takeoff.kind": "slope", "takeoff.rise": 1, "takeoff.riseUnit": "m" },
    }),
  ]);
});

test("a width and a depth are taken together or not at all", () => {
  expect(setThickness("length", { width: 2, depth: -1 })).toBe(false);
  expect(dataOf("length")).toEqual({});
  expect(setThickness("length", { width: 2, depth: 0.5 }) && setLabelVolume("length", true)).toBe(true);
  expect(setThickness("length", { width: null })).toBe(true);
  expect(dataOf("length")).toEqual({ "quorvel.thickDepth": 0.5, "quorvel.labelVolume": true });
  expect(setThickness("length", { width: 100_001 })).toBe(false);
});

test("each edit asks for its own kind of measurement, and leaves locked ones alone", () => {
  expect(["length", "kept", "plain", "wall", "slope", "gone"].filter(canCarryThickness)).toEqual(["length", "kept"]);
  expect([
    setThickness("kept", { width: 1 }),
    setThickness("plain", { width: 1 }),
    setThickness("wall", { width: 1 }),
  ]).toEqual([false, false, false]);
  expect([setWallOpenings("slope", 2), setSlopeRise("wall", 2), setSlopeRise("slope", Number.NaN)]).toEqual([
    false,
    false,
    false,
  ]);
});

test("heights, openings and rises stay in the unit of their measurement", () => {
  expect(setWallOpenings("wall", 21) && setSlopeRise("slope", -0.25)).toBe(true);
  expect(takeoffDetails("wall")).toMatchObject({ kind: "wall", openings: 21, unit: "ft" });
  expect(takeoffDetails("slope")).toMatchObject({ kind: "slope", rise: -0.25, unit: "m" });
  const sizes: [id: string, size: number][] = [
    ["wall", 8],
    ["wall", 0],
    ["slope", 8],
  ];
  expect(sizes.map(([id, size]) => setWallOrVolumeSize([id], size))).toEqual([true, false, false]);
  expect(takeoffDetails("wall")?.size).toBe(8);
  expect(setWallOpenings("wall", 0)).toBe(true);
  expect(takeoffDetails("wall")?.openings).toBeNull();
  expect(takeoffDetails("gone")).toBeNull();
});

test.each([
  ["", 0],
  ["0.9x2.1, 1.2 x 2.1", 4.41],
  [".5; 2.; 1×1", 3.5],
  ["900 mm x 2.1 m; 3' x 6'8\"", 1.89 + 0.9144 * 2.032],
  ["900 x 2100 mm; 3' x 7", 1.89 + 0.9144 * 2.1336], // one unit for both sides
  ["3'", null], // a length is no opening
  ["1x2,1x2", 4],
  ["1,2,3", 6],
  ["1,2x2,1", null], // one opening with decimal commas, or three
  ["4; 1,5", null],
  ["0.9x2.1x3", null],
  ["0x2", null],
  ["-1", null],
  [",", null],
  [Array(51).fill("1").join(","), null],
])("openings typed as %s", (text, area) => {
  const read = parseOpenings(text, "m");
  if (area === null) expect(read.ok).toBe(false);
  else expect(read.ok && read.value).toBeCloseTo(area);
});

test.each([
  ["-0.25", -0.25],
  ["1,200", 1200],
  ["0,25", null],
  ["", null],
])("a rise typed as %s", (text, rise) => {
  const read = parseRise(text);
  expect(read.ok ? read.value : null).toBe(rise);
});
