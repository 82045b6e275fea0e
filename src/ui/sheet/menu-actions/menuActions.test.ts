/*
 * Tests the menus of the sheet and the marking of selected text against a real markup store and
 * history, behind a fake adapter. Pointer hits and the clearing of text are mocked, so a test sets
 * what lies under the pointer and reads the outcome from the app and viewer stores. Both stores
 * outlive a single test, so what a test changes in them has to be put back.
 */
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import { noteWishes } from "@app/state/noteFocus";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { toHexColour } from "@quorvel/core/geometry/colour";
import { buildPageText } from "@quorvel/text/page-text/building/buildPageText";
import { testRun } from "@quorvel/text/page-text/testRuns";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { squareAt } from "@quorvel/tools/testMarkups";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { markTextEdit, markTextSelection } from "./markSelectedText";
import { openTextMenu } from "./menuKey";
import { openPageMenu, openSelectionMenu } from "./openMenus";
import { runMenuAction } from "./runMenuAction";

vi.mock("@app/state/typeAhead", () => ({ typeAhead() {}, typeAheadOn() {} }));
vi.stubGlobal("CSS", { escape: String });
/**
 * Vitest lifts vi.mock above the imports, so the object its factories use is hoisted too. Tests
 * change its fields rather than replace it, as the mocks read them at each call.
 */
const under = vi.hoisted(() => ({ markup: null as { id: string } | null, link: null as object | null }));
vi.mock("../pointer-input/textSelection", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  clearTextSelection: () => viewerStore.set({ textSelection: null }),
}));
vi.mock("../pointer-input/underPointer", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  markupUnderPointer: () => under.markup,
  linkUnderPointer: () => under.link,
}));

const HEBREW = "שלום";
/**
 * Keyed by page index: page 0 runs from left to right, page 1 from right to left.
 */
const pageTexts = new Map([
  [0, buildPageText(0, [testRun("Hello world", 0, 700)])],
  [1, buildPageText(1, [testRun(HEBREW, 0, 700, { direction: "rtl" })])],
]);

let store: AnnotationStore;
let history: MarkupHistory;
/**
 * Holds the last edit passed to updateMarkups, for the tests that look at what a command asked
 * for.
 */
let drawn: object | null = null;
const tool = { draft: null, inProgress: false };

beforeEach(() => {
  vi.stubGlobal("window", { innerWidth: 1440 });
  store = new AnnotationStore();
  history = new MarkupHistory(store);
  // The client's origin lies at (-50, -100) in the viewer, so a viewer point (31, 40) becomes (81,
  // 140) in the window.
  const handles = {
    seenText: { peek: (page: number) => pageTexts.get(page) },
    markup: { store, history, tools: { active: tool } },
    viewer: { clientToViewer: () => ({ x: -50, y: -100 }) },
  };
  const updateMarkups = (_: readonly string[], edit: object) => {
    drawn = edit;
  };
  setCurrentAdapter(fakeAdapter({ engineHandles: () => handles as unknown as EngineHandles, updateMarkups }));
  appStore.set({ author: "Ana" });
});
afterEach(() => {
  history.dispose();
  appStore.reset();
  viewerStore.set({ textSelection: null, menu: null });
  Object.assign(under, { markup: null, link: null });
});

/**
 * The quads come from start, end and the page's text; the text "Hello" and the box stay the same
 * whatever the range.
 */
function selectText(page: number, start: number, end: number): void {
  const box = { x: 10, y: 20, width: 30, height: 12 };
  viewerStore.set({ textSelection: { page, start, end, text: "Hello", pageText: pageTexts.get(page)!, box } });
}

