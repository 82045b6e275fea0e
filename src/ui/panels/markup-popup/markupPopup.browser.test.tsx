/*
 * Runs `MarkupPopup` in a real browser, with a fake engine whose selection rectangle and dragging
 * state the tests change through variables. `select` fills the app store and renders, and the
 * tests then read positions, button names and the last update sent to the engine. The expected
 * pixels follow from the window size and the rectangle set up before each test.
 */
import "@app/widgets/look";
import { testRow } from "@app/markuplist/table-model/testRow";
import type { MarkupRow } from "@app/model/markupRow";
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { MarkupPopup } from "./MarkupPopup";

let root: Root;
let host: HTMLElement;
/**
 * The fake engine reads this and `selectionTop` at each call, so a test can change them after
 * rendering.
 */
let isDragging = false;
let selectionTop = 200;
const updateMarkups = vi.fn();

beforeEach(async () => {
  // The host fills this window, which makes 700 the lower edge that the drag test runs into.
  await page.viewport(900, 700);
  isDragging = false;
  selectionTop = 200;
  setCurrentAdapter(
    fakeAdapter({
      updateMarkups,
      markupDragging: () => isDragging,
      selectionClientRect: () => ({ x: 400, y: selectionTop, width: 100, height: 50 }),
    }),
  );
  host = document.createElement("div");
  // `placeOnSheet` looks for this class among the popup's ancestors; without it the popup gets no
  // place and stays hidden.
  host.className = "viewport-room";
  host.style.cssText = "position: fixed; inset: 0";
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
});

/**
 * Renders into the same root each time, so a second call in a test updates the popup that is there
 * and doesn't mount a new one.
 */
function select(...rows: readonly MarkupRow[]): void {
  appStore.set({ doc: { ...EMPTY_DOC, phase: "ready" }, markups: rows, selection: rows.map(({ id }) => id) });
  root.render(<MarkupPopup />);
}
const names = () => Array.from(host.querySelectorAll("button"), (button) => button.ariaLabel);
const button = (name: string) => page.getByRole("button", { name, exact: true });

test("stands beside the selected markups, but not while they are dragged", async () => {
  select(testRow("a", { locked: true }), testRow("b"));
  const bar = page.getByRole("toolbar", { name: "Selected markup" });
  await expect.element(bar).toBeVisible();
  const { top, left, width } = bar.element().getBoundingClientRect();
  // The selection ends at 200 + 50, and a gap of 10 gives the top of 260. Its centre is 400 + 100
  // / 2 = 450.
  expect([top, Math.round(left + width / 2)]).toEqual([260, 450]);
  // Only one of the two is locked, hence "Lock" and not "Unlock".
  expect(names()).toEqual(["Comment", "Style", "Lock", "Group", "Duplicate", "Delete", "More"]);
  expect([button("Duplicate"), button("Delete")].map((one) => one.element().matches(":disabled"))).toEqual([
    true,
    true,
  ]);
  await userEvent.click(button("Lock"));
  expect(updateMarkups.mock.lastCall).toEqual([["a", "b"], { locked: true }]);
  // Kept as an element, because a search by role no longer finds the bar once it is hidden.
  const element = bar.element();
  isDragging = true;
  appStore.set({ page: 1 });
  await vi.waitFor(() => expect(element.checkVisibility({ visibilityProperty: true })).toBe(false));
});

test("is beside the next markup at once", async () => {
  select(testRow("a"), testRow("b"));
  const bar = page.getByRole("toolbar", { name: "Selected markup" });
  await expect.element(bar).toBeVisible();
  selectionTop = 400;
  // Flushed at once, and the next line doesn't wait: the bar must have its new top of 400 + 50 +
  // 10 within this update, with no moment in the old place.
  flushSync(() => appStore.set({ selection: ["b"] }));
  expect(bar.element().getBoundingClientRect().top).toBe(460);
});

test("a note's box can be dragged aside, and what is typed in it is kept", async () => {
  select(testRow("n", { kind: "note", contents: "Lintel" }));
  const note = page.getByRole("dialog", { name: "Note" });
  await expect.element(note).toBeVisible();
  const before = note.element().getBoundingClientRect();
  const press = (type: string, x: number, y: number) =>
    note.element().dispatchEvent(new PointerEvent(type, { clientX: x, clientY: y, bubbles: true, pointerId: 1 }));
  // The browser throws when asked to capture a pointer that isn't active, and the events made here
  // belong to no real pointer.
  const capture = vi.spyOn(Element.prototype, "setPointerCapture").mockReturnValue();
  press("pointerdown", 450, 280);
  // Goes 50 to the right and 620 down. The first is kept in full, while the second is cut off
  // where the box meets the lower edge at 700.
  press("pointermove", 500, 900);
  press("pointerup", 500, 900);
  // Comes after the release and must change nothing; a listener still in place would pull the box
  // far to the left.
  press("pointermove", 0, 0);
  capture.mockRestore();
  await vi.waitFor(() => {
    const after = note.element().getBoundingClientRect();
    expect([after.left - before.left, after.bottom]).toEqual([50, 700]);
  });
  await userEvent.click(page.getByRole("button", { name: "Comment", exact: true }));
  await userEvent.keyboard(" missing");
  // Selecting another markup takes the note's box away, and the text typed so far has to reach the
  // engine all the same.
  select(testRow("b"));
  await vi.waitFor(() => expect(updateMarkups.mock.lastCall?.[1]).toMatchObject({ contents: "Lintel missing" }));
});
