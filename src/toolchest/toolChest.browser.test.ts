/*
 * Runs the tool chest in a real browser page, drawing, deleting and undoing through a TestScreen
 * and then comparing the tags on the sheets and the counters in the app store. A test adds a saved
 * tool, clicks it, drags out boxes and waits before it looks, because numbers are written after
 * the press that caused them. The boxes, tags and counters are read afresh from the stores at
 * every look. Later tests change pages, drawings or the stored tools in between, to see that the
 * numbering still fits what is on the sheets.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { deletePages, insertBlank } from "@app/commands/pages/pageOrder";
import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import { installTimeline } from "@app/drawings/undo-timeline/timeline";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { readSavedTool, type SavedTool } from "@app/model/saved-tools/savedTool";
import { loadSavedTools, saveSavedTools } from "@app/model/saved-tools/savedToolStorage";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK } from "@quorvel/core/geometry/colour";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test } from "vitest";
import { installToolChest } from "./installToolChest";
import { chestStore } from "./model/toolChest";
import { type ChestChange, WINDOWS_CHANNEL } from "./otherWindows";
import { requestNewSet, saveMarkupsAsTools } from "./using-tools/savingMarkups";
import { clickSavedTool } from "./using-tools/takingTools";
import { setToolSequence } from "./using-tools/toolEdits";

let screen: TestScreen;
let end: () => void;
beforeEach(async () => {
  localStorage.clear();
  chestStore.set({ sets: [], placing: null });
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  // Stands in for the making of links: it only notes which markups were to get one, so that a test
  // can compare the ids with the boxes drawn.
  const addLinkOver = (ids: readonly string[]) => {
    linked.push(...ids);
    return null;
  };
  end = installToolChest(addLinkOver);
  linked.length = 0;
  await screen.open(testDrawing(["", ""], { width: 600, height: 800 }));
});
afterEach(async () => {
  end();
  await screen.end();
});

/**
 * Shared by all tests and filled by the callback given to installToolChest, so it is emptied in
 * place before each test.
 */
const linked: string[] = [];
/**
 * Asks the adapter at every call, since a test may have brought another drawing to the front.
 */
const store = () => screen.adapter.annotationStore()!;
const ofType = (type: Annotation["type"]) =>
  store()
    .all()
    .filter((markup) => markup.type === type);
const boxes = () => ofType("square");
/**
 * Texts come in the order of the store, not of their numbers. Where an undo has put markups back,
 * tests sort them before comparing.
 */
const tags = () => ofType("freetext").map(({ contents }) => contents);
/**
 * Numbering finishes in later tasks: DrawingNumbers learns in a timeout and waits for the end of a
 * press, and messages between windows arrive on their own. Looking without this pause could show
 * the state before.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 30));
const numbering = { enabled: true, style: "Number", start: 1, increment: 1, reset: "Document", digits: 1 } as const;
/**
 * With one digit, a start of 1 and an increment of 1, the tags read V-1, V-2, V-3.
 */
const sequence = { ...numbering, prefix: "V-", suffix: "" };

/**
 * Fields in `record` override the defaults, and two calls without an id would both give "valve".
 * The returned tool is a snapshot: counting puts a new object into the app store, so tests that
 * need the counter read it from there.
 */
function addTool(record: object): SavedTool {
  const read = readSavedTool(
    { id: "valve", name: "Valve", tool: "rectangle", style: { color: "#ff0000" }, ...record },
    0,
  );
  if (!read.ok) throw new Error(read.reason);
  setSavedTools([...appStore.get().savedTools, read.tool]);
  return read.tool;
}

/**
 * Boxes are 60 wide and 40 high, one every 60 down the page: the first spans y 100 to 140, the
 * second 160 to 200. Each call starts at the top again, so later calls draw over earlier boxes.
 * The pause after each drag lets its number be given before the next one.
 */
async function draw(count: number): Promise<void> {
  for (let index = 0; index < count; index++) {
    screen.drag([50, 100 + 60 * index], [110, 140 + 60 * index]);
    await settled();
  }
}

