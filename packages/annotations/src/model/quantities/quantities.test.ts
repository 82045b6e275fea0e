/*
 * Checks what take-off markups measure, and the viewports that give parts of a page their scale.
 * The markups are built on a few simple shapes, mostly at one world point per page point, so the
 * expected numbers can be worked out by hand. The viewport tests cover lookup by position, change
 * events, the saved form and reading from PDF entries.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { afterEach, describe, expect, test, vi } from "vitest";
import { doorMarker } from "../../drawing/count-markers/testMarkers";
import type { Annotation, MarkupData, MarkupMeasure } from "../markupRecord";
import { createAnnotation } from "../operations/createAndUpdate";
import { unitSystemOf } from "../operations/takeoff";
import { setDefaultDisplayUnit } from "./displayUnit";
import { markupQuantity } from "./markupQuantity";
import type { MeasuredQuantity } from "./measuredQuantity";
import { viewportsFromPdf } from "./pdfViewports";
import { parseViewport, type Viewport, ViewportSet } from "./viewports";

const at = (x: number, y: number): Point => ({ x, y });
/**
 * Area 100 and perimeter 40; the closing edge is left out.
 */
const SQUARE = [at(0, 0), at(10, 0), at(10, 10), at(0, 10)];
/**
 * One page point stands for `worldValue` units: `settingsIn("mm", 1000)` makes a point one metre.
 */
const settingsIn = (unit: "pt" | "mm" | "ft", worldValue = 1): MeasureSettings => ({
  scale: makeScale(1, "pt", worldValue, unit),
  precision: { display: "decimal", places: 2 },
});
const POINTS = settingsIn("pt");

function polygon(kind: MarkupMeasure["kind"], data: MarkupData = {}, settings = POINTS): Annotation {
  const measure = { kind, settings, label: "" };
  return createAnnotation("polygon", { page: 0, points: SQUARE, shape: "free", cloudArcs: "equal", measure, data });
}

/**
 * Null settings give a markup without a measure. They must be passed as null, since undefined
 * would bring in `POINTS`.
 */
function polyline(points: readonly Point[], data: MarkupData, settings: MeasureSettings | null = POINTS): Annotation {
  const measure = settings && { kind: "perimeter" as const, settings, label: "" };
  return createAnnotation("polyline", { page: 0, points, startEnding: "None", endEnding: "None", measure, data });
}

/**
 * The box is 10 by 6, so the mean radius is (10 + 6) / 4 = 4 and the diameter 8.
 */
function circle(data: MarkupData): Annotation {
  const measure = { kind: "ellipse" as const, settings: POINTS, label: "" };
  return createAnnotation("circle", { page: 0, box: { x1: 0, y1: 0, x2: 10, y2: 6 }, rotation: 0, measure, data });
}

const WALL = [at(0, 0), at(4, 0)];
/**
 * A bulge of 1 on the first edge makes it a half circle. On the square that edge grows from 10 to
 * 5π, and on `WALL` from 4 to 2π.
 */
const HALF_CIRCLE = { "quorvel.bulge": [1] };
/**
 * A box from (1, 1) to (6, 7), which takes 5 × 6 = 30 from the square.
 */
const CUTOUT = { "takeoff.cutouts": [[1, 1, 6, 1, 6, 7, 1, 7]] };

// The chooser is kept at module level, so one left installed would change the units in the tests
// that follow.
afterEach(() => setDefaultDisplayUnit(null));

