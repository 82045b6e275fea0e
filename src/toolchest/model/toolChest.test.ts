/*
 * Runs edits, history and document functions together on the real stores, over a faked storage.
 * Before each test the chest gets tool a in Doors and tool b in Pipes, with no sets written, so
 * the sets come from the names that the tools hold. `setSavedTools` and `bringIn` called on their
 * own go past the history and stand for changes from elsewhere; edits and `asChestStep` make the
 * steps that undo and redo then cross.
 */
import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import { readSavedTool, type SavedTool } from "@app/model/saved-tools/savedTool";
import { fakeStorage } from "@app/model/testStorage";
import { appStore } from "@app/state/app-store/appStore";
import { beforeEach, expect, test } from "vitest";
import { storedDefaults } from "../defaults/record";
import { deleteTool, renameTool } from "../using-tools/toolEdits";
import { asChestStep, chestHistory, redoChest, undoChest } from "./chestHistory";
import { addSet, deleteSet, renameSet, setDrawingScale, shiftSet, showToolSet } from "./setEdits";
import {
  chestLists,
  chestSets,
  chestStore,
  freeToolName,
  fromChestDocument,
  matchSetNames,
  setChestLists,
  setChestSets,
  toChestDocument,
} from "./toolChest";

beforeEach(() => {
  fakeStorage();
  appStore.reset();
  chestStore.set({ sets: [] });
  chestHistory.set({ done: [], undone: [] });
  setSavedTools([tool("a", "Doors"), tool("b", "Pipes")]);
});

function tool(id: string, set: string, record: object = {}): SavedTool {
  // Goes through the reader of stored tools, so a record that it refuses fails the test at once.
  // The id serves as the name, too, unless `record` brings another.
  const read = readSavedTool({ id, name: id, set, tool: "line", style: { color: "#ff0000" }, ...record }, 0);
  if (!read.ok) throw new Error(read.reason);
  return read.tool;
}

/** "Doors: a c; Pipes: b" */
function chest(): string {
  const { sets, tools } = chestLists();
  const toolsOf = (name: string) => tools.filter(({ set }) => set === name).map((each) => each.name);
  // A set without tools reads as its name and a colon, for the blank behind it is trimmed.
  return sets.map(({ name }) => `${name}: ${toolsOf(name).join(" ")}`.trim()).join("; ");
}

/** As tools come in from a file: that is no step. */
const bringIn = (...tools: SavedTool[]) => setSavedTools([...appStore.get().savedTools, ...tools]);

test("undo takes back a step and nothing that came beside it", () => {
  renameTool("a", "Gate");
  bringIn(tool("c", "Doors"), tool("d", "Taps"));
  // The renamed tool itself gets a scale beside the step. Undo may reset only its name, the one
  // member that differs between the step's two sides.
  setSavedTools(appStore.get().savedTools.map((each) => (each.id === "a" ? { ...each, scale: "1:50" } : each)));
  undoChest();
  expect(chest()).toBe("Doors: a c; Pipes: b; Taps: d");
  expect(chestLists().tools[0]).toMatchObject({ name: "a", scale: "1:50" });
  redoChest();
  expect(chest()).toBe("Doors: Gate c; Pipes: b; Taps: d");
});

test("the message about a deleted tool offers to bring it back until something else is done", () => {
  const [a, b] = chestLists().tools;
  deleteTool(a!);
  expect(appStore.get().toast).toMatchObject({ text: 'Deleted "a".', action: { label: "Undo" } });
  // Changes the history's state but keeps the same `done` list, so the offer stays. The rename
  // below makes a new list, which ends it.
  chestHistory.set({ isLatest: false }); // the person draws
  expect(appStore.get().toast).not.toBeNull();
  renameTool(b!.id, "Valve");
  expect(appStore.get().toast).toBeNull();
});

test("a renamed set takes along what came into it, a deleted one comes back to its place", () => {
  // With an id, a set is known again under its new name. Without one it goes by its name, and the
  // rename would look like one set leaving and another coming.
  setChestSets(chestSets().map((set) => ({ ...set, id: set.name })));
  expect(renameSet("Doors", "Gates")).toBeNull();
  bringIn(tool("c", "Gates"));
  undoChest();
  expect(chest()).toBe("Doors: a c; Pipes: b");
  redoChest();
  deleteSet("Gates");
  expect(chest()).toBe("Pipes: b");
  bringIn(tool("e", "Pipes"));
  // The set and its tools return at the end of the lists and are then sorted by their places from
  // before the step, which puts Gates ahead of Pipes again.
  undoChest();
  expect(chest()).toBe("Gates: a c; Pipes: b e");
});

