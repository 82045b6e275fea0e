/*
 * Drives the drawing tools with made-up pointer events and checks what they leave behind in the
 * store, the draft, the selection and the events. A tool is activated in test surroundings, gets
 * its presses, moves and releases through the helpers, and is then looked at from outside. Markups
 * are matched in part, so a case names just the fields that it is about. The later cases are for
 * tools that report a result instead of storing their shape; the wall cases need walls in the
 * store beforehand.
 */
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import { DEFAULT_FLAGS } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { makePageView } from "@quorvel/core/geometry/page";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { defaultPrecision } from "@quorvel/measure/units/precision";
import { describe, expect, test, vi } from "vitest";
import { markupOf, storeOf } from "../../testMarkups";
import type { DrawingTool } from "../base/drawingTool";
import { clickAt, dragAlong, pointerAt, TEST_PAGES, toolSurroundings } from "../testTools";
import { EllipseAreaTool, RectangleAreaTool } from "./boxAreaTools";
import { EllipseTool, RectangleTool, ViewportTool } from "./boxTools";
import { CalibrationTool, DistanceTool, LineTool } from "./lineTools";
import { type WallOpeningResult, WallOpeningTool } from "./wallOpeningTool";

const at = (x: number, y: number): Point => ({ x, y });
/** One page unit is a metre. */
const settings: MeasureSettings = { scale: makeScale(1, "pt", 1, "m"), precision: defaultPrecision };

/**
 * The events returned are those that the tool was activated with, so listeners go on them before
 * the tool is driven. Pass a store to have markups in it from the start.
 */
function activated<Tool extends DrawingTool>(tool: Tool, store = storeOf()) {
  const surroundings = toolSurroundings(store);
  tool.activate(surroundings.context, surroundings.events);
  return { tool, store, ...surroundings };
}

const box = rectFromCoords(50, 50, 90, 70);
const measured = (kind: string, label: string) => ({ kind, label, showCaption: true });

/**
 * All of these are drawn from (90, 50) to (50, 70), 40 across and 20 down: a length of √2000 or
 * 44.72 m, a rectangle of 800 sq m, an ellipse of π × 20 × 10 or 628.32 sq m. Lines are expected
 * with their points swapped, so the arrowhead drawn at the end is the start ending. An empty
 * object is a corner whose place isn't checked.
 */
const drawn: readonly [DrawingTool, object][] = [
  [new LineTool(), { type: "line", toolName: "line", start: at(50, 70), end: at(90, 50), intent: null, measure: null }],
  [
    new LineTool({ arrow: true, name: "pointer" }),
    { type: "line", startEnding: "OpenArrow", endEnding: "None", intent: "LineArrow" },
  ],
  [
    new DistanceTool({ settings }),
    { type: "line", intent: "LineDimension", measure: measured("distance", "44.72 m"), leader: { length: 10 } },
  ],
  [new RectangleTool(), { type: "square", box, rotation: 0, border: { style: "solid" } }],
  [
    new RectangleTool({ cloudy: {} }),
    { toolName: "cloudy-rectangle", box, border: { style: "cloudy", cloudIntensity: 2 } },
  ],
  [
    new RectangleTool({ cloudy: { intensity: 1 }, style: { border: { style: "dashed" } } }),
    { border: { style: "dashed" } },
  ],
  [new EllipseTool(), { type: "circle", box, intent: null }],
  [
    new RectangleAreaTool({ settings }),
    {
      type: "polygon",
      shape: "rectangle",
      points: [at(50, 50), {}, at(90, 70), {}],
      measure: measured("area", "800.0 sq m"),
    },
  ],
  [new EllipseAreaTool({ settings }), { type: "circle", box, measure: measured("ellipse", "628.32 sq m") }],
];
test.each(drawn.map(([tool, markup]) => ({ tool, markup })))(
  "$tool.name drawn from right to left",
  ({ tool, markup }) => {
    const { store } = activated(tool);
    dragAlong(tool, [at(90, 50), at(60, 60), at(50, 70)]);
    expect(store.all()).toMatchObject([markup]);
  },
);

/**
 * The line goes 2 units each way and the rectangle is only 0.4 high, though 10 wide. The distance
 * is long enough and fails for want of a scale alone.
 */
const tooLittle: readonly [DrawingTool, Point][] = [
  [new LineTool(), at(52, 52)],
  [new RectangleTool(), at(60, 50.4)],
  [new DistanceTool(), at(90, 90)], // no scale
];
test.each(tooLittle.map(([tool, end]) => ({ tool, end })))(
  "$tool.name draws nothing that small, or without a scale",
  ({ tool, end }) => {
    const { store, events } = activated(tool);
    const required = vi.fn();
    events.on("scale-required", required);
    dragAlong(tool, [at(50, 50), end]);
    expect([store.size, tool.draft, tool.inProgress]).toEqual([0, null, false]);
    expect(required).toHaveBeenCalledTimes(tool instanceof DistanceTool ? 1 : 0);
  },
);

