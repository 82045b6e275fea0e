/*
 * Drives the rendered panel in a browser with clicks, keys and drags, and checks both what it
 * shows and what the stores then hold. Three tools in two sets are saved anew before each test,
 * and the panel is mounted in a host element 300 pixels wide. The order of sets and tools is
 * compared as the one line of text that chest() makes.
 */
import "@app/widgets/look";
import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import { readSavedTool, type SavedTool } from "@app/model/saved-tools/savedTool";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { chestHistory } from "../model/chestHistory";
import { chestLists, chestStore } from "../model/toolChest";
import { requestNewSet } from "../using-tools/savingMarkups";
import { ToolChestPanel } from "./ToolChestPanel";

let root: Root;
let host: HTMLElement;

// The stores live longer than a test, so each is put back before the tools are saved. React
// renders after render() has returned, hence the wait for a row before a test may touch the panel.
beforeEach(async () => {
  localStorage.clear();
  appStore.reset();
  setCurrentAdapter(fakeAdapter());
  chestStore.set({ sets: [], placing: null, newSet: null });
  chestHistory.set({ done: [], undone: [] });
  setSavedTools([tool("Gate", "Doors"), tool("Hatch", "Doors"), tool("Tap", "Pipes")]);
  appStore.set({ doc: { phase: "ready", name: "plan.pdf", error: null, pages: [] } });
  host = document.createElement("div");
  host.style.width = "300px";
  document.body.append(host);
  root = createRoot(host);
  root.render(<ToolChestPanel />);
  await expect.element(row("Gate")).toBeVisible();
});
afterEach(() => {
  root.unmount();
  host.remove();
});

/**
 * The id equals the name, so a test can pass "Gate" where an id is wanted. A tool that
 * readSavedTool refuses stops the test at once with its reason.
 */
function tool(name: string, set: string): SavedTool {
  const read = readSavedTool({ id: name, name, set, tool: "line", style: { color: "#ff0000" } }, 0);
  if (!read.ok) throw new Error(read.reason);
  return read.tool;
}

/**
 * Without the exact match, "Options" would also find "Options for Doors".
 */
const row = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Sets in their order, each followed by its tools: "Doors Gate Hatch; Pipes Tap". A set without
 * tools leaves just its name.
 */
const chest = () =>
  chestLists()
    .sets.map(({ name }) =>
      [name, ...chestLists().tools.flatMap((each) => (each.set === name ? each.name : []))].join(" "),
    )
    .join("; ");

async function pick(set: string, item: string): Promise<void> {
  await userEvent.click(row(`Options for ${set}`));
  await userEvent.click(page.getByRole("menuitem", { name: item, exact: true }));
}

test("a row stays under the pointer when the tools above take another line", async () => {
  // The room has a fixed height of 240 pixels, so when the element above grows to 32, the panel
  // starts 32 pixels lower and has 32 fewer. The row has to keep its distance from the top of the
  // window all the same, and again when the element shrinks to 0.
  const above = document.createElement("div");
  const room = document.createElement("div");
  room.style.cssText = "display:flex;flex-direction:column;width:300px;height:240px";
  host.replaceWith(room);
  room.append(above, host);
  host.style.cssText = "display:flex;flex:1;min-height:0";
  const gate = row("Gate").element();
  const top = () => Math.round(gate.getBoundingClientRect().top);
  const before = top();
  await userEvent.click(gate);
  for (const height of [32, 0]) {
    above.style.height = `${height}px`;
    // The row may be put back only after the layout has changed, so its place is polled, not read
    // once.
    await expect.poll(top).toBe(before);
  }
  // The clean-up removes only the host, so the room has to leave the document here.
  room.replaceWith(host);
});

test("the keyboard goes from tool to tool, renames them and takes it back", async () => {
  (row("Gate").element() as HTMLElement).focus();
  await userEvent.keyboard("{ArrowDown}{F2}");
  // While the name is being typed, Ctrl+Z belongs to the text field. How much of "Cover" it takes
  // back is left open: the pattern below allows any characters without a space before "Shutter".
  await userEvent.keyboard("Cover{Control>}z{/Control}Shutter{Enter}");
  expect(chest()).toMatch(/^Doors Gate \S*Shutter; Pipes Tap$/);
  (row("Gate").element() as HTMLElement).focus();
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(chest()).toBe("Doors Gate Hatch; Pipes Tap");
  await userEvent.keyboard("{Control>}{Shift>}z{/Shift}{/Control}");
  expect(chest()).toContain("Shutter");

  // What was drawn since goes first, and that is no matter of the chest.
  chestHistory.set({ isLatest: false });
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(chest()).toContain("Shutter");
});

