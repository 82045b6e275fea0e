/*
 * Runs the sheet's overlays in a real browser, driving them through the stores and checking what
 * they show and call. Before each test the page is set up with one drawing of a single page, and
 * afterwards the overlays are unmounted and the stores put back. The functions that would change
 * links or run menu actions are mocked, so the tests see the calls and not their effects. The last
 * test checks plain helpers without the overlays' help.
 */
import "@app/widgets/look";
import { appStore } from "@app/state/app-store/appStore";
import { type MenuTarget, NO_MEDIA } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { clipFacts, roundedFileSize } from "./chips-and-bars/MediaDialogs";
import { shownKeys } from "./chips-and-bars/ShortcutSheet";
import { pageTargetText } from "./popups/parsePageTarget";
import { placeAtBox } from "./popups/placeAtBox";
import { SheetOverlays } from "./SheetOverlays";

/**
 * Vitest lifts `vi.mock` above the imports, so what its factory uses must be lifted too, by
 * `vi.hoisted`.
 */
const features = vi.hoisted(() => ({ addLinkFromSelection: vi.fn(), setLinkTarget: vi.fn() }));
// Just these two are replaced. The rest of the module stays real, as other overlays import from
// it.
vi.mock("./links/linkMarkups", async (importOriginal) => ({ ...(await importOriginal<object>()), ...features }));
const runMenuAction = vi.hoisted(() => vi.fn());
vi.mock("./menu-actions/runMenuAction", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  runMenuAction,
  // Without a selection box the menu of a markup has nothing to keep clear of.
  selectionClientBox: () => null,
}));

let root: Root;
let host: HTMLElement;

beforeEach(async () => {
  await page.viewport(1000, 700);
  // One page, named "A-101": the link test relies on both the count and the name.
  const pages = [{ number: 1, width: 9, height: 9, label: "A-101" }];
  appStore.set({ doc: { phase: "ready", name: "plan.pdf", error: null, pages } });
  host = document.createElement("div");
  host.innerHTML =
    '<div class="stage"><div class="page-bar" style="position: fixed; inset: 660px 0 0"></div></div><div></div>';
  document.body.append(host);
  // The overlays go into the second element. The stage with its page bar stands beside it, outside
  // React.
  root = createRoot(host.lastElementChild!);
  root.render(<SheetOverlays />);
});
// Unmounting comes first, so the overlays don't render the stores while they are being put back.
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
  viewerStore.set({ menu: null, linkDialog: null, linkHover: null, dialog: null, media: NO_MEDIA, readMode: false });
  vi.clearAllMocks();
});

const openMenu = (target: MenuTarget) =>
  viewerStore.set({ menu: { at: { x: 300, y: 200 }, target, page: 0, pdf: null, linkId: null } });
/**
 * Icon buttons are known by their `aria-label`, the rows of the list by their text.
 */
const labels = () =>
  Array.from(document.querySelectorAll(".sheet-menu button"), (row) => row.ariaLabel ?? row.textContent);

test("a page's menu begins with its tools, and is used by keys", async () => {
  openMenu({ kind: "page", canPaste: false, pagesOff: false });
  await vi.waitFor(() => expect(labels()).toContain("More"));
  const quick = labels();
  expect(quick[0]).toBe("Pan");
  // The focus starts on the first tool, so one step left wraps round to "More", and Enter unfolds
  // the menu.
  await userEvent.keyboard("{ArrowLeft}{Enter}");
  await vi.waitFor(() => expect(labels().length).toBeGreaterThan(quick.length));
  // Unfolding mounts the popup anew, which puts the focus back at the start.
  await expect.element(page.getByRole("menuitem", { name: "Pan" })).toHaveFocus();
  expect(page.getByRole("menuitem", { name: "Paste here" }).element()).toBeDisabled();
  // From "Pan" one step right is the note tool.
  await userEvent.keyboard("{ArrowRight}{Enter}");
  expect(runMenuAction).toHaveBeenCalledWith("tool:note");
  await userEvent.keyboard("{Escape}");
  expect(viewerStore.get().menu).toBeNull();
});

