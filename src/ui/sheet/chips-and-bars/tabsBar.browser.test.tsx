/*
 * Tests the tab bar in a real browser, where layout decides how many tabs fit. The commands that
 * activate, close and move tabs are replaced by mocks, so a click or key only records a call and
 * the tabs change just when a test writes them to the viewer store. Each test gets a freshly
 * mounted bar in a host of fixed width, and the stores, which outlive a test, are set back
 * afterwards.
 */
import "@app/widgets/look";
import { appStore } from "@app/state/app-store/appStore";
import { tabOf } from "@app/state/drawing/changes";
import { makeDrawing } from "@app/state/drawing/drawing";
import { draftHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { TabsBar } from "./TabsBar";

/**
 * `vi.mock` is moved above the imports, so the mocks its factory uses must be created by
 * `vi.hoisted` to exist by then.
 */
const commands = vi.hoisted(() => ({ activateTab: vi.fn(), closeTab: vi.fn(), moveTab: vi.fn() }));
vi.mock("@app/drawings/tabs/drawingTabs", () => ({
  ...{ activate: commands.activateTab, close: commands.closeTab, move: commands.moveTab },
}));

let root: Root;
let host: HTMLElement;

beforeEach(async () => {
  await page.viewport(800, 600);
  host = document.createElement("div");
  // Comes to 634 px, in which the first test expects three of eight tabs to be shown.
  host.style.width = `${3 * 190 + 48 + 16}px`;
  document.body.append(host);
  root = createRoot(host);
  root.render(<TabsBar />);
});
afterEach(() => {
  root.unmount();
  host.remove();
  // The store is shared by the tests of this module; tabs or presentation mode left over would
  // show in the next one.
  viewerStore.set({ tabs: { tabs: [], active: null }, presentation: false });
});

/**
 * Fills the bar with drawings whose ids are "0", "1" and so on, named after them; `active` is the
 * index of the one in front.
 */
function open(count: number, active: number): void {
  const tabs = Array.from({ length: count }, (_, index) => {
    const drawing = makeDrawing({ id: String(index), name: `${index}.pdf`, bytes: new Uint8Array(), pageIds: [] });
    return tabOf(drawing);
  });
  viewerStore.set({ tabs: { tabs, active: String(active) } });
}
/**
 * Joins the tabs' texts with commas in the order of the document, so one comparison checks both
 * choice and order.
 */
const names = () => Array.from(host.querySelectorAll("[role='tab']"), ({ textContent }) => textContent).join();

test("it shows from two drawings on, and lists those without room", async () => {
  open(1, 0);
  expect(host.textContent).toBe("");
  open(8, 5);
  // The active drawing is sixth in the list and yet keeps a place: it takes the third, after the
  // first two.
  await vi.waitFor(() => expect(names()).toBe("0.pdf,1.pdf,5.pdf"));
  await page.getByRole("button", { name: "More drawings" }).click();
  await page.getByRole("menuitem", { name: "7.pdf" }).click();
  expect(commands.activateTab).toHaveBeenLastCalledWith("7");
  viewerStore.set({ presentation: true });
  await vi.waitFor(() => expect(host.textContent).toBe(""));
});

test("a tab that nobody has looked at since a crash shows that it has unsaved markups", async () => {
  // Only the second drawing is reported as possibly having a draft, hence exactly one mark below.
  draftHooks.mayHave = ({ id }) => id === "1";
  open(2, 0);
  await expect.element(page.getByRole("tab", { name: "1.pdf" }).getByLabelText("Unsaved markups")).toBeVisible();
  expect(host.querySelectorAll(".unsaved")).toHaveLength(1);
  viewerStore.get().tabs.tabs[1].drawing.ownMarkups = "read";
  // The line above changes the drawing in place, which notifies nobody. Flipping this flag makes
  // the app store report a change, upon which the mark is expected to go.
  appStore.set({ areMarkupsAwaited: !appStore.get().areMarkupsAwaited });
  await vi.waitFor(() => expect(host.querySelector(".unsaved")).toBeNull());
  draftHooks.mayHave = undefined;
});

test("tabs are chosen by keyboard, closed, and moved by dragging", async () => {
  // Stands in for a successful close: two tabs are left with "1" active, which is what the focus
  // check at the end relies on.
  commands.closeTab.mockImplementation(async () => {
    open(2, 1);
    return true;
  });
  open(3, 0);
  const tab = (name: string) => page.getByRole("tab", { name });
  await expect.element(tab("0.pdf")).toHaveAttribute("aria-selected", "true");
  (tab("0.pdf").element() as HTMLElement).focus();
  // The arrow moves the focus from the first tab to the second, and Enter chooses it. As the
  // command is a mock, the first tab stays the active one.
  await userEvent.keyboard("{ArrowRight}{Enter}");
  expect(commands.activateTab).toHaveBeenLastCalledWith("1");

  await userEvent.dragAndDrop(tab("0.pdf"), tab("2.pdf"));
  // The arguments are positions from 0: the first tab is dropped on the third.
  expect(commands.moveTab).toHaveBeenLastCalledWith(0, 2);

  await tab("2.pdf").hover();
  await page.getByRole("button", { name: "Close 2.pdf" }).click();
  expect(commands.closeTab).toHaveBeenLastCalledWith("2");
  // The focused close button goes away with its tab, so the focus has to land on the tab that is
  // now active.
  await expect.element(tab("1.pdf")).toHaveFocus();
});
