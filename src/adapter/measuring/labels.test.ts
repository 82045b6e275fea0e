/*
 * Checks how measurements get their label text as page scales, viewports, saved tools, maps and
 * label choices change. The tests build a small drawing with `measuringDrawing`, call the adapter
 * it returns and compare label texts, mostly for a line of 100 mm on paper, which reads 5,000 mm
 * at 1:50. Methods such as `setPageScale` count pages from 1, while markups and `settingsForPage`
 * count them from 0, so page 1 in one is page 0 in the other. Tool scales, app state and map
 * measures live in shared modules and have to be reset between tests.
 */
import { NO_SCALE, needsNoScaleNote } from "@app/model/measuring/rules/noScale";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { MARKUP_DATA_KEYS, MEASURING_KEYS, TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import { DEFAULT_FLAGS } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { publishGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { makeScale, scaleKey } from "@quorvel/measure/scales/scale";
import { afterEach, expect, test } from "vitest";
import { rememberToolScale } from "../tools/toolSets";
import { isShorterReformat } from "./labels/labelOperations";
import { lengthAt, measuringDrawing, scaleOf } from "./testMeasuring";

const { units, unitsAuto, precision, noScale, followsPageScale, ownLook: _, ...keys } = MARKUP_DATA_KEYS;
/**
 * Both flags together describe a measurement made without a scale that is to take its page's scale
 * once there is one.
 */
const follows = { [noScale]: true, [followsPageScale]: true };

// These four live outside the drawing that a test builds. A map left published for page 0, for
// instance, would make the next test measure on the ground, because `relabel` puts the map before
// any scale.
afterEach(() => {
  rememberToolScale(null, null);
  appStore.set({ activeSavedTool: null });
  publishGeoMeasures(new Map());
  measureStore.reset();
});

test.each([
  [{ [units]: "metric", [precision]: 1 }, "5.0 m"],
  [{ [units]: "mm", [precision]: 0 }, "5,000 mm"],
  [{ [units]: "both", [precision]: 2 }, "5.0 m (16'-4⅞\")"],
  [
    { [units]: "metric", [MEASURING_KEYS.labelVolume]: true, [MEASURING_KEYS.width]: 0.2, [MEASURING_KEYS.depth]: 0.3 },
    "5.0 m, 0.3 cu m",
  ],
])("a length with %j reads %s", (data, label) => {
  const { adapter } = measuringDrawing();
  const labelled = adapter.relabel(lengthAt("a", scaleOf(50), { data }));
  expect(labelled).toMatchObject({ contents: label, measure: { label } });
  // A second pass has to find nothing to do: `relabel` answers null for a label that is already
  // right.
  expect(labelled && adapter.relabel(labelled)).toBeNull();
});

// Page number 1 is page index 0 here, so "elsewhere" on index 1 keeps its 100.0 mm. "own" has a
// scale already and stays at 1:10, which gives 1,000.0 mm.
test("measurements without a scale take the first of their page, and follow another one when asked; locked ones stay", () => {
  const locked = { ...DEFAULT_FLAGS, locked: true };
  const { adapter, open, store, calls, labelOf } = measuringDrawing(
    lengthAt("free", NO_SCALE, { data: follows }),
    lengthAt("locked", NO_SCALE, { data: follows, flags: locked }),
    lengthAt("own", scaleOf(10)),
    lengthAt("elsewhere", NO_SCALE, { data: follows, page: 1 }),
  );
  expect(adapter.settingsForPage(0).scale).toEqual(NO_SCALE);
  adapter.setPageScale(1, customScale(1, "mm", 50, "mm"));
  expect(["free", "locked", "own", "elsewhere"].map(labelOf)).toEqual([
    "5,000.0 mm",
    "100.0 mm",
    "1,000.0 mm",
    "100.0 mm",
  ]);
  expect(store.get("free")?.data).toMatchObject({ [followsPageScale]: true });
  // The line has a scale now, so the flag for a missing one has to go, while the flag for
  // following the page stays.
  expect(store.get("free")?.data[noScale]).toBeUndefined();
  expect([calls, isUnsaved(open.drawing)]).toEqual([["tool", "publish"], true]);

  // A line that already has a scale isn't changed by a new page scale alone. With `false` the call
  // gives the number of measurements, 3, and leaves their labels; with `true` it rescales them, so
  // that 100 mm at 1:100 becomes 10,000.0 mm. One undo takes that back.
  adapter.setPageScale(1, customScale(1, "mm", 100, "mm"));
  expect([labelOf("free"), adapter.rescaleMeasurements(1, customScale(1, "mm", 100, "mm"), false)]).toEqual([
    "5,000.0 mm",
    3,
  ]);
  adapter.rescaleMeasurements(1, customScale(1, "mm", 100, "mm"), true);
  expect(labelOf("free")).toBe("10,000.0 mm");
  open.mk?.history.undo();
  expect(labelOf("free")).toBe("5,000.0 mm");
});

test("what is measured before the file has told of its scales gets those", () => {
  const { adapter, open, labelOf } = measuringDrawing(
    lengthAt("early", NO_SCALE, { data: follows }),
    lengthAt("elsewhere", NO_SCALE, { data: follows, page: 1 }),
  );
  // The scale goes straight into the map of page scales, past `setPageScale`, so no label changes
  // until `scaleWaiting` runs. The second page has no entry and its line keeps 100.0 mm.
  open.pageScales.set(1, customScale(1, "mm", 50, "mm"));
  adapter.scaleWaiting();
  expect(["early", "elsewhere"].map(labelOf)).toEqual(["5,000.0 mm", "100.0 mm"]);
});

test("measurements that are hidden follow their page's scale, too", () => {
  const { adapter, open, store, labelOf } = measuringDrawing(lengthAt("a", NO_SCALE, { data: follows }));
  // The real lookup has to be kept before `onPage` is replaced, or both would find nothing. From
  // here on the line can be found only through `rawOnPage`, as for a hidden markup.
  open.rawOnPage = store.onPage.bind(store);
  store.onPage = () => [];
  adapter.setPageScale(1, customScale(1, "mm", 50, "mm"));
  expect(labelOf("a")).toBe("5,000.0 mm");
  const corrected = customScale(1, "mm", 100, "mm");
  adapter.setPageScale(1, corrected);
  expect([adapter.rescaleMeasurements(1, corrected, true), labelOf("a")]).toEqual([1, "10,000.0 mm"]);
});

// The viewport covers y from 200 to 400. A line moved to y = 300 lies inside it and takes 1:5, so
// 100 mm on paper reads 500.0 mm.
test("a part of a page and a saved tool have scales of their own", () => {
  const { adapter, viewports } = measuringDrawing();
  const line = lengthAt("a", scaleOf(50));
  adapter.setPageScale(1, customScale(1, "mm", 50, "mm"));
  viewports.put({ id: "v", page: 0, name: "Detail", box: { x1: 0, y1: 200, x2: 600, y2: 400 }, scale: scaleOf(5) });
  const moved = updateAnnotation(line, { start: { x: 0, y: 300 }, end: { x: line.end.x, y: 300 } });
  // The earlier state has to be passed as well: the scale is looked up anew only when a comparison
  // of the two shows that the line changed viewports. Without it the line would keep 1:50.
  expect(adapter.relabel(moved, line)).toMatchObject({
    measure: { label: "500.0 mm", settings: { scale: scaleOf(5) } },
  });
  expect(adapter.settingsFor(moved)?.scale).toEqual(scaleOf(5));

  rememberToolScale("tool", customScale(1, "mm", 20, "mm"));
  expect(scaleKey(adapter.settingsForPage(0).scale)).toBe("mm=mm:50");
  // A remembered tool scale counts only while its tool is active, and then it comes before a page
  // scale that differs, here 1:50.
  appStore.set({ activeSavedTool: "tool" });
  expect(scaleKey(adapter.settingsForPage(0).scale)).toBe("mm=mm:20");
  // It was saved from this sheet, whose calibrated scale reads "1:20".
  adapter.setPageScale(1, customScale(1, "mm", 20.004, "mm"));
  // 20.004 is close enough to the tool's 20 to count as the same scale, so the sheet's more exact
  // value wins.
  expect(scaleKey(adapter.settingsForPage(0).scale)).toBe("mm=mm:20.004");
  expect(scaleKey(adapter.settingsForPage(1).scale)).toBe("mm=mm:20"); // the next sheet, which has no scale
});

test("on a map lengths are those on the ground", () => {
  const bbox = [0, 0, 600, 800];
  // Pairs of latitude and longitude, for the lower left, upper left, upper right and lower right
  // corners. The page's 800 points of height span 0.01 degrees of latitude.
  const corners = [51, 0, 51.01, 0, 51.01, 0.01, 51, 0.01];
  const wgs84 = { type: "GEOGCS", epsg: 4326, wkt: null };
  const map = { bbox, gpts: corners, lpts: null, bounds: null, gcs: wgs84, dcs: null, pcsm: null, name: "" };
  const { adapter, labelOf, store } = measuringDrawing(
    lengthAt("a", scaleOf(1), {
      start: { x: 300, y: 0 },
      end: { x: 300, y: 800 },
      data: { [units]: "metric", [precision]: 0 },
    }),
  );
  expect(adapter.refreshGroundLabels()).toBe(0);
  publishGeoMeasures(new Map([[0, [map]]]));
  // The first call relabels the line and the second finds it right, so refreshing again changes
  // nothing.
  expect([adapter.refreshGroundLabels(), adapter.refreshGroundLabels()]).toEqual([1, 0]);
  // A hundredth of a degree of latitude.
  expect(labelOf("a")).toBe("1,112 m");
  expect(adapter.onGroundMap(store.get("a")!)).toBe(true);
  const scale = customScale(1, "mm", 50, "mm");
  adapter.setPageScale(1, scale);
  expect(adapter.rescaleMeasurements(1, scale, false)).toBe(0); // nobody is asked about what can't follow
});

// With 1.39 m to a point, the radius of 100 points gives 139 m, the circle π × 139² or about
// 60,700 sq m, and the half circle π × 139 = 437 m. The last line runs 400 points beyond the
// page's top, yet all its 800 points are measured on the ground.
test("curves on a map, and lengths that leave it, measure on the ground", () => {
  const { adapter } = measuringDrawing();
  const wgs84 = { type: "GEOGCS", epsg: 4326, wkt: null };
  // A point of paper is 1.39 m both ways.
  const corners = [51, 0, 51.01, 0, 51.01, 0.01188, 51, 0.01188];
  const whole = { gpts: corners, lpts: null, bounds: null, gcs: wgs84, dcs: null, pcsm: null, name: "" };
  publishGeoMeasures(new Map([[0, [{ ...whole, bbox: [0, 0, 600, 800] }]]]));
  const { measure } = lengthAt("a", NO_SCALE);
  const data = { [units]: "metric", [precision]: 0, ...follows };
  const circle = { page: 0, box: { x1: 200, y1: 300, x2: 400, y2: 500 }, rotation: 0, measure };
  const points = [
    { x: 200, y: 400 },
    { x: 300, y: 500 },
    { x: 400, y: 400 },
  ] as const;
  const markups = [
    createAnnotation("circle", { ...circle, data: { ...data, [TAKEOFF_KEYS.kind]: "radius" } }),
    createAnnotation("circle", { ...circle, data }),
    createAnnotation("arc", { page: 0, points, measure, data }),
    lengthAt("leaves", NO_SCALE, { start: { x: 300, y: 400 }, end: { x: 300, y: 1200 }, data }),
  ];
  const labelled = markups.map((markup) => adapter.relabel(markup));
  expect(labelled.map((markup) => markup?.measure?.label)).toEqual(["R 139 m", "60,715 sq m", "437 m", "1,112 m"]);
  // The ground gives each of the four a scale, so none may still be flagged as lacking one.
  expect(labelled.map((markup) => markup?.data[noScale])).toEqual(Array(4).fill(undefined));
});

test("choices for the labels of a page hold wherever its scale is used", () => {
  const { adapter, labelOf } = measuringDrawing(
    lengthAt("a", scaleOf(50), {}, 101.234),
    lengthAt("same scale", scaleOf(50), { page: 1 }),
    lengthAt("other", scaleOf(20), { page: 1 }),
  );
  // With viewports or a map, a page needs no scale of its own.
  expect([adapter.relabelPrecision(0, 1), labelOf("a")]).toEqual([1, "5,062 mm"]);
  adapter.setPageScale(1, customScale(1, "mm", 50, "mm"));
  // The choice reaches both lines at 1:50, also the one on the next page, and passes over the one
  // at 1:20. Before the page had a scale, only its own line changed.
  expect(adapter.relabelUnits("metric", 1, 1)).toBe(2);
  expect(["a", "same scale", "other"].map(labelOf)).toEqual(["5.1 m", "5.0 m", "2,000.0 mm"]);
  // The calls run from left to right: one decimal is already set and changes 0 labels, then three
  // decimals change 2, and the label is read last.
  expect([adapter.relabelPrecision(1, 1), adapter.relabelPrecision(3, 1), labelOf("a")]).toEqual([0, 2, "5.062 m"]);
});

test("a draft is labelled as its markup will be", () => {
  const { adapter } = measuringDrawing();
  // `unitsAuto` overrules the chosen "both": the units follow the scale's world unit, and
  // millimetres give "metric".
  adapter.state.toolOptions = { subject: "", layer: "Markups", units: "both", precision: 1, unitsAuto: true };
  adapter.setPageScale(1, customScale(1, "mm", 50, "mm"));
  const draft = adapter.draftLabel(lengthAt("a", NO_SCALE));
  expect(draft).toMatchObject({ data: { [units]: "metric", [precision]: 1 }, measure: { label: "5.0 m" } });
});

// The new text has to be shorter and hold the same numbers. 1,235 is a rounded 1,234.50 and so
// another number, and "12.00 m" is longer than "12 m".
test.each([
  ["1,234.50 m", "1234.5 m", true],
  ["1,234.50 m", "1,235 m", false],
  ["12.00 m²", "12 m²", true],
  ["12 m", "12.00 m", false],
])("%s may become %s: %s", (before, after, isShorter) => {
  expect(isShorterReformat(before, after)).toBe(isShorter);
});

test("a measurement that was moved or made elsewhere keeps its units and decimals", () => {
  const { adapter } = measuringDrawing();
  // Another program knows nothing of the label units: its change is measured by the scale alone.
  const moved = lengthAt("a", scaleOf(50), { data: { [units]: "metric", [precision]: 2 } }, 101.234);
  expect(moved.contents).toBe("5,061.7 mm");
  // The numbers differ, 5,061.7 and 5.06, yet the label is replaced, since the old one is just
  // what the scale alone gives and the markup has units of its own.
  expect(adapter.labelWithCurrentUnits(moved)).toMatchObject({ contents: "5.06 m", measure: { label: "5.06 m" } });

  const drawn = lengthAt("b", makeScale(1, "mm", 0.05, "m"));
  // No decimals are stored in the data, which is what lets `withLabel` keep the other program's
  // way of writing.
  const theirs = { ...drawn, contents: "5.00 m", measure: { ...drawn.measure!, label: "5.00 m" } };
  const relabel = (end: number) => {
    const after = updateAnnotation(theirs, { start: { x: 0, y: 300 }, end: { x: end, y: 300 } });
    return (adapter.relabel(after, theirs) ?? after).contents;
  };
  // At the same length 5.0 m equals 5.00 m, so their text stays. Half the length is another number
  // and gets the usual format.
  expect([relabel(drawn.end.x), relabel(drawn.end.x / 2)]).toEqual(["5.00 m", "2.5 m"]);
});

test("people are told of a missing scale while they measure", () => {
  const page = { hasScale: false, hasViewports: false, hasGroundMap: false, selectsNoScale: false };
  // A count and a plain line don't need a scale, so they bring no note. A ground map does the work
  // of a scale and stops the note for lengths, too.
  expect(["length", "count", "line"].map((tool) => needsNoScaleNote(tool, page))).toEqual([true, false, false]);
  expect(needsNoScaleNote("select", { ...page, selectsNoScale: true })).toBe(true);
  expect(needsNoScaleNote("length", { ...page, hasGroundMap: true })).toBe(false);
  expect(keys.layer).toBe("layer");
});
