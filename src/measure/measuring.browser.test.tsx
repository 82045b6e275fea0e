/*
 * Drives the measuring tools, scales and their cards on a real test screen in the browser. Points
 * are clicked or dragged on a drawing with the engine's own adapter, and the results are read from
 * the app stores, the annotation store and the rendered cards. Before each test a new screen is
 * opened and the timeline, drafts and maps are attached; afterwards they are released and the
 * measure store is reset. Much of the arithmetic rests on the page's unit of two points: 100 units
 * are 200 points, or 70.56 mm, which is 7.06 m at 1:100 and 3.53 m at 1:50.
 */
import "@app/widgets/look";
import { TestScreen } from "@app/adapter/engine/testScreen";
import { rememberToolScale } from "@app/adapter/tools/toolSets";
import { measureKindLabels } from "@app/commands/measuring/detailFields";
import { choosePageScale } from "@app/commands/measuring/measuringChoices";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { installTimeline } from "@app/drawings/undo-timeline/timeline";
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { endTextEdit } from "@app/state/textEditing";
import { countStyleOf } from "@quorvel/annotations/model/data-records/countStyle";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { scaleKey } from "@quorvel/measure/scales/scale";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { MeasurePrompt } from "./calibration/MeasurePrompt";
import { MeasureDetailsCard } from "./details/card/MeasureDetailsCard";
import { measureDetailsOf } from "./details/edits/measureDetailsOf";
import { setMeasurementScale } from "./details/edits/measurementScale";
import { finishDraftLine, setCircleRadius, setLineAngle, setLineLength } from "./details/edits/shapeEdits";
import { setWallOrVolumeSize, sharedSizeOf } from "./details/edits/takeoffInputs";
import { followDrafts } from "./draftStore";
import { FloatSlot } from "./floating/FloatSlot";
import { followMaps } from "./geo/georeference/followMaps";
import { geoStore } from "./geo/geoStore";
import { drawingQuantities } from "./quantities-panel/quantities";
import { deleteScale } from "./scale/deleteScale";
import { takeRescaleOffer } from "./scale/rescaleOffer";
import { CustomScaleForm } from "./scale/scale-control/CustomScaleForm";
import { ScaleControl } from "./scale/scale-control/ScaleControl";
import { applyScaleChoice, scaleScopeStore } from "./scale/scaleChoice";
import { addViewport } from "./scale/viewports";

/** Each unit of its page is two points long. */
const plan = testDrawing(["", ""], { width: 600, height: 400, pageEntries: "/UserUnit 2" });
const oneTo100 = customScale(1, "mm", 100, "mm");
const oneTo50 = customScale(1, "mm", 50, "mm");

let screen: TestScreen;
let offs: (() => void)[];
beforeEach(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  // Each of these gives the function that ends it. They are attached before the drawing is opened,
  // and `afterEach` lets go of them before the screen ends.
  offs = [installTimeline(), followDrafts(), followMaps()];
  await screen.open(plan);
});
afterEach(async () => {
  for (const off of offs) off();
  await screen.end();
  measureStore.reset();
});

const rows = () => appStore.get().markups;
const figures = () => rows().map(({ measurement }) => `${measurement?.display} ${measurement?.scale}`);
const store = () => screen.adapter.annotationStore()!;

/**
 * Draws with a tool as a person would and gives the id of the markup that came of it. The new one
 * is found by comparing the ids before and after, so a drawing that was refused gives an empty
 * string.
 */
function draw(tool: Parameters<TestScreen["choose"]>[0], ...points: readonly (readonly [number, number])[]): string {
  const before = new Set(rows().map(({ id }) => id));
  screen.choose(tool);
  // These two shapes are dragged out, the others are clicked point by point. The tools below take
  // any number of points and need a double click at the last one to finish.
  if (tool === "rectArea" || tool === "ellipseArea") screen.drag(...points);
  else for (const [x, y] of points) screen.click(x, y);
  if (tool === "area" || tool === "polylength" || tool === "volume" || tool === "wallArea") {
    screen.doubleClick(...points.at(-1)!);
  }
  return rows().find(({ id }) => !before.has(id))?.id ?? "";
}

