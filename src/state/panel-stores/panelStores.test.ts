/*
 * Checks the small stores behind the side panels: measuring inputs, count units, the pages panel
 * with its thumbnails, and the custom columns. The column definitions are module state that the
 * tests change through the real functions, so hooks reset them around each test. Two column tests
 * put a drawing in front within a turn, because what is exported or counts as unsaved depends on
 * it, and take it away again at the end. The thumbnail tests are plain arithmetic on widths in
 * pixels.
 */
import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import type { ColumnStore } from "@app/model/custom-columns/columnTypes";
import { fakeStorage } from "@app/model/testStorage";
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { isUnsaved } from "../drawing/changes";
import { makeDrawing, newPageIds } from "../drawing/drawing";
import { setFrontDrawing } from "../drawing/front";
import { inTurn } from "../drawing/turns";
import {
  applyToolColumns,
  currentColumnDefs,
  exportColumnDefs,
  loadColumnDefs,
  offerColumnDefs,
  pendingToolColumnValues,
  setColumnDefs,
  setColumnDefsSource,
} from "./columnDefs";
import { readCountUnits, saveCountUnits } from "./countUnits";
import { measureStore } from "./measureStore";
import { pageLabelsOrNumbers, pagePanelStore, waitForPagePanel } from "./pagePanelStore";
import { clampThumbWidth, gridThumbWidth, thumbBox, thumbCellWidth, thumbColumns } from "./thumbnailSizes";

/**
 * The id is the name in lower case, which a later test relies on: "Rate" is filled in under
 * "rate".
 */
const columns = (...names: string[]): ColumnStore => ({
  ...EMPTY_COLUMN_STORE,
  columns: names.map((name) => ({ id: name.toLowerCase(), name, type: "text" })),
});
const names = () => currentColumnDefs().columns.map(({ name }) => name);
/**
 * Turns values by column name into values by id, for columns whose ids are made while the test
 * runs. A name that no current column has drops out, so compare the names as well.
 */
const idsOf = (values: { readonly [name: string]: string }) =>
  Object.fromEntries(
    currentColumnDefs().columns.flatMap(({ id, name }) => (values[name] === undefined ? [] : [[id, values[name]]])),
  );

beforeEach(() => loadColumnDefs(null));
// A source left behind would supply columns to later tests.
afterEach(() => setColumnDefsSource(() => null));

test("another drawing starts without joins and offers, but with the user's own values", () => {
  measureStore.set({ depth: 3, arcNext: true, joinPick: [], pendingViewport: { page: 1, box: {} as never } });
  measureStore.reset();
  expect(measureStore.get()).toMatchObject({ depth: 3, arcNext: false, joinPick: null, pendingViewport: null });
});

test("count units are kept where they are known", () => {
  // "league" is dropped as unknown while "ha" beside it survives: one bad unit doesn't cost the
  // other.
  fakeStorage({ "quorvel-markup.countUnits": '{"lengthUnit":"league","areaUnit":"ha"}' });
  expect(readCountUnits()).toEqual({ areaUnit: "ha" });
  saveCountUnits({ lengthUnit: "ft" });
  expect(readCountUnits()).toEqual({ lengthUnit: "ft", areaUnit: "ha" });
});

test("whoever waits for the pages panel goes on when its command has ended", async () => {
  const idle = vi.fn();
  pagePanelStore.set({ busy: "Rotate pages" });
  const waiting = waitForPagePanel().then(idle);
  pagePanelStore.set({ progress: { done: 1, total: 2 } });
  // Callbacks already queued run here, so a wait that ended with the progress change would show up
  // as a call of `idle`.
  await Promise.resolve();
  expect(idle).not.toHaveBeenCalled();
  pagePanelStore.set({ busy: null });
  await waiting;
  // With nothing busy the wait must end by itself; otherwise this test would time out.
  await waitForPagePanel();
});

test("labels count only when there is one for each page", () => {
  expect(pageLabelsOrNumbers({ labels: ["i", "ii"] }, 2)).toEqual(["i", "ii"]);
  expect(pageLabelsOrNumbers({ labels: ["i"] }, 2)).toEqual(["1", "2"]);
});

test("thumbnails fill the panel", () => {
  // Two columns of 150 need 16 + 150 + 8 + 150 = 324 pixels, so 300 holds one and 332 two. A panel
  // of 10 gives 0 before the lower bound of 1 applies.
  expect([thumbColumns(300, 150), thumbColumns(332, 150), thumbColumns(10, 150)]).toEqual([1, 2, 1]);
  // (332 - 16 - 8) / 2 = 154. At 10 the padding exceeds the panel, and the width stops at 0.
  expect([thumbCellWidth(332, 150), thumbCellWidth(10, 150)]).toEqual([154, 0]);
  expect([clampThumbWidth(20, 300), clampThumbWidth(900, 300)]).toEqual([100, 284]);
  // Aspect 2 is upright, so the height fills the square and the width halves; NaN falls back to
  // 0.707.
  expect([thumbBox(100, 2), thumbBox(100, Number.NaN)]).toEqual([
    { width: 50, height: 100 },
    { width: 100, height: 70.7 },
  ]);
});

