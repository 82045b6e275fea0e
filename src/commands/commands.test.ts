/*
 * Runs commands on the app store and a fake adapter, then reads the store or the adapter's calls
 * to see what came of them. Each test starts from a reset store and an adapter filled anew, and
 * many replace single adapter methods to decide when and how the engine answers. What lives
 * outside these two, such as hooks and the tool memory, a test has to put back itself.
 */
import { defaultNumbering } from "@app/model/count-numbering/numbering";
import { writeToolSetFile } from "@app/model/saved-tools/toolSetFile";
import { appStore } from "@app/state/app-store/appStore";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { ribbonHooks } from "@app/state/engine-access/hooks/commandHooks";
import { commentOnSelection } from "@app/state/noteFocus";
import { showLeftPanel, showRightPanel } from "@app/state/sidePanels";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { beforeEach, expect, test, vi } from "vitest";
import { addLayer } from "./markup-and-view/layers";
import { deleteSelection, selectPageMarkups, updateSelectedMarkups } from "./markup-and-view/markups";
import { promptAnchors, setNotesWide } from "./markup-and-view/panels";
import { quickSearch, searchAndShowHit, searchText, stepSearchHit } from "./markup-and-view/search";
import { chooseRibbonTab, chooseTool, installToolMemory, setTextFont, setToolStyle } from "./tool-choice/chooseTool";
import { importToolsFile, saveCurrentTool } from "./tool-choice/savedTools";
import { readLastTools, readStartTab } from "./tool-choice/toolMemory";

const hit = (index: number) => ({ page: 1, index, text: "beam" });
const adapter = fakeAdapter();
// The adapter stays the same object and gets fresh members, so the constant above is still the one
// in use. Its search finds three places, 0 to 2, unless a test replaces it.
beforeEach(() => {
  vi.stubGlobal("window", { innerWidth: 1200 });
  appStore.reset();
  Object.assign(adapter, fakeAdapter(), { search: vi.fn(async () => [hit(0), hit(1), hit(2)]), showHit: vi.fn() });
  setCurrentAdapter(adapter);
});
/**
 * Reads the store at each call, so an expectation after a command sees the new state and not one
 * taken earlier.
 */
const state = () => appStore.get();

test("each ribbon tab remembers its tool, and a tool brings its tab along", () => {
  chooseTool("area");
  expect(state().ribbon).toBe("measure");
  chooseRibbonTab("shapes");
  expect(state().tool).toBe("rectangle");
  chooseTool("pan");
  chooseRibbonTab("view");
  expect(state().tool).toBe("pan");
  chooseRibbonTab("fillsign");
  chooseTool("freeText");
  expect(state().ribbon).toBe("fillsign");
  // With true from this hook, opening the tab leaves the tool in hand alone, so "freeText" stays.
  ribbonHooks.pickOwn = (tab) => tab === "forms";
  chooseRibbonTab("forms");
  expect(state().tool).toBe("freeText");
  // The reset of the store does not reach this hook, and left in place it would decide in later
  // tests, too.
  ribbonHooks.pickOwn = undefined;
});

// The eraser was the last tool on "measure", yet coming back there gives "select". The memory is
// ended by hand, so that it does not listen on in the tests below.
test("nobody gets the eraser in hand by coming back to a tab", () => {
  const endMemory = installToolMemory();
  chooseRibbonTab("measure");
  chooseTool("eraser");
  chooseRibbonTab("shapes");
  chooseRibbonTab("measure");
  expect(state().tool).toBe("select");
  endMemory();
});

test("what a browser remembers of tabs and tools is checked", () => {
  const record = (members: object) => JSON.stringify({ version: 1, ...members });
  // A rectangle is no tool of the "measure" tab, so the tab is kept while the tool falls back to
  // "select" and `own` to false.
  const start = readStartTab(record({ tab: "measure", tool: "rectangle", own: true }));
  expect(start).toEqual({ version: 1, tab: "measure", tool: "select", own: false });
  expect(readStartTab(record({ tab: "forms", tool: "pan", own: true }))).toMatchObject({ tool: "pan", own: true });
  // Every object inherits "constructor", as it does "toString" below, so a bare lookup by name
  // would find something. Such names have to be refused like unknown ones.
  expect([readStartTab("{"), readStartTab(record({ tab: "constructor" }))]).toEqual([null, null]);
  expect(readLastTools(record({ tools: { measure: "area", shapes: "area", toString: "area", view: 1 } }))).toEqual({
    measure: "area",
  });
});