test("tags count on while markups are drawn, close up after a delete, and one undo takes all of it back", async () => {
  const tool = addTool({ sequence, symbol: "valve", link: { kind: "page", page: 2 } });
  clickSavedTool(tool);
  await draw(3);
  expect(tags()).toEqual(["V-1", "V-2", "V-3"]);
  expect(linked).toEqual(boxes().map(({ id }) => id));

  const second = boxes()[1]!;
  screen.adapter.select([second.id]);
  screen.adapter.deleteSelected();
  await settled();
  expect(tags()).toEqual(["V-1", "V-2"]);
  // One undo must restore both the box with its tag and the old text V-3, because the new texts
  // are written into the same history step as the deletion.
  screen.adapter.undo();
  await settled();
  expect(tags().toSorted()).toEqual(["V-1", "V-2", "V-3"]);
  screen.adapter.redo();
  await settled();
  expect(tags()).toEqual(["V-1", "V-2"]);
  // The first undo takes back the deletion, the second the third box. The counter has to step back
  // as well, or the next box would get V-4 instead of V-3.
  screen.adapter.undo();
  screen.adapter.undo();
  await settled();
  expect(tags()).toHaveLength(2);
  expect(boxes()).toHaveLength(2);
  await draw(1);
  expect(tags()).toEqual(["V-1", "V-2", "V-3"]);
});

/** Another window that changes the tools, and knows nothing yet of what was saved here since `from`. */
function changeElsewhere(from: readonly SavedTool[], to: readonly SavedTool[]): void {
  saveSavedTools(localStorage, to);
  // A BroadcastChannel object doesn't hear its own messages, but others of the same name do, even
  // in the same window. A channel of its own therefore reaches the chest as another window would.
  const channel = new BroadcastChannel(WINDOWS_CHANNEL);
  const change: ChestChange = { from: { sets: [], tools: from }, to: { sets: [], tools: to } };
  channel.postMessage(change);
  channel.close();
}
const toolIds = () => appStore.get().savedTools.map(({ id }) => id);

test("two windows that save a tool at once both keep both", async () => {
  const first = addTool({ id: "first" });
  await settled();
  const added = [first, { ...first, id: "here" }];
  setSavedTools(added);
  changeElsewhere(
    [first],
    [
      { ...first, name: "Renamed" },
      { ...first, id: "there" },
    ],
  );
  // Arrays must match in length, so the empty objects stand for two further tools of whatever
  // content: the stored list has to hold the renamed tool, "here" and "there".
  await expect.poll(() => loadSavedTools(localStorage)).toMatchObject({ tools: [{ name: "Renamed" }, {}, {}] });
  expect(toolIds().toSorted()).toEqual(["first", "here", "there"]);
});

test("a tool that counts in another window, too, gives no number twice, and its unstored tools stay", async () => {
  clickSavedTool(addTool({ sequence }));
  await draw(2);
  // The id is of no markup in this drawing, which is how DrawingNumbers recognises that the tool
  // also counts in another window.
  const elsewhere = { ids: ["elsewhere"], page: 0, value: 3 };
  const [tool] = appStore.get().savedTools;
  const counter = { ...tool!.counter!, next: 4, placed: [...tool!.counter!.placed!, elsewhere] };
  const unstored = { ...tool!, id: "unstored" };
  appStore.set({ savedTools: [...appStore.get().savedTools, unstored], savedToolsError: "full" });
  changeElsewhere([tool!], [{ ...tool!, counter }]);
  await settled();
  expect(toolIds()).toEqual(["valve", "unstored"]);
  // The second box goes, but the counter stays at 4: closing up is switched off while a placed
  // number belongs to a markup that was never here. Stepping back to 3 would give out the other
  // window's number again.
  screen.adapter.undo();
  await settled();
  expect(appStore.get().savedTools[0]!.counter!.next).toBe(4);
});

