/*
 * Runs makeLongPage against a small PDF built by hand, opened anew for each test, and checks what
 * becomes of sizes, markups, scales, bookmarks, links, map data and measurements. The helpers read
 * the state of the app and of the front drawing, so the same call gives values from before, after
 * and, where a test undoes, after the undo. Most expected numbers follow from the sheets: sheet 2
 * is 400 by 300, sheet 3 is shown as 300 by 400, and stacked they make a page of 400 by 700.
 */
import type { Adapter } from "@app/adapter/engine/adapter";
import { lengthAt, scaleOf } from "@app/adapter/measuring/testMeasuring";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { type GeoMeasures, subscribeGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import { linkFromXfdf } from "@quorvel/core/links/linkRecord";
import { readOutline } from "@quorvel/editing/pages/navigation/outlines/readOutline";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { withUserUnit } from "@quorvel/measure/scales/scale";
import { defaultPrecision } from "@quorvel/measure/units/precision";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeLinkMarkup } from "../../markup-and-view/linkMarkup";
import { openForCommands } from "../testCommands";
import { makeLongPage } from "./makeLongPage";

/** Four sheets, the third turned, with a colleague's stamp on the second, links and bookmarks. */
function plan(fourth = ""): Uint8Array {
  // Objects 3 to 6 are the pages, 7 to 9 the outline, 10 the stamp with its look in 20, and 21 the
  // contents that all pages share. The sheets inherit their size from the page tree. The parameter
  // adds entries to the fourth sheet only.
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R /Outlines 7 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R 4 0 R 5 0 R 6 0 R] /Count 4 /MediaBox [0 0 400 300] >>");
  const link = (to: string) => `<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] ${to} >>`;
  // Sheet 2 has one link to sheet 3 and one to sheet 1, so stacking sheets 2 and 3 leaves one link
  // that stays within the long page and one that leads out of it.
  const entries = [
    "",
    `/Annots [10 0 R ${link("/Dest [5 0 R /XYZ 10 20 null]")} ${link("/Dest [3 0 R /Fit]")}]`,
    "/Rotate 90",
    fourth,
  ];
  entries.forEach((entry, index) => {
    file.object(3 + index, `<< /Type /Page /Parent 2 0 R /Contents 21 0 R ${entry} >>`);
  });
  file.object(7, "<< /First 8 0 R /Last 9 0 R >>");
  file.object(8, "<< /Title (Third) /Parent 7 0 R /Next 9 0 R /Dest [5 0 R /Fit] >>");
  file.object(9, "<< /Title (Fourth) /Parent 7 0 R /Prev 8 0 R /Dest [6 0 R /Fit] >>");
  file.object(10, "<< /Type /Annot /Subtype /Stamp /Rect [10 10 60 40] /NM (seal) /F 4 /AP << /N 20 0 R >> >>");
  file.stream(20, "/Type /XObject /Subtype /Form /BBox [0 0 50 30] /Resources << >>", "1 0 0 rg 0 0 50 30 re f");
  file.stream(21, "", "100 100 100 50 re f");
  return file.table([...file.offsets.keys()], "/Size 22 /Root 1 0 R").bytes();
}

let adapter: Adapter;
let drawing: Drawing;
let end: () => Promise<void>;

beforeEach(async () => {
  ({ adapter, drawing, end } = await openForCommands(plan()));
  // Markups take a page index, but setPageScale takes a page number: "a" lies on the first sheet
  // and "c" on the turned third, while sheets 2 to 4 get a scale and sheet 1 has none.
  draw("a", 0);
  draw("c", 2);
  for (const page of [2, 3, 4]) adapter.setPageScale(page, customScale(1, "mm", 7, "mm"));
});
afterEach(() => end());

