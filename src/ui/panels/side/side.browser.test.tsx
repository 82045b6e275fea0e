/*
 * Mounts the page list, and once the left panel, in a real browser over a fake adapter and a
 * drawing of 2,000 pages. The tests check the order in which thumbnails are drawn, scrolling,
 * selecting and moving by keyboard, file drops, and the tool that goes with the stamps panel. They
 * share the root, the host and the record of drawn pages, which are set up anew before each test,
 * while the stores are reset after it.
 */
import "@app/widgets/look";
import * as pageOrder from "@app/commands/pages/pageOrder";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { LeftSidePanel } from "./left-panel/LeftSidePanel";
import { PagesPanel } from "./pages/PagesPanel";

// Keeps the real functions but wraps them in spies. The exports of a module can't be replaced in a
// browser otherwise, and one test below needs its own movePages.
vi.mock("@app/commands/pages/pageOrder", { spy: true });

const PAGES = 2000;
let root: Root;
let host: HTMLElement;
const drawn: number[] = [];
const renderThumbnail: MarkupAdapter["renderThumbnail"] = async (number) => {
  // Noted before the wait, so the record holds the order in which drawings begin, not the order in
  // which they end.
  drawn.push(number);
  await new Promise((resolve) => setTimeout(resolve, 5));
};