test("numbers on locked markups stay, and with them the others", async () => {
  clickSavedTool(addTool({ sequence }));
  await draw(4);
  const [first, , third] = boxes();
  // The box is locked together with its tag. A single marker that can't be edited is enough to
  // turn off renumbering for the whole tool, so V-2 to V-4 keep their texts and the next is V-5.
  screen.adapter.updateMarkups(
    [...store().childrenOf(third!.id), third!].map(({ id }) => id),
    { locked: true },
  );
  screen.adapter.select([first!.id]);
  screen.adapter.deleteSelected();
  await settled();
  expect(tags()).toEqual(["V-2", "V-3", "V-4"]);
  await draw(1);
  expect(tags()).toEqual(["V-2", "V-3", "V-4", "V-5"]);
});

test("a saved markup is placed once, or until it is clicked again, with its own text as the number", async () => {
  const box = { x1: 0, y1: 0, x2: 40, y2: 20 };
  const square = createAnnotation("square", { id: "s", page: 0, box, rotation: 0, colour: BLACK, subject: "Tag" });
  store().add([square]);
  expect(screen.adapter.addChestTag("s", "?")).not.toBeNull();
  expect(saveMarkupsAsTools(["s"], "My tools")).toBe(1);
  const [tool] = appStore.get().savedTools;
  expect(tool).toMatchObject({ name: "Tag", tool: "rectangle", mode: "drawing", set: "My tools" });
  setToolSequence(tool!.id, sequence);
  // Setting the sequence and counting both replace the tool's object, so each click takes the
  // present one.
  const current = () => appStore.get().savedTools[0]!;

  clickSavedTool(current());
  screen.click(200, 300);
  await settled();
  expect(appStore.get()).toMatchObject({ tool: "select", activeSavedTool: null });
  // One click places a single markup and returns to the select tool. Two clicks keep the tool in
  // hand, here for 49 placements without a pause in between, which with the first make V-1 to
  // V-50.
  clickSavedTool(current());
  clickSavedTool(current());
  for (let index = 0; index < 49; index++) screen.click(200 + index, 400);
  await settled();
  expect(appStore.get().activeSavedTool).toBe(tool!.id);
  // Leaves out the tag of the markup that the tool was saved from.
  const shown = () => tags().slice(1);
  expect(shown()).toEqual(Array.from({ length: 50 }, (_, index) => `V-${index + 1}`));
  screen.adapter.undo();
  await settled();
  expect(shown()).toHaveLength(49);
  clickSavedTool(current());
  expect(appStore.get().tool).toBe("select");
  clickSavedTool(current());
  expect(chestStore.get().placing).toBeNull();
});

test("a set that waits for its name is forgotten with the drawing whose markups were meant for it", async () => {
  requestNewSet({ kind: "save", ids: ["a"] });
  expect(chestStore.get().newSet).not.toBeNull();
  await screen.open(testDrawing([""]));
  expect(chestStore.get().newSet).toBeNull();
});

test("numbers go on when the person comes back from another drawing", async () => {
  clickSavedTool(addTool({ sequence }));
  // The object itself is kept, because the numbers of a drawing that was left are found again by
  // its Drawing object, not by its name.
  const first = frontDrawing()!;
  await draw(2);
  await screen.open(testDrawing([""], { width: 600, height: 800 }), "other.pdf");
  await draw(1);
  await inTurn((turn) => screen.adapter.showDrawing(first, turn));
  await settled();
  await draw(1);
  expect(tags()).toEqual(["V-1", "V-2", "V-3"]);
  expect(appStore.get().savedTools[0]!.counter?.placed).toHaveLength(3);
});

test("a tag that a colleague draws before the file's own are read gets the number after theirs", async () => {
  clickSavedTool(addTool({ sequence }));
  await draw(2);
  const saved = await screen.adapter.savePdf();
  // Without its counter the tool knows nothing of V-1 and V-2, so the new number can come only
  // from the tags in the file.
  const { counter: _, ...asNew } = appStore.get().savedTools[0]!;
  setSavedTools([asNew]); // as the colleague has it
  await inTurn((turn) => screen.adapter.open(saved, "sent.pdf", turn));
  screen.drag([50, 300], [110, 340]);
  await settled();
  await screen.adapter.settleBackgroundWork("reading");
  await settled();
  expect(tags().toSorted()).toEqual(["V-1", "V-2", "V-3"]);
  // A single undo removes the new box and its tag, so the number that was settled late must not
  // have become a step of its own.
  screen.adapter.undo();
  expect(tags().toSorted()).toEqual(["V-1", "V-2"]);
});