function draw(id: string, page: number): void {
  const box = { x1: 0, y1: 0, x2: 90, y2: 30 };
  drawing.store.add([createAnnotation("square", { page, box, rotation: 0 }, { idGenerator: () => id })]);
  adapter.engineHandles()?.markup?.history.flush();
}
const sizes = () => appStore.get().doc.pages.map(({ width, height }) => `${width}x${height}`);
const scales = () => appStore.get().doc.pages.map(({ number }) => appStore.get().scales[number]?.worldValue);
/**
 * Gives each markup of the front drawing as its page number and rounded corners, by id, such as
 * "2: 10,410,60,440".
 */
function places(): Record<string, string> {
  const markups = frontDrawing()?.store.all() ?? [];
  return Object.fromEntries(
    markups.map(({ id, page, rect: { x1, y1, x2, y2 } }) => [id, `${page + 1}: ${[x1, y1, x2, y2].map(Math.round)}`]),
  );
}

test("a long page takes the place of its pages, with all that lay on them", async () => {
  const before = places();
  expect(await makeLongPage([2, 3], "replace")).toBe(true);
  // The turned sheet is 300 wide and 400 high, in the middle under the other one.
  expect([sizes(), appStore.get().page]).toEqual([["400x300", "400x700", "400x300"], 2]);
  // The stamp was at y 10 to 40 on sheet 2, which now lies above the 400 high turned sheet, so it
  // is found at y 410 to 440.
  const moved = places();
  expect(Object.keys(moved).sort()).toEqual(["a", "c", "seal"]);
  expect([moved.a, moved.seal]).toEqual([before.a, "2: 10,410,60,440"]);
  // The box of 90 by 30 is turned with its sheet: 30 wide and 90 high, against the top left of the
  // sheet's area, so x 50 to 80 and y 310 to 400. The pattern leaves room for a difference of one.
  expect(moved.c).toMatch(/^2: (49|50),(309|310|311),(80|81),(400|401)$/);
  // Both stacked sheets had 7, so the long page has it too. The last value is that of the fourth
  // sheet, now page 3.
  expect(scales()).toEqual([undefined, 7, 7]);
  const { items } = await readOutline(drawing.bytes!);
  // The bookmark to the third sheet showed it whole and now leads to the top left of its area, x
  // 50 and y 400. The one to the fourth sheet only gets the new page index.
  expect(items.map(({ dest }) => [dest?.page, dest?.left, dest?.top])).toEqual([
    [1, 50, 400],
    [2, null, null],
  ]);

  // One undo has to bring back pages, markups and scales together.
  await undo();
  expect([sizes().length, places(), scales()]).toEqual([4, before, [undefined, 7, 7, 7]]);
});

test("a sheet that is a map stays one on the long page, and after an undo", async () => {
  // Closes the drawing that beforeEach opened, as this test needs a fourth sheet of its own. The
  // variables are set again below, so afterEach closes the new one.
  await end();
  const map = "/Subtype /GEO /GPTS [51 0 51.1 0 51.1 0.2 51 0.2] /GCS << /Type /GEOGCS /EPSG 4326 >>";
  const site = plan(`/VP [<< /Type /Viewport /BBox [0 0 400 300] /Measure << ${map} >> >>]`);
  ({ adapter, drawing, end } = await openForCommands(site));
  let maps: GeoMeasures = new Map();
  const stop = subscribeGeoMeasures((measures) => {
    maps = measures;
  });
  const places = () => [...maps].map(([page, [{ bbox }]]) => [page, bbox]);
  expect(places()).toEqual([[3, [0, 0, 400, 300]]]);
  expect(await makeLongPage([1, 4], "replace")).toBe(true);
  // Sheet 4 comes last and so lies at the bottom of the long page, where nothing shifts its box.
  // Only the page index changes, from 3 to 0.
  expect(places()).toEqual([[0, [0, 0, 400, 300]]]);
  await undo();
  expect(places()).toEqual([[3, [0, 0, 400, 300]]]);
  stop();
});

