/*
 * Draws a sheet of measured markups by clicking and dragging on a test screen, then checks that a
 * figure reads the same wherever it is shown or exported. The table of drawings holds the points,
 * the inputs and a formula for the expected value, and each sheet of the test gives the real size
 * of a page unit for that formula. The subject is the key that joins a drawing to its markup, its
 * totals, its legend row and its CSV lines, so subjects must stay unique. At the end the file is
 * saved and opened again, and the figures are compared once more.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { measureKindLabels } from "@app/commands/measuring/detailFields";
import { choosePageScale, chooseUnits } from "@app/commands/measuring/measuringChoices";
import { installTimeline } from "@app/drawings/undo-timeline/timeline";
import { legendRows } from "@app/markuplist/legend/legendRows";
import { DEFAULT_LEGEND_SETTINGS } from "@app/markuplist/legend/legendSettings";
import { markupListCsv, quantityTotalsCsv } from "@app/model/measuring/csvExport";
import { measurementTotalsBySubject } from "@app/model/measuring/rules/totals";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { type MeasureState, measureStore } from "@app/state/panel-stores/measureStore";
import { roundTo } from "@quorvel/core/geometry/numbers";
import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import { customScale, type DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test } from "vitest";
import { parseCsvText } from "./csvText";
import { measureDetailsOf } from "./details/edits/measureDetailsOf";
import { itemsCsv, totalsCsv } from "./matchlines/runQuantities";
import { drawingQuantities } from "./quantities-panel/quantities";
import { addViewport } from "./scale/viewports";
import { readSpaces } from "./spaces/analysis/readSpaces";
import { withSpace } from "./spaces/analysis/spaceRecord";
import { scaleInfoOf, spaceAreaText } from "./spaces/analysis/spaceTexts";

let screen: TestScreen;
/**
 * Undoes installTimeline. It is called before the screen ends.
 */
let off: () => void;
beforeEach(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  off = installTimeline();
});
afterEach(async () => {
  off();
  await screen.end();
  measureStore.reset();
});

type Tool = Parameters<TestScreen["choose"]>[0];
interface Drawn {
  readonly tool: Tool;
  /** The points that are clicked, x and y in turn. */
  readonly at: readonly number[];
  /**
   * Set in the measure store for this drawing alone. Lengths here are real ones, in metres or
   * feet, and don't scale with the page.
   */
  readonly inputs?: Partial<MeasureState>;
  /**
   * Two opposite corners of a rectangle that is cut out of the finished figure, as x1, y1, x2, y2.
   */
  readonly hole?: readonly number[];
  /** In metres or feet, by how many of them a unit of the page is. */
  readonly value: (unit: number) => number;
}

/**
 * Drawn by one drag between two opposite corners. The other tools get a click at each point.
 */
const DRAGGED: readonly Tool[] = ["rectArea", "ellipseArea"];
/**
 * These take any number of points, so a double click on the last point has to end them.
 */
const ENDED: readonly Tool[] = ["polylength", "perimeter", "area", "volume", "wallArea", "slope"];

/** Each of them has its own place on the sheet. */
const drawings: { readonly [subject: string]: Drawn } = {
  beam: { tool: "length", at: [20, 20, 120, 20], value: (unit) => 100 * unit },
  duct: {
    ...{ tool: "length", at: [20, 40, 120, 40], value: (unit) => 100 * unit },
    inputs: { lengthWidth: "0.3", lengthDepth: "0.2", labelVolume: true },
  },
  run: { tool: "polylength", at: [120, 60, 180, 60, 180, 100], value: (unit) => 100 * unit },
  "climbing run": {
    ...{ tool: "polylength", at: [20, 60, 80, 60, 80, 100], inputs: { rise: "0.5" } },
    // The rise counts for each of the two segments, so each is the long side of its own triangle:
    // 60 units across and 0.5 up, then 40 across and 0.5 up.
    value: (unit) => Math.hypot(60 * unit, 0.5) + Math.hypot(40 * unit, 0.5),
  },
  "curved run": {
    ...{ tool: "polylength", at: [200, 60, 220, 80, 240, 60], inputs: { arcNext: true } },
    // The three points lie on a half circle around 220, 60 with a radius of 20, which is 20 times
    // pi long.
    value: (unit) => 20 * Math.PI * unit,
  },
  outline: { tool: "perimeter", at: [20, 120, 100, 120, 100, 180], value: (unit) => 240 * unit },
  room: { tool: "area", at: [120, 120, 200, 120, 200, 180], value: (unit) => 2400 * unit ** 2 },
  "room with a hole": {
    ...{ tool: "rectArea", at: [220, 120, 300, 180], hole: [240, 130, 260, 150] },
    // The rectangle is 80 by 60, which is 4800, and the hole of 20 by 20 takes 400 away.
    value: (unit) => 4400 * unit ** 2,
  },
  "curved room": {
    ...{ tool: "area", at: [260, 60, 300, 80, 340, 60], inputs: { arcNext: true } },
    // The part of a circle with a radius of 50 that its chord of 80 cuts off.
    value: (unit) => (2500 * Math.asin(0.8) - 1200) * unit ** 2,
  },
  pool: { tool: "ellipseArea", at: [420, 120, 500, 180], value: (unit) => 1200 * Math.PI * unit ** 2 },
  slab: {
    ...{ tool: "volume", at: [20, 200, 100, 200, 100, 260], inputs: { depth: 0.25 } },
    // The triangle is 80 * 60 / 2 = 2400 square units, and times the depth of 0.25 that is 600.
    // The unit is only squared because the depth is already a real length.
    value: (unit) => 600 * unit ** 2,
  },
  wall: {
    ...{ tool: "wallArea", at: [120, 200, 200, 200, 200, 260], inputs: { height: 3, openings: 1.5 } },
    // The path is 80 + 60 = 140 units long, times the height of 3 is 420. The openings are a real
    // area and come off after scaling.
    value: (unit) => 420 * unit - 1.5,
  },
  ramp: {
    ...{ tool: "slope", at: [320, 200, 400, 200], inputs: { slopeRise: 0.4 } },
    // The rise is real and the run of 80 is on the page, so the angle depends on the scale, unlike
    // that of the corner.
    value: (unit) => (Math.atan(0.4 / (80 * unit)) * 180) / Math.PI,
  },
  kerb: { tool: "arcLength", at: [420, 200, 450, 230, 480, 200], value: (unit) => 30 * Math.PI * unit },
  // The circle goes beyond the part of the sheet with its own scale.
  column: { tool: "radius", at: [60, 320, 140, 320], value: (unit) => 80 * unit },
  pipe: { tool: "diameter", at: [240, 320, 280, 320], value: (unit) => 80 * unit },
  corner: { tool: "angle", at: [320, 300, 360, 300, 360, 340], value: () => 90 },
};