test("numbers that a colleague has added since close up with one's own", async () => {
  clickSavedTool(addTool({ sequence }));
  await draw(2);
  // Kept from when two numbers were placed. Putting it back after the third box leaves V-3 on the
  // sheet but unknown to the counter, and the next boxes must still get V-4 and V-5.
  const [{ counter }] = appStore.get().savedTools as [SavedTool];
  await draw(1);
  appStore.set(({ savedTools: [tool] }) => ({ savedTools: [{ ...tool!, counter: counter! }] })); // the third is the colleague's
  await draw(2);
  expect(tags()).toEqual(["V-1", "V-2", "V-3", "V-4", "V-5"]);
  screen.adapter.select([boxes()[0]!.id]);
  screen.adapter.deleteSelected();
  await settled();
  expect(tags()).toEqual(["V-1", "V-2", "V-3", "V-4"]);
});

test("what one press of the eraser wipes away is one step, with the numbers that close up", async () => {
  clickSavedTool(addTool({ sequence }));
  await draw(4);
  screen.choose("eraser");
  // Of a box and its tag, each move wipes away what lies on top.
  screen.drag([50, 110], [50, 120], [50, 130], [50, 170], [50, 180], [50, 190]);
  await settled();
  expect(tags()).toEqual(["V-1", "V-2"]);
  screen.adapter.undo();
  await settled();
  expect(tags().toSorted()).toEqual(["V-1", "V-2", "V-3", "V-4"]);
});

test("numbers are found on the sheets again, and follow their pages", async () => {
  const tool = addTool({ sequence: { ...sequence, reset: "Page" } });
  clickSavedTool(tool);
  await draw(2);
  const drawing = frontDrawing()!;
  const { counter, ...rest } = appStore.get().savedTools[0]!;
  // The counter still knows its next number but none of its markers, so these have to be found on
  // the sheets.
  setSavedTools([{ ...rest, counter: { ...counter!, placed: [] } }]);
  await inTurn(async (turn) => {
    await screen.adapter.leaveDrawing(turn);
    // Turning the page order round moves the numbered page from place 0 to 1. The markups are
    // moved along with the origin "import", which doesn't count as drawing or deleting.
    drawing.pageIds = drawing.pageIds.toReversed();
    drawing.store.put(
      drawing.store.all().map((markup) => ({ ...markup, page: 1 })),
      { origin: "import" },
    );
    await screen.adapter.showDrawing(drawing, turn);
  });
  await settled();
  expect(appStore.get().savedTools[0]!.counter).toMatchObject({ pages: { 1: 3 }, placed: [{ page: 1 }, { page: 1 }] });
  screen.adapter.select([boxes()[0]!.id]);
  screen.adapter.deleteSelected();
  await draw(1);
  // Each page counts for itself: on the moved page V-2 closes up to V-1, and the box drawn on the
  // page now in front starts at V-1 too.
  expect(ofType("freetext").map(({ page, contents }) => [page, contents])).toEqual([
    [1, "V-1"],
    [0, "V-1"],
  ]);
});

test("numbers of each page go along when a page is put in before it, and come back with it", async () => {
  clickSavedTool(addTool({ sequence: { ...sequence, reset: "Page" } }));
  await draw(2);
  // Page changes are undone through the timeline, not through the adapter, so it has to be
  // installed before the first of them.
  const off = installTimeline();
  const counter = () => appStore.get().savedTools[0]!.counter;
  await insertBlank([1], "before", 1, { width: 600, height: 800 });
  await settled();
  const onSecond = { pages: { 1: 3 }, placed: [{ page: 1 }, { page: 1 }] };
  expect(counter()).toMatchObject(onSecond);
  // Page commands count from 1 and counters from 0: page 2 here is the numbered page at place 1.
  // Its next number, 3, is remembered by page id, so the undo can restore it.
  await deletePages([2]);
  await settled();
  expect(counter()).toMatchObject({ pages: {} });
  await undo();
  await settled();
  expect(counter()).toMatchObject(onSecond);
  off();
});