test("tools and sets are dragged to their places", async () => {
  const section = (name: string) => host.querySelector(`[aria-label="${name}"].tool-set`)!;
  // A height of 4 pixels lies in the upper half of the row and puts Tap before Gate; 26 in the
  // next drag lies in the lower half and puts Gate after Hatch.
  await userEvent.dragAndDrop(row("Tap"), row("Gate"), { targetPosition: { x: 40, y: 4 } });
  expect(chest()).toBe("Doors Tap Gate Hatch; Pipes");
  await userEvent.dragAndDrop(row("Gate"), row("Hatch"), { targetPosition: { x: 40, y: 26 } });
  expect(chest()).toBe("Doors Tap Hatch Gate; Pipes");
  // Pipes has lost its only tool by now, so the drop goes to the element that stands in for its
  // rows.
  await userEvent.dragAndDrop(row("Tap"), section("Pipes").querySelector(".no-tools")!);
  expect(chest()).toBe("Doors Hatch Gate; Pipes Tap");
  await userEvent.dragAndDrop(section("Pipes").querySelector(".group-head")!, section("Doors"));
  expect(chest()).toBe("Pipes Tap; Doors Hatch Gate");
});

test("the last shown set can't be hidden, and a hidden one comes back", async () => {
  await pick("Pipes", "Hide");
  await expect.element(row("Tap")).not.toBeInTheDocument();
  await userEvent.click(row("Options for Doors"));
  // Pipes is hidden already, which makes Doors the last set shown.
  await expect.element(page.getByRole("menuitem", { name: "Hide" })).toBeDisabled();
  await userEvent.keyboard("{Escape}");
  await userEvent.click(row("Options"));
  await userEvent.click(page.getByRole("menuitem", { name: 'Show "Pipes"' }));
  await expect.element(row("Tap")).toBeVisible();

  // Doors may be hidden now, since Pipes is back. Deleting Pipes then leaves only a hidden set,
  // which is another way to a panel without rows. Pipes still holds Tap, so its deletion has to be
  // confirmed.
  await pick("Doors", "Hide");
  await pick("Pipes", "Delete");
  await userEvent.click(row("Delete"));
  await expect.element(page.getByText("All tool sets are hidden.")).toBeVisible();
});

test("a set with tools goes only after a question, and tools can wait for the name of a new one", async () => {
  await pick("Doors", "Delete");
  await expect.element(page.getByText('Delete the tool set "Doors" and its 2 tools?')).toBeVisible();
  await userEvent.click(row("Cancel"));
  expect(chest()).toBe("Doors Gate Hatch; Pipes Tap");

  requestNewSet({ kind: "move", ids: ["Gate", "Tap"] });
  const field = page.getByLabelText("Tool set name");
  // Differs from "Pipes" only in its capital, and still counts as taken.
  await userEvent.fill(field, "pipes");
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByText("That name is taken")).toBeVisible();
  await userEvent.fill(field, "Site");
  await userEvent.keyboard("{Enter}");
  // The tools come from two sets and keep the order of the ids. Pipes stays in the list although
  // it is empty now.
  await vi.waitFor(() => expect(chest()).toBe("Doors Hatch; Pipes; Site Gate Tap"));
  await expect.element(field).not.toBeInTheDocument();
});

test("the drawing scale of a set says whether copies follow it", async () => {
  // Only Pipes gets an entry with a scale of its own, so its box is unchecked. Doors is known just
  // from its tools and shows the default, which is checked.
  chestStore.set({ sets: [{ name: "Pipes", collapsed: false, baselineScale: "1:50" }] });
  for (const [set, isFollowed] of [
    ["Pipes", false],
    ["Doors", true],
  ] as const) {
    await pick(set, "Drawing scale");
    const choice = page.getByLabelText("Size copies to the page scale");
    await expect.element(choice).toBeVisible();
    expect((choice.element() as HTMLInputElement).checked).toBe(isFollowed);
    // The choice has to close before the next round opens the one of the other set.
    await userEvent.keyboard("{Escape}");
  }
});