test("selected text becomes a markup in the colours of its tool", () => {
  // Nothing is selected yet, so nothing is made.
  expect(markTextSelection("highlight")).toBeNull();
  const style = { ...appStore.get().style, opacity: 0.5 };
  // "pink" is no hex colour, so the highlight is expected in its fallback yellow, while the
  // squiggly keeps its own green.
  appStore.set({ toolStyles: { highlight: { ...style, color: "pink" }, squiggly: { ...style, color: "#00ff00" } } });
  const made = (["highlight", "squiggly"] as const).map((kind) => {
    // Selected anew for each kind, because marking clears the selection.
    selectText(0, 0, 5);
    return store.get(markTextSelection(kind)!)!;
  });
  expect(made.map(({ type, subject, colour }) => [type, subject, toHexColour(colour)])).toEqual([
    ["highlight", "Highlight", "#FFFF00"],
    ["squiggly", "Squiggly", "#00FF00"],
  ]);
  expect(made[0]).toMatchObject({ author: "Ana", opacity: 0.5, data: { layer: "Markups", "review.status": "open" } });
  // Only the five letters of "Hello" are covered, from x 0 to 30, not the rest of the line.
  expect(made[0]!.rect).toMatchObject({ x1: 0, x2: 30 });
  expect(viewerStore.get().textSelection).toBeNull();
});

test("who marks text on a hidden layer is told why nothing shows", () => {
  appStore.set(({ layers }) => ({ layers: layers.map((layer) => ({ ...layer, visible: false })) }));
  for (const mark of [() => markTextSelection("highlight"), () => markTextEdit("insertText")]) {
    // Emptied for each round, or the message of the first mark would let the second pass.
    appStore.set({ toast: null });
    selectText(0, 0, 5);
    mark();
    expect(appStore.get().toast?.text).toContain('The layer "Markups" is hidden');
  }
});

test("replacing text is one step, and its two marks belong together", () => {
  selectText(0, 0, 5);
  const id = markTextEdit("replaceText");
  expect(store.all().map(({ type, subject, inReplyTo }) => [type, subject, inReplyTo])).toEqual([
    ["caret", "Caret", null],
    ["strikeout", "Strikeout", id],
  ]);
  expect(appStore.get()).toMatchObject({ selection: [id], panels: { right: "notes" } });
  // One undo has to take away the caret and the strikeout together.
  history.undo();
  expect(store.all()).toEqual([]);
});

test("text that runs to the left ends on the left", () => {
  selectText(1, 0, HEBREW.length);
  const { rect } = store.get(markTextEdit("insertText")!)!;
  // The Hebrew line starts at the right and ends at x 0, so the caret is centred there.
  expect((rect.x1 + rect.x2) / 2).toBeCloseTo(0);
});

test("a click on the sheet opens the menu of what lies there", () => {
  // Gives the kind of menu that a click at x opens, or null when the click is left to the tool.
  const openAt = (x: number, page = 0) => {
    const pointer = { page, pdf: { x, y: 704 }, viewer: { x, y: 40 } } as ViewerPointer;
    return openPageMenu(pointer) ? viewerStore.get().menu?.target.kind : null;
  };
  selectText(0, 0, 5);
  expect(openTextMenu()).toBe(true);
  // The menu hangs under the box of the selection: y 20 plus height 12 gives 32.
  expect(viewerStore.get().menu?.at).toEqual({ x: 10, y: 32 });
  // A menu is open already, so a second one is refused.
  expect(openTextMenu()).toBe(false);
  // The text ends at x 30, and 31 still counts as on it, as the slop is 2.
  expect([openAt(31), viewerStore.get().menu?.at]).toEqual(["text", { x: 81, y: 140 }]);

  // The same spot on the other page misses the selected text, so the sheet's own menu opens and
  // the text selection goes.
  expect([openAt(31, 1), viewerStore.get().textSelection]).toEqual(["page", null]);
  under.link = { id: "a", source: "pdf", target: { kind: "uri", uri: "https://a.example" } };
  expect([openAt(60), viewerStore.get().menu?.linkId]).toEqual(["link", "a"]);
  const rows = ["a", "b", "c"].map((id) => ({ id, locked: false, page: 1 }));
  appStore.set({ markups: rows as never, selection: ["a", "b"] });
  under.markup = { id: "b" };
  // "b" is among the selected, so the menu serves both; "c" below is not, and is selected alone.
  expect([openAt(60), appStore.get().selection]).toEqual(["markup", ["a", "b"]]);
  under.markup = { id: "c" };
  expect([openAt(60), appStore.get().selection]).toEqual(["markup", ["c"]]);

  const { settings } = viewerStore.get();
  viewerStore.set({ settings: { ...settings, contextMenu: false } });
  expect(openAt(60)).toBeNull();
  // Put back by hand, since the cleanup after each test leaves the settings alone.
  viewerStore.set({ settings });

  // An outline of which there is one point only.
  tool.inProgress = true;
  expect(openAt(60)).toBeNull();
  // The tool object is shared by all tests, so the flag must not stay set.
  tool.inProgress = false;
});

