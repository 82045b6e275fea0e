/*
 * Runs joining, rejoining, undoing and snapping against a fake adapter, with the app's own stores
 * and undo timeline. Picks go in through `addJoinPick`, and the toasts, the remaining picks and
 * the joins tell what became of them. One drawing serves all the tests, so markers placed by one
 * are still in its store for the next.
 */
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import type { MatchlineJoin } from "@app/model/measuring/rules/matchlines";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { beforeEach, expect, test, vi } from "vitest";
import { addJoinPick, pickJoinPoint, rebuildMatchlines, startJoinSheets } from "./joinSheets";

const drawing = makeDrawing({ name: "site.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(3) });
const marker = (id: string) =>
  createAnnotation("square", { id, page: 0, rotation: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 } });
/**
 * Changes the store as placing does: the markers of displaced joins go and the new one comes. It
 * works on the drawing's real store, so that undo has markups to bring back.
 */
const placeMatchlineMarkers = vi.fn(({ id }: MatchlineJoin, _name: unknown, displaced: readonly string[]) => {
  drawing.store.remove(displaced);
  return drawing.store.add(marker(id)).length;
});
const adapter = fakeAdapter({
  placeMatchlineMarkers,
  rebuildMatchlineMarkers: () => 2,
  clientToPdf: (x, y) => (x < 0 ? null : { page: 2, x, y }),
  // One unit of the page is two pixels here, so the snap distance of 12 pixels has to arrive as a
  // tolerance of 6 units. `snapToDrawing` below answers to no other tolerance.
  pdfToClient: (_page, x, y) => ({ x: 2 * x, y: 2 * y }),
  snapToDrawing: (_page, { x, y }, tolerance) => (tolerance === 6 && x < 50 ? { x: 40, y } : null),
});

const toast = () => appStore.get().toast?.text;
const pick = (page: number, x: number, y: number) => addJoinPick({ page, p: { x, y } });
const picked = () => measureStore.get().joinPick?.length;
const joins = () => measureStore.get().joins.map(({ from, to }) => [from, to]);

beforeEach(async () => {
  setCurrentAdapter(adapter);
  await inTurn((turn) => adapter.showDrawing(drawing, turn));
  appStore.set({ doc: { phase: "ready", name: "site.pdf", error: null, pages: [{}, {}, {}] as never } });
});

test("two sheets are joined by two points on each", () => {
  rebuildMatchlines();
  expect(toast()).toBe("This file has no joined sheets. Their old markers were removed.");
  startJoinSheets();
  pick(1, 700, 0);
  pick(2, 0, 0);
  // The refused pick on sheet 2 isn't kept: the count stays at 1, and the same step can be tried
  // again.
  expect([toast(), picked()]).toEqual(["Pick both points of a matchline on one sheet.", 1]);
  pick(1, 700, 500);
  pick(1, 0, 0);
  expect([toast(), picked()]).toEqual(["Go to the other sheet for these two points.", 2]);
  pick(2, 10, 0);
  pick(3, 10, 500);
  expect([toast(), picked()]).toEqual(["Pick both points of a matchline on one sheet.", 3]);
  pick(2, 10, 500);
  expect([toast(), picked(), joins()]).toEqual(["Sheets 1 and 2 joined at the matchline.", undefined, [[1, 2]]]);
  expect(isUnsaved(drawing)).toBe(true);

  const [first] = measureStore.get().joins;
  startJoinSheets();
  // The number of picks gives y, so the points come at 0, 10, 20 and 30 and the two on a sheet
  // never coincide. Sheet 2 comes first this time, which turns the join round.
  for (const page of [2, 2, 1, 1]) pick(page, page, picked()! * 10);
  expect(joins()).toEqual([[2, 1]]);
  // The earlier join of the same two sheets is displaced, and its id is handed on so that its
  // marker goes too.
  expect(placeMatchlineMarkers.mock.lastCall?.[2]).toEqual([first!.id]);
  rebuildMatchlines();
  expect(toast()).toBe("Matchline markers made again.");

  startJoinSheets();
  // Both points on each sheet are the same, so they make no line to map across. The join that was
  // there stays.
  for (const page of [1, 1, 3, 3]) pick(page, 5, 5);
  expect([toast(), joins()]).toEqual(["The matchline points could not be joined.", [[2, 1]]]);
});

test("undoing a join gives back the one before, markers and all", async () => {
  // Joins and marker ids are read together, because undo has to bring both back in the same step.
  const state = () => [joins(), drawing.store.all().map(({ id }) => id)];
  const [before, ids] = state();
  startJoinSheets();
  for (const page of [1, 1, 2, 2]) pick(page, 5, picked()! * 10);
  const after = state();
  expect(after).toEqual([[[1, 2]], [measureStore.get().joins[0].id]]);
  await undo();
  expect(state()).toEqual([before, ids]);
  await redo();
  expect(state()).toEqual(after);
});

// At 30 the drawing's line is near and x becomes 40. At 60 nothing is near and the point stays as
// pressed. At -1 there is no page under the pointer.
test.each([
  [30, { page: 2, p: { x: 40, y: 7 } }],
  [60, { page: 2, p: { x: 60, y: 7 } }],
  [-1, null],
])("a press at %i picks the drawing's own line where it is near", (clientX, point) => {
  expect(pickJoinPoint({ clientX, clientY: 7 } as MouseEvent)).toEqual(point);
});