test("the statuses of a stamp take the place of its menu", async () => {
  const markup = { count: 1, locked: false, canGroup: false, canUngroup: false, canPaste: true, mayEdit: true };
  openMenu({ kind: "markup", ...markup, stampStatus: "Approved" });
  await page.getByRole("menuitem", { name: "Stamp status" }).click();
  await expect.element(page.getByRole("menuitem", { name: "Status: Approved" })).toBeDisabled();
  await page.getByRole("menuitem", { name: "Back" }).click();
  await page.getByRole("menuitem", { name: "Stamp status" }).click();
  await page.getByRole("menuitem", { name: "Status: Rejected" }).click();
  // A single call in the whole list also proves that opening the statuses and going back never
  // reached `runMenuAction`.
  expect(runMenuAction.mock.calls).toEqual([["stampStatus:Rejected"]]);
});

test("a link is added once it leads somewhere and there is something to link", async () => {
  viewerStore.set({ linkDialog: { mode: "text", tab: "url", uri: "", page: "", linkId: null } });
  const address = page.getByRole("textbox", { name: "Web address" });
  await expect.element(address).toHaveFocus();
  await userEvent.keyboard("ftp://a.example{Enter}");
  await expect.element(page.getByRole("alert")).toHaveTextContent("Links to ftp: addresses are not allowed");
  await address.fill("a.example");
  await userEvent.keyboard("{Enter}");
  // The mock returns undefined, which the dialog takes as nothing to link. It therefore stays open
  // for the steps below.
  await expect.element(page.getByRole("alert")).toHaveTextContent("Select some text or a markup first");
  expect(features.addLinkFromSelection).toHaveBeenLastCalledWith({ kind: "uri", uri: "https://a.example/" }, "text");

  await page.getByRole("tab", { name: "Page" }).click();
  const goTo = page.getByRole("textbox", { name: "Go to page" });
  await goTo.fill("2");
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("alert")).toHaveTextContent("Pages run 1 to 1");
  // True for one call, so that this submit succeeds and closes the dialog.
  features.addLinkFromSelection.mockReturnValueOnce(true);
  await goTo.fill("a-101");
  await userEvent.keyboard("{Enter}");
  // "a-101" finds the page "A-101" in spite of its case, and the target holds its index, 0.
  expect(features.addLinkFromSelection).toHaveBeenLastCalledWith({ kind: "page", page: 0, at: null }, "text");
  expect(viewerStore.get().linkDialog).toBeNull();
});

test("a link that is only looked at leads where it led, whatever the pages are called", async () => {
  const labels = ["i", "ii", "1", "2"];
  // "1" is the name of the third page, so the first can't be called by its number and goes by "i".
  // The third goes by "3", which no page has as a name.
  expect([0, 1, 2, 3].map((index) => pageTargetText(index, labels))).toEqual(["i", "ii", "3", "4"]);
  // Both pages are named "A", which would lead to the first. The number 2 is tried before the name
  // and leads to the right one.
  expect(pageTargetText(1, ["A", "A"])).toBe("2");
  viewerStore.set({ linkDialog: { mode: "edit", tab: "page", uri: "", page: "1", linkId: "a" } });
  await page.getByRole("button", { name: "Save" }).click();
  // Saving an unchanged link closes the dialog and writes nothing.
  expect([viewerStore.get().linkDialog, features.setLinkTarget.mock.calls]).toEqual([null, []]);
});

test("the popup of a link waits for the pointer", async () => {
  const box = { x: 200, y: 200, width: 80, height: 12 };
  const label = "https://a.example/";
  viewerStore.set({ linkHover: { id: "a", label, web: true, editable: true, box } });
  const popup = page.getByRole("tooltip");
  // The pointer must be on the popup before the hover ends, or the timer would take the popup
  // away.
  await popup.hover();
  viewerStore.set({ linkHover: null });
  // Longer than the 250 ms that the popup lingers, so its timer has fired by the time of the
  // check.
  await new Promise((resolve) => setTimeout(resolve, 350));
  expect(popup.query()).not.toBeNull();
  await userEvent.unhover(popup);
  await vi.waitFor(() => expect(popup.query()).toBeNull());
});