// Page units alone don't decide what is too small: 1.5 of them are enough at zoom 8, while the
// line above that went 2 each way drew nothing.
test("close up, a thin wall is measured, and a click still draws nothing", () => {
  const { tool, store } = activated(new DistanceTool({ settings }));
  const view = makePageView(TEST_PAGES[0], { zoom: 8 });
  dragAlong(tool, [at(50, 50), at(50.5, 50)], { view });
  expect(store.size).toBe(0);
  dragAlong(tool, [at(50, 50), at(51.5, 50)], { view });
  expect(store.size).toBe(1);
});

test("a flat box is drawn on a sheet whose units are large", () => {
  const { tool, store, context } = activated(new RectangleTool());
  // A height of 0.4 was too little for the rectangle above; with this user unit it comes to 4
  // points.
  const page = () => ({ ...TEST_PAGES[0], userUnit: 10 });
  tool.activate({ ...context, page }, toolSurroundings(store).events);
  dragAlong(tool, [at(50, 50), at(90, 50.4)]);
  expect(store.size).toBe(1);
});

test("Shift makes lines run in steps of 45 degrees, and boxes square", () => {
  const line = activated(new LineTool());
  dragAlong(line.tool, [at(50, 50), at(90, 52)], { shift: true });
  // The direction turns to 0 degrees but the length stays √(40² + 2²), so the end lies at about
  // 90.05, not 90.
  expect(line.store.all()).toMatchObject([{ end: { x: 50 + Math.hypot(40, 2), y: 50 } }]);
  const rectangle = activated(new RectangleTool());
  dragAlong(rectangle.tool, [at(50, 50), at(90, 40)], { shift: true });
  // Of 40 across and 10 up, the shorter side makes the square, on the side of the start where the
  // pointer is: its far corner is (60, 40).
  expect(rectangle.store.all()).toMatchObject([{ box: rectFromCoords(50, 40, 60, 50) }]);
});

test("a new style leaves the endings of a line where they were drawn", () => {
  const { tool } = activated(new LineTool({ arrow: true }));
  tool.pointerDown(pointerAt("down", 90, 50));
  tool.pointerMove(pointerAt("move", 50, 50));
  // Drawn towards the left, the line is held reversed: its drawn end, at x 50, is the start of the
  // markup, and the new end ending belongs there. The button is still down, so this restyles a
  // draft.
  tool.restyle({ endEnding: "Circle" });
  expect(tool.draft).toMatchObject({ startEnding: "Circle", endEnding: "None" });
});

