/*
 * Tests the import by a round trip: a chest set is written as .btx and read back into the same
 * chest. takeBack does that trip, and chest() sums up sets and tools in one line of text for
 * comparing. Storage, stores and undo history start afresh for each test because they are shared.
 */
import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import { readSavedTool, type SavedTool } from "@app/model/saved-tools/savedTool";
import { fakeStorage } from "@app/model/testStorage";
import { appStore } from "@app/state/app-store/appStore";
import { beforeEach, expect, test } from "vitest";
import { writeBtx } from "../btx/file/writeBtx";
import { chestSetToBtxSet } from "../btx/toolConversion";
import { chestHistory, redoChest, undoChest } from "../model/chestHistory";
import { chestLists, chestStore, toChestDocument } from "../model/toolChest";
import { type ImportMode, importIntoChest } from "./importing";

beforeEach(() => {
  fakeStorage();
  appStore.reset();
  chestStore.set({ sets: [] });
  chestHistory.set({ done: [], undone: [] });
});

function tool(name: string, set: string): SavedTool {
  const read = readSavedTool({ name, set, tool: "line", style: { color: "#ff0000" } }, 0);
  // A broken test tool fails here with its reason, not later in a comparison.
  if (!read.ok) throw new Error(read.reason);
  return read.tool;
}

/** "Doors: a b; Pipes:" */
const chest = () =>
  chestLists()
    .sets.map(({ name }) => {
      const tools = chestLists().tools.filter(({ set }) => set === name);
      return [`${name}:`, ...tools.map((each) => each.name)].join(" ");
    })
    .join("; ");

/** Exports a set and takes it in again. */
function takeBack(name: string, mode: ImportMode, change: object = {}): void {
  // `change` is laid over the exported set only, so the file can differ from what the chest holds.
  const set = toChestDocument(chestLists()).sets.find(({ title }) => title === name)!;
  importIntoChest({ bytes: writeBtx(chestSetToBtxSet({ ...set, ...change }).set), pictures: new Map() }, mode);
}

test("a set beside its own copy stays apart from it through undo and redo", () => {
  // The set has an id, which its copy must not share, or the two could be mixed up.
  chestStore.set({ sets: [{ name: "Doors", id: "doors", collapsed: false }] });
  setSavedTools([tool("a", "Doors")]);
  takeBack("Doors", "keep-both");
  const both = chest();
  expect(both).toBe("Doors: a; Doors (2): a");
  // The import is a single step, so one undo takes away the set and its tools together.
  undoChest();
  expect(chest()).toBe("Doors: a");
  redoChest();
  expect(chest()).toBe(both);
});

test("a set that only its tools name is replaced with all that the file says of it", () => {
  // No set is stored here; "Doors" and "Pipes" are known just from the tools that name them.
  setSavedTools([tool("a", "Doors"), tool("b", "Pipes")]);
  takeBack("Doors", "replace", { baselineScale: "1:50" });
  expect(chest()).toBe("Doors: a; Pipes: b");
  expect(chestLists().sets[0]).toMatchObject({ baselineScale: "1:50" });
});
