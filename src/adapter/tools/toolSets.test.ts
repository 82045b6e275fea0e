/*
 * Runs the functions for tool sets and saved tools on short hand-made lists and compares what they
 * return. The functions give back new lists, so the shared `sets` can serve several tests without
 * being set up again. The test of the stored list goes through a fake storage, first by writing
 * and reading, then with raw text put under the key.
 */
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { fakeStorage } from "@app/model/testStorage";
import { expect, test } from "vitest";
import {
  addToolSet,
  checkSetName,
  deleteToolSet,
  moveToolBefore,
  moveToolSet,
  moveToolSetBefore,
  moveToolToSet,
  readToolSetList,
  renameToolSet,
  savedToolMode,
  TOOL_SETS_KEY,
  type ToolSet,
  toggleSavedToolMode,
  toolScaleOf,
  toolSetList,
  writeToolSetList,
} from "./toolSets";

const sets: ToolSet[] = ["review", "Doors", "Pipes"].map((name) => ({ name, collapsed: false }));
/**
 * The cast lets a tool carry just the fields that a test needs; its name is its id unless one is
 * given.
 */
const tool = (id: string, set: string, name = id, more: Partial<SavedTool> = {}) =>
  ({ id, set, name, tool: "line", ...more }) as SavedTool;
const named = (list: readonly { readonly name: string }[]) => list.map(({ name }) => name);

// A set being renamed doesn't block its own name, so "review" may become "Review". Length counts
// after trimming: 62 typed characters with a space at both ends leave 60, which fits.
test.each([
  ["  ", null, "Type a name"],
  ["x".repeat(61), null, "At most 60 characters"],
  ["Review", null, "That name is taken"],
  ["Review", "review", null],
  [` ${"x".repeat(60)} `, null, null],
])("the set name %j, before %j: %j", (typed, current, reason) => {
  expect(checkSetName(sets, typed, current)).toEqual(reason ? { ok: false, reason } : { ok: true, name: typed.trim() });
});

test("sets are added up to a limit, renamed with their tools, and never run out", () => {
  const full = Array.from({ length: 100 }, (_, index): ToolSet => ({ name: `${index}`, collapsed: false }));
  expect(addToolSet(full, "One more")).toEqual({ ok: false, reason: "At most 100 tool sets" });
  const tools = [tool("a", "Doors"), tool("b", "Pipes")];
  const renamed = renameToolSet({ sets, tools }, "Doors", "Gates");
  expect(renamed).toMatchObject({ ok: true, tools: [{ set: "Gates" }, { set: "Pipes" }] });
  // The last set goes, so "My tools" takes its place. Tool "b" stays, although its set "Pipes"
  // isn't in the list.
  const left = deleteToolSet({ sets: [sets[1]], tools }, "Doors");
  expect([named(left.sets), named(left.tools)]).toEqual([["My tools"], ["b"]]);
});

test("sets change places", () => {
  expect(named(moveToolSet(sets, "Doors", -1))).toEqual(["Doors", "review", "Pipes"]);
  // "Pipes" is last, at index 2; index 3 doesn't exist, so the order stays.
  expect(moveToolSet(sets, "Pipes", 1)).toEqual(sets);
  expect(named(moveToolSetBefore(sets, "Pipes", "review"))).toEqual(["Pipes", "review", "Doors"]);
  expect(named(moveToolSetBefore(sets, "review", null))).toEqual(["Doors", "Pipes", "review"]);
});

test("a tool takes a free name in its new set, and a place there", () => {
  const tools = [tool("a", "A", "Door"), tool("b", "B", "door"), tool("c", "C", "Tap"), tool("d", "B", "Door (2)")];
  // "Door" and "Door (2)" are both taken in B when case is ignored, so the count goes on to 3.
  expect(moveToolToSet(tools, "a", "B")[0]).toMatchObject({ set: "B", name: "Door (3)" });
  const order = (before: string | null, set = "B") => moveToolBefore(tools, "a", set, before).map(({ id }) => id);
  // "c" is in another set, so it counts as no target and "a" goes behind "d", the last of B. "New"
  // has no tools yet, which sends "a" to the end of the whole list.
  expect([order("b"), order(null), order("c"), order(null, "New")]).toEqual([
    ["a", "b", "c", "d"],
    ["b", "c", "d", "a"],
    ["b", "c", "d", "a"],
    ["b", "c", "d", "a"],
  ]);
});

test("only tools with a shape place it, and those that count don't at first", () => {
  const shape = "<xfdf/>";
  const tools = [tool("a", "A", "a", { shape }), tool("b", "A", "b", { shape, tool: "count" }), tool("c", "A")];
  expect(tools.map(savedToolMode)).toEqual(["drawing", "properties", "properties"]);
  // The stored mode outranks the rule for count tools, so "b" turns to drawing. "c" has no shape
  // and can't be toggled.
  const toggled = tools.reduce<SavedTool[]>((list, { id }) => toggleSavedToolMode(list, id), tools);
  expect(toggled.map(savedToolMode)).toEqual(["properties", "drawing", "properties"]);
});

test("the stored list comes back clean, with the sets that only tools name", () => {
  const kept = fakeStorage();
  writeToolSetList([{ ...sets[0], hidden: true, baselineScale: "1:50", doScale: false }]);
  expect(readToolSetList()).toEqual([{ ...sets[0], hidden: true, baselineScale: "1:50", doScale: false }]);
  // The 1 isn't `true`, so the set reads as open; "yes" is no boolean and is dropped. The second
  // "review" and the blank name go when the lists are merged, the 3 already on reading.
  const stored = [{ name: "Review", collapsed: 1, doScale: "yes" }, { name: "review" }, { name: " " }, 3];
  kept.set(TOOL_SETS_KEY, JSON.stringify(stored));
  const merged = toolSetList(readToolSetList(), [tool("a", "REVIEW"), tool("b", "Pipes")]);
  expect(merged).toEqual([
    { name: "Review", collapsed: false },
    { name: "Pipes", collapsed: false },
  ]);
  // Text that can't be parsed ends in the one default set, not in an error.
  kept.set(TOOL_SETS_KEY, "{");
  expect(named(toolSetList(readToolSetList(), []))).toEqual(["My tools"]);
});

test("a tool's own scale holds before that of its set", () => {
  expect(toolScaleOf("1 in = 20 ft", "1:100")).toMatchObject({ from: "item", scale: { worldValue: 20 } });
  expect(toolScaleOf("", "1 : 100")).toMatchObject({ from: "set", scale: { pageUnit: "mm", worldValue: 100 } });
  expect(toolScaleOf(undefined, "large")).toBeNull();
});
