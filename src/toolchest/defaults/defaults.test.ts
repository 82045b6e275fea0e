/*
 * Tests how the default sets get into a chest and stay in step with the stored record and the
 * server. Seeding adds what is missing and returns the names of the added sets; the record
 * remembers which ids were seeded or deleted, so that a deleted set doesn't return. Merging a
 * record from elsewhere can take sets away again. The last test runs the whole start against a
 * stubbed fetch and follows its order of requests.
 */
import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { fakeStorage } from "@app/model/testStorage";
import { appStore } from "@app/state/app-store/appStore";
import { beforeEach, expect, test, vi } from "vitest";
import { chestHooks } from "../chestHooks";
import { undoChest } from "../model/chestHistory";
import { deleteSet } from "../model/setEdits";
import { chestLists, chestSets, chestStore, setChestLists } from "../model/toolChest";
import { CONTROLS_SET, defaultToolSets, firstTags } from "./defaultToolSets";
import { storeDefaults, storedDefaults } from "./record";
import { seedDefaultToolSets } from "./seeding";
import { startDefaultToolSets } from "./startDefaultToolSets";
import { mergeDefaultsRecord } from "./sync";

const REVIEW = "quorvel.default.review";

// Storage, both stores and the server hook are shared by the whole module, so each test has to
// start from a clean state; a hook left over would make a later start ask a server.
beforeEach(() => {
  fakeStorage();
  chestHooks.server = undefined;
  appStore.reset();
  chestStore.set({ sets: [], unsettled: [] });
});

const names = () => chestSets().map(({ name }) => name);
/**
 * Tools refer to their set by name, not by id.
 */
const toolsIn = (set: string) => chestLists().tools.filter((tool) => tool.set === set);
const filled = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ name: `Set ${index}`, collapsed: false }));

test("everybody gets the default sets once", () => {
  setChestLists({ sets: [{ name: "my tools", collapsed: true }], tools: [] });
  const all = ["my tools", "Review", "Mechanical and controls", "Measurement", "Everyday", "BMS and HVAC takeoff"];
  // "my tools" is matched despite its small m, so it isn't added a second time and only the other
  // five are reported.
  expect(seedDefaultToolSets()).toEqual(all.slice(1));
  expect(names()).toEqual(all);
  // The set that was there keeps its name and stays collapsed; it only takes on the id of the
  // default.
  expect(chestSets()[0]).toEqual({ name: "my tools", collapsed: true, id: "quorvel.default.my-tools" });
  expect(toolsIn("BMS and HVAC takeoff").map(({ tool }) => tool)).toEqual([
    ...Array(18).fill("count"),
    ...Array(5).fill("length"),
  ]);
  deleteSet("Review");
  // The empty list says that nothing was added, unlike the null for a seeding that didn't take
  // place. Six sets less the deleted one leave five.
  expect([seedDefaultToolSets(), names().length]).toEqual([[], 5]);
  expect(storedDefaults()).toMatchObject({ version: 4, deleted: [REVIEW] });
});

test("browsers that a test drives start empty, the desktop window doesn't", () => {
  vi.stubGlobal("navigator", { webdriver: true });
  expect(seedDefaultToolSets()).toBeNull();
  // The navigator stub is still in force, so this shows that the desktop window outweighs
  // webdriver.
  vi.stubGlobal("window", { quorvelDesktop: {} });
  expect(seedDefaultToolSets()).toHaveLength(5);
  vi.unstubAllGlobals();
});

test("a full chest gets the others when there is room", () => {
  setChestLists({ sets: filled(98), tools: [] });
  // 98 sets and two more make 100, and there it stops. The other four must not count as seeded, or
  // they would never come.
  expect(seedDefaultToolSets()).toEqual(["My tools", "Review"]);
  // Taking away the first ten leaves 90, room enough for the four that waited.
  setChestLists({ sets: chestSets().slice(10), tools: chestLists().tools });
  expect(seedDefaultToolSets()).toHaveLength(4);
});

