/*
 * Renders the header and the tools row in a real browser and checks what they ask of the engine
 * and what they leave in the stores. Requests go into one shared list, written by a fake adapter
 * and by the mocked tool commands, and asked() reads and empties it. State is set straight in the
 * stores, and the tests wait for the view to follow. Every test starts with a ready drawing and a
 * fresh root, and the stores are put back afterwards.
 */
import "@app/widgets/look";
import { saveState } from "@app/drawings/save-state/saveState";
import type { DocState } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { AppHeader } from "./app-header/AppHeader";
import { ToolsRow } from "./tool-rows/ToolsRow";

/** What was asked for, as "command argument". */
const done = vi.hoisted((): string[] => []);

// Mocks are hoisted above the imports, which is why the list they write to is made by vi.hoisted.
// The two replaced functions only note the call, so a test that needs the tool or the ribbon
// changed sets it in the store itself; the module's other exports stay real.
vi.mock("@app/commands/tool-choice/chooseTool", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  chooseTool: (tool: string) => done.push(`tool ${tool}`),
  chooseRibbonTab: (tab: string) => done.push(`ribbon ${tab}`),
}));

let root: Root;
let host: HTMLElement;

beforeEach(async () => {
  // Wide enough for the unfolded controls, which the tests look up by role.
  await page.viewport(1440, 600);
  // The argument is noted as JSON, so strings keep their quotes: layout "facing".
  const note = (name: string) => (argument: unknown) => void done.push(`${name} ${JSON.stringify(argument)}`);
  setCurrentAdapter(
    fakeAdapter({
      setZoom: note("zoom"),
      fit: note("fit"),
      setLayout: note("layout"),
      updateMarkups: (ids, edit) => void done.push(`update ${ids} ${JSON.stringify(edit)}`),
    }),
  );
  appStore.set({ doc: READY });
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
  root.render(
    <>
      <AppHeader />
      <ToolsRow />
    </>,
  );
});
// The view is unmounted before the stores are put back, so that no component draws the values in
// between.
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
  viewerStore.set({ compare: null, shortcuts: {} });
  saveState.set({ draft: null, target: "none" });
  // Emptied in place, because the mocks and the adapter hold this very array.
  done.length = 0;
});

const READY: DocState = { phase: "ready", name: "plan.pdf", error: null, pages: [] };
const button = (name: string) => page.getByRole("button", { name, exact: true });
/** What was asked for since the last look. */
const asked = () => done.splice(0).join();

test("a typed zoom is taken by Enter alone, from 5 to 3200 percent", async () => {
  const field = page.getByRole("textbox", { name: "Zoom percent" });
  // Letters are dropped and four digits kept, so ab12345 is 1234 percent. 5000 is lowered to 32
  // and 1 is raised to 0.05, while 0 asks for nothing.
  const cases = { "ab12345{Enter}": "zoom 12.34", "5000{Enter}": "zoom 32", "1{Enter}": "zoom 0.05", "0{Enter}": "" };
  for (const [keys, zoom] of Object.entries(cases)) {
    await field.click();
    await userEvent.keyboard(keys);
    expect(asked()).toBe(zoom);
    // The fake adapter never writes a zoom to the store, so the field falls back to 100 each time.
    await expect.element(field).toHaveValue("100");
  }
  await field.click();
  // Leaving the field by Tab drops what was typed.
  await userEvent.keyboard("7{Tab}");
  expect(asked()).toBe("");
  await field.click();
  await userEvent.keyboard("7{Escape}");
  await expect.element(field).toHaveValue("100");
  await field.click();
  // Here nothing was typed, and Escape must still leave the field.
  await userEvent.keyboard("{Escape}");
  await expect.element(field).not.toHaveFocus();
  expect(asked()).toBe("");
});

test("while the next drawing opens, the zoom of the last one stands; without any there is none", async () => {
  const field = page.getByRole("textbox", { name: "Zoom percent" });
  await expect.element(field).toHaveValue("100");
  // The new zoom arrives together with the loading phase, yet the field must not show 50 before
  // the drawing is ready.
  appStore.set({ doc: { ...READY, phase: "loading" }, zoom: 0.5 });
  await expect.element(field).toBeDisabled();
  await expect.element(field).toHaveValue("100");
  appStore.set({ doc: { ...READY, phase: "empty" } });
  await expect.element(field).toHaveValue("");
});

test("arrangement and transition are chosen apart from each other", async () => {
  await page.getByRole("radio", { name: "Two pages" }).click();
  // The drawing was continuous before, and choosing two pages keeps that half of the layout.
  expect([asked(), appStore.get().layout]).toEqual(['layout "facing-continuous"', "facing-continuous"]);
  await button("View controls").click();
  await page.getByRole("menuitemradio", { name: "Page by page" }).click();
  // Now the other half changes: the pages stay two by two and only the continuous part goes.
  expect(appStore.get().layout).toBe("facing");
  await button("View controls").click();
  await page.getByRole("menuitemradio", { name: "Continuous" }).click();
  expect(appStore.get()).toMatchObject({ layout: "facing-continuous", popup: null });
});