test("it stays in sight that something on the sheets can't be shown", async () => {
  viewerStore.set({ isPartlyShown: true });
  await expect.element(page.getByText("Parts can't be shown")).toBeVisible();
  // Set back here, because `afterEach` doesn't touch this value.
  viewerStore.set({ isPartlyShown: false });
  await expect.poll(() => page.getByText("Parts can't be shown").elements()).toEqual([]);
});

test("the drawing's scripts are listed, and one alone is open", async () => {
  const script = { where: "Document open", source: "app.alert('Hello')", alerts: ["Hello"] };
  viewerStore.set({ media: { ...NO_MEDIA, scripts: [script] } });
  await page.getByRole("button", { name: "1 script not run" }).click();
  await expect.element(page.getByText(script.source)).toBeVisible();
  await userEvent.keyboard("{Escape}");
  expect(viewerStore.get().dialog).toBeNull();
  viewerStore.set({ media: { ...NO_MEDIA, scripts: [script, script] } });
  await page.getByRole("button", { name: "2 scripts not run" }).click();
  // With two scripts none is unfolded, unlike the single one above.
  expect(document.querySelectorAll("details[open]")).toHaveLength(0);
});

test("the bar of read mode fades after a while, and comes back with the next key", async () => {
  viewerStore.set({ readMode: true });
  const bar = page.getByRole("toolbar", { name: "Read mode" });
  await expect.element(bar).not.toHaveAttribute("data-faded");
  expect(page.getByRole("button", { name: "Previous page" }).element()).toBeDisabled();
  await vi.waitFor(() => expect(bar.element()).toHaveAttribute("data-faded"));
  // This key has no meaning of its own here: what counts is that one is pressed.
  await userEvent.keyboard("x");
  await expect.element(bar).not.toHaveAttribute("data-faded");
});

test("texts and places", () => {
  // 1023 stays in bytes, 1536 / 1024 = 1.5 rounds up to 2 KB, and 1048576 is 1024 * 1024.
  expect([1023, 1536, 1048576].map(roundedFileSize)).toEqual(["1023 B", "2 KB", "1.0 MB"]);
  // The page is an index, so 1 reads as "page 2" below.
  const clip = { index: 0, name: "Roof", page: 1, assets: [], playable: false };
  expect(clipFacts({ ...clip, kind: "3d", type: "3D" })).toBe("3D model; page 2; no file inside");
  const assets = [{ name: "a.mp4", size: 2048 }];
  expect(clipFacts({ ...clip, kind: "movie", type: "Video", assets })).toBe("Movie, Video; page 2; a.mp4, 2 KB");

  const command = { id: "open", label: "", group: "File", keys: ["Ctrl+O"], builtIn: true } as const;
  // The built-in keys show as long as nothing is set for the command, and F2 takes their place
  // once it is.
  expect([shownKeys(command, {}), shownKeys(command, { open: "" }), shownKeys(command, { open: "F2" })]).toEqual([
    ["Ctrl+O"],
    [],
    ["F2"],
  ]);

  const wishes = { left: 700, room: 300, leastTop: 56, gap: 8 };
  const place = (y: number) => placeAtBox({ x: 0, y, width: 9, height: 12 }, wishes, 900);
  // The left edge is held at 900 - 300 = 600. A top of 20 is not below 56, so the place is under
  // the box: 20 + 12 + 8 = 40.
  expect(place(20)).toEqual({ left: 600, top: 40 });
  // Here there is room above: 300 - 8 = 292, and the translation makes that the bottom edge.
  expect(place(300)).toEqual({ left: 600, top: 292, translate: "0 -100%" });
});