test("tools of the first version that nobody changed become those of today", () => {
  const set = "Tags";
  const old = firstTags.map((template, index): SavedTool => ({ ...template, id: `${index}`, set }));
  // A copy of the old actuator under another name, which is enough to make it somebody's own.
  const own = { ...old[1]!, name: "My tag", id: "own" };
  setChestLists({ sets: [{ name: set, id: CONTROLS_SET, collapsed: false }], tools: [...old, own] });
  // All sets count as seeded, so none is added and only the upgrade of the tools is at work.
  storeDefaults({ version: 1, seeded: defaultToolSets.map(({ id }) => id), deleted: [] });
  seedDefaultToolSets();
  // Upgraded tools keep their ids and places. The set is called "Tags" here, so it can only be
  // recognised by its id.
  expect(toolsIn(set).map(({ id, symbol }) => [id, symbol])).toEqual([
    ...["sensor", "actuator", "valve", "damper", "controller"].map((symbol, index) => [`${index}`, symbol]),
    ["own", undefined],
  ]);
});

test("a set that was deleted elsewhere goes, unless someone put work into it", () => {
  seedDefaultToolSets();
  const [review, everyday] = ["Review", "Everyday"].map((name) => chestSets().find((set) => set.name === name)!);
  // Puts an eighth tool into "Everyday", which has seven by default; "Review" stays untouched.
  setSavedTools([...chestLists().tools, { ...toolsIn("Everyday")[0]!, id: "own", name: "Mine" }]);
  const record = mergeDefaultsRecord({ version: 9, seeded: [], deleted: [review!.id!, everyday!.id!] });
  expect(record).toMatchObject({ version: 9, deleted: [review!.id, everyday!.id] });
  expect(names()).toEqual(["My tools", "Mechanical and controls", "Measurement", "Everyday", "BMS and HVAC takeoff"]);
  expect(toolsIn("Everyday")).toHaveLength(8);
  // The set stays with all its tools but loses the default id, and so becomes an ordinary set of
  // the user.
  expect(chestSets().find(({ name }) => name === "Everyday")).toEqual({ name: "Everyday", collapsed: false });
  expect(seedDefaultToolSets()).toEqual([]);
});

test("a deleted set that came back by undo stays", () => {
  seedDefaultToolSets();
  deleteSet("Review");
  undoChest();
  // The record is read after the undo; merging it must not carry out the deletion again.
  mergeDefaultsRecord(storedDefaults());
  expect(names()).toContain("Review");
});

test("new sets show once the server has told what was deleted elsewhere, or doesn't answer", async () => {
  const asked: unknown[][] = [];
  let answer = () => Promise.resolve(new Response(JSON.stringify({ value: { version: 4, deleted: [REVIEW] } })));
  vi.stubGlobal("fetch", (...request: unknown[]) => {
    asked.push(request);
    // New sets must still be unsettled during the first two requests, the GET and PUT of the first
    // start. The third comes from the second start, which has nothing new to hold back.
    expect(chestStore.get().unsettled.length === 0).toBe(asked.length > 2);
    return answer();
  });
  chestHooks.server = () => ({ address: "https://sessions.example//", headers: { Authorization: "Bearer x" } });
  await startDefaultToolSets();
  expect(chestStore.get().unsettled).toEqual([]);
  expect(names()).not.toContain("Review");
  const [[address], [, put]] = asked as [[string], [string, RequestInit]];
  // The address of the server ends in two slashes, and neither may double the one before "api".
  expect(address).toBe("https://sessions.example/api/settings/toolsets.defaults");
  expect(put).toMatchObject({ method: "PUT", headers: { Authorization: "Bearer x" } });
  expect(JSON.parse(String(put.body))).toEqual(storedDefaults());

  answer = () => Promise.reject(new Error("refused"));
  await startDefaultToolSets();
  // Two requests from before and one that was refused: after a failed read, nothing is sent to the
  // server.
  expect(asked).toHaveLength(3);
});