test("what was measured reads the same, also from a sheet with a user unit", async () => {
  await end();
  ({ adapter, drawing, end } = await openForCommands(plan("/UserUnit 2")));
  // The id is also the reading to expect, which lets the test check its own setup before it stacks
  // anything.
  const measured = (id: string, page: number, userUnit: number) => {
    const settings = withUserUnit({ scale: scaleOf(100), precision: defaultPrecision }, userUnit);
    return lengthAt(id, settings.scale, { page, contents: id, measure: { kind: "distance", settings, label: id } });
  };
  drawing.store.add([measured("10.00 m", 2, 1), measured("20.00 m", 3, 2)]);
  const readings = () =>
    appStore.get().markups.flatMap(({ id, measurement }) => {
      return measurement ? [[id, measurement.value.toFixed(2), measurement.display, measurement.scale]] : [];
    });
  // Readings are filled in some time after the markups are added, so the test waits for both.
  await vi.waitFor(() => expect(readings()).toHaveLength(2));
  const before = readings();
  expect(before.map(([id, value]) => id === `${value} m`)).toEqual([true, true]);
  expect(await makeLongPage([3, 4], "replace")).toBe(true);
  await vi.waitFor(() => expect(readings()).toEqual(before));
});

test("drawn links lead to the same places as before", async () => {
  const place = { page: 0, rect: { x1: 0, y1: 0, x2: 9, y2: 9 } };
  const at = { x: 10, y: 20, zoom: null };
  // The links lie on the first sheet, which isn't stacked, so only their targets may change.
  drawing.store.add([
    makeLinkMarkup(place, { kind: "page", page: 1, at }),
    makeLinkMarkup(place, { kind: "page", page: 2, at: null }),
    makeLinkMarkup(place, { kind: "page", page: 3, at: null }),
  ]);
  expect(await makeLongPage([2, 3], "replace")).toBe(true);
  const links = drawing.store
    .all()
    .flatMap((markup) => (markup.type === "unknown" ? linkFromXfdf(markup.element)! : []));
  // The point 10,20 on sheet 2 moves up by 400 to 10,420. The link to sheet 3 had no point and
  // gets the top left corner of its area, and the link to sheet 4 only follows the page from index
  // 3 to 2.
  expect(links.map(({ target }) => target)).toEqual([
    { kind: "page", page: 1, at: { x: 10, y: 420, zoom: null } },
    { kind: "page", page: 1, at: { x: 50, y: 400, zoom: null } },
    { kind: "page", page: 2, at: null },
  ]);
});

test("a long page can be a drawing of its own, and says what it lacks", async () => {
  // Sheet 3 now has 9 against the 7 of sheet 2, so the long page can't have one scale for all of
  // it.
  adapter.setPageScale(3, customScale(1, "mm", 9, "mm"));
  expect(await makeLongPage([2, 3], "new")).toBe(true);
  // Lost are the link to sheet 1 and the bookmark to sheet 4. Those that lead to sheet 3 stay, as
  // it is on the long page.
  expect(appStore.get().toast?.text).toBe("1 link to other places not carried; 1 bookmark to other places not carried");
  const made = frontDrawing()!;
  expect([made.name, sizes()]).toEqual(["plan (long page).pdf", ["400x700"]]);
  await vi.waitFor(() => expect(made.ownMarkups).toBe("read"));
  // "a" was on the first sheet and isn't carried into the new file.
  expect(Object.keys(places()).sort()).toEqual(["c", "seal"]);
  expect(places().seal).toBe("1: 10,410,60,440");
  // There is no scale for the whole page, but a viewport for each part: sheet 2 at the top over
  // the full width, sheet 3 below it with 50 free on either side.
  const viewports = adapter.state.doc?.mk?.takeoff.viewports.all() ?? [];
  expect([scales(), viewports.map(({ box }) => Object.values(box))]).toEqual([
    [undefined],
    [
      [0, 400, 400, 700],
      [50, 0, 350, 400],
    ],
  ]);
  // The drawing that the pages came from still has its four pages.
  expect(drawing.pageIds).toHaveLength(4);
});