test.each([
  ["metres", oneTo100],
  ["feet and inches", customScale(0.125, "in", 1, "ft")],
])("one figure stands in the label, the card, the list and the totals, in %s", (_, scale) => {
  choosePageScale(1, scale);
  // Rise, height and depth are set before drawing, so that the lengths, the wall and the volume
  // have the sizes they take from the panel.
  measureStore.set({ rise: "0.5", height: 3, depth: 0.2 });
  draw("length", [50, 50], [150, 50]);
  draw("polylength", [50, 80], [150, 80], [150, 120]);
  draw("rectArea", [200, 50], [260, 90], [300, 150]);
  draw("ellipseArea", [320, 50], [360, 90], [420, 150]);
  draw("area", [50, 200], [150, 200], [150, 300]);
  draw("volume", [200, 200], [300, 200], [300, 300]);
  draw("wallArea", [350, 200], [450, 200], [450, 300]);
  expect(rows()).toHaveLength(7);
  // Four places show a figure: the label on the drawing, the details card, the list of markups and
  // the quantities. The loop compares them for each kind of shape, so that a difference in
  // rounding or unit in one of them is noticed.
  const { items, totals } = drawingQuantities();
  for (const { id, kind, measurement } of rows()) {
    const markup = store().get(id)!;
    const details = measureDetailsOf(markup, { ...measureKindLabels(kind), icon: kind });
    const item = items.find((one) => one.id === id);
    expect(details?.valueText, kind).toBe(markup.measure?.label || markup.contents);
    expect(measurement?.display, kind).toBe(details?.valueText);
    expect(item?.quantity.value, kind).toBeCloseTo(measurement!.value, 6);
  }
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);
  // The totals together have to equal the sum over the rows, which fails if a markup is left out
  // or counted twice.
  expect(sum(totals.map(({ total }) => total))).toBeCloseTo(sum(rows().map((row) => row.measurement!.value)), 6);
});

test("typed sizes change what was drawn, and nothing leaves the page", () => {
  choosePageScale(1, oneTo100);
  const line = draw("length", [100, 100], [200, 100]);
  // An angle of 450 degrees is a full turn and 90 more, so it is accepted and the line stands
  // upright. A length of 0 is refused, and the 5 m from before remain.
  expect([setLineLength(line, 5), setLineAngle(line, 450), setLineLength(line, 0)]).toEqual([true, true, false]);
  expect(figures()).toEqual(["5.0 m 1:100"]);
  const { start, end } = store().get(line) as unknown as Record<"start" | "end", { x: number; y: number }>;
  // The same x and a greater y at the end show the quarter turn.
  expect(end.x).toBeCloseTo(start.x);
  expect(end.y).toBeGreaterThan(start.y);
  expect(appStore.get().toast?.text ?? "").not.toContain("edge");
  // At 1:100 a kilometre is 10 m of paper. The line is cut off at y 400, the page's height, and
  // the toast has to say that it is shorter than what was typed.
  setLineLength(line, 1000);
  expect(store().get(line)).toMatchObject({ end: { y: 400 } });
  expect(appStore.get().toast?.text).toContain("ends at the sheet's edge, so it is smaller than what you typed");

  const circle = draw("ellipseArea", [300, 100], [340, 120], [400, 160]);
  expect(setCircleRadius(circle, 1)).toBe(true);
  // A radius of 1 m gives an area of π square metres, so the typed figure was taken as a radius
  // and not as a diameter.
  expect(rows().find(({ id }) => id === circle)?.measurement?.value).toBeCloseTo(Math.PI, 6);
  // A locked line refuses the edit, and the function says so by its result.
  screen.adapter.updateMarkups([line], { locked: true });
  expect(setLineAngle(line, 10)).toBe(false);
});