test("all markups of a page are selected as soon as they are read", async () => {
  appStore.set({ page: 2, areMarkupsAwaited: true });
  const markups = [1, 2].map((page) => ({ id: `on ${page}`, page })) as never;
  // The markups arrive only when the command waits for this work. One that read the list at once
  // would select nothing.
  adapter.settleBackgroundWork = async () => appStore.set({ areMarkupsAwaited: false, markups });
  expect([await selectPageMarkups(), state().selection]).toEqual([true, ["on 2"]]);
});

test("stamps are picked in their panel, unless the tool chest shows one", () => {
  chooseRibbonTab("insert");
  expect([state().tool, state().panels.left]).toEqual(["select", null]);
  chooseTool("stamp");
  expect(state().panels.left).toBe("stamps");
  chooseTool("line");
  expect(state().panels.left).toBeNull();
  showLeftPanel("tools");
  // Has no `measure`, and names a layer that is not there yet: choosing it makes "Site" beside
  // "Markups".
  const saved = { id: "a", name: "A", set: "B", subject: "", layer: "Site", style: state().style } as const;
  chooseTool("stamp", { ...saved, tool: "stamp", columns: [{ name: "Trade", value: "x" }] });
  expect([state().panels.left, state().activeSavedTool, state().layer]).toEqual(["tools", "a", "Site"]);
  expect(state().layers.map(({ name }) => name)).toEqual(["Markups", "Site"]);
  // With this subject no stamp gets in hand: the tool is "select" again, and the stamps panel
  // opens even though the tool chest was showing.
  chooseTool("stamp", { ...saved, tool: "stamp", subject: "dynamic:deleted" });
  expect([state().tool, state().panels.left]).toEqual(["select", "stamps"]);
});

test("the layer and the units of a saved tool end with it, unless the person has chosen others since", () => {
  const setting = () => [state().layer, state().measure.units];
  const own = setting();
  const style = state().style;
  const saved = { id: "a", name: "A", set: "B", tool: "length", subject: "", layer: "Pipes", style } as const;
  const inFeet = { units: "imperial", precision: 8, unitsChosen: true } as const;
  chooseTool("length", { ...saved, measure: inFeet });
  // This one brings a layer but no units, so the feet of the tool before it end and the person's
  // own units return.
  chooseTool("length", { ...saved, layer: "Ducts" });
  expect(setting()).toEqual(["Ducts", own[1]]);
  chooseTool("length", { ...saved, measure: inFeet });
  expect(setting()).toEqual(["Pipes", "imperial"]);
  chooseTool("length");
  expect(setting()).toEqual(own);

  chooseTool("length", { ...saved, measure: inFeet });
  // Plays the person changing both while the saved tool is in hand. The next tool must then leave
  // them alone and not go back to `own`.
  appStore.set(({ measure }) => ({ layer: "Site", measure: { ...measure, units: "both" } }));
  chooseTool("line");
  expect(setting()).toEqual(["Site", "both"]);
});

// The width of 9 belongs to the line alone and is there again at the end. The font set for
// "freeText" shows up in "callout" as well, and an empty font name changes nothing.
test("a changed style stays with its tool, and a font with all that write texts", () => {
  chooseTool("line");
  setToolStyle({ width: 9 });
  chooseTool("freeText");
  setTextFont("Courier");
  setTextFont("");
  expect(state().style.fontFamily).toBe("Courier");
  chooseTool("callout");
  expect(state().style.fontFamily).toBe("Courier");
  chooseTool("line");
  expect(state().style.width).toBe(9);
});