test("a group can be undone, though it has one row only", () => {
  // "b" belongs to the group of "a" and has no row. One group with two selected ids means it can
  // be ungrouped but not grouped.
  store.add([squareAt("a"), squareAt("b", 0, 0, { inReplyTo: "a", replyType: "group" })]);
  appStore.set({ markups: [{ id: "a", locked: false, page: 1 }] as never, selection: ["a", "b"] });
  openSelectionMenu({ x: 0, y: 0 });
  expect(viewerStore.get().menu?.target).toMatchObject({ count: 1, canGroup: false, canUngroup: true });
});

// A mixed selection gets locked as a whole; only when all the selected are locked does the command
// unlock.
test.each([
  [[true, false], true],
  [[true, true], false],
])("Lock with %j locked ones among the selected", (areLocked, locked) => {
  const markups = areLocked.map((isLocked, index) => ({ id: `${index}`, locked: isLocked }));
  // An unlocked markup outside the selection must not sway the choice.
  const others = [{ id: "other", locked: false }];
  appStore.set({ markups: [...markups, ...others] as never, selection: ["0", "1"] });
  viewerStore.set({ menu: { at: { x: 0, y: 0 }, target: { kind: "text" }, page: 0, pdf: null, linkId: null } });
  runMenuAction("lock");
  expect([drawn, viewerStore.get().menu]).toEqual([{ locked }, null]);
});

test("the menu of markups copies them, though text is selected, too", () => {
  const copyMarkups = vi.fn();
  // The handles may be empty but not null, since runMenuAction does nothing without an engine.
  setCurrentAdapter(fakeAdapter({ engineHandles: () => ({}) as EngineHandles, copyMarkups }));
  selectText(0, 0, 5);
  viewerStore.set({ menu: { at: { x: 0, y: 0 }, target: { kind: "text" }, page: 0, pdf: null, linkId: null } });
  runMenuAction("copy");
  expect(copyMarkups).toHaveBeenCalledOnce();
});

test("entries of the menu rename and turn what is selected, and keep the last page", () => {
  const turnSelection = vi.fn(() => 1);
  const engineHandles = () => ({}) as EngineHandles;
  // "b" has "a" as its group root, so renaming is expected to turn to "a" and select it.
  setCurrentAdapter(
    fakeAdapter({ engineHandles, turnSelection, groupRootId: (id: string) => (id === "b" ? "a" : id) }),
  );
  // With a single page, deleting it must be refused with a toast.
  const pages = [{ number: 1, width: 1, height: 1, label: "1" }];
  appStore.set({ selection: ["b"], doc: { ...EMPTY_DOC, phase: "ready", pages } });
  for (const id of ["rotateMarkupCw", "rotateMarkupCcw", "rename", "page:delete"]) {
    // Each action closes the menu, and without an open one the next would do nothing.
    viewerStore.set({ menu: { at: { x: 0, y: 0 }, target: { kind: "text" }, page: 0, pdf: null, linkId: null } });
    runMenuAction(id);
  }
  // Clockwise is a negative angle here.
  expect(turnSelection.mock.calls).toEqual([[-90], [90]]);
  expect([noteWishes.get().renamed, appStore.get().selection]).toEqual(["a", ["a"]]);
  expect(appStore.get().toast?.text).toBe("A drawing keeps at least one page.");
});
