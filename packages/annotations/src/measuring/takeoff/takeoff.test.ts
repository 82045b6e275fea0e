/*
 * Tests measuring from the markup to the files: what the overlay draws, which rows and totals the
 * quantities give, and how these are written as CSV. Most cases start from `area`, a square of 100
 * by 100 points at a scale of one to one, so its area is 10,000 and its perimeter 400 unless a
 * test changes the scale, the unit or the cut-outs. The quantity tests follow the order of the
 * real work: `quantityRows` first, then `summariseQuantities` or one of the CSV writers.
 */
import { makeColour, TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import { doorMarker } from "../../drawing/count-markers/testMarkers";
import type { PathItem, TextItem } from "../../drawing/drawing-lists/drawingList";
import { hatchExtrasFor } from "../../model/data-records/hatchSettings";
import type { Annotation, MarkupData, NoteMarkup, PolygonMarkup } from "../../model/markupRecord";
import { createAnnotation, type MarkupPatch, updateAnnotation } from "../../model/operations/createAndUpdate";
import { newLabelCache } from "../labels/placement/cache";
import { csvCell } from "./csv";
import { type MeasureOverlayOptions, measureOverlayItems } from "./measureOverlay";
import { type QuantityRow, quantityRows } from "./quantityRows";
import { summariseQuantities } from "./quantitySummaries";
import { takeoffItemsCsv, takeoffSummaryCsv } from "./takeoffCsv";

const at = (x: number, y: number): Point => ({ x, y });
const rect = (x1: number, y1: number, x2: number, y2: number): Rect => ({ x1, y1, x2, y2 });
const RED = makeColour(208, 49, 45);
const settings = { scale: makeScale(1, "pt", 1, "pt"), precision: { display: "decimal", places: 1 } } as const;

/**
 * The fields are spread last and so replace any default above them, the measure included.
 */
function area(data: MarkupData = {}, fields: MarkupPatch = {}): PolygonMarkup {
  return createAnnotation("polygon", {
    page: 0,
    points: [at(0, 0), at(100, 0), at(100, 100), at(0, 100)],
    shape: "free",
    cloudArcs: "equal",
    colour: RED,
    measure: { kind: "area", settings, label: "" },
    data,
    ...(fields as Partial<PolygonMarkup>),
  });
}

describe("the measurement overlay", () => {
  const draw = (markups: readonly Annotation[], options: Partial<MeasureOverlayOptions> = {}) => {
    // A new label cache for each drawing keeps the places found in one test from reaching the
    // next.
    const { ops, labels } = measureOverlayItems(markups, { unitsPerPixel: 1, labelCache: newLabelCache(), ...options });
    const paths = ops.filter((item): item is PathItem => item.kind === "path");
    const texts = ops.filter((item): item is TextItem => item.kind === "text");
    // A text with a halo is drawn several times over, so repeated texts are reduced to one.
    return { paths, texts: [...new Set(texts.map(({ text }) => text))], labels };
  };

  test("draws nothing for hidden markups", () => {
    const hide = (markup: Annotation) => updateAnnotation(markup, { flags: { ...markup.flags, noView: true } });
    // Called without `draw`, so that the whole result is compared and nothing else may be in it.
    expect(measureOverlayItems([area(), doorMarker()].map(hide), { unitsPerPixel: 1 })).toEqual({
      ops: [],
      labels: [],
    });
  });

  test("names viewports with their scale", () => {
    const viewport = { id: "a", page: 0, name: "Plan", box: rect(0, 0, 300, 200), scale: makeScale(1, "in", 8, "ft") };
    expect(draw([], { viewports: [viewport] }).texts).toEqual(["Plan  1 in = 8 ft"]);
    expect(draw([], { viewports: [{ ...viewport, name: "" }], scaleText: () => "1:96" }).texts).toEqual(["1:96"]);
    // At a font size of 11, the widths 90 and 20 leave room for about 7.45 and 1.09 font sizes.
    // The first takes a shortened name; in the second the name goes entirely and the scale stays.
    const narrow = [90, 20].map((width) => ({ ...viewport, name: "Wall at a window", box: rect(0, 0, width, 50) }));
    expect(draw([], { viewports: narrow, scaleText: () => "1:5" }).texts).toEqual(["Wall at a...  1:5", "1:5"]);
  });

  test("draws areas with their holes, curved edges and all", () => {
    // Each ring is a flat list of x and y in turn: here a triangle with the corners (10, 10), (30,
    // 10) and (30, 30).
    const cutouts = { "takeoff.cutouts": [[10, 10, 30, 10, 30, 30]] };
    const filled = draw([area({ ...cutouts, "quorvel.bulge": [0.5] }, { fillColour: RED })]).paths;
    expect(filled.map(({ fillRule }) => fillRule)).toEqual(["evenodd", "nonzero"]);
    // The bulge bends the first edge alone, giving the curves after M. Two straight lines follow
    // and Z closes the fourth edge. The second M starts the triangular hole in the same path.
    expect(filled[0].path.map(({ op }) => op).join("")).toMatch(/^MC+LLZMLLZ$/);
    const extras = hatchExtrasFor("polygon", { pattern: "cross" });
    const [hatched] = draw([area(cutouts, { fillColour: RED, extras })]).paths;
    expect(hatched).toMatchObject({ fill: null, hatch: { pattern: "cross", colour: RED }, fillRule: "evenodd" });
    // Without a fill there is just the dashed outline of the hole, three quarters as wide as the
    // stroke of 4.
    const open = draw([area(cutouts, { fillColour: TRANSPARENT, strokeWidth: 4 })]).paths;
    expect(open).toMatchObject([{ fill: null, stroke: { width: 3, dashes: [4, 3] } }]);
  });

  test("numbers count markers among all and labels what has no colour", () => {
    const style = { "takeoff.countStyle": { shape: "circle", size: 14, label: "", numbered: true } };
    const doors = [1, 2, 3].map((createdAt) => doorMarker({ createdAt, data: style }));
    // The third door is drawn alone but keeps its number, as numbers are given among all the
    // markers in `allForCounts`.
    expect(draw([doors[2]], { allForCounts: doors }).texts).toEqual(["3"]);
    const [label] = draw([area({}, { colour: TRANSPARENT, opacity: 0.2 })]).labels;
    // A label in the markup's own look would be invisible or very faint here, so it has a dark
    // colour and its opacity is raised from 0.2 to 0.6.
    expect(label).toMatchObject({ colour: { r: 29, g: 43, b: 63 }, opacity: 0.6, text: "10,000.0 sq pt" });
  });

  test("keeps the label of a turned ellipse in it", () => {
    const ellipse = createAnnotation("circle", {
      page: 0,
      box: rect(0, 40, 100, 60),
      rotation: 90,
      measure: { kind: "ellipse", settings, label: "1570.8" },
    });
    const [label] = draw([ellipse]).labels;
    expect(label).toMatchObject({ angle: 90, leader: null });
    expect((label.box.x1 + label.box.x2) / 2).toBeCloseTo(50);
    expect((label.box.y1 + label.box.y2) / 2).toBeCloseTo(50);
  });

  test("follows a label that is dragged, and lets labels cover markups on demand", () => {
    const markup = area();
    const dragged = draw([markup], { dragOffsets: new Map([[markup.id, at(200, 0)]]) }).labels[0];
    // The label starts at the centre of the square, x = 50, and the drag adds 200.
    expect((dragged.box.x1 + dragged.box.x2) / 2).toBeCloseTo(250);
    const stamp = createAnnotation("stamp", {
      page: 0,
      box: rect(30, 40, 70, 60),
      rotation: 0,
      name: "OK",
      image: null,
    });
    const [avoiding] = draw([markup], { others: [stamp] }).labels;
    const [covering] = draw([markup], { others: [stamp], avoidMarkups: false }).labels;
    // The stamp lies over the centre of the square. The home of the label stays there in both
    // cases; what changes is whether its box moves clear of the stamp, above 60 or below 40.
    expect([avoiding.home, covering.home]).toEqual([at(50, 50), at(50, 50)]);
    expect(avoiding.box.y1 > 60 || avoiding.box.y2 < 40).toBe(true);
    expect((covering.box.y1 + covering.box.y2) / 2).toBeCloseTo(50);
  });
});

describe("quantities", () => {
  const named = (subject: string, page: number, data: MarkupData = {}) => area(data, { subject, page });

  test("are listed by markup, replies left out", () => {
    const reply = doorMarker({ inReplyTo: "a", replyType: "reply" });
    const angle = area({ "takeoff.kind": "angle" }, { subject: " " });
    // Subjects are trimmed, and one of nothing but blanks falls back to the name of its kind. The
    // reply yields no row, so four markups give three rows.
    expect(quantityRows([named(" Room ", 2), reply, doorMarker(), angle])).toMatchObject([
      { subject: "Room", page: 2, kind: "area", places: 1, scaleText: "1 pt = 1 pt" },
      { subject: "Doors", kind: "count", places: 0, scaleText: "" },
      { subject: "Angle", kind: "angle" },
    ]);
  });

  test("of pages with a user unit are those on the labels", () => {
    const measure = { kind: "area" as const, settings: { ...settings, userUnit: 2 }, label: "" };
    // A user unit of 2 doubles both sides: 200 * 200 = 40,000.
    expect(quantityRows([area({}, { measure })])[0].quantity.value).toBe(40_000);
  });

  // The first label is in millimetres, a thousandth of the listed unit, so three decimals are
  // added to its 0. The second label has no smaller unit and keeps its 1 place. In the third,
  // 0.004 would read 0.0 at 1 place, so `placesShowing` asks for more.
  test.each([
    ["a label in whole millimetres", { "quorvel.labelUnits": "mm" }, 811, 0, "0.811"],
    ["a label in metres", {}, 12_345, 1, "12.3"],
    ["what would read 0", {}, 4, 1, "0.004"],
  ])("lose nothing in metres that the sheet tells: %s", (_, data, width, places, value) => {
    const scale = makeScale(1, "pt", 1, "mm");
    const measure = { kind: "perimeter", settings: { scale, precision: { display: "decimal", places } }, label: "" };
    const run = createAnnotation("polyline", {
      ...{ page: 0, points: [at(0, 0), at(width, 0)], startEnding: "None", endEnding: "None", data },
      measure: measure as Annotation["measure"],
    });
    // The commas on both sides make sure that the whole cell is compared and not a part of a
    // longer number.
    expect(takeoffItemsCsv(quantityRows([run], { displayUnit: () => "m" }))).toContain(`,${value},m,`);
  });

  test("without decimals keep a depth whole and no small cut-out at 0", () => {
    const scale = makeScale(1, "pt", 0.1, "m");
    const precision = { display: "decimal", places: 0 } as const;
    const measure = { kind: "area" as const, settings: { scale, precision }, label: "" };
    // At 0.1 m to a point the square is 10 m by 10 m, 100 square metres with a perimeter of 40 m.
    // The cut-out triangle has 8 * 10 / 2 = 40 square points, or 0.4 square metres, which no
    // decimals would turn into 0.
    const data = { "takeoff.kind": "volume", "takeoff.depth": 0.125, "takeoff.cutouts": [[10, 10, 18, 10, 18, 20]] };
    expect(takeoffItemsCsv(quantityRows([area(data, { measure })]))).toContain(",100,0.4,0.125,40");
  });

  test("are summed up by subject, whatever its case", () => {
    const rows = quantityRows([named("Room 10", 3), named("room 10", 0), named("Room 2", 1)]);
    // Pages come in ascending order although page 3 was met first, and the spelling is that of the
    // first row.
    expect(summariseQuantities(rows)).toMatchObject([
      { subject: "Room 2", items: 1 },
      { subject: "Room 10", items: 2, total: 20_000, perimeter: 800, pages: [0, 3], kinds: "Area" },
    ]);
  });

  test("of markers that stand for lengths are summed up in metres when their units differ", () => {
    const pipe = (lengthEach: number, lengthUnit: string) =>
      doorMarker({ data: { "takeoff.countStyle": { shape: "circle", size: 14, label: "", lengthEach, lengthUnit } } });
    const sum = (...markers: NoteMarkup[]) => summariseQuantities(quantityRows(markers))[0];
    expect(sum(pipe(10, "ft"), pipe(5, "ft"))).toMatchObject({ items: 2, total: 2, length: 15, lengthUnit: "ft" });
    // Ten feet are 3.048 m, and 2 m more make 5.048. Where the units agree, as above, the total
    // stays in feet.
    expect(sum(pipe(10, "ft"), pipe(2, "m"))).toMatchObject({ length: 5.048, lengthUnit: "m" });
    // A marker that stands for no length leaves both cells empty, but its commas remain, so the
    // columns still line up.
    expect(takeoffItemsCsv(quantityRows([pipe(10, "ft"), doorMarker()]))).toMatch(
      /Length each,Length unit\r\n.*,10\.0,ft\r\n.*,,\r\n$/,
    );
  });
});

describe("take-off files", () => {
  // A leading apostrophe makes a spreadsheet take the cell as text instead of a formula. It is
  // also put where a new cell could begin inside the value, after a semicolon or a line break.
  // Plain negative numbers and list dashes stay as they are. Quotes inside a quoted cell are
  // doubled, as CSV asks.
  test.each<[number | string, string]>([
    ["=1+2", "'=1+2"],
    ["=A1,B1", `"'=A1,B1"`],
    ["\0=A1", "'\0=A1"],
    ["see A;=A1", `"see A;'=A1"`],
    ['A;"=A1\n@A1\n-A1*2', `"A;'""=A1\n'@A1\n'-A1*2"`],
    ["Replace:\n- door, 2.1 m\n- see A-101; -3", '"Replace:\n- door, 2.1 m\n- see A-101; -3"'],
    ["-5", "-5"],
    ["+5", "'+5"],
    [" Wall", '" Wall"'],
    ['6" pipe', '"6"" pipe"'],
    [1 / 3, "0.333333"],
    [Number.NaN, ""],
  ])("write %j as %s", (value, cell) => expect(csvCell(value)).toBe(cell));

  test("hold the quantities as they are shown", () => {
    const angle = area({ "takeoff.kind": "angle" }, { subject: "Ramp" });
    // The cut-out triangle has 10 * 10 / 2 = 50 square points, which leaves 9950. The perimeter of
    // 400 is that of the outer edge alone.
    const rows: QuantityRow[] = quantityRows([area({ "takeoff.cutouts": [[0, 0, 10, 0, 10, 10]] }), angle]);
    // Pages are counted from 0 in the rows but written from 1. The angle has no sum, so its total
    // is an empty cell. The last, empty entry comes from the line break that ends the file.
    expect(takeoffSummaryCsv(summariseQuantities(rows)).split("\r\n")).toEqual([
      "Subject,Quantity,Measured with,Scale,Items,Total,Unit,Perimeter,Pages",
      "Area,area,Area,1 pt = 1 pt,1,9950.0,sq pt,400.0,1",
      "Ramp,angle,Angle,1 pt = 1 pt,1,,deg,,1",
      "",
    ]);
    // The pattern starts after the id, which differs from run to run. The label is quoted because
    // of the comma in its number, and the empty cell before the perimeter is the depth, which a
    // plain area lacks.
    expect(takeoffItemsCsv(rows).split("\r\n")[1]).toMatch(
      /,1,Area,Area,9950\.0,sq pt,"9,950\.0 sq pt",1 pt = 1 pt,10000\.0,50\.0,,400\.0$/,
    );
    // Without any rows the header is still written.
    expect(takeoffSummaryCsv([])).toBe("Subject,Quantity,Measured with,Scale,Items,Total,Unit,Perimeter,Pages\r\n");
  });
});