test("a typed size is that of the scale where the shape comes to lie", () => {
  choosePageScale(1, oneTo100);
  // The viewport covers the left half of the page at 1:50, and the rest keeps 1:100. The shapes
  // below start inside it and grow past its edge at x 300.
  addViewport(1, { x1: 0, y1: 0, x2: 300, y2: 400 }, oneTo50, "Detail");
  screen.choose("length");
  screen.click(50, 50);
  screen.hover(100, 50);
  // At 1:50, 2 m are 40 mm on paper, about 57 units. From x 50 the line ends near 107, well inside
  // the viewport.
  expect(finishDraftLine({ metres: 2 })).toBe(true);
  expect(figures()).toEqual(["2.0 m 1:50"]);
  // At 1:100, 20 m are 200 mm on paper, about 283 units. The line then ends near x 333, outside
  // the viewport, so it has to take the page's scale and be 20 m by that.
  setLineLength(rows()[0]!.id, 20);
  expect(figures()).toEqual(["20.0 m 1:100"]);

  const circle = draw("ellipseArea", [240, 190], [250, 200], [260, 210]);
  expect(rows().find(({ id }) => id === circle)?.measurement?.scale).toBe("1:50");
  // Around x 250, a radius of 10 m at 1:100 is about 142 units and reaches beyond the viewport, so
  // the area is that of the page's scale.
  setCircleRadius(circle, 10);
  expect(rows().find(({ id }) => id === circle)?.measurement).toMatchObject({
    ...{ scale: "1:100", value: expect.closeTo(Math.PI * 100, 0) },
  });
});

test("what is typed for a tool is in the unit that its fields show, also where another scale holds", () => {
  choosePageScale(1, oneTo100);
  addViewport(1, { x1: 0, y1: 0, x2: 300, y2: 400 }, customScale(0.125, "in", 1, "ft"), "Detail");
  // Typed in metres, since the page's scale is metric. The line lies in the viewport that measures
  // in feet, so 3.048 has to become 10 ft and 0.3048 has to become 1 ft.
  measureStore.set({ rise: "3.048", lengthWidth: "0.3048", lengthDepth: "0.3048" });
  draw("polylength", [50, 80], [150, 80]);
  expect(rows()[0]?.measurement).toMatchObject({ unit: "ft", rise: { total: expect.closeTo(10, 6) } });
  expect(rows()[0]?.measurement?.thickness).toMatchObject({ width: expect.closeTo(1, 6), depth: expect.closeTo(1, 6) });
});

test("a saved tool that measures by a scale of its own says so where the sheet has another", () => {
  choosePageScale(1, oneTo100);
  rememberToolScale("room", oneTo50);
  // With the saved tool active, its own 1:50 goes before the sheet's 1:100. The line is drawn at
  // 3.53 m, and an offer to measure it again by the sheet's scale appears.
  appStore.set({ activeSavedTool: "room" });
  draw("length", [100, 100], [200, 100]);
  expect([figures(), measureStore.get().rescaleOffer]).toMatchObject([["3.53 m 1:50"], { pages: [1], count: 1 }]);
  takeRescaleOffer();
  expect(figures()).toEqual(["7.06 m 1:100"]);
  // The remembered scale and the active tool are put back, so that later tests draw by the sheet's
  // scale.
  rememberToolScale(null, null);
  appStore.set({ activeSavedTool: null });
});

test("a new scale asks about what was measured before", async () => {
  choosePageScale(1, oneTo100);
  // Both lines are drawn, in this order, but only the id of the first is needed.
  const [first] = [draw("length", [100, 100], [200, 100]), draw("length", [100, 200], [200, 200])];
  // Giving one line another scale sets that of the page too, so the other line is now the one with
  // an old figure. That is why the offer counts 1.
  expect(setMeasurementScale(first, oneTo50)).toBe(true);
  expect(figures()).toEqual(["3.53 m 1:50", "7.06 m 1:100"]);
  expect(measureStore.get().rescaleOffer).toMatchObject({ pages: [1], count: 1 });

  // Also when the old scale was taken away in between.
  expect([applyScaleChoice(null), measureStore.get().rescaleOffer]).toEqual([true, null]);
  // With 1:100 back, the first line is the odd one at 1:50. Taking the offer measures it again and
  // leaves the other as it was.
  applyScaleChoice(oneTo100);
  expect(figures()).toEqual(["3.53 m 1:50", "7.06 m 1:100"]);
  takeRescaleOffer();
  expect(figures()).toEqual(["7.06 m 1:100", "7.06 m 1:100"]);
  // The drawing has two pages, so the range 2-9 goes beyond it. The choice is refused as a whole:
  // page 2 doesn't get the scale either.
  scaleScopeStore.set({ applyTo: "pages", range: "2-9" });
  expect([applyScaleChoice(oneTo50), appStore.get().scales[2]]).toEqual([false, undefined]);

  // Those of other pages would keep their old figures, and nobody would know.
  store().add([{ ...store().get(first)!, id: "on the next sheet", page: 1 }]);
  scaleScopeStore.set({ applyTo: "all" });
  applyScaleChoice(oneTo50);
  // Two lines on the first page and the copy on the second are all out of date, which makes 3.
  expect(measureStore.get().rescaleOffer).toMatchObject({ pages: [1, 2], count: 3 });
  takeRescaleOffer();
  expect(figures()).toEqual(["3.53 m 1:50", "3.53 m 1:50", "3.53 m 1:50"]);
  // One undo brings back all three figures, across both pages.
  screen.adapter.undo();
  expect(figures()).toEqual(["7.06 m 1:100", "7.06 m 1:100", "7.06 m 1:100"]);
  // The scope isn't part of what `afterEach` resets, so it goes back to the single page here.
  scaleScopeStore.set({ applyTo: "page" });
});