describe("draw modes", () => {
  test("two clicks draw, and the second selects nothing", () => {
    const { tool, store, context } = activated(
      new RectangleTool({ drawMode: "two-clicks", createOverAnnotations: true }),
    );
    clickAt(tool, 50, 50);
    tool.pointerMove(pointerAt("move", 70, 70, { buttons: 0 }));
    expect(tool.draft).toMatchObject({ box: rectFromCoords(50, 50, 70, 70) });
    // A press on another page is neither the second click nor a new start; the drawing waits on
    // its own page.
    tool.pointerDown(pointerAt("down", 20, 20, { page: 1 }));
    expect(tool.inProgress).toBe(true);
    clickAt(tool, 90, 90);
    expect(store.all()).toMatchObject([{ box: rectFromCoords(50, 50, 90, 90) }]);
    expect(context.selection.size).toBe(0);
  });

  // Five pixels are still a click and six are a drag, but a pen may stray by 11. In the last case
  // time decides: 401 ms is past HOLD_TIME, so the move makes it a drag at three pixels. A drawing
  // that goes on has stored nothing yet.
  test.each([
    ["a click", { x: 55, time: 50 }, {}, true],
    ["a drag", { x: 56, time: 50 }, {}, false],
    ["a pen that wandered", { x: 61, time: 50 }, { pointerKind: "pen" } as const, true],
    ["a long press that moved a little", { x: 53, time: 401 }, {}, false],
  ])("hybrid: after %s", (_, { x, time }, fields, goesOn) => {
    const { tool, store } = activated(new LineTool({ drawMode: "hybrid" }));
    tool.pointerDown(pointerAt("down", 50, 50, fields));
    tool.pointerMove(pointerAt("move", x, 50, { ...fields, time }));
    tool.pointerUp(pointerAt("up", x, 50, { ...fields, time }));
    expect([tool.inProgress, store.size]).toEqual([goesOn, goesOn ? 0 : 1]);
  });

  test("two clicks: a line that was dragged is finished, one of a click that slipped isn't", () => {
    const { tool, store } = activated(new LineTool({ drawMode: "two-clicks" }));
    dragAlong(tool, [at(50, 50), at(90, 50)]);
    dragAlong(tool, [at(20, 80), at(60, 80)]);
    expect(store.all()).toMatchObject([{ end: at(90, 50) }, { start: at(20, 80), end: at(60, 80) }]);
    // Forty pixels finished each line above on release. Ten are less than CLEAR_DRAG, so this one
    // waits for a second click, which a click off the page can't be.
    dragAlong(tool, [at(20, 10), at(30, 10)]);
    clickAt(tool, 500, 50, { page: null });
    expect([tool.inProgress, store.size]).toEqual([true, 2]);
  });

  test("two clicks: over a small window a slow drag is told from a slip", () => {
    const { tool, store } = activated(new LineTool({ drawMode: "two-clicks" }));
    tool.pointerDown(pointerAt("down", 50, 50));
    // After 600 ms SLOW_DRAG holds, and 12 pixels reach its 10; a quick press would have needed
    // 20.
    tool.pointerUp(pointerAt("up", 62, 50, { time: 600 }));
    expect(store.all()).toMatchObject([{ start: at(50, 50), end: at(62, 50) }]);
  });

  test("hybrid: a second click beside the page changes nothing", () => {
    const { tool, store } = activated(new LineTool({ drawMode: "hybrid" }));
    clickAt(tool, 50, 50);
    clickAt(tool, 500, 50, { page: null });
    expect([tool.inProgress, store.size]).toEqual([true, 0]);
  });

  test("a typed length ends the drawing", () => {
    const { tool, store } = activated(new LineTool());
    expect(tool.finishAt(at(1, 1))).toBe(false);
    tool.pointerDown(pointerAt("down", 50, 50));
    expect([tool.finishAt(at(950, 50)), tool.inProgress]).toEqual([true, false]);
    tool.pointerDown(pointerAt("down", 50, 80));
    // A given point is too small only when it equals the start, so even one unit makes a line.
    tool.finishAt(at(51, 80));
    expect(store.all()).toMatchObject([{ end: at(950, 50) }, { end: at(51, 80) }]);
  });
});

test("an area that begins at a corner of the last one leaves that as it is, until a click has selected it", () => {
  const { tool, store, context, events } = activated(new RectangleAreaTool({ settings, createOverAnnotations: true }));
  events.on("annotation-added", ({ annotation }) => context.selection.set([annotation.id]));
  dragAlong(tool, [at(50, 50), at(90, 70)]);
  expect(tool.editsSelection).toBe(false);
  dragAlong(tool, [at(90, 70), at(130, 90)]);
  const corners = () => store.all().map((area) => area.type === "polygon" && [area.points[0], area.points[2]]);
  const first = [at(50, 50), at(90, 70)];
  expect(corners()).toEqual([first, [at(90, 70), at(130, 90)]]);
  // The click makes the tool forget which area it drew last, so the selected one can be edited
  // again: the next drag moves it by 20 each way instead of drawing a third.
  clickAt(tool, 110, 70);
  expect(context.selection.ids).toEqual([store.all()[1]!.id]);
  dragAlong(tool, [at(130, 90), at(150, 110)]);
  expect(corners()).toEqual([first, [at(110, 90), at(150, 110)]]);
});

