/*
 * Renders the Stage in a browser over a fake adapter, drives it through the shared stores and
 * checks what people see and which engine calls come out. Each test gets a fresh host and root,
 * and the app and page panel stores are reset afterwards; other shared state, such as the adapter
 * and the viewer store, is up to the tests themselves. The last test needs no rendering: it checks
 * the pure functions for angles, places and the page bar with worked numbers.
 */
import "@app/widgets/look";
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { awaitFirstDrawing } from "@app/state/firstDrawing";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { noScaleNote } from "./NoScaleNotes";
import { placeBesideAnchor } from "./placeBesideAnchor";
import { handleOffset, keyTurn, normaliseAngle, pointerAngle } from "./rotateHandles";
import { pageBarMode, Stage } from "./Stage";

let root: Root;
let host: HTMLElement;

beforeEach(() => {
  host = document.createElement("div");
  // A fixed size gives the stage real room, which the checks of visibility and height depend on.
  host.style.cssText = "display: grid; width: 800px; height: 600px";
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  // Unmounted before the stores are reset, so that the stage doesn't render once more for the
  // reset state.
  root.unmount();
  host.remove();
  appStore.reset();
  pagePanelStore.reset();
});

/**
 * The third label is the one a sheet without a name of its own gets, which the test of the page
 * bar relies on.
 */
const PAGES = ["A-101", "A-201", "Sheet 3"].map((label, index) => ({ number: index + 1, width: 9, height: 9, label }));
const READY = { phase: "ready", name: "plan.pdf", error: null, pages: PAGES } as const;

// One mounted stage goes through all the phases in turn, so that what has to survive a change of
// phase is tested too.
test("each phase has its own screen", async () => {
  setCurrentAdapter(fakeAdapter());
  root.render(<Stage viewportRef={null} />);
  await expect.element(page.getByRole("heading", { name: "Open a drawing" })).toBeVisible();
  await expect.element(page.getByRole("button", { name: "Open link" })).toBeDisabled();
  viewerStore.set({ shortcuts: { open: "ctrl+shift+o" } });
  await expect.element(page.getByText("Open a PDF")).toHaveTextContent("CtrlShiftO Open a PDF");
  // Taken back by hand, since afterEach doesn't reset this store.
  viewerStore.set({ shortcuts: {} });

  const failed = { ...EMPTY_DOC, phase: "error", name: "plan.pdf", error: "It needs a password." } as const;
  appStore.set({ doc: failed });
  await expect.element(page.getByRole("alert")).toHaveTextContent(/^plan.pdf could not be openedIt needs a password.$/);
  // Without a file name the heading speaks of the drawing, and advice follows the short message.
  appStore.set({ doc: { ...failed, name: "", error: "It broke off." } });
  await expect.element(page.getByRole("alert")).toHaveTextContent(/^The drawing could not be opened.*Check the file/);

  const advice = "Check the file is a PDF that opens elsewhere, then try again.";
  // This message begins with the same sentence as the heading; the alert is to say it only once,
  // with the advice straight after.
  appStore.set({ doc: { ...failed, error: `plan.pdf could not be opened. ${advice}` } });
  await expect.element(page.getByRole("alert")).toHaveTextContent(`plan.pdf could not be opened${advice}`);
  const link = page.getByRole("textbox", { name: "PDF link" });
  await link.fill("https://example.com/paln.pdf");

  appStore.set({ doc: { ...EMPTY_DOC, phase: "loading", name: "plan.pdf" } });
  await expect.element(page.getByRole("heading", { name: "Opening plan.pdf" })).toBeVisible();
  appStore.set({ doc: failed });
  // A link that was typed before must still be there after loading and another failure.
  await expect.element(link).toHaveValue("https://example.com/paln.pdf");
  appStore.set({ doc: { ...EMPTY_DOC, phase: "loading", name: "plan.pdf" } });
  await expect.element(page.getByRole("heading", { name: "Opening plan.pdf" })).toBeVisible();
  // While loading, the bar is in "place" mode: hidden from assistive technology, but still taking
  // up its height.
  expect(host.querySelector(".page-bar")?.clientHeight).toBeGreaterThan(20);

  appStore.set({ doc: READY });
  await expect.element(page.getByRole("region", { name: "Drawing" })).toHaveAttribute("tabindex", "-1");
  expect(host.querySelector(".opening")).toBeNull();
});