test.each([300, 332, 500, 801])("in a panel of %i pixels the grid button leads to one column and back", (panel) => {
  // At 100 these panels hold two columns or more, so this takes the grid branch. For 332 it gives
  // floor((332 - 24) / 2) + 1 = 155, just too wide for two; for 300 the result 139 is raised to
  // 150.
  const single = gridThumbWidth(panel, 100);
  expect(thumbColumns(panel, single)).toBe(1);
  expect(thumbColumns(panel, gridThumbWidth(panel, single))).toBeGreaterThan(1);
});

test("columns of a profile give way to the user's own, until a drawing without any opens", () => {
  setColumnDefsSource(() => columns("Profile"));
  offerColumnDefs(columns("Offered"));
  expect(names()).toEqual(["Offered"]);
  setColumnDefs(columns("Own"));
  offerColumnDefs(columns("Offered"));
  expect(names()).toEqual(["Own"]);
  const text = exportColumnDefs();
  // Text that can't be read counts as no columns, so the user's own are gone and the source steps
  // in.
  loadColumnDefs("no columns");
  expect(names()).toEqual(["Profile"]);
  loadColumnDefs(text);
  // Columns read back from exported text resist an offer just as those set by hand do.
  offerColumnDefs(columns("Offered"));
  expect(names()).toEqual(["Own"]);
});

test("columns that the user made are there in the next drawing, and go along with it once it has values for them", async () => {
  fakeStorage({});
  setColumnDefs(columns("Rate"));
  loadColumnDefs();
  const drawing = makeDrawing({ name: "next.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  // The columns carry over, but the export stays null until a markup holds a value for one of
  // them.
  expect([names(), exportColumnDefs()]).toEqual([["Rate"], null]);
  const box = { x1: 0, y1: 0, x2: 9, y2: 9 };
  const fillIn = (column: string) =>
    drawing.store.add(
      createAnnotation("square", { page: 0, box, rotation: 0, data: { [columnValuesKey]: { [column]: "5" } } }),
    );
  // No column has this id, so the value doesn't make the definitions part of the drawing.
  fillIn("forgotten");
  applyToolColumns([{ name: "Room" }]);
  expect([names(), exportColumnDefs()]).toEqual([["Rate", "Room"], null]);
  fillIn("rate");
  expect(exportColumnDefs()).toContain("Rate");
  offerColumnDefs(columns("Offered"));
  expect(names()).toEqual(["Rate", "Room"]);
  // An emptied list carries over as well: the next load brings back neither Rate nor Room.
  setColumnDefs(EMPTY_COLUMN_STORE);
  loadColumnDefs();
  expect(names()).toEqual([]);
  await inTurn((turn) => setFrontDrawing(null, turn));
});

test("columns that the user makes are unsaved work, those that a tool brings along aren't", async () => {
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  applyToolColumns([{ name: "Room" }]);
  expect([names(), isUnsaved(drawing)]).toEqual([["Room"], false]);
  setColumnDefs(columns("Rate"));
  expect(isUnsaved(drawing)).toBe(true);
  await inTurn((turn) => setFrontDrawing(null, turn));
});

test("a saved tool adds the columns that are missing, and fills those that take values", () => {
  setColumnDefs({
    ...EMPTY_COLUMN_STORE,
    columns: [
      { id: "rate", name: "Rate", type: "number" },
      { id: "sum", name: "Sum", type: "formula", formula: "{Rate} * 2" },
    ],
  });
  // Names match regardless of case, and "12" becomes a number for Rate. Sum is a formula and takes
  // no value, Trade is added without one, and the nameless entry is skipped.
  applyToolColumns([
    { name: "RATE", value: "12" },
    { name: "Sum", value: "3" },
    { name: "Room", value: "A1" },
    { name: "Trade" },
    { name: "", value: "nameless" },
  ]);
  expect(names()).toEqual(["Rate", "Sum", "Room", "Trade"]);
  expect(pendingToolColumnValues()).toEqual({ rate: 12, [currentColumnDefs().columns[2].id]: "A1" });
  // The tool stays in hand while another drawing comes to the front, which has columns of its own.
  loadColumnDefs(JSON.stringify({ ...EMPTY_COLUMN_STORE, columns: [{ id: "cost", name: "Rate", type: "number" }] }));
  // Rate is now found under the id "cost". This drawing has no formula named Sum, so that column
  // is added anew and its "3" is kept as text.
  const values = pendingToolColumnValues();
  expect(names()).toEqual(["Rate", "Sum", "Room", "Trade"]);
  expect(values).toEqual({ cost: 12, ...idsOf({ Sum: "3", Room: "A1" }) });
  applyToolColumns([]);
  expect(pendingToolColumnValues()).toEqual({});

  // 49 columns leave room for one more: the fiftieth is added, the next is dropped.
  setColumnDefs(columns(...Array.from({ length: 49 }, (_, n) => `Column ${n}`)));
  applyToolColumns([{ name: "Last" }, { name: "Too many" }]);
  expect(names().slice(-2)).toEqual(["Column 48", "Last"]);
});