test("no success is told where saved tools could not be stored", async () => {
  // A name of nothing but spaces saves no tool.
  saveCurrentTool("  ");
  expect(state().savedTools).toHaveLength(0);
  // The `window` of these tests has a width and no storage, so the error is what is expected. The
  // tool is in the store all the same, and the tests below build on that.
  saveCurrentTool("Beam");
  expect(state().toast).toMatchObject({ kind: "error", text: "This browser does not allow saving tools." });
  await importToolsFile({ text: async () => "{" });
  expect(state().toast?.text).toBe("Tools not imported: The file is not valid JSON.");
});

// The tool had counted up to 8. Its numbering comes along in the import but the counter does not,
// and since "Door" is taken, the copy is called "Door (2)".
test("a tool from a file counts anew", async () => {
  saveCurrentTool("Door");
  const counter = { doc: "plan.pdf", next: 8, pages: {} };
  const file = writeToolSetFile([{ ...state().savedTools[0]!, sequence: defaultNumbering, counter }]);
  await importToolsFile({ text: async () => file });
  expect(state().savedTools[1]).toMatchObject({ name: "Door (2)", sequence: defaultNumbering });
  expect(state().savedTools[1]).not.toHaveProperty("counter");
});

// The first round finds the door known and adds the window with the changed subject as "Window
// (2)". The second adds nothing, though the file still says "Window": a tool is known again by
// more than its name.
test("a tool set that comes again brings only what is new in it", async () => {
  saveCurrentTool("Door");
  saveCurrentTool("Window");
  const [door, window] = state().savedTools;
  const file = writeToolSetFile([door!, { ...window!, subject: "Windows" }]);
  for (const _ of ["first", "again"]) await importToolsFile({ text: async () => file });
  expect(state().toast?.text).toBe("Imported 0 tools. 2 are here already.");
  expect(state().savedTools.map(({ name, subject }) => [name, subject])).toEqual([
    ["Door", door!.subject],
    ["Window", window!.subject],
    ["Window (2)", "Windows"],
  ]);
});

test("a file with more tools than can be kept is not imported", async () => {
  saveCurrentTool("Beam");
  const { savedTools } = state();
  const file = writeToolSetFile(Array(500).fill(savedTools[0]));
  await importToolsFile({ text: async () => file });
  expect(state().toast?.text).toBe("Tools not imported: At most 500 tools can be kept. Delete some first.");
  // The same array as before, not just an equal one: the import was refused as a whole.
  expect(state().savedTools).toBe(savedTools);
});

test("comments on the left and the left panels give way to each other", () => {
  // With this setting the comments take up the left side, although the store goes on naming them
  // under `panels.right`.
  viewerStore.set(({ settings }) => ({ settings: { ...settings, commentsLeft: true } }));
  showRightPanel("notes");
  showLeftPanel("layers");
  expect(state().panels).toMatchObject({ left: "layers", right: null });
  showRightPanel("notes");
  expect(state().panels.left).toBeNull();
  // Wide comments no longer give way: the layers open on the left and "notes" stays.
  setNotesWide(true);
  showLeftPanel("layers");
  expect(state().panels).toMatchObject({ left: "layers", right: "notes", notesWide: true });
  expect(promptAnchors({ calibrating: true, viewportPending: false })[0]).toBe("top-right");
  // Whoever wants to comment gets the fields that the wide list lacks.
  commentOnSelection();
  expect(state().panels).toMatchObject({ right: "notes", notesWide: false });
});

// Spaces around a name are cut off and case does not count, so the second is refused. The two
// layers are "Markups" and "Electrical".
test("layers have names of their own", () => {
  addLayer("  Electrical ");
  addLayer("electrical");
  expect(state().layers).toHaveLength(2);
  expect(state().toast?.text).toBe('A layer called "electrical" already exists.');
});