test("the card of a measuring tool stays while a drawing opens that is seen already", async () => {
  setCurrentAdapter(fakeAdapter());
  appStore.set({ doc: READY, tool: "length" });
  root.render(<Stage viewportRef={null} />);
  // Hidden elements are included, so that the card is also found while it can't be seen.
  const card = page.getByRole("region", { name: "Measurement details", includeHidden: true });
  await expect.element(card).toBeVisible();
  const seen = card.element();
  // With this element in the viewport the card stays visible while loading; once it is removed,
  // the card is hidden but remains in the document.
  const still = document.createElement("div");
  still.className = "still";
  host.querySelector(".viewport")!.append(still);
  appStore.set({ doc: { ...EMPTY_DOC, phase: "loading", name: "plan.pdf" } });
  await expect.element(page.getByRole("heading", { name: "Opening", includeHidden: true })).toBeInTheDocument();
  // The option makes the check heed the CSS visibility property, which it otherwise ignores.
  expect(seen.checkVisibility({ visibilityProperty: true })).toBe(true);
  still.remove();
  expect(seen.checkVisibility({ visibilityProperty: true })).toBe(false);
  appStore.set({ doc: READY });
  await expect.element(card).toBeVisible();
  // The very same element shows that the card was kept and not mounted anew.
  expect(card.element()).toBe(seen);
});

test("nobody is asked to open a drawing while one is on its way, unless it doesn't come", async () => {
  setCurrentAdapter(fakeAdapter());
  // The promise runs its function at once, so the real resolve is in place before anything calls
  // this.
  let giveUp = () => {};
  awaitFirstDrawing(
    new Promise<void>((resolve) => {
      giveUp = resolve;
    }),
  );
  root.render(<Stage viewportRef={null} />);
  await expect.element(page.getByRole("region", { name: "Drawing", includeHidden: true })).toBeInTheDocument();
  // The opening screen is mounted but has nothing in it while a drawing is awaited.
  expect(host.querySelector(".opening")!.childElementCount).toBe(0);
  // The promise settles without any drawing having come, which ends the wait.
  giveUp();
  await expect.element(page.getByRole("heading", { name: "Open a drawing" })).toBeVisible();
});

test("the page bar goes to the sheet whose name or number is typed", async () => {
  const goTo = vi.fn();
  setCurrentAdapter(fakeAdapter({ goTo }));
  appStore.set({ doc: READY, page: 1 });
  root.render(<Stage viewportRef={null} />);
  const field = page.getByRole("textbox", { name: "Page" });
  await expect.element(field).toHaveValue("A-101");
  await expect.element(page.getByRole("button", { name: "Previous page" })).toBeDisabled();
  // The first is found despite its lower case and the second by number; 7 is beyond the three
  // sheets and must lead to no call.
  for (const typed of ["a-201", "3", "7"]) {
    await field.fill(typed);
    await userEvent.keyboard("{Enter}");
  }
  expect(goTo.mock.calls).toEqual([[2], [3]]);
  await expect.element(field).toHaveValue(""); // its name may still come
  // From now on the field may fall back to the page number, where it was empty before.
  pagePanelStore.set({ knowsLabels: true });
  await expect.element(field).toHaveValue("3"); // this sheet has no name of its own
});

test("several markups are turned together by keys, from 0 for each selection", async () => {
  const rotateSelectionAround = vi.fn();
  // Gives the same place for any selection, so that only the ids differ between the two handles.
  const selectedMixed = () => ({ x: 300, y: 300, size: 40, pdf: { x: 5, y: 6 } }) as never;
  setCurrentAdapter(fakeAdapter({ rotateSelectionAround, selectedMixed }));
  appStore.set({ doc: READY, tool: "select", selection: ["a", "b"] });
  root.render(<Stage viewportRef={null} />);
  const handle = page.getByRole("button", { name: "Rotate selection" });
  await expect.element(handle).toBeVisible();
  (handle.element() as HTMLElement).focus();
  // The engine gets 5 and then 15, the differences, and not the sums 5 and 20. Without a drag, the
  // measured point of the page is the pivot.
  await userEvent.keyboard("{ArrowLeft}{Shift>}{ArrowLeft}{/Shift}");
  expect(rotateSelectionAround.mock.calls).toEqual([
    [5, { x: 5, y: 6 }],
    [15, { x: 5, y: 6 }],
  ]);
  appStore.set({ selection: ["a", "c"] });
  await expect.element(handle).toBeVisible();
  // Other ids make a new button, so the focus has to be set again.
  (handle.element() as HTMLElement).focus();
  await userEvent.keyboard("{ArrowRight}");
  expect(normaliseAngle(rotateSelectionAround.mock.lastCall![0])).toBe(355);
});

