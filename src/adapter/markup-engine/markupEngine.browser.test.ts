/*
 * Runs a real adapter in the browser on a sample plan, drives it with made-up pointer and key
 * events, and checks the drawing's store, the app store and the active tool. Each test gets its
 * own adapter and host element, while the app store is shared and therefore reset first. A drawing
 * has to be open before a tool is used, because the events are aimed at its viewer. Many of the
 * tests are about work that is still under way, such as pen strokes, typed text and half-drawn
 * outlines, when the tool or the drawing changes.
 */
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { answerDiscardConfirm, requestDiscardConfirm } from "@app/state/discardConfirm";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { handOverTool } from "@app/state/engine-access/engineCommands";
import { endTextEdit, textEditState } from "@app/state/textEditing";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pageToView } from "@quorvel/core/geometry/page";
import { metricScalePresets } from "@quorvel/measure/scales/drawingScale";
import { PathTool } from "@quorvel/tools/drawing/point-by-point/pathTool";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Adapter } from "../engine/adapter";
import { makeAdapter } from "../engine/makeAdapter";
import { startEngine } from "../engine/startUp";
import { moveHalfDrawn } from "./halfDrawn";

let adapter: Adapter;
let host: HTMLElement;
let plan: Uint8Array;
beforeEach(async () => {
  // Fetched once and kept for the later tests. Further drawings are made by opening the same bytes
  // under another name.
  plan ??= new Uint8Array(await (await fetch("/samples/sample-plan.pdf")).arrayBuffer());
  host = document.createElement("div");
  host.style.cssText = "width:900px;height:700px;position:relative";
  document.body.append(host);
  appStore.reset();
  adapter = makeAdapter();
  await startEngine(adapter);
  adapter.mount(host);
});
afterEach(async () => {
  // Text editing is state outside the adapter, so a new adapter alone wouldn't end it for the next
  // test.
  endTextEdit();
  await inTurn((turn) => adapter.close(turn));
  host.remove();
});

const open = (name = "plan.pdf") => inTurn((turn) => adapter.open(plan, name, turn));
const show = (drawing: Drawing) => inTurn((turn) => adapter.showDrawing(drawing, turn));

function choose(tool: ToolKind): void {
  // The store is set first, because the hand-over is given only the adapter and no tool.
  appStore.set({ tool });
  handOverTool(adapter);
}

/** Tells the viewer of a pointer at a point of the first page, counted from its lower left corner. */
function fire(name: string, point: Point, more: PointerEventInit): void {
  const { viewer } = adapter.state;
  const view = viewer?.pageView(0);
  if (!viewer || !view) throw new Error("nothing is shown");
  const window = viewer.element.getBoundingClientRect();
  const origin = viewer.clientToViewer(window.left, window.top);
  const { x, y } = pageToView(view, point);
  // Taking the viewer coordinates of the element's corner off those of the point leaves the offset
  // inside the element. With the element at 50, its corner at viewer x 300 and the point at 340,
  // clientX is 90.
  const place = { clientX: window.left + x - origin.x, clientY: window.top + y - origin.y };
  const facts = { pointerId: 1, pointerType: "mouse", button: 0, bubbles: true, cancelable: true };
  // What the caller passes is spread last, so it can replace the pointer's id and type as well as
  // add the buttons.
  viewer.element.dispatchEvent(new PointerEvent(name, { ...facts, ...place, ...more }));
}

/** Presses, moves and releases the mouse at such points. */
function drag(points: readonly Point[], more: PointerEventInit = {}): void {
  // A single point makes a click: press, one move on the spot and release.
  fire("pointerdown", points[0], { buttons: 1, ...more });
  for (const point of points) fire("pointermove", point, { buttons: 1, ...more });
  fire("pointerup", points[points.length - 1], { buttons: 0, ...more });
}

const at = (x: number, y: number): Point => ({ x, y });

function pressEnter(): void {
  const modifiers = { shift: false, ctrl: false, alt: false, meta: false };
  const key = { phase: "down", key: "Enter", code: "Enter", repeat: false, inEditable: false, ...modifiers } as const;
  // Goes straight to the tool manager, past the listeners of the viewer, and does nothing while no
  // drawing is in front.
  adapter.state.doc?.mk?.tools.handleKey(key);
}