beforeEach(async () => {
  drawn.length = 0;
  const handles = { backend: {} } as ReturnType<MarkupAdapter["engineHandles"]>;
  setCurrentAdapter(fakeAdapter({ renderThumbnail, engineHandles: () => handles }));
  const drawing = makeDrawing({ name: "set.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(PAGES) });
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  const pages = Array.from({ length: PAGES }, (_, index) => ({
    ...{ number: index + 1, width: 1189, height: 841, label: `Sheet ${index + 1}` },
  }));
  appStore.set({ doc: { phase: "ready", name: "set.pdf", error: null, pages } });
  host = document.createElement("div");
  host.style.cssText = "display:flex;width:300px;height:600px";
  document.body.append(host);
  root = createRoot(host);
  root.render(<PagesPanel />);
});
afterEach(async () => {
  // Unmounted first, so that the panel no longer follows the stores while they are emptied.
  root.unmount();
  host.remove();
  appStore.reset();
  pagePanelStore.reset();
  await inTurn(async (turn) => setFrontDrawing(null, turn));
});

const list = () => document.querySelector<HTMLElement>(".sheets")!;
function pagesInView(): number[] {
  const { top, bottom } = list().getBoundingClientRect();
  return [...document.querySelectorAll<HTMLElement>(".sheet")].flatMap((sheet) => {
    const box = sheet.getBoundingClientRect();
    // A sheet that only touches the edge of the list counts as well. Sheets may be in the document
    // without being in view, so their boxes have to be compared.
    return box.bottom >= top && box.top <= bottom ? [Number(sheet.dataset.page)] : [];
  });
}

test("of 2,000 sheets those that one looks at are drawn first, from the top on", async () => {
  await vi.waitFor(() => expect(drawn.slice(0, 3)).toEqual([1, 2, 3]));
  await vi.waitFor(() => expect(drawn.length).toBeGreaterThan(5));
  // Gives the drawings of the first view time to finish, so that the cleared record holds only
  // what the jump to the middle brings.
  await new Promise((resolve) => setTimeout(resolve, 100));
  drawn.length = 0;
  list().scrollTop = list().scrollHeight / 2;
  await vi.waitFor(() => expect(drawn.length).toBeGreaterThan(6));
  const seen = pagesInView();
  expect(seen[0]).toBeGreaterThan(900);
  expect(drawn.slice(0, seen.length)).toEqual(seen);
  // Only the sheets near the view have elements, however many pages there are.
  expect(document.querySelectorAll(".sheet").length).toBeLessThan(20);
});

test("the current sheet stays in view when the list gets less room, and another place that one looks at, too", async () => {
  // The last page in view may be cut off, so it doesn't count as shown.
  const isCurrentShown = () => pagesInView().slice(0, -1).includes(1000);
  appStore.set({ page: 1000 });
  await vi.waitFor(() => expect(isCurrentShown()).toBe(true));
  host.style.height = "400px";
  // The height is checked together with the page; otherwise this could pass before the list has
  // shrunk at all.
  await vi.waitFor(() => expect([list().clientHeight < 400, isCurrentShown()]).toEqual([true, true]));
  list().scrollTop = 0;
  host.style.height = "300px";
  // A fixed wait, because scrollTop is 0 already: waiting for that value would pass at once and
  // miss a late jump back to page 1000.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(list().scrollTop).toBe(0);
});

test("pages are selected with the keyboard, and by what is typed", async () => {
  await page.getByRole("button", { name: "Page 1", exact: true }).click();
  // The plain arrow moves on to page 2 but leaves the start of the selection at 1, so the two
  // shifted arrows stretch it to 4.
  await userEvent.keyboard("{ArrowDown}{Shift>}{ArrowDown}{ArrowDown}{/Shift}");
  expect(pagePanelStore.get().selected).toEqual([1, 2, 3, 4]);
  await expect.element(page.getByRole("button", { name: "Page 4", exact: true })).toHaveFocus();
  await userEvent.keyboard("{Delete}");
  // The key only opens the dialog, with the whole selection rather than just the focused page.
  expect(pagePanelStore.get().dialog).toEqual({ kind: "delete", pages: [1, 2, 3, 4] });
  await userEvent.keyboard("{Escape}");
  expect(pagePanelStore.get().selected).toEqual([]);

  const field = page.getByRole("textbox", { name: "Multi-select pages" });
  // An open end runs to the last page, here 2000.
  await field.fill("1998-");
  await userEvent.keyboard("{Enter}");
  expect(pagePanelStore.get().selected).toEqual([1998, 1999, 2000]);
  await page.getByRole("button", { name: "More page actions" }).click();
  await expect.element(page.getByText("Delete 3 pages")).toBeVisible(); // not the one in view
  await userEvent.keyboard("{Escape}");
  await field.fill("9-3");
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("alert")).toHaveTextContent("9-3 runs backwards. Try 3-9.");
  await userEvent.keyboard("{Escape}");
  // The refused text left the selection alone, so Escape can put that selection back into the
  // field.
  await expect.element(field).toHaveValue("1998-2000");
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument();
});

test("keys move pages as the pointer does, and the focus goes with them", async () => {
  // Only records the calls and reports success; the pages keep their order, so the later steps can
  // count on the same numbers.
  const move = vi.spyOn(pageOrder, "movePages").mockResolvedValue(true);
  const thumb = (number: number) => page.getByRole("button", { name: `Page ${number}`, exact: true });
  await expect.element(thumb(2)).toBeVisible();
  pagePanelStore.set({ selected: [2, 3] });
  thumb(2).element().focus();
  await userEvent.keyboard("{Alt>}{ArrowLeft}{ArrowDown}{/Alt}"); // the first goes back to the view before
  await expect.element(thumb(3)).toHaveFocus();
  // Without a selection, the keys move just the page that has the focus.
  pagePanelStore.set({ selected: [] });
  await userEvent.keyboard("{Home}{Alt>}{ArrowUp}{/Alt}{End}{Alt>}{ArrowUp}{/Alt}");
  await expect.element(thumb(PAGES - 1)).toHaveFocus();
  // The second value is the page before which the moved ones land, counted in the old order. Pages
  // 2 and 3 step past 4 and so land before 5, which makes 2 the third page and explains the focus
  // there. Page 1 can't go any higher and keeps its place.
  expect(move.mock.calls).toEqual([
    [[2, 3], 5],
    [[1], 1],
    [[PAGES], PAGES - 1],
  ]);
});

test("files can't be dropped between pages that are just being changed: nothing would come of it", async () => {
  const first = page.getByRole("button", { name: "Page 1", exact: true });
  await expect.element(first).toBeVisible();
  const dragFile = () => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["%PDF-"], "detail.pdf"));
    // Sent to the page's button, it bubbles up, so a handler on an element around it gets it too.
    first.element().dispatchEvent(new DragEvent("dragover", { dataTransfer, bubbles: true, cancelable: true }));
  };
  const marks = () => document.querySelectorAll("[data-drop]").length;
  dragFile();
  await vi.waitFor(() => expect(marks()).toBe(1));
  pagePanelStore.set({ busy: "Reading detail.pdf" });
  // Waits until the panel shows that it is busy; a file dragged earlier could still meet the old
  // state.
  await expect.element(page.getByRole("status")).toBeVisible();
  dragFile();
  await vi.waitFor(() => expect(marks()).toBe(0));
});

/**
 * Shows whichever panel the store names, or nothing, so that closing one through the store really
 * unmounts it.
 */
function Left() {
  const panel = useAppStore(({ panels }) => panels.left);
  return panel && <LeftSidePanel panel={panel} />;
}

test("the stamp is put away with its panel", async () => {
  appStore.set({ panels: { ...appStore.get().panels, left: "stamps" } });
  // Rendering into the same root replaces the page list that was mounted before the test.
  root.render(<Left />);
  await userEvent.click(page.getByRole("button", { name: "Approved", exact: true }));
  expect(appStore.get().tool).toBe("stamp");
  await userEvent.click(page.getByRole("button", { name: "Close stamps panel" }));
  await vi.waitFor(() => expect(appStore.get().tool).toBe("select"));
});