test("a count that got a name is complete: what is counted next is another thing", () => {
  // Two marks make the first count. Its new subject closes it, so the three marks that follow
  // start another count instead of raising this one to 5.
  const first = draw("count", [50, 50], [80, 50]);
  screen.adapter.updateMarkups([first], { subject: "Doors" });
  draw("count", [50, 90], [80, 90], [110, 90]);
  const named = rows().map(({ subject, measurement }) => `${subject} ${measurement?.value}`);
  expect(named).toEqual(["Doors 2", "Count 3"]);
  // Sorted on both sides, since the order of the totals isn't what is tested.
  expect(
    drawingQuantities()
      .totals.map(({ subject, total }) => `${subject} ${total}`)
      .toSorted(),
  ).toEqual(named.toSorted());
});

test("walls that are selected together get one height in one step", async () => {
  choosePageScale(1, oneTo100);
  measureStore.set({ height: 3 });
  const walls = [draw("wallArea", [50, 50], [150, 50]), draw("wallArea", [50, 90], [250, 90])];
  const area = () => drawingQuantities().totals[0]!.total;
  const before = area();
  // With one wall at 4 m and the other at 3 m there is no shared size, which is told by null while
  // kind and unit are still given.
  setWallOrVolumeSize([walls[0]!], 4);
  expect(sharedSizeOf(walls)).toEqual({ kind: "wall", unit: "m", size: null });
  expect(setWallOrVolumeSize(walls, 6)).toBe(true);
  // Both heights go from the first 3 m to 6 m, so the total area doubles whatever the lengths of
  // the walls.
  expect([area() / before, sharedSizeOf(walls)?.size]).toEqual([expect.closeTo(2), 6]);
  await undo();
  expect(area()).toBeCloseTo(before);
});

test("a page's scale and what was measured by it come back in one step", async () => {
  // Drawn before the page has a scale. The first scale that is chosen gives the line its figure,
  // and the ones after it leave that alone.
  draw("length", [100, 100], [200, 100]);
  const state = () => [appStore.get().scales[1]?.label, ...figures()];
  const states = [state()];
  for (const scale of [oneTo100, oneTo50, null]) {
    choosePageScale([1, 2], scale);
    states.push(state());
  }
  // The last entry has no scale on the page, yet the line keeps 7.06 m at 1:100.
  expect(states.slice(1)).toEqual([
    ["1:100", "7.06 m 1:100"],
    // Once it has a scale, it keeps that until the person says otherwise.
    ["1:50", "7.06 m 1:100"],
    [undefined, "7.06 m 1:100"],
  ]);
  // Undo goes back through the states one at a time, down to the line without a scale, and redo
  // goes forward again. Both have to report that they did something.
  for (const before of states.slice(0, -1).reverse()) expect([await undo(), state()]).toEqual([true, before]);
  for (const after of states.slice(1)) expect([await redo(), state()]).toEqual([true, after]);
});

test.each(["page", "viewport"])("so do the scale of a %s and the measurement that it was chosen for", async (where) => {
  choosePageScale(1, oneTo100);
  // Inside a viewport the scale belongs to that and not to the page, so the state has to include
  // the viewports for the test to see the change.
  if (where === "viewport") addViewport(1, { x1: 0, y1: 0, x2: 300, y2: 400 }, oneTo100, "Detail");
  const line = draw("length", [50, 100], [150, 100]);
  const state = () => [appStore.get().scales[1]?.label, ...measureStore.get().viewports, ...figures()];
  const before = state();
  setMeasurementScale(line, oneTo50);
  const after = state();
  // Without a real change, the comparisons after undo and redo would hold for nothing.
  expect(after).not.toEqual(before);
  expect([await undo(), state()]).toEqual([true, before]);
  expect([await redo(), state()]).toEqual([true, after]);
});