test("what is drawn is listed, counts as unsaved, can be undone, and is there after a change of drawing", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  expect(isUnsaved(drawing)).toBe(false);
  // The lists are compared before and after drawing, so the first count waits until the reading in
  // the background has settled.
  const before = appStore.get().markups.length;
  choose("rectangle");
  drag([at(100, 100), at(150, 150), at(200, 180)]);
  expect(drawing.store.size).toBeGreaterThan(0);
  // The new markup is expected last in the list. Its page is counted from one there, while the
  // engine calls the same page 0.
  const [row] = appStore.get().markups.slice(-1);
  expect(appStore.get().markups).toHaveLength(before + 1);
  expect(row).toMatchObject({ kind: "rectangle", subject: "Rectangle", page: 1, layer: "Markups", status: "open" });
  expect([isUnsaved(drawing), appStore.get().history.canUndo]).toEqual([true, true]);
  adapter.undo();
  expect(appStore.get().markups).toHaveLength(before);
  adapter.redo();

  await open("other.pdf");
  await show(drawing);
  // The id has to outlast undo, redo and the stay in the background, since the selection below
  // relies on it.
  expect(appStore.get().markups.map(({ id }) => id)).toContain(row.id);
  choose("select");
  adapter.select([row.id]);
  expect(appStore.get().selection).toEqual([row.id]);
  adapter.deleteSelected();
  expect(drawing.store.has(row.id)).toBe(false);
});

test("a pen's last stroke isn't lost, and can be undone, when the drawing is left at once", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  const before = drawing.store.size;
  choose("ink");
  drag([at(100, 100), at(130, 160), at(200, 180), at(260, 120)]);
  // Nothing waits between the release of the pointer and this, so the stroke is still pending in
  // the pen's tool and has to be completed on leaving.
  await open("other.pdf");
  expect([drawing.store.size, isUnsaved(drawing)]).toEqual([before + 1, true]);
  await show(drawing);
  adapter.undo();
  expect(drawing.store.size).toBe(before);
});

test("a text is typed as soon as it is placed, and its making and typing are one step", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  const before = drawing.store.size;
  choose("freeText");
  drag([at(100, 400), at(150, 350), at(260, 340)]);
  const { id, fresh } = textEditState();
  expect([fresh, drawing.store.size]).toEqual([true, before + 1]);
  if (id) drawing.store.update(id, { contents: "Door 12" });
  adapter.exportXfdf(); // markups may be written meanwhile
  // The press that ends the typing places no second text.
  drag([at(400, 100), at(450, 90), at(500, 60)]);
  endTextEdit();
  expect(drawing.store.size).toBe(before + 1);
  adapter.undo();
  expect(drawing.store.size).toBe(before);
});

test("two fingers that zoom while a text is typed place no second one", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  choose("freeText");
  drag([at(100, 400), at(150, 350), at(260, 340)]);
  const before = drawing.store.size;
  const [first, second] = [10, 11].map((pointerId) => ({ pointerId, pointerType: "touch" }));
  // This finger stays down during the whole drag of the second one and is lifted only afterwards.
  fire("pointerdown", at(300, 200), first);
  endTextEdit(); // the finger is beside the text
  drag([at(400, 100), at(450, 90), at(500, 60)], second);
  fire("pointerup", at(250, 210), first);
  expect(drawing.store.size).toBe(before);
  // With both fingers up, the same movement by mouse does place a text, so the tool wasn't left
  // blocked.
  drag([at(400, 100), at(450, 90), at(500, 60)]);
  expect(drawing.store.size).toBe(before + 1);
});

test("Enter opens the selected text, and nothing else", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  choose("freeText");
  drag([at(100, 400), at(150, 350), at(260, 340)]);
  const id = textEditState().id!;
  drawing.store.update(id, { contents: "Door 12" });
  endTextEdit();
  // Unlike pressEnter this sends a real key event through the viewer's element. It answers with
  // the text that is open afterwards and whether the key was used up.
  const openByEnter = (ids: readonly string[]) => {
    adapter.select(ids);
    const event = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
    adapter.state.viewer!.element.dispatchEvent(event);
    return [textEditState().id, event.defaultPrevented];
  };
  choose("select");
  // With an empty selection the key keeps its default action, so that others can still use it.
  expect(openByEnter([])).toEqual([null, false]);
  expect(openByEnter([id])).toEqual([id, true]);
});