describe("quantities", () => {
  // Some numbers behind the rows: the moved area keeps only x 8 to 10 of its first cut-out, 2 × 5
  // = 10, and nothing of the second. The slanting triangle covers 5 × 5 / 2 = 12.5. One inch of
  // depth is 72 pt, so the volume is 100 × 72. The wall is 4 × 2 = 8 against 9 of openings, and
  // its net area stops at 0.
  test.each<[string, Annotation, Partial<MeasuredQuantity>]>([
    [
      "a net area",
      polygon("area", CUTOUT),
      { value: 70, label: "70.0 sq pt", detail: { perimeter: 40, grossArea: 100, cutoutArea: 30 } },
    ],
    [
      "an area that was moved away from half its cut-out",
      polygon("area", {
        "takeoff.cutouts": [
          [8, 1, 12, 1, 12, 6, 8, 6],
          [20, 0, 30, 0, 30, 9],
        ],
      }),
      { value: 90, detail: { perimeter: 40, grossArea: 100, cutoutArea: 10 } },
    ],
    [
      "an area that a slanting cut-out crosses",
      polygon("area", { "takeoff.cutouts": [[5, 5, 15, 5, 15, 15]] }),
      { value: 87.5 },
    ],
    [
      "a volume",
      polygon("area", { "takeoff.kind": "volume", "takeoff.depth": 1, "takeoff.depthUnit": "in" }),
      { value: 7200, unitText: "cu pt", label: "7,200.0 cu pt" },
    ],
    [
      "a volume without depth",
      polygon("area", { "takeoff.kind": "volume" }),
      { value: Number.NaN, label: "100.0 sq pt, no depth" },
    ],
    [
      "a wall with more openings than wall",
      polyline(WALL, { "takeoff.kind": "wall", "takeoff.height": 2, "takeoff.openings": 9 }),
      { value: 0, label: "0.0 sq pt net, 8.0 sq pt gross", unitText: "sq pt" },
    ],
    [
      "a curved wall",
      polyline(WALL, { "takeoff.kind": "wall", "takeoff.height": 1, ...HALF_CIRCLE }),
      { value: expect.closeTo(2 * Math.PI, 9) },
    ],
    ["a wall without height", polyline(WALL, { "takeoff.kind": "wall" }), { label: "4.0 pt, no height" }],
    [
      "a falling slope",
      polyline(WALL, { "takeoff.kind": "slope", "takeoff.rise": -1, "takeoff.slopeAs": "ratio" }),
      { label: "-1:4.0", unit: null, unitText: "deg", dimension: "angle" },
    ],
    ["a slope without rise", polyline(WALL, { "takeoff.kind": "slope" }), { label: "4.0 pt, no rise" }],
    [
      "an angle, which needs no scale",
      polyline([at(5, 0), at(0, 0), at(0, 5)], { "takeoff.kind": "angle" }, null),
      { value: 90, label: "90.0°" },
    ],
    ["a radius", circle({ "takeoff.kind": "radius" }), { value: 4, label: "R 4.0 pt" }],
    ["a diameter", circle({ "takeoff.kind": "diameter" }), { value: 8, label: "Ø 8.0 pt" }],
    ["the perimeter of a square", polygon("perimeter"), { value: 40, kind: "closed-perimeter" }],
    [
      "the perimeter of an area",
      polygon("area", { "takeoff.kind": "closed-perimeter", ...HALF_CIRCLE }),
      { value: expect.closeTo(30 + 5 * Math.PI, 9) },
    ],
  ])("measure %s", (_name, markup, expected) => {
    // Only the fields that a row names are compared, and NaN matches NaN here.
    expect(markupQuantity(markup)).toMatchObject(expected);
  });

  test("follow curved edges as the sheet's own label does", () => {
    const area = polygon("area", HALF_CIRCLE);
    const quantity = markupQuantity(area);
    // The half circle on the first edge has radius 5 and adds 12.5π to the area.
    expect(quantity?.value).toBeCloseTo(100 + 12.5 * Math.PI, 9);
    expect(quantity?.detail?.perimeter).toBeCloseTo(30 + 5 * Math.PI, 9);
    expect(quantity?.label).toBe(area.measure?.label);
  });

  test("are shown in the chosen unit, climbs included, while the scale stays", () => {
    // The run is 4 pt long, thus 4 m, and climbs 3 m: 5 m along the slope.
    const settings = settingsIn("mm", 1000);
    const run = polyline(WALL, { "quorvel.rise": [3] }, settings);
    setDefaultDisplayUnit(unitSystemOf);
    expect(markupQuantity(run)).toMatchObject({ value: 5, unit: "m", label: "5.0 m", scale: settings.scale });
    // Null turns the installed chooser off, where leaving the argument out would use it. User unit
    // 2 doubles the run to 8,000 mm but leaves the climb at 3,000 mm.
    expect(markupQuantity(run, 2, null)).toMatchObject({ value: Math.hypot(8000, 3000), unit: "mm" });
    expect(markupQuantity(polygon("area", {}, settings))).toMatchObject({ value: 100, unitText: "sq m" });
  });

  test("are missing where nothing can be measured", () => {
    const bad = { ...POINTS, scale: makeScale(0, "pt", 1, "pt") };
    // In turn: a scale whose page length is 0, a radius on a polygon, an angle whose first arm has
    // no length, and a run without a measure.
    const markups = [
      polygon("area", {}, bad),
      polygon("area", { "takeoff.kind": "radius" }),
      polyline([at(0, 0), at(0, 0), at(1, 1)], { "takeoff.kind": "angle" }),
      polyline(WALL, {}, null),
    ];
    // The arrow function matters: `map` would otherwise hand the index over as the user unit and
    // the array as the unit chooser.
    expect(markups.map((markup) => markupQuantity(markup))).toEqual([null, null, null, null]);
  });

  test("of a count marker are 1, whatever it stands for", () => {
    const marker = doorMarker({ data: { "takeoff.countStyle": { lengthEach: 3, lengthUnit: "ft" } } });
    expect(markupQuantity(marker)).toMatchObject({
      value: 1,
      unitText: "ea",
      detail: { lengthEach: 3, lengthUnit: "ft" },
    });
  });
});

