/*
 * Drives the measuring tools through a real screen: each test draws with pointer events on a test
 * drawing and reads the results back from the app store, the annotation store and the takeoff. A
 * fresh screen with page 1 at 1:100 is set up before each test and ended after it. Labels and
 * fills arrive later than the events that cause them, so those tests poll before they go on. Maps
 * are published outside the screen, so the tests that use them also clear them.
 */
import { appStore } from "@app/state/app-store/appStore";
import { toolEventHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { labelOffsetOf } from "@quorvel/annotations/model/operations/takeoff";
import { publishGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { worldMetresPerPoint } from "@quorvel/measure/scales/scale";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TestScreen } from "../engine/testScreen";
import { scaleOf } from "./testMeasuring";

let screen: TestScreen;
/** A room of 200 by 100 units with a column of 20. */
const plan = testDrawing(["100 100 200 100 re 150 120 20 20 re S", ""], { width: 600, height: 800 });
beforeEach(async () => {
  screen = await TestScreen.start();
  await screen.open(plan);
  // Scales are set by page number, from 1, while the takeoff and the markups count pages from 0.
  screen.adapter.setPageScale(1, customScale(1, "mm", 100, "mm"));
});
afterEach(() => screen.end());

/**
 * Read afresh on each call, so a test sees the state after its latest step.
 */
const rows = () => appStore.get().markups;
const takeoff = () => screen.adapter.currentTakeoff()!;

test("rooms that share a corner are two, also when the tool gets new options between them", () => {
  const areas = () => rows().map(({ measurement }) => measurement!.display);
  screen.choose("rectArea");
  screen.drag([320, 300], [400, 380], [500, 400]);
  const [first] = areas();
  // The same refresh runs whenever a page scale is set. It must not make the next drag continue
  // the first room.
  screen.adapter.refreshActiveMeasureTool();
  screen.drag([500, 400], [520, 420], [560, 460]);
  // The rooms are 180 by 100 and 60 by 60 units, so their texts have to differ, and the first must
  // stay as it was.
  expect(areas()).toEqual([first, expect.not.stringMatching(first!)]);
  // With the select tool the last one has its handles.
  screen.choose("select");
  // The drag starts on the corner where the second room ended and so pulls its handle; the count
  // stays at two.
  screen.drag([560, 460], [565, 470], [570, 480]);
  expect([areas().length, areas()[0]]).toEqual([2, first]);
});

test("the label of a measurement is first chosen, then dragged, and put back by a double click", async () => {
  const { adapter } = screen;
  screen.choose("rectArea");
  screen.drag([320, 300], [400, 380], [500, 400]);
  screen.choose("select");
  // With nothing selected, the first press on the label can only choose the markup.
  adapter.select([]);
  const [{ id }] = rows();
  const label = await vi.waitFor(() => {
    const [placed] = takeoff().placedLabels(0);
    expect(placed).toMatchObject({ id });
    return rectCentre(placed.box);
  });
  const offset = () => labelOffsetOf(adapter.annotationStore()!.get(id)!);
  // The offset is counted from the press to the last point: 30 to the right and 20 down in y.
  const dragLabel = () => screen.drag([label.x, label.y], [label.x + 20, label.y - 10], [label.x + 30, label.y - 20]);
  screen.hover(label.x, label.y);
  expect(adapter.state.viewer?.element.style.cursor).toBe("move");
  dragLabel();
  // The first drag selected the markup and left its label in place.
  expect([appStore.get().selection, offset()]).toEqual([[id], null]);
  dragLabel();
  expect(offset()?.x).toBeCloseTo(30, 0);
  // One undo takes back the whole drag, because the place is stored once, on release.
  adapter.undo();
  expect(offset()).toBeNull();
  adapter.redo();

  // After the redo the label is placed anew, and the double click has to hit it at its new place.
  const moved = await vi.waitFor(() => {
    const placed = rectCentre(takeoff().placedLabels(0)[0].box);
    expect(placed.x).toBeCloseTo(label.x + 30, 0);
    return placed;
  });
  screen.doubleClick(moved.x, moved.y);
  expect(offset()).toBeNull();
  screen.choose("pan");
  // Labels can be taken hold of only with the select tool, so panning over one changes nothing.
  dragLabel();
  expect(offset()).toBeNull();
});

test("by the label of one of several that are selected, all of them are moved", async () => {
  const { adapter } = screen;
  screen.choose("rectArea");
  screen.drag([320, 300], [400, 380], [500, 400]);
  screen.drag([320, 500], [400, 580], [500, 600]);
  screen.choose("select");
  const ids = rows().map(({ id }) => id);
  adapter.select(ids);
  const label = await vi.waitFor(() =>
    rectCentre(
      takeoff()
        .placedLabels(0)
        .find(({ id }) => id === ids[0])!.box,
    ),
  );
  const places = () => ids.map((id) => Math.round(adapter.annotationStore()!.get(id)!.rect.x1));
  const before = places();
  // Both markups must travel the full 60 units from the press to the last point.
  screen.drag([label.x, label.y], [label.x + 20, label.y], [label.x + 60, label.y]);
  expect(places()).toEqual(before.map((x) => x + 60));
  // The drag went to the markups, so the label got no offset of its own.
  expect(labelOffsetOf(adapter.annotationStore()!.get(ids[0])!)).toBeNull();
});

test("a click fills a room up to its walls, without its columns", async () => {
  screen.choose("dynamicFill");
  screen.click(250, 150);
  // The lines and the text of the page are read first.
  await vi.waitFor(() => expect(rows()).toHaveLength(1));
  // 19,600 square units at 1:100.
  expect(rows()[0].measurement).toMatchObject({ kind: "area", unit: "sq m", display: expect.stringMatching(/^24/) });
  // One unit is 25.4 / 72 mm on paper and 0.0353 m at 1:100, which makes 24.4 sq m. The whole room
  // would be 24.9, so it is the island count that shows the column was cut out.
  expect(appStore.get().toast?.text).toBe("Filled, with 1 island cut out.");
  screen.click(20, 20);
  await vi.waitFor(() => expect(appStore.get().toast?.text).toBe("No closed outline round that point."));
});

test("what is measured in a part of the sheet has the scale of that part", () => {
  const { adapter } = screen;
  const box = { x1: 0, y1: 400, x2: 600, y2: 800 };
  // The blank name is replaced by a numbered one, as the next check shows.
  takeoff().addViewport(0, box, scaleOf(10), " ");
  expect(measureStore.get().viewports).toMatchObject([{ page: 1, name: "Viewport 1" }]);
  screen.choose("length");
  // The line at 300 lies below the viewport and takes the page's 1:100; the one at 500 lies inside
  // and takes 1:10. Both are 100 units long on paper.
  for (const y of [300, 500]) {
    screen.click(100, y);
    screen.click(200, y);
  }
  expect(rows().map(({ measurement }) => measurement?.scale)).toEqual(["1:100", "1:10"]);
  const values = rows().map(({ measurement }) => measurement?.value ?? 0);
  expect(values[0]).toBeCloseTo(10 * values[1], 6);
  expect(takeoff().quantities().rows).toHaveLength(2);

  // Elsewhere on a page without a scale nothing is lost: it reads as on paper, and follows the page's scale later on.
  adapter.setPageScale(1, null);
  screen.choose("length");
  screen.click(100, 200);
  const drafts: (string | undefined)[] = [];
  // The hook is taken off again before the second click, so exactly one draft text is collected.
  toolEventHooks.draft = (draft) => void drafts.push(draft?.contents);
  // 72 units are one inch, 0.0254 m on paper, which reads as 0.03 m.
  screen.hover(172, 200);
  toolEventHooks.draft = undefined;
  expect(drafts).toEqual(["0.03 m"]);
  screen.click(172, 200);
  expect(appStore.get().toast?.text).toBe("Page 1 has no scale here yet.");
  expect(rows()[2].measurement).toMatchObject({ display: "0.03 m", noScale: true, scale: "No scale" });
  expect(
    takeoff()
      .quantities()
      .rows.map(({ scaleText }) => scaleText),
  ).toContain("No scale");
  adapter.setPageScale(1, customScale(1, "mm", 100, "mm"));
  // The waiting line took the new scale by itself: 25.4 mm times 100 is 2.54 m.
  expect(rows()[2].measurement?.value).toBeCloseTo(2.54, 6);

  screen.choose("calibrate");
  screen.click(100, 500);
  screen.click(200, 500);
  // Both points lie in the viewport, so the calibration is for it. With one point outside, as in
  // the next pair, it is for the page.
  expect(measureStore.get().calibrationViewport?.name).toBe("Viewport 1");
  screen.click(100, 300);
  screen.click(100, 500);
  expect(measureStore.get().calibrationViewport).toBeNull();
  expect(adapter.settingsForPage(0).scale).toEqual(scaleOf(100));
});

test("what is measured on a map adds up, though it is stretched there from place to place", () => {
  const wgs84 = { type: "GEOGCS", epsg: 4326, wkt: null };
  const map = { bbox: [0, 0, 600, 800], gpts: [51, 0, 52, 0, 52, 1, 51, 1], lpts: null, bounds: null, gcs: wgs84 };
  publishGeoMeasures(new Map([[0, [{ ...map, dcs: null, pcsm: null, name: "" }]]]));
  screen.choose("rectArea");
  screen.drag([320, 300], [400, 380], [500, 400]);
  // Same size on paper but further up the map, so the two rooms get different ground scales and
  // must still share one row.
  screen.drag([320, 600], [400, 680], [500, 700]);
  const scales = rows().map(({ measurement }) => measurement?.scale);
  expect([scales, takeoff().quantities().rows]).toMatchObject([
    ["Ground", "Ground"],
    [{ scaleText: "Ground", items: 2 }],
  ]);
  // Published maps outlive the screen; left in place they would reach the next test.
  publishGeoMeasures(new Map());
});

test("a part of a map has the scale by which people measure there, whatever the page's unit and scale", async () => {
  const { adapter } = screen;
  await screen.open(testDrawing([""], { width: 600, height: 800, pageEntries: "/UserUnit 2" }));
  // Scales belong to the open drawing, so the newly opened one needs its own. It must have no
  // effect on the map.
  adapter.setPageScale(1, customScale(1, "mm", 100, "mm"));
  const wgs84 = { type: "GEOGCS", epsg: 4326, wkt: null };
  const map = { bbox: [0, 0, 600, 800], gpts: [51, 0, 52, 0, 52, 1, 51, 1], lpts: null, bounds: null, gcs: wgs84 };
  publishGeoMeasures(new Map([[0, [{ ...map, dcs: null, pcsm: null, name: "" }]]]));
  screen.choose("length");
  screen.click(100, 100);
  screen.click(200, 100);
  const scale = adapter.scaleIn(0, { x1: 100, y1: 100, x2: 200, y2: 100 })!;
  // A user unit of 2 makes 100 page units 200 points long.
  const points = 100 * 2;
  expect((worldMetresPerPoint(scale) * points) / rows()[0].measurement!.value).toBeCloseTo(1, 2);
  publishGeoMeasures(new Map());
});