test("of several searches the last one is answered, and none for a drawing that was left", async () => {
  // Collects what settles each search, so the test can answer them in an order of its own.
  const answers: ((hits: readonly ReturnType<typeof hit>[]) => void)[] = [];
  adapter.search = () => new Promise((answer) => answers.push(answer));
  const searches = [searchText("be"), searchText("beam")];
  // The later search is answered first. The empty answer to "be" comes after it and must not wipe
  // out the two hits for "beam".
  answers[1]([hit(0), hit(1)]);
  answers[0]([]);
  await Promise.all(searches);
  expect(state().search).toMatchObject({ query: "beam", busy: false, current: 0 });
  // A step back from the first of two hits goes round to the last, from 0 to 1.
  stepSearchHit(-1);
  expect(state().search.current).toBe(1);

  await inTurn((turn) => adapter.open(new Uint8Array(1), "a.pdf", turn));
  const late = searchText("beam");
  // The drawing is left while the third search is still under way, so the hit that arrives next
  // belongs to nothing and is dropped.
  await inTurn((turn) => adapter.leaveDrawing(turn));
  answers[2]([hit(0)]);
  await late;
  expect(state().search.hits).toEqual([]);

  // The same failure shows in two ways: `searchText` puts a message into the store, while
  // `quickSearch` gives an empty list and does not throw.
  adapter.search = () => Promise.reject(new Error("the text engine is not ready"));
  await searchText("beam");
  expect(state().search.error).toBe("Text search is waiting on the engine text package.");
  expect(await quickSearch("beam")).toEqual([]);
});

// There are hits 0 to 2, so 3 is one too far, and the search opens at the first.
test.each([
  [0, 0],
  [2, 2],
  [3, 0],
])("a found place opens the search at it: %i", async (index, current) => {
  await searchAndShowHit("beam", index);
  expect([state().panels.right, state().search.current]).toEqual(["search", current]);
});

// Locked markups refuse a colour but take a change of the lock, or none could be unlocked. Those
// of others take only the status.
test.each([
  ["a colour", { color: "#102030" }, ["mine"]],
  ["a lock", { locked: true }, ["mine", "locked"]],
  ["a status", { status: "accepted" }, ["mine", "locked", "theirs"]],
] as const)("%s goes to the selected markups that take it", (_, edit, taken) => {
  const rows = [{ id: "mine" }, { id: "locked", locked: true }, { id: "theirs", notMine: true }];
  appStore.set({ markups: rows as never, selection: rows.map(({ id }) => id) });
  const updateMarkups = vi.fn();
  Object.assign(adapter, { updateMarkups });
  updateSelectedMarkups(edit);
  expect(updateMarkups.mock.calls).toEqual([[taken, edit]]);
});

test.each([
  ["somebody else made it", { notMine: true }],
  ["it is locked", { locked: true }],
])("a markup that can't be deleted stays, and it is said why: %s", (why, row) => {
  // The selection holds nothing but this one markup, so nothing is deleted and the toast has a
  // single reason to give.
  appStore.set({ markups: [{ id: "a", ...row }] as never, selection: ["a"] });
  deleteSelection();
  expect(state().toast?.text).toBe(`Not deleted: ${why}.`);
});

// The selection also holds "mine", which is not among the rows. One row of somebody else's must
// not stop the command before the adapter is asked, and with 1 deleted there is no message.
test("what the person has in a colleague's group can be deleted", () => {
  appStore.set({ markups: [{ id: "theirs", notMine: true }] as never, selection: ["theirs", "mine"] });
  const deleteSelected = vi.fn(() => 1);
  Object.assign(adapter, { deleteSelected });
  deleteSelection();
  expect([deleteSelected.mock.calls.length, state().toast]).toEqual([1, null]);
});

test("who deletes a whole count by one of its markers is told, and answers are no markers", () => {
  // Plays a count with `value` markers of which the adapter reports `gone` markups deleted. The
  // toast is cleared first, so one from the call before can't be taken for a new one.
  const deletes = (value: number, gone: number) => {
    const row = { id: "head", measurement: { kind: "count", value } };
    appStore.set({ markups: [row] as never, selection: ["head"], toast: null });
    Object.assign(adapter, { deleteSelected: () => gone });
    deleteSelection();
    return state().toast?.text;
  };
  // 40 are gone but 39 are named, since the number comes from the count and the one more is an
  // answer. A count of one marker gives no message, even if two answers went with it.
  expect(deletes(39, 40)).toBe("All 39 markers deleted. The eraser takes single ones.");
  expect(deletes(1, 3)).toBeUndefined();
});