test("without a drawing only panels and tabs can be chosen", async () => {
  appStore.set({ doc: { ...READY, phase: "empty" } });
  await expect.element(button("Search")).toBeDisabled();
  // Tabs are left out by their role. What remains is listed in document order, so moving a button
  // in the header changes the expected list.
  const working = [...host.querySelectorAll("button:not(:disabled, [role='tab'])")];
  expect(working.map((element) => element.ariaLabel)).toEqual(["Side panel", "Document tools", "Comments", "Style"]);
  // With bookmarks in front, the button switches to the thumbnails; only the second click closes
  // the panel.
  appStore.set(({ panels }) => ({ panels: { ...panels, left: "bookmarks" } }));
  await button("Side panel").click();
  expect(appStore.get().panels.left).toBe("thumbnails");
  await button("Side panel").click();
  await button("Comments").click();
  expect(appStore.get().panels).toMatchObject({ left: null, right: "notes" });
});

test("a comparison takes the tools' place", async () => {
  // The header asks only whether a comparison is there, so an empty object will do.
  viewerStore.set({ compare: {} as never });
  await expect.element(page.getByRole("tab", { selected: true })).toHaveTextContent("Compare");
  // Null for the joined selector means that none of the three is in the page.
  expect(host.querySelector(".zoom-box, .view-choices, .tools-row")).toBeNull();
  await page.getByRole("tab", { name: "Shapes" }).click();
  expect(asked()).toBe("ribbon shapes");
});

test("a tool's button takes it up and lays it aside, and tells its key", async () => {
  appStore.set({ ribbon: "shapes" });
  await button("Rectangle").click();
  // The click was only noted by the mock, so the store is set by hand to what it would have
  // brought about. The next click then finds the tool in use and asks for "select".
  appStore.set({ tool: "rectangle" });
  await expect.element(button("Rectangle")).toHaveAttribute("aria-pressed", "true");
  await button("Rectangle").click();
  appStore.set({ tool: "select" });
  await button("Select").click();
  expect(asked()).toBe("tool rectangle,tool select,tool select");

  const tip = () => button("Rectangle").element().getAttribute("title");
  expect(tip()).toBe("Rectangle (R)");
  // Changes the binding while the button is mounted; its tip must follow without a new render of
  // the root.
  viewerStore.set({ shortcuts: { "tool:rectangle": "" } });
  await vi.waitFor(() => expect(tip()).toBe("Rectangle"));
});

test("a double click takes up a tool and opens what a button opens, as one click does", async () => {
  // The left panel starts closed, so that one click opens it.
  appStore.set({ ribbon: "shapes", panels: { ...appStore.get().panels, left: null } });
  // If the second click counted, the panels and the popup would be shut again and the tool would
  // be asked for twice.
  for (const name of ["Rectangle", "Side panel", "Comments", "View controls"]) await button(name).dblClick();
  expect(asked()).toBe("tool rectangle");
  expect(appStore.get()).toMatchObject({ panels: { left: "thumbnails", right: "notes" }, popup: "view" });
});

test("marking tools show the colour that they draw with", async () => {
  const mark = () => (button("Highlight").element() as HTMLElement).style.getPropertyValue("--mark");
  await vi.waitFor(() => expect(mark()).toBe("#ffcd45"));
  const { style } = appStore.get();
  // A style kept for the one tool goes before the colour shown until then.
  appStore.set({ toolStyles: { highlight: { ...style, color: "#0f67e0" } } });
  await vi.waitFor(() => expect(mark()).toBe("#0f67e0"));
});

test("edit commands follow the selected markups", async () => {
  const names = ["Duplicate", "Group", "Ungroup", "Lock", "Unlock", "Delete"];
  const select = async (...markups: { locked?: boolean; notMine?: true }[]) => {
    // Ids are the positions as strings, "0" and "1", which is how the last update names them.
    const rows = markups.map((markup, index) => ({ id: String(index), locked: false, ...markup }));
    appStore.set({ ribbon: "edit", markups: rows as never, selection: rows.map(({ id }) => id) });
    await vi.waitFor(() => expect(button("Group").query()).not.toBeNull());
    // From the second call on, the Group button is already there and the wait above ends at once.
    // The extra frame lets the buttons take in the new selection.
    await new Promise(requestAnimationFrame);
    // A button that is missing yields undefined and counts as not enabled, just as a disabled one.
    return names.filter((name) => (button(name).query() as HTMLButtonElement | null)?.disabled === false).join();
  };
  expect(await select()).toBe("");
  // One locked markup among the selected is enough to rule out Duplicate and Delete, and one
  // unlocked is enough to offer Lock.
  expect(await select({ locked: true }, {})).toBe("Group,Ungroup,Lock");
  expect(await select({ notMine: true })).toBe("Duplicate,Ungroup");
  expect(await select({ locked: true }, { locked: true })).toBe("Group,Ungroup,Unlock");
  await button("Unlock").click();
  // Both markups go into a single update.
  expect(asked()).toBe('update 0,1 {"locked":false}');
});

test("markups of an earlier visit are offered in place of the save state", async () => {
  saveState.set({ target: "file", file: { kind: "error", message: "the disk is full" } });
  await expect.element(page.getByRole("status")).toHaveAccessibleName(/^Not saved\. plan\.pdf was not saved: the disk/);
  // The failed save is still in the store; the draft goes before it.
  saveState.set({ draft: { name: "plan.pdf", at: Date.UTC(2026, 0, 5) } });
  await button("Draft").click();
  await expect.element(page.getByRole("dialog", { name: "Unsaved markups" })).toHaveTextContent("were not downloaded.");
  expect(host.querySelector(".save-status")).toBeNull();
  await userEvent.keyboard("{Escape}");
  expect(appStore.get().popup).toBeNull();
  await button("Draft").click();
  // The popup is open when its button vanishes, and must not stay named in the store.
  saveState.set({ draft: null }); // a message brought them back
  await vi.waitFor(() => expect(appStore.get().popup).toBeNull());
});