test("a scale is deleted with all that was measured by it, and comes back in one step", async () => {
  choosePageScale(1, oneTo100);
  choosePageScale(2, oneTo50);
  draw("length", [100, 100], [200, 100]);
  const kept = draw("length", [100, 200], [200, 200]);
  draw("rectArea", [300, 100], [340, 120], [400, 160]);
  // A locked measurement outlives the deletion. The toast therefore counts two of the three that
  // were drawn at 1:100.
  screen.adapter.updateMarkups([kept], { locked: true });
  addViewport(1, { x1: 0, y1: 0, x2: 50, y2: 50 }, oneTo100, "Detail");
  const state = () => [Object.keys(appStore.get().scales), rows().map(({ id }) => id), measureStore.get().viewports];
  const before = state();
  // The scale is found by its key, made from its two sides, and the label serves the message. Page
  // 2 has 1:50 and isn't touched.
  deleteScale(scaleKey({ page: { value: 1, unit: "mm" }, world: { value: 100, unit: "mm" } }), "1:100");
  const after = state();
  expect(after).toEqual([["2"], [kept], []]);
  expect(appStore.get().toast?.text).toBe("Scale deleted with 1 viewport and 2 measurements.");
  expect(await undo()).toBe(true);
  expect(state()).toEqual(before);
  expect(await redo()).toBe(true);
  expect(state()).toEqual(after);
});

test("what was measured without a scale doesn't go with one that is 1:1", () => {
  const line = draw("length", [100, 100], [200, 100]);
  const details = measureDetailsOf(store().get(line)!, { ...measureKindLabels("length"), icon: "length" });
  // No scale is written as empty text and an empty key, not as 1:1. That keeps the line apart from
  // those that the deletion below looks for.
  expect(details).toMatchObject({ scaleText: "", scaleKey: "" });
  choosePageScale(2, customScale(1, "mm", 1, "mm"));
  deleteScale(scaleKey({ page: { value: 1, unit: "mm" }, world: { value: 1, unit: "mm" } }), "1:1");
  expect([appStore.get().scales, rows().map(({ id }) => id)]).toEqual([{}, [line]]);
});

test("points on a map say where they are", async () => {
  // The left half of the page, from 50 to 51 degrees north and 1 to 2 degrees east.
  const map =
    "/VP [<< /BBox [0 0 300 400] /Measure << /Subtype /GEO /GPTS [50 1 51 1 51 2 50 2] /LPTS [0 0 0 1 1 1 1 0] >> >>]";
  await screen.open(testDrawing([""], { width: 600, height: 400, pageEntries: map }));
  // The map is read after the drawing has opened, so nothing can be placed by it until its region
  // is there.
  await vi.waitFor(() => expect(geoStore.get().regions.size).toBe(1));
  // x 450 lies in the right half, off the map. No markup may be made, and an error is shown.
  draw("geoPoint", [450, 200]);
  expect([rows(), appStore.get().toast?.kind]).toEqual([[], "error"]);
  // Half way across and half way up the map: 50.5 degrees north and 1.5 degrees east.
  draw("geoPoint", [150, 200]);
  expect(rows()).toMatchObject([{ kind: "point", subject: "Point", measurement: { display: "50.500000N 1.500000E" } }]);

  screen.choose("select");
  // Reads the text from both the contents and the label drawn beside the point, which have to
  // change together.
  const told = () => {
    const [point] = store().all();
    return [point.contents, countStyleOf(point).label];
  };
  // x 225 is three quarters of the map's width of 300, which gives 1.75 degrees east. The height
  // stays, and so does the latitude.
  screen.drag([150, 200], [225, 200]);
  expect(told()).toEqual(Array(2).fill("50.500000N 1.750000E"));
  const onMap = store().all()[0].rect;
  // A point that exists may be dragged off the map, unlike a new one that is placed there. It then
  // says that there is no map, and undo gives back both its text and its place.
  screen.drag([225, 200], [450, 200]);
  expect(told()).toEqual(Array(2).fill("No map here"));
  expect(await undo()).toBe(true);
  expect([told()[0], store().all()[0].rect]).toEqual(["50.500000N 1.750000E", onMap]);
});