/**
 * Draws one figure, names it and cuts its hole. The new markup is the one whose id wasn't there
 * before, so the ids must be collected before the first click.
 */
function draw(subject: string, { tool, at, inputs = {}, hole }: Drawn): void {
  const before = new Set(appStore.get().markups.map(({ id }) => id));
  const kept = measureStore.get();
  measureStore.set(inputs);
  screen.choose(tool);
  if (DRAGGED.includes(tool)) dragAcross(at);
  else for (let i = 0; i < at.length; i += 2) screen.click(at[i]!, at[i + 1]!);
  if (ENDED.includes(tool)) screen.doubleClick(at.at(-2)!, at.at(-1)!);
  const made = appStore.get().markups.find(({ id }) => !before.has(id))!;
  screen.adapter.updateMarkups([made.id], { subject });
  if (hole) {
    // The cutout applies to the selected markup, so the figure is selected before that tool is
    // chosen.
    screen.choose("select");
    screen.adapter.select([made.id]);
    screen.choose("cutout");
    dragAcross(hole);
  }
  // Without this the inputs of one figure, such as a rise or an arc, would carry over to the next
  // one.
  measureStore.set(kept);
}

/**
 * Passes through the middle on the way, so the drag has a move between its start and its end: from
 * 220, 120 by 260, 150 to 300, 180.
 */
function dragAcross([x1, y1, x2, y2]: readonly number[]): void {
  screen.drag([x1!, y1!], [(x1! + x2!) / 2, (y1! + y2!) / 2], [x2!, y2!]);
}

interface Sheet {
  /**
   * How many points of paper one unit of the page is. Multiplied by perPoint it gives the unit
   * that the formulas take.
   */
  readonly userUnit: number;
  readonly scale: DrawingScale;
  /** Metres or feet for each point of paper. */
  readonly perPoint: number;
  readonly units?: LabelUnitChoice;
  readonly inViewport?: boolean;
}
/**
 * An eighth of an inch is a foot, so an inch of 72 points is 8 feet.
 */
const eighth = { scale: customScale(0.125, "in", 1, "ft"), perPoint: 8 / 72 };