describe("viewports", () => {
  const scale = makeScale(1, "mm", 50, "mm");
  // The corners are given in reverse and the name has spaces around it, so that the tests can see
  // `put` set both right.
  const viewport = (id: string, size: number, page = 0): Viewport => ({
    id,
    page,
    name: " Plan ",
    box: { x1: size, y1: size, x2: 0, y2: 0 },
    scale,
  });
  const saved = (id: string, page = 0) => ({ id, page, name: "Plan", box: [0, 0, 9, 9], scale: "1:50" });

  // (5, 5) lies in both boxes on page 0, and the smaller wins; (80, 80) lies only in the large
  // one, which must hold every point asked for. The still smaller box on page 1 must not be found.
  test("are found by what they hold, the smallest first", () => {
    const viewports = new ViewportSet();
    viewports.put(viewport("large", 100));
    viewports.put(viewport("small", 50));
    viewports.put(viewport("elsewhere", 10, 1));
    expect(viewports.at(0, at(5, 5))?.id).toBe("small");
    expect(viewports.containing(0, [at(5, 5), at(80, 80)])?.id).toBe("large");
    expect(viewports.containing(0, [])).toBeNull();
    expect(viewports.scaleFor(0, [at(500, 5)], null)).toEqual({ scale: null, viewport: null });
  });

  test("announce the pages they touch, and refuse what can't be measured in", () => {
    const viewports = new ViewportSet();
    const pages = vi.fn();
    // The pages are spread into arguments, so each recorded call lists the pages of one event.
    viewports.events.on("viewports-changed", (event) => pages(...event.pages));
    expect(viewports.put(viewport("a", 10))).toMatchObject({ name: "Plan", box: { x1: 0, x2: 10 } });
    viewports.update("a", { page: 2 });
    expect(() => viewports.put(viewport("a", 0))).toThrow("a viewport needs a box with width and height");
    expect(() => viewports.update("a", { scale: makeScale(1, "mm", 0, "mm") })).toThrow(
      "a viewport needs a valid scale",
    );
    // The two refused changes left the stored viewport as it was.
    expect(viewports.get("a")).toMatchObject({ page: 2, scale });
    expect([viewports.remove("a"), viewports.remove("a"), viewports.update("a", {})]).toEqual([true, false, null]);
    viewports.clear();
    // Adding touches page 0, moving touches the old page and the new, and removing touches page 2.
    // Refused changes, the second removal, the update of an unknown id and clearing an empty set
    // announce nothing.
    expect(pages.mock.calls).toEqual([[0], [0, 2], [2]]);
  });

  test("come back from their saved form", () => {
    const viewports = new ViewportSet();
    viewports.put(viewport("a", 9));
    const list = JSON.parse(JSON.stringify(viewports));
    expect(list).toEqual([{ ...saved("a"), scale: expect.any(String) }]);
    // With a page count of 1 only page 0 exists, so "b" and "c" are skipped, as is the null entry.
    expect(viewports.load([...list, saved("b", 1), saved("c", -1), null], 1)).toEqual({ loaded: 1, skipped: 3 });
    const many = Array.from({ length: 2500 }, (_, index) => saved(`${index}`));
    expect(viewports.load(many, 1)).toEqual({ loaded: 2500, skipped: 0 });
    // What isn't a list counts as empty, not as one skipped entry.
    expect(viewports.load("no list", 1)).toEqual({ loaded: 0, skipped: 0 });
  });

  // Each row spoils one field of a form that is otherwise read, so a null can only come from that
  // field.
  test.each([
    ["an id that is too long", { id: "x".repeat(101) }],
    ["a page that is no whole number", { page: 0.5 }],
    ["a box without height", { box: [0, 5, 9, 5] }],
    ["a box of five numbers", { box: [0, 0, 9, 9, 9] }],
    ["a scale of nothing", { scale: "1:0" }],
  ])("are not read with %s", (_name, fault) => {
    expect(parseViewport({ ...saved("a"), ...fault }, 1)).toBeNull();
  });

  test("are read from a PDF page, whose own scale covers most of it", () => {
    const measure = toPdfMeasure({ ...POINTS, scale });
    // The speck is only 0.4 high and the last entry has no measure, which makes two skipped. The
    // second covers 95% of the page and gives the page scale. The third is clipped to the page;
    // its id takes its place in the list, 2, while its blank name becomes the number among the
    // viewports kept.
    const entries = [
      { bbox: [0, 0, 100, 0.4], name: "speck", measure },
      { bbox: [0, 0, 100, 95], name: "page", measure },
      { bbox: [50, 50, 900, 900], name: " ", measure },
      { bbox: [0, 0, 50, 50], name: "no measure", measure: null },
    ];
    const { pageScale, viewports, skipped } = viewportsFromPdf(entries, 2, { x1: 0, y1: 0, x2: 100, y2: 100 });
    expect([pageScale, skipped]).toEqual([scale, 2]);
    expect(viewports).toEqual([
      { id: "pdf-vp-2-2", page: 2, name: "Viewport 1", box: { x1: 50, y1: 50, x2: 100, y2: 100 }, scale },
    ]);
  });
});