/**
 * Shared by the tests that render a card, so that the hook below unmounts it even when a test
 * fails half way.
 */
let root: Root | null = null;
afterEach(() => root?.unmount());

/** Takes up the calibration, and gives what its card stands in. */
async function startCalibration(): Promise<HTMLElement> {
  const room = document.createElement("div");
  room.className = "viewport-room";
  // The room covers the drawing but lets the pointer through, so clicks still reach the sheet
  // underneath.
  room.style.cssText = "position:absolute;inset:0;pointer-events:none";
  screen.host.append(room);
  root = createRoot(room);
  appStore.set({ tool: "calibrate" });
  root.render(
    <FloatSlot id="measure-prompt">
      <MeasurePrompt />
    </FloatSlot>,
  );
  // Rendering isn't finished when `render` returns, so the test goes on once the prompt's first
  // question is there.
  await vi.waitFor(() => expect(room.textContent).toContain("Click both ends of a length you know."));
  return room;
}

test("two clicks and a typed length set the scale", async () => {
  const room = await startCalibration();
  draw("calibrate", [100, 100], [200, 100]);
  // The field appears with the second click and takes the focus by itself, so that the length can
  // be typed without another click.
  const field = await vi.waitFor(() => {
    const input = room.querySelector<HTMLInputElement>("[aria-label='Known length'] input")!;
    expect(document.activeElement).toBe(input);
    return input;
  });
  const apply = room.querySelector(".answers [type='submit']")!;
  // Measured before typing: the line with the resulting scale comes up meanwhile, and must not
  // push the button down. With 3.528 m for 70.56 mm the scale is 1:50.
  const { top } = apply.getBoundingClientRect();
  // 200 points are 70.56 mm.
  document.execCommand("insertText", false, "3.528 m");
  await vi.waitFor(() => expect(room.textContent).toContain("Scale 1:50"));
  expect(apply.getBoundingClientRect().top, "the button moves away from the hand").toBeCloseTo(top);
  field.form!.requestSubmit();
  await vi.waitFor(() => expect(appStore.get().scales[1]?.label).toBe("1:50 (calibrated)"));
  // Once the scale is set the question is gone, and the length tool is in hand, ready to measure.
  expect([appStore.get().calibration, appStore.get().tool]).toEqual([null, "length"]);
});

test("Escape answers the question about old figures only where that stands", async () => {
  choosePageScale(1, oneTo100);
  draw("length", [100, 100], [200, 100]);
  const room = await startCalibration();
  appStore.set({ tool: "length" });
  applyScaleChoice(oneTo50);
  const keep = await vi.waitFor(() => {
    const button = [...room.querySelectorAll("button")].find(({ textContent }) => textContent === "Keep");
    expect(button).toBeDefined();
    return button!;
  });
  // The focus is still outside the question, so this Escape leaves the offer standing. After the
  // Keep button has the focus, the same key answers it.
  await userEvent.keyboard("{Escape}");
  expect(measureStore.get().rescaleOffer).toMatchObject({ count: 1 });
  keep.focus();
  await userEvent.keyboard("{Escape}");
  expect(measureStore.get().rescaleOffer).toBeNull();

  // Going back to 1:100 and on to 1:50 makes the line's figure old once more, which brings a new
  // offer.
  applyScaleChoice(oneTo100);
  applyScaleChoice(oneTo50);
  expect(measureStore.get().rescaleOffer).toMatchObject({ count: 1 });
  // With the last markup gone, the offer has to withdraw without an answer.
  store().remove(rows().map(({ id }) => id));
  await vi.waitFor(() => expect(measureStore.get().rescaleOffer).toBeNull()); // there is nothing left to ask about
});