test.each<readonly [string, Sheet]>([
  ["metres", { userUnit: 1, scale: customScale(1, "mm", 100, "mm"), perPoint: 2.54 / 72 }],
  ["feet", { userUnit: 2, ...eighth }],
  ["feet and inches", { userUnit: 1, ...eighth, units: "imperial" }],
  [
    "metres with feet and inches",
    { userUnit: 3, scale: customScale(1, "cm", 1, "m"), perPoint: 2.54 / 72, units: "both" },
  ],
  ["a viewport", { userUnit: 2, scale: customScale(1, "mm", 50, "mm"), perPoint: 1.27 / 72, inViewport: true }],
])("one figure stands everywhere, in %s", async (_, { userUnit, scale, perPoint, units, inViewport }) => {
  await screen.open(testDrawing([""], { width: 600, height: 400, pageEntries: `/UserUnit ${userUnit}` }));
  // With a viewport the page gets another scale on purpose. At 1 to 200 instead of 1 to 50 lengths
  // would be four times too long, so a figure that ignored the viewport would fail.
  choosePageScale(1, inViewport ? customScale(1, "mm", 200, "mm") : scale);
  if (inViewport) addViewport(1, { x1: 5, y1: 5, x2: 595, y2: 395 }, scale, "Detail");
  if (units) chooseUnits(units);
  for (const [subject, drawn] of Object.entries(drawings)) draw(subject, drawn);
  screen.choose("select");

  // Taken before the file is saved and opened again, and compared with the reopened markups at the
  // end.
  const { markups } = appStore.get();
  const { items, totals } = drawingQuantities();
  const summary = measurementTotalsBySubject(markups);
  const legend = legendRows(markups, { ...DEFAULT_LEGEND_SETTINGS, scope: "file" });
  // Turns each line into an object keyed by the column headings, so the checks don't depend on the
  // order of columns.
  const linesOf = (csv: string) => {
    const [heading = [], ...lines] = parseCsvText(csv);
    return lines.map((cells) => Object.fromEntries(heading.map((name, at) => [name, cells[at]])));
  };
  const files = {
    list: linesOf(markupListCsv(markups, [], [], [], "")),
    items: linesOf(itemsCsv(items, [])),
    totals: linesOf(totalsCsv(totals, String)),
    summary: linesOf(quantityTotalsCsv(summary)),
  };
  const figures = Object.entries(drawings).map(([subject, { value }]) => {
    const row = markups.find((markup) => markup.subject === subject)!;
    const { measurement, kind, id } = row;
    const markup = screen.adapter.annotationStore()!.get(id)!;
    const item = items.find((one) => one.id === id)!;
    const line = Object.fromEntries(
      Object.entries(files).map(([name, lines]) => [name, lines.find(({ Subject }) => Subject === subject)!]),
    );
    // Angles are left out of the comparison of sums. For the rest a subject has just one figure,
    // so its total must equal the figure itself.
    const isAngle = measurement!.unit === "deg";
    const numbers = [
      ...[measurement!.value, item.quantity.value, Number(line.list!["Measured value"])],
      ...(isAngle
        ? []
        : [
            totals.find((total) => total.subject === subject)!.total,
            summary.find((total) => total.subject === subject)!.total,
            Number(line.summary!.Total),
            legend.find(({ name }) => name === subject)!.value,
          ]),
    ];
    const expected = value(perPoint * userUnit);
    // Dividing first makes the tolerance relative: about 0.000005 of the value, whether that is a
    // short length or a large area.
    for (const number of numbers) expect(number / expected, subject).toBeCloseTo(1, 5);
    const texts = [
      ...[markup.measure?.label ?? markup.contents, measurement!.display, item.quantity.label],
      measureDetailsOf(markup, { ...measureKindLabels(kind), icon: kind })!.valueText,
      ...[line.list!["Measured label"], line.items!.Label],
    ];
    // A set of one means that all the texts are identical, to the character. The joined texts are
    // the message when they aren't.
    expect(new Set(texts).size, texts.join(" | ")).toBe(1);
    const unitTexts = [measurement!.unit, item.quantity.unitText, line.list!.Unit, line.items!.Unit, line.totals!.Unit];
    expect(new Set(unitTexts).size, unitTexts.join(" | ")).toBe(1);
    return [subject, texts[0], measurement!.unit, measurement!.scale];
  });

  const rooms = markups.filter(({ subject }) => subject.includes("room"));
  // Makes spaces of the three rooms, to compare the areas that the space analysis works out on its
  // own with the measured ones. The id serves as the name.
  for (const { id } of rooms) {
    screen.adapter
      .annotationStore()!
      .update(id, { data: withSpace(screen.adapter.annotationStore()!.get(id)!.data, { name: id, number: "" }) });
  }
  // Read from the store again, because the markups taken earlier don't have the space data.
  const spaces = readSpaces(appStore.get().markups).result.rows;
  const areas = rooms
    .map(({ id }) => spaces.find((space) => space.id === id)!)
    .map((space) => spaceAreaText(space.netPt2, scaleInfoOf(space)));
  // parseFloat takes the number at the start of the text and stops at the unit. The text is
  // rounded, so the measured value is rounded to two places as well.
  expect(areas.map(Number.parseFloat)).toEqual(rooms.map(({ measurement }) => roundTo(measurement!.value, 2)));

  await screen.open(await screen.adapter.savePdf(), "saved.pdf");
  const saved = new Map(appStore.get().markups.map(({ subject, measurement }) => [subject, measurement!]));
  // Goes through the subjects in the same order as the figures were collected, since the lists are
  // compared by position.
  expect(
    Object.keys(drawings).map((subject) => {
      const { display, unit, scale: shown } = saved.get(subject)!;
      return [subject, display, unit, shown];
    }),
  ).toEqual(figures);
  // The texts could hide a small drift behind their rounding, so the exact values are compared
  // too.
  for (const { subject, measurement } of markups) {
    expect(saved.get(subject)!.value, subject).toBeCloseTo(measurement!.value, 6);
  }
});
