import type { Adapter } from "@app/adapter/engine/adapter";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import { noteSaved, tabOf } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { aboutDrawing, frontDrawing } from "@app/state/drawing/front";
import { inTurn, inTurnOf } from "@app/state/drawing/turns";
import { viewHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { insertTab, removeTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { joinBytes } from "@quorvel/core/bytes";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { redoCommand, undoCommand } from "../../markup-and-view/undo";
import { choosePageScale } from "../../measuring/measuringChoices";
import { deletePages, insertBlank, movePages, rotatePages } from "../pageOrder";
import { openForCommands } from "../testCommands";
import { changeDrawing } from "./changeDrawing";
import { bytesForEdit } from "./drawingBytes";
import { op } from "./op";
import { reopenWith } from "./reopening";

let adapter: Adapter;
let drawing: Drawing;
const plan = testDrawing(["0 0 50 50 re f", "0 0 90 50 re f", "0 0 50 90 re f"]);
let end: () => Promise<void>;

beforeEach(async () => {
  ({ adapter, drawing, end } = await openForCommands(plan));
});
afterEach(async () => {
  vi.restoreAllMocks();
  await end();
});

const square = (id: string, page: number) =>
  createAnnotation("square", { page, box: { x1: 0, y1: 0, x2: 90, y2: 90 }, rotation: 0 }, { idGenerator: () => id });
function draw(id: string, page: number): void {
  drawing.store.add([square(id, page)]);
  adapter.engineHandles()?.markup?.history.flush();
}
const marks = () =>
  drawing.store
    .all()
    .map(({ id, page }) => `${id}${page + 1}`)
    .sort()
    .join(" ");
const pageCount = () => appStore.get().doc.pages.length;

test("three changes are undone and redone in their order, and markups stay on their pages", async () => {
  draw("a", 0);
  draw("b", 1);
  adapter.setPageScale(2, customScale(1, "mm", 7, "mm"));
  expect(await deletePages([1])).toBe(true);
  expect([marks(), pageCount(), appStore.get().scales[1]?.worldValue]).toEqual(["b1", 2, 7]);
  draw("c", 0);

  await undo();
  expect([marks(), pageCount(), pagePanelStore.get().undo.length]).toEqual(["b1", 2, 1]);
  await undo();
  expect([marks(), pageCount(), appStore.get().scales[2]?.worldValue]).toEqual(["a1 b2", 3, 7]);
  expect(drawing.bytes).toBe(drawing.disk?.from); // the next save can add to the file
  expect(appStore.get().toast?.text).toBe("Undone: delete 1 page");
  await undo();
  await undo();
  expect([marks(), await undo(), appStore.get().history]).toEqual(["", false, { canUndo: false, canRedo: true }]);

  for (let step = 0; step < 4; step++) await redo();
  expect([marks(), pageCount(), appStore.get().history]).toEqual(["b1 c1", 2, { canUndo: true, canRedo: false }]);
});

test("after a change that saves write anew, undo gives back the file that they build on, unless one was saved since", async () => {
  const { disk } = drawing;
  const change = () =>
    changeDrawing("Clean", async (bytes) => ({ bytes: bytes.slice(), result: true }), { startsAfresh: true });
  expect([await change(), drawing.disk]).toEqual([true, null]);
  await undo();
  expect(drawing.disk).toBe(disk);
  await redo();
  expect(drawing.disk).toBeNull();
  const saved = { ...disk! };
  drawing.disk = saved;
  noteSaved(drawing, drawing.changes);
  await undo();
  expect(drawing.disk).toBe(saved);
  await redo();
  expect(drawing.disk).toBeNull();
});

test("keys pressed while a step still runs take theirs", async () => {
  for (const page of [1, 2]) expect(await deletePages([page])).toBe(true);
  undoCommand();
  undoCommand();
  await expect.poll(pageCount).toBe(3);
  redoCommand();
  redoCommand();
  await expect.poll(pageCount).toBe(1);
});

test("each open drawing keeps what can be undone in it, and what can be redone", async () => {
  const addTab = (added: Drawing) => viewerStore.set({ tabs: insertTab(viewerStore.get().tabs, tabOf(added)) });
  const flags = () => Object.values(appStore.get().history);
  const scale = () => appStore.get().scales[1]?.worldValue;
  addTab(drawing);
  draw("a", 1);
  choosePageScale(1, customScale(1, "mm", 7, "mm"));
  expect(await deletePages([3])).toBe(true);
  draw("b", 0);
  const other = await inTurn((turn) => adapter.open(plan, "other.pdf", turn));
  addTab(other);
  const look = async () => {
    await inTurn((turn) => adapter.showDrawing(other, turn));
    expect(await undo()).toBe(false);
    expect([flags(), pagePanelStore.get().undo]).toEqual([[false, false], []]);
    await inTurn((turn) => adapter.showDrawing(drawing, turn));
  };

  await look();
  expect([marks(), pageCount(), scale(), flags()]).toEqual(["a2 b1", 2, 7, [true, false]]);
  await undo();
  expect([marks(), flags(), pagePanelStore.get().undo.length]).toEqual(["a2", [true, true], 1]);
  await undo();
  await look();
  expect([pageCount(), scale(), flags()]).toEqual([3, 7, [true, true]]);
  await undo();
  expect([marks(), scale()]).toEqual(["a2", undefined]);
  await undo();
  await look();
  expect([marks(), flags()]).toEqual(["", [false, true]]);
  for (let step = 0; step < 4; step++) expect(await redo()).toBe(true);
  expect([marks(), pageCount(), scale(), flags()]).toEqual(["a2 b1", 2, 7, [true, false]]);

  await inTurn((turn) => adapter.showDrawing(other, turn));
  viewerStore.set({ tabs: removeTab(viewerStore.get().tabs, drawing.id) });
  expect(drawing.history?.state.size).toBe(0);
  viewerStore.set({ tabs: { tabs: [], active: null } });
});

test("pages are put in, moved and turned, and their selection goes along", async () => {
  draw("a", 0);
  pagePanelStore.set({ selected: [1, 3] });
  await movePages([1], 4);
  expect([marks(), pagePanelStore.get().selected, appStore.get().page]).toEqual(["a3", [2, 3], 3]);
  await insertBlank([1], "before", 2, { width: 300, height: 200 });
  expect([marks(), pagePanelStore.get().selected, pageCount()]).toEqual(["a5", [1, 2], 5]);
  await rotatePages([1], 90);
  expect(appStore.get().doc.pages[0]).toMatchObject({ width: 200, height: 300 });
  pagePanelStore.set({ selected: [1, 4], dialog: { kind: "delete", pages: [4] } });
  for (let step = 0; step < 3; step++) await undo();
  expect([marks(), pageCount()]).toEqual(["a1", 3]);
  // The first was a blank page, and the fourth is the third again.
  expect([pagePanelStore.get().selected, pagePanelStore.get().dialog]).toEqual([[3], null]);
});

test("one command at a time, and what is drawn meanwhile stays", async () => {
  draw("a", 0);
  draw("b", 0);
  const scale = (ratio: number) => adapter.setPageScale(1, customScale(1, "mm", ratio, "mm"));
  scale(50);
  const flattened = op("Flatten", async () => {
    const bytes = await bytesForEdit();
    const given = { markups: [square("b", 0)], beside: [] };
    draw("late", 1);
    await reopenWith("Flatten", bytes, null, given);
  });
  expect(await deletePages([1])).toBe(false);
  expect([await flattened, marks()]).toEqual([true, "b1 late2"]);
  expect(appStore.get().scales[1]?.worldValue).toBe(50);
  scale(20);
  await undo();
  expect(marks()).toBe("a1 b1 late2");
  expect(appStore.get().scales[1]?.worldValue).toBe(20);
});

test("while a long change is worked out, other drawings come to the front; what else is for its own waits", async () => {
  const addTab = (added: Drawing) => viewerStore.set({ tabs: insertTab(viewerStore.get().tabs, tabOf(added)) });
  addTab(drawing);
  const other = await inTurn((turn) => adapter.open(plan, "other.pdf", turn));
  addTab(other);
  await activate(drawing.id);
  draw("a", 0);
  draw("b", 0);
  draw("gone", 0);
  let end = () => {};
  const isWorking = new Promise<void>((resolve) => {
    end = resolve;
  });
  const changed = changeDrawing("Flatten", async (before) => {
    await isWorking;
    return { bytes: joinBytes([before, new TextEncoder().encode("\n")]), result: "flat", takes: (id) => id === "a" };
  });
  await vi.waitFor(() => expect(drawing.changing).not.toBeNull());
  draw("late", 1);
  drawing.store.remove(["gone"]);
  expect(await activate(other.id)).toBe(true);
  expect([frontDrawing(), pagePanelStore.get().busy]).toEqual([other, null]);
  expect(await rotatePages([1], 90)).toBe(true);
  const log: string[] = [];
  const onItsOwn = inTurnOf(drawing, () => log.push(marks()));
  await inTurnOf(other, () => log.push("other"));
  end();
  expect([await changed, await onItsOwn, log, frontDrawing()]).toEqual(["flat", 2, ["other", "b1 late2"], other]);
  expect([aboutDrawing(drawing, "Done"), aboutDrawing(other, "Done")]).toEqual([`${drawing.name}: Done`, "Done"]);

  expect(await activate(drawing.id)).toBe(true);
  expect([marks(), pagePanelStore.get().undo.length]).toEqual(["b1 late2", 1]);
  await undo();
  expect(marks()).toBe("a1 b1 late2");
  viewerStore.set({ tabs: { tabs: [], active: null } });
});

test("a long change waits until the person rests, and gives way to what they changed meanwhile", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  draw("a", 0);
  const log: unknown[] = [];
  viewHooks.holdInput = async () => {
    log.push("hold", drawing.bytes === before);
    return () => log.push("give back", drawing.bytes === before);
  };
  const before = drawing.bytes;
  const flatten = (meanwhile: () => void) => {
    const work = async (bytes: Uint8Array) => {
      meanwhile();
      const flat = joinBytes([bytes, new TextEncoder().encode("\n")]);
      return { bytes: flat, result: "flat", takes: (id: string) => id === "a" };
    };
    return changeDrawing("Flatten", work, { flattensFields: true });
  };
  const fillIn = () => {
    drawing.forms = new Map([["Owner", { value: "A", display: "A" }]]);
  };
  expect([await flatten(fillIn), log.splice(0)]).toEqual([null, ["hold", true, "give back", true]]);
  expect(appStore.get().toast?.text).toBe("Flatten failed: a form field was filled in meanwhile");
  expect(await flatten(() => drawing.store.update("a", { contents: "New" }))).toBeNull();
  expect([appStore.get().toast?.text, marks()]).toEqual(["Flatten failed: a markup was changed meanwhile", "a1"]);
  log.length = 0;
  expect([await flatten(() => {}), log, marks()]).toEqual(["flat", ["hold", true, "give back", false], ""]);
  delete viewHooks.holdInput;
});

test("what is drawn before a command's turn comes is part of what it changes", async () => {
  let endSave = (_: boolean) => {};
  drawing.writing = new Promise((end) => {
    endSave = end;
  });
  const flatten = async () => reopenWith("Flatten", await bytesForEdit(), null, { markups: [], beside: [] });
  const flattened = op("Flatten", flatten);
  draw("a", 0);
  endSave(true);
  drawing.writing = null;
  expect([await flattened, marks()]).toEqual([true, ""]);
});

test("a change that can't be shown leaves the drawing as it was", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  draw("a", 0);
  const { bytes, pageIds } = drawing;
  const broken = new TextEncoder().encode("%PDF-1.7 torn");
  expect(await op("Break", () => reopenWith("Break", broken))).toBe(false);
  expect(frontDrawing()).toBe(drawing);
  expect([drawing.bytes, drawing.pageIds, marks()]).toEqual([bytes, pageIds, "a1"]);
  expect(appStore.get().toast?.text).toMatch(/^Break failed: /);

  expect(await deletePages([1, 2, 3])).toBe(false);
  drawing.lock = { allows: () => false } as unknown as Drawing["lock"];
  expect(await deletePages([1])).toBe(false);
  expect(appStore.get().toast?.text).toContain("This drawing's password does not allow changing its pages.");
  expect(pageCount()).toBe(3);
});

test("a command that comes while a drawing opens changes nothing, and says why", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const showing = inTurn((turn) => adapter.showDrawing(drawing, turn));
  await vi.waitFor(() => expect(appStore.get().doc.phase).toBe("loading"), { interval: 0 });
  expect(await rotatePages([1], 90)).toBe(false);
  expect(appStore.get().toast?.text).toBe(`Rotate pages failed: ${drawing.name} is still opening`);
  await showing;
});