test("a double click opens a text with the tool that made it, too", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  choose("freeText");
  drag([at(100, 400), at(150, 350), at(260, 340)]);
  const id = textEditState().id!;
  drawing.store.update(id, { contents: "Door 12" });
  endTextEdit();
  adapter.select([]);
  const before = drawing.store.size;
  // The string has two characters, so this clicks twice. The browser makes no dblclick out of
  // events sent by script, which is why it is fired separately.
  for (const _ of "12") drag([at(110, 393)]);
  fire("dblclick", at(110, 393), {});
  // An unchanged count shows that neither click placed another text, and fresh is false because
  // this one existed before.
  expect([textEditState(), drawing.store.size]).toEqual([{ id, fresh: false }, before]);
});

test("a text box that goes away again leaves a saved drawing saved, unless something else has changed", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  const placeAndRemove = (meanwhile?: () => void) => {
    choose("freeText");
    drag([at(100, 400), at(150, 350), at(260, 340)]);
    const id = textEditState().id!;
    drawing.store.update(id, { contents: "Do" });
    meanwhile?.();
    drawing.store.remove([id], { source: "text" });
    endTextEdit();
    return isUnsaved(drawing);
  };
  // Placing, changing and removing the text cancel out here. In the second run a change is noted
  // in between and has to stay; in the third the drawing is unsaved from the start, and the
  // vanished text mustn't clear that.
  expect(placeAndRemove()).toBe(false);
  expect(placeAndRemove(() => noteChange(drawing))).toBe(true);
  expect(placeAndRemove()).toBe(true);
});

test("locked and hidden layers are out of the tools' reach", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  const square = (id: string, layer: string) =>
    createAnnotation("square", {
      id,
      page: 0,
      box: { x1: 100, y1: 100, x2: 200, y2: 200 },
      rotation: 0,
      data: { layer },
    });
  // The third square's layer isn't in the list set below, so it has to count as visible and
  // unlocked.
  drawing.store.add([square("locked", "Pinned"), square("hidden", "Away"), square("free", "Elsewhere")]);
  choose("select");
  adapter.select(["locked", "free"]);
  adapter.setLayers([
    { name: "Pinned", visible: true, locked: true },
    { name: "Away", visible: false, locked: false },
  ]);
  // The locked markup was selected before its layer was locked, and drops out of the selection by
  // that.
  expect(appStore.get().selection).toEqual(["free"]);
  const own = ["locked", "hidden", "free"];
  const idsOf = (markups: readonly { id: string }[]) => markups.map(({ id }) => id).filter((id) => own.includes(id));
  // While the drawing is in front, its store lists neither locked nor hidden markups for a page,
  // but the locked one is still drawn.
  expect(idsOf(drawing.store.onPage(0))).toEqual(["free"]);
  expect(idsOf(adapter.drawable(0))).toEqual(["locked", "free"]);
  await inTurn((turn) => adapter.leaveDrawing(turn));
  // Once the drawing is left, its store lists all three again, so the filter mustn't outlive the
  // stay in front.
  expect(idsOf(drawing.store.onPage(0))).toEqual(own);
  expect(drawing.store.events.listenerCount("change")).toBe(2); // the drawing's own, and its history
});

test("another tool takes over a half-drawn shape only when the person agrees", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  const before = drawing.store.size;
  choose("polygon");
  for (const point of [at(100, 100), at(200, 100), at(200, 200)]) drag([point]);
  const tools = adapter.state.doc?.mk?.tools;
  choose("rectangle");
  // The app store already says rectangle, but the polygon stays active until its points are
  // finished or given up.
  expect(tools?.active?.name).toBe("polygon");
  pressEnter();
  expect(drawing.store.size).toBe(before + 1);
  // The switch needn't have happened by the time the shape is finished, so it is waited for.
  await vi.waitFor(() => expect(tools?.active?.name).toBe("rectangle"));
});