test("each new line asks for its own length", async () => {
  const room = await startCalibration();
  draw("calibrate", [100, 100], [200, 100]);
  const field = () => room.querySelector<HTMLInputElement>("[aria-label='Known length'] input");
  await vi.waitFor(() => expect(document.activeElement).toBe(field()));
  // Two steps on and two back show that the card's controls follow each other in the Tab order,
  // and that the focus can return to the field.
  await userEvent.keyboard("{Tab}{Tab}");
  expect(document.activeElement?.ariaLabel, "the card follows").toBe("Labels in");
  await userEvent.keyboard("{Shift>}{Tab}{Tab}{/Shift}");
  expect(document.activeElement).toBe(field());
  // 12 is typed but never applied. The next line has to start with an empty field, or the length
  // of one line would be taken for another.
  await userEvent.fill(field()!, "12");
  field()!.blur();
  draw("calibrate", [100, 200], [300, 200]);
  await vi.waitFor(() => expect(document.activeElement).toBe(field()));
  expect(field()!.value).toBe("");
  appStore.set({ calibration: null });
});

test("the card makes way for the line whose length is asked for", async () => {
  const room = await startCalibration();
  const card = room.querySelector<HTMLElement>(".float-slot")!;
  // The card is rendered first and given its place afterwards, so its position is read once `left`
  // has been set.
  await vi.waitFor(() => expect(card.style.left).not.toBe(""));
  const { left, top } = card.getBoundingClientRect();
  // It runs under a corner of the card, and ends far from it.
  const start = screen.adapter.clientToPdf(left - 40, top + 10)!;
  const end = screen.adapter.clientToPdf(left + 100, top + 330)!;
  appStore.set({ calibration: { page: 1, lengthPdf: 100, start, end } });
  // The card has to move because the line crosses its corner, even though the far end is clear of
  // it.
  await vi.waitFor(() => {
    const now = card.getBoundingClientRect();
    expect([now.left, now.top]).not.toEqual([left, top]);
  });
  appStore.set({ calibration: null });
});

test("the card is about the selected area, also while a measuring tool is in hand", async () => {
  choosePageScale(1, oneTo100);
  // The first area is 100 by 100 units and the second 200 by 100, so their figures differ and tell
  // which one the card is about.
  const first = draw("rectArea", [50, 50], [100, 90], [150, 150]);
  draw("rectArea", [200, 50], [260, 90], [400, 150]);
  root = createRoot(screen.host.appendChild(document.createElement("div")));
  root.render(<MeasureDetailsCard EditFields={() => null} />);
  const card = () => document.querySelector("[aria-label='Measurement details']")?.textContent;
  const areaOf = (id: string) => rows().find((row) => row.id === id)!.measurement!.display;
  await vi.waitFor(() => expect(card()).toContain(areaOf(rows().find(({ id }) => id !== first)!.id)));
  // The tool stays in hand; the selection alone has to bring the card back to the first area.
  screen.adapter.select([first]);
  await vi.waitFor(() => expect(card()).toContain(areaOf(first)));
});

test("no scale is missing before the drawing's own ones are read", async () => {
  // Sets the two signs of a drawing still being read together: its markups are awaited, and the
  // scales to come are unknown.
  const awaited = (areAwaited: boolean) =>
    appStore.set({ areMarkupsAwaited: areAwaited, comingScales: areAwaited ? "unknown" : null });
  appStore.set({ ribbon: "measure", tool: "length" });
  awaited(true);
  root = createRoot(screen.host.appendChild(document.createElement("div")));
  root.render(<ScaleControl />);
  const control = () => document.querySelector<HTMLButtonElement>(".scale-control button");
  await vi.waitFor(() => expect(control()).toMatchObject({ ariaLabel: "Scale", disabled: true }));
  // While that lasts the control is disabled and mustn't claim that there is no scale, since one
  // may still be read.
  expect(screen.host.textContent).not.toContain("No scale");
  awaited(false);
  await vi.waitFor(() => expect(control()).toMatchObject({ ariaLabel: "No scale. Set scale", disabled: false }));
  // The width is compared between both states, so that the controls beside it don't shift when the
  // reading ends.
  const { width } = control()!.getBoundingClientRect();
  awaited(true);
  await vi.waitFor(() => expect(control()).toMatchObject({ ariaLabel: "Scale", disabled: true }));
  expect(control()!.getBoundingClientRect().width, "what stands beside it moves").toBe(width);
});