test("one undo takes back a whole drag of a handle, also of one that goes meanwhile", async () => {
  const store = new AnnotationStore();
  const history = new MarkupHistory(store, { windowMs: 0 });
  // This addition is the first step in the history, so the counts below start from 1. The
  // selection names a second id because the handle needs more than one.
  store.add(createAnnotation("square", { id: "a", page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }));
  const rotateSelectionAround = vi.fn((_: number) => {
    // Stands in for turning: each call changes the opacity, so that every move of the drag leaves
    // a real change in the store.
    store.update("a", { opacity: store.get("a")!.opacity * 0.9 });
    return 1;
  });
  const selectedMixed = () => ({ x: 300, y: 300, size: 40, pdf: { x: 5, y: 6 } }) as never;
  const engineHandles = () => ({ markup: { store, history } }) as never;
  setCurrentAdapter(fakeAdapter({ rotateSelectionAround, selectedMixed, engineHandles }));
  appStore.set({ doc: READY, tool: "select", selection: ["a", "b"] });
  root.render(<Stage viewportRef={null} />);
  const handle = page.getByRole("button", { name: "Rotate selection" });
  await expect.element(handle).toBeVisible();
  const button = handle.element() as HTMLElement;
  // Events made by a script have no active pointer, so real capture would throw; and without a
  // reported capture the handler would ignore the moves.
  vi.spyOn(button, "setPointerCapture").mockReturnValue();
  vi.spyOn(button, "hasPointerCapture").mockReturnValue(true);
  const send = (type: string, clientX = 0) =>
    button.dispatchEvent(new PointerEvent(type, { bubbles: true, button: 0, clientX, clientY: 300 }));
  send("pointerdown");
  // Each position lies on the other side of the middle from the one before, so no move is dropped
  // for a difference of 0.
  for (const x of [100, 500, 100]) send("pointermove", x);
  // Only the addition counts so far, because the step of the drag is still held open.
  expect(history.state.size).toBe(1);
  // Emptying the selection removes the handle in the middle of the drag, without any pointerup.
  appStore.set({ selection: [] });
  await expect.element(handle).not.toBeInTheDocument();
  // Unmounting ended the held step: the addition and the drag make two, however many moves there
  // were.
  expect(history.state.size).toBe(2);

  appStore.set({ selection: ["a", "b"] });
  await expect.element(handle).toBeVisible();
  (handle.element() as HTMLElement).focus();
  await userEvent.keyboard("{ArrowLeft}");
  // The undo reaches the handle through the change event of the store and sets its angle back to
  // 0; otherwise the next key would send -5.
  history.undo();
  await userEvent.keyboard("{ArrowRight}");
  expect(rotateSelectionAround.mock.lastCall![0]).toBe(355); // from 0 again
});

test("angles and places", () => {
  const seen = (
    [
      [0, 0],
      [0, -5],
      [5, 0],
      [-5, 0],
      [0, 5],
    ] as const
  ).map(([dx, dy]) => pointerAngle(dx, dy, false));
  // In order: the centre itself, above, right, left and below.
  expect(seen).toEqual([0, 0, 270, 90, 180]);
  // Built with the same signs as handleOffset, so that it lies at 37 degrees; the nearest multiple
  // of 15 is 30.
  const at37 = (37 * Math.PI) / 180;
  expect(pointerAngle(-Math.sin(at37), -Math.cos(at37), true)).toBe(30);
  // 358 + 15 is 373, which leaves 13; 359.999 rounds up to a full turn and so gives 0.
  expect([normaliseAngle(358 + keyTurn("ArrowUp", true)), normaliseAngle(359.999), normaliseAngle(-90)]).toEqual([
    13, 0, 270,
  ]);
  expect(handleOffset(90, 10).x).toBeCloseTo(-32);

  const label = { x: 100, y: 50, width: 20, height: 10, letterSize: 9 };
  // The note is centred under the label: the middle at 110 less half of 69 is 75.5, and 50 + 10 is
  // the lower edge.
  expect(noScaleNote(label)).toEqual({ x: 75.5, y: 60, width: 69, height: 12, fontSize: 9 });
  // Letters of 17 don't carry over in full: the note stops at 12.
  expect(noScaleNote({ ...label, letterSize: 17 })).toMatchObject({ height: 15, fontSize: 12 });
  const upright = { ...label, width: 10, height: 200 };
  expect(noScaleNote(upright)).toMatchObject({ y: 250, height: 12, fontSize: 9 });

  const container = { x: 0, y: 0, width: 1000, height: 800 };
  const avoided = { x: 400, y: 300, width: 300, height: 100 };
  const size = { width: 100, height: 40 };
  const place = (x: number, room = container) =>
    placeBesideAnchor(room, { x, y: 310, width: 20, height: 80 }, avoided, size, { gap: 10, margin: 8 });
  // Centred on the anchor, x is 420 + (20 - 100) / 2 = 380; above the avoided box, y is 300 - 10 -
  // 40 = 250.
  expect(place(420)).toMatchObject({ side: "above", x: 380, y: 250 });
  // Centring would give -40, so the margin of 8 wins.
  expect(place(0)).toMatchObject({ side: "above", x: 8 });

  expect(pageBarMode("ready", false, false)).toBe("none");
  // A local preview shows the bar even without the navigation surface, while any other preview
  // only keeps its room.
  expect(pageBarMode("preview", true, false)).toBe("bar");
  expect(pageBarMode("preview", false, true)).toBe("place");
});