test("a half-drawn shape waits while another drawing is in front, whatever tool is used there", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  const before = drawing.store.size;
  const active = () => adapter.state.doc?.mk?.tools.active;
  choose("polygon");
  for (const point of [at(100, 100), at(200, 100), at(200, 200)]) drag([point]);
  await open("other.pdf");
  // The tool in the new drawing starts without a draft; the three points wait with the drawing
  // they belong to.
  expect(active()?.draft).toBeNull();
  await show(drawing);
  drag([at(120, 220)]);
  await open("third.pdf");
  choose("rectangle");
  await show(drawing);
  expect(active()?.name).toBe("polygon");
  pressEnter();
  expect(drawing.store.size).toBe(before + 1);
  // Three points from before the first change of drawing and one from between the two make four.
  expect(drawing.store.onPage(0).at(-1)).toMatchObject({ type: "polygon", points: { length: 4 } });
  await vi.waitFor(() => expect(active()?.name).toBe("rectangle"));
});

test("a half-drawn shape is unsaved work, which can be finished as soon as it has enough points", async () => {
  const drawing = await open();
  await adapter.settleBackgroundWork("reading");
  const before = drawing.store.size;
  choose("polygon");
  for (const point of [at(100, 100), at(200, 100)]) drag([point]);
  // Two points are below the polygon's minimum, so nothing is finished here. The path is still
  // kept on leaving, but neither counts as half-drawn nor makes the drawing unsaved.
  adapter.finishHalfDrawn();
  await open("other.pdf");
  expect([adapter.isHalfDrawn(drawing), isUnsaved(drawing)]).toEqual([false, false]);
  await show(drawing);
  drag([at(200, 200)]);
  await open("third.pdf");
  // The third point, added after the return, reaches the minimum, so leaving now notes a change.
  expect([adapter.isHalfDrawn(drawing), isUnsaved(drawing)]).toEqual([true, true]);
  await show(drawing);
  adapter.finishHalfDrawn();
  // A kept path is dropped from the record when it is resumed, and finishing it adds exactly one
  // markup.
  expect([adapter.isHalfDrawn(drawing), drawing.store.size]).toEqual([false, before + 1]);
});

test("a half-drawn outline takes the colour that was chosen meanwhile, keeps its first points, and goes with its page", async () => {
  const drawing = await open();
  const tools = () => adapter.state.doc!.mk!.tools;
  const outline = () => {
    const { active } = tools();
    // Fixed points, page and green part of the colour; the last is 255 once #00ff00 has arrived.
    return active instanceof PathTool && [active.fixedPoints.length, active.pathPage, active.style.colour.g];
  };
  choose("area");
  adapter.setPageScale(1, metricScalePresets[0]);
  for (const point of [at(100, 100), at(200, 100), at(200, 200)]) drag([point]);
  await open("other.pdf");
  // The colour changes while the other drawing is in front, so the waiting outline can only get it
  // when it is resumed.
  appStore.set({ style: { ...appStore.get().style, color: "#00ff00" } });
  handOverTool(adapter);
  await show(drawing);
  expect(outline()).toEqual([3, 0, 255]);
  tools().undoPoint();
  await new Promise((done) => setTimeout(done)); // others hear of it then
  expect(outline()).toEqual([2, 0, 255]);
  // The list gives the new place for each old page. Here old page 0 becomes 1, and the outline
  // moves along with its two points.
  moveHalfDrawn(tools(), [1, 0]);
  expect(outline()).toEqual([2, 1, 255]);
  // The outline is on page 1 by now, whose entry is null. Its page is gone, so the path is
  // cancelled, but the tool and its colour stay.
  moveHalfDrawn(tools(), [0, null]);
  expect(outline()).toEqual([0, null, 255]);
});

// Each row is a way to end the half-drawn state while the question about it is still open: its
// drawing leaves the front, or the shape is finished.
test.each([
  ["its drawing", () => open("other.pdf")],
  ["the shape's last point", pressEnter],
])("a question about a half-drawn shape goes with %s", async (_, end) => {
  await open();
  choose("polygon");
  for (const point of [at(100, 100), at(200, 100), at(200, 200)]) drag([point]);
  choose("rectangle");
  await end();
  await vi.waitFor(() => expect(adapter.state.doc?.mk?.tools.active?.name).toBe("rectangle"));
  const discard = vi.fn();
  requestDiscardConfirm(1, discard); // waits in vain while another question stands
  // If the first question still stood, this answer would go to that one and discard wouldn't be
  // called.
  answerDiscardConfirm(true);
  expect(discard).toHaveBeenCalledOnce();
});