test("a scale that was typed counts after a press beside it, and for the sheet that is left", async () => {
  appStore.set({ ribbon: "measure", tool: "length" });
  root = createRoot(screen.host.appendChild(document.createElement("div")));
  root.render(<ScaleControl />);
  // Opens the menu and types at once. The focus is expected in the field for the real length,
  // which shows that the keys arrived there.
  const type = async (scale: string) => {
    await userEvent.click(await vi.waitUntil(() => document.querySelector(".scale-control button")));
    await vi.waitFor(() => expect(document.querySelector(".scale-menu")).not.toBeNull());
    await userEvent.keyboard(scale);
    await vi.waitFor(() => expect(document.activeElement?.ariaLabel).toBe("Real length"));
  };
  const isSet = (label: string) => vi.waitFor(() => expect(appStore.get().scales[1]?.label).toBe(label));
  await type("1:75");
  // Pressing elsewhere counts as accepting what was typed.
  await userEvent.click(document.body, { position: { x: 2, y: 2 } });
  await isSet("1:75");
  await type("1:80");
  // Ends the edit from outside, as leaving the sheet does, and has to apply the typed scale as
  // well.
  endTextEdit();
  await isSet("1:80");
  await type("1:90");
  // Escape is the one way here that drops what was typed, so 1:80 remains and 1:90 never takes
  // hold.
  await userEvent.keyboard("{Escape}");
  await vi.waitFor(() => expect(document.querySelector(".scale-menu")).toBeNull());
  await isSet("1:80");
});

test("the scale that is shown is that of the page in view, whatever is still selected on another", async () => {
  choosePageScale(1, oneTo100);
  const line = draw("length", [50, 50], [150, 50]);
  // Page 1 now has 1:50 too, but the line keeps 1:100. The control therefore shows the selected
  // line's scale while its page is in view, and the page's own scale once page 2 is.
  choosePageScale([1, 2], oneTo50);
  screen.adapter.select([line]);
  root = createRoot(screen.host.appendChild(document.createElement("div")));
  root.render(<ScaleControl />);
  const shown = () => document.querySelector(".scale-control button")?.ariaLabel;
  await vi.waitFor(() => expect(shown()).toBe("Scale: 1:100. Change scale"));
  appStore.set({ page: 2 });
  await vi.waitFor(() => expect(shown()).toBe("Scale: 1:50. Change scale"));
});

test("a scale may be typed while the list of scales is open", async () => {
  appStore.set({ ribbon: "measure", tool: "length" });
  root = createRoot(screen.host.appendChild(document.createElement("div")));
  root.render(<ScaleControl />);
  await vi.waitFor(() => expect(document.querySelector(".scale-control button")).not.toBeNull());
  await userEvent.click(document.querySelector(".scale-control button")!);
  await vi.waitFor(() => expect(document.querySelector(".scale-menu > select")).not.toBeNull());
  // The click gives the focus to the list. What is typed next must still be taken as a scale and
  // not as a search among the options.
  await userEvent.click(document.querySelector(".scale-menu > select")!);
  await userEvent.keyboard("1:96{Enter}");
  await vi.waitFor(() => expect(appStore.get().scales[1]?.label).toBe("1:96"));
});

test("who takes up another tool isn't asked for the length any more", () => {
  const calibration = { page: 1, lengthPdf: 100, start: { x: 0, y: 0 }, end: { x: 100, y: 0 } };
  appStore.set({ tool: "calibrate", calibration });
  // Moving the view is part of calibrating, so the pan tool leaves the question as it is, down to
  // the same object. A tool that measures something else drops it.
  chooseTool("pan");
  expect(appStore.get().calibration).toBe(calibration);
  chooseTool("area");
  expect(appStore.get().calibration).toBeNull();
});

test("a scale is typed as it stands on the sheet", async () => {
  // This test has a root and a place of its own, apart from the shared one. Their clean-up goes
  // into `offs`, which `afterEach` runs even if an expectation fails.
  const onSet = vi.fn();
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  root.render(<CustomScaleForm onSet={onSet} />);
  offs.push(
    () => root.unmount(),
    () => place.remove(),
  );
  await vi.waitFor(() => expect(document.activeElement?.getAttribute("aria-label")).toBe("Real length"));
  // The whole ratio is typed into the field for the real length, and has to come out as the same
  // scale that `customScale` makes of 1 mm to 50 mm.
  await userEvent.keyboard("1:50{Enter}");
  expect(onSet).toHaveBeenCalledWith(oneTo50);
});