describe("tools that store nothing", () => {
  test("a calibration line is measured in page units", () => {
    const { tool, store, events } = activated(new CalibrationTool({ name: "calibrate" }));
    const heard = vi.fn();
    events.on("calibration-measured", heard);
    clickAt(tool, 90, 50);
    expect(tool.draft).toMatchObject({ border: { style: "dashed" }, toolName: "calibrate" });
    clickAt(tool, 60, 90);
    // The points come in the order of the clicks, although the line runs from right to left; 30
    // across and 40 down make 50.
    expect(heard).toHaveBeenCalledWith({ tool, page: 0, start: at(90, 50), end: at(60, 90), lengthPoints: 50 });
    expect([store.size, tool.draft]).toEqual([0, null]);
  });

  test("a viewport reports its box", () => {
    const onDrawn = vi.fn();
    const { tool, store } = activated(new ViewportTool({ onDrawn, style: { strokeWidth: 3 } }));
    dragAlong(tool, [at(50, 50), at(90, 70)], { page: 1 });
    expect(onDrawn).toHaveBeenCalledWith(1, box);
    expect([store.size, tool.name, tool.style.strokeWidth, tool.style.colour.b]).toEqual([0, "viewport", 3, 224]);
  });

  // A wall 100 m long and 300 cm high, so 300 sq m gross. Entries in data join the takeoff data,
  // while fields come last and replace whole properties.
  const wall = (id: string, fields: object = {}, data: object = {}) =>
    markupOf("polyline", id, {
      points: [at(0, 200), at(100, 200)],
      startEnding: "None",
      endEnding: "None",
      measure: { kind: "perimeter", settings, label: "" },
      data: { [TAKEOFF_KEYS.kind]: "wall", [TAKEOFF_KEYS.height]: 300, [TAKEOFF_KEYS.heightUnit]: "cm", ...data },
      ...fields,
    });

  test("an opening is taken off the wall, in the unit of the wall's height", () => {
    const results: WallOpeningResult[] = [];
    const onResult = (result: WallOpeningResult) => results.push(result);
    // Wall c comes last but has another author, so b is the topmost one that may be changed.
    const store = storeOf(wall("a"), wall("b", {}, { [TAKEOFF_KEYS.openings]: 10_000 }), wall("c", { author: "bob" }));
    const { tool } = activated(new WallOpeningTool({ settings, onResult }), store);
    dragAlong(tool, [at(50, 50), at(55, 52)]);
    expect(results).toEqual([{ ok: true, targetId: "b", problem: null, width: 500, height: 200 }]);
    // An opening of 500 by 200 cm adds 100,000 sq cm to the 10,000 already taken off; together
    // they are 11 sq m of the 300.
    expect(store.get("b")).toMatchObject({
      data: { [TAKEOFF_KEYS.openings]: 110_000 },
      contents: "289.0 sq m net, 300.0 sq m gross",
    });
    tool.setTarget("a");
    dragAlong(tool, [at(50, 50), at(55, 52)]);
    dragAlong(tool, [at(50, 50), at(55, 52)], { page: TEST_PAGES[1].index });
    expect(results.slice(1)).toMatchObject([{ targetId: "a" }, { ok: false, targetId: null, problem: "no-wall" }]);
    expect(store.size).toBe(3);
  });

  test("an opening is for the selected wall, else for the one that it lies on", () => {
    const onResult = vi.fn();
    const theirs = wall("theirs", { points: [at(0, 150), at(100, 150)], author: "bob" });
    const store = storeOf(theirs, wall("a"), wall("b", { points: [at(0, 100), at(100, 100)] }), wall("c"));
    const settingsAt = () => ({ ...settings, scale: makeScale(1, "pt", 2, "m") });
    const { tool, context } = activated(new WallOpeningTool({ settings, settingsAt, onResult }), store);
    // Each opening reaches from y to y + 2: one at 99 crosses the wall at 100, and one at 10
    // crosses none.
    const openOn = (y: number) => dragAlong(tool, [at(50, y), at(55, y + 2)]);
    openOn(99);
    context.selection.set(["a"]);
    // From the corner of a wall, which its handle doesn't take.
    dragAlong(tool, [at(0, 200), at(5, 202)]);
    // The selection has outlasted the drawing before and outweighs the place: this opening lies on
    // b but goes to a.
    openOn(99);
    context.selection.clear();
    // With nothing selected and no wall crossed, the last wall, c, is taken.
    openOn(10);
    expect(onResult.mock.calls.map(([{ targetId }]) => targetId)).toEqual(["b", "a", "a", "c"]);
    // At 2 m to the unit, 5 by 2 units are 1000 by 400 cm: settingsAt goes before the wall's own
    // scale.
    expect(onResult.mock.calls[0]![0]).toMatchObject({ width: 1000, height: 400 });
    // Only the wall of another author is crossed, and the opening is refused rather than handed to
    // c.
    openOn(149);
    expect(onResult).toHaveBeenLastCalledWith({ ok: false, targetId: null, problem: "fixed" });
  });

  test("a wall without a scale takes no opening", () => {
    const onResult = vi.fn();
    // Without a measure a unit counts as 0, and so does the area. The wall itself was found, so
    // its id is still reported.
    const { tool } = activated(new WallOpeningTool({ settings, onResult }), storeOf(wall("a", { measure: null })));
    dragAlong(tool, [at(50, 50), at(55, 52)]);
    expect(onResult).toHaveBeenCalledWith({ ok: false, targetId: "a", problem: "bad-size" });
  });

  test("the wall that is seen is opened, also when nobody asks for the result", () => {
    // The hidden wall comes last and would be the topmost if it counted.
    const unseen = wall("b", { flags: { ...DEFAULT_FLAGS, hidden: true } });
    const { tool, store } = activated(new WallOpeningTool({ settings }), storeOf(wall("a"), unseen));
    dragAlong(tool, [at(50, 50), at(55, 52)]);
    expect(store.all().map(({ data }) => data[TAKEOFF_KEYS.openings])).toEqual([100_000, undefined]);
  });
});