test("a set that got tools since stays when its making is undone", () => {
  expect(addSet(" Taps ")).toBeNull();
  bringIn(tool("c", "Taps"));
  // The set was not there before the step, but c still names it, so it stays. The second undo
  // finds no step left.
  undoChest();
  expect(chest()).toBe("Doors: a; Pipes: b; Taps: c");
  undoChest();
  expect(chest()).toBe("Doors: a; Pipes: b; Taps: c");
});

test("what undo took away comes back by redo as it was last", () => {
  asChestStep("Import", () => bringIn(tool("c", "Doors")));
  // Comes after the step, so the step's own copy of c has no scale. Undo takes the present c into
  // the step before removing it.
  setSavedTools(appStore.get().savedTools.map((each) => (each.id === "c" ? { ...each, scale: "1:20" } : each)));
  appStore.set({ activeSavedTool: "c", tool: "line" });
  undoChest();
  expect([chest(), appStore.get().tool]).toEqual(["Doors: a; Pipes: b", "select"]);
  redoChest();
  expect(chestLists().tools.find(({ id }) => id === "c")).toMatchObject({ scale: "1:20" });
});

test("thirty steps are kept, and only real ones", () => {
  expect(setDrawingScale("Doors", "1:50", true)).toBeNull();
  // Other spacing, same scale: the sets compare as equal and no second step is recorded.
  expect(setDrawingScale("Doors", "1 : 50", true)).toBeNull();
  expect(chestHistory.get().done.map(({ label }) => label)).toEqual(['Drawing scale of "Doors"']);
  expect(setDrawingScale("Doors", "large", true)).toBe("A ratio such as 1:50");
  // With the scale step this makes 32, of which the oldest two drop out.
  for (let index = 0; index < 31; index++) renameTool("a", `a${index}`);
  expect(chestHistory.get().done).toHaveLength(30);
  undoChest();
  renameTool("b", "c");
  expect(chestHistory.get().undone).toEqual([]);
});

test("moving a set passes hidden ones, and a deleted default is remembered", () => {
  setChestSets([...chestSets(), { name: "Review", id: "quorvel.default.review", collapsed: false }]);
  showToolSet("Pipes", false);
  // Review goes from place 2 past the hidden Pipes to place 0, and Doors takes its place.
  shiftSet("Review", -1);
  expect(chestSets().map(({ name }) => name)).toEqual(["Review", "Pipes", "Doors"]);
  deleteSet("Review");
  expect(storedDefaults().deleted).toEqual(["quorvel.default.review"]);
});

test("tools name their set as it is written", () => {
  setChestLists({ sets: [{ name: "Doors", collapsed: false }], tools: [tool("a", "doors"), tool("b", "Pipes")] });
  expect(matchSetNames(chestLists()).tools.map(({ set }) => set)).toEqual(["Doors", "Pipes"]);
  // The plain name is taken in another case and (2) is taken as well, so 3 is the first free
  // number.
  expect(freeToolName("Valve tag", ["valve TAG", "Valve tag (2)"], 74)).toBe("Valve tag (3)");
});

test("the chest reads back from its document, which is cleaned", () => {
  const full = tool("f", "Doors", {
    ...{ shape: "<xfdf/>", scale: "1:50", sizeScale: 2, sequence: {}, counter: { doc: "x", next: 3 } },
    ...{ link: { kind: "page", page: 3 }, measure: { units: "metric", precision: 2 }, mode: "properties" },
  });
  bringIn(full);
  // False must come through as false: a `doScale` that got lost on the way would show below.
  setDrawingScale("Doors", "1:20", false);
  // Through text and back, as a file would have it: members that are undefined drop out.
  const document = JSON.parse(JSON.stringify(toChestDocument(chestLists())));
  const read = fromChestDocument(document);
  expect(read.ok && read.tools.find(({ id }) => id === "f")).toEqual(full);
  expect(read.ok && read.sets[0]).toEqual({
    name: "Doors",
    id: "set:Doors",
    collapsed: false,
    baselineScale: "1:20",
    doScale: false,
  });

  const item = document.sets[0].items[0];
  const sets = (...titles: unknown[]) => ({ sets: titles.map((title) => ({ title, items: [item] })) });
  // The long title is cut to 60 characters. The blank one and the number are no titles, so their
  // sets go with their tools and one tool is left.
  const named = fromChestDocument(sets("x".repeat(70), "  ", 5));
  expect(named.ok && [named.sets[0]!.name.length, named.tools.length]).toEqual([60, 1]);
  expect(fromChestDocument({ sets: [{ title: "A", items: Array(501).fill(item) }] })).toEqual({
    ok: false,
    reason: "The tool chest has 501 tools; at most 500 are kept.",
  });
  expect(fromChestDocument(null)).toEqual({ ok: true, sets: [], tools: [] });
});
