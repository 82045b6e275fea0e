/*
 * Follows side panels, notes and text editing through their shared stores, with a stubbed window
 * and a fake engine adapter. The stores outlive a test, so the panel and note tests reset
 * `appStore` first. Order decides the results: which panel was shown last, whether panels changed
 * while the window was narrow, and when the history hold is released.
 */
import { expect, test, vi } from "vitest";
import { appStore } from "./app-store/appStore";
import { setCurrentAdapter } from "./engine-access/adapterAccess";
import { fakeAdapter } from "./engine-access/fakeAdapter";
import { noteWishes, openNoteForTyping } from "./noteFocus";
import { followWindowWidth, showLeftPanel, showRightPanel } from "./sidePanels";
import { endTextEdit, onTextEditChange, startTextEdit } from "./textEditing";
import { viewerStore } from "./viewer-store/viewerStore";

// `typeAheadOn` returns nothing here, which `endTextEdit` tolerates through its optional call.
vi.mock("./typeAhead", () => ({ typeAhead() {}, typeAheadOn() {} }));
vi.stubGlobal("CSS", { escape: String });

const setting = (change: object) => viewerStore.set(({ settings }) => ({ settings: { ...settings, ...change } }));
const panels = () => {
  const { left, right } = appStore.get().panels;
  return [left, right];
};

test("comments on the left share that side with its panels", () => {
  appStore.reset();
  vi.stubGlobal("window", { innerWidth: 1400 });
  showLeftPanel(null);
  showRightPanel("notes");
  showLeftPanel("layers");
  expect(panels()).toEqual(["layers", "notes"]);
  setting({ commentsLeft: true });
  showRightPanel("notes");
  expect(panels()).toEqual([null, "notes"]);
  showLeftPanel("layers");
  expect(panels()).toEqual(["layers", null]);
  showLeftPanel("layers", true);
  expect(panels()).toEqual([null, null]);
  // The next test needs both panels open at once, and this setting lives in `viewerStore`, not in
  // the store that it resets.
  setting({ commentsLeft: false });
});

test("a window that becomes narrow keeps one panel, and shows the other again once there is room", () => {
  appStore.reset();
  const view = Object.assign(new EventTarget(), { innerWidth: 1400 });
  vi.stubGlobal("window", view);
  const stop = followWindowWidth();
  const resize = (innerWidth: number) => {
    // The listener runs during the dispatch, so the width has to change first.
    view.innerWidth = innerWidth;
    view.dispatchEvent(new Event("resize"));
  };
  showLeftPanel("layers");
  showRightPanel("notes");
  resize(900);
  expect(panels()).toEqual([null, "notes"]);
  resize(1400);
  expect(panels()).toEqual(["layers", "notes"]);
  resize(900);
  // Any choice of a panel makes a new record. It is no longer the one remembered at narrowing, so
  // "layers" stays closed at 1400.
  showRightPanel(null);
  resize(1400);
  expect(panels()).toEqual([null, null]);
  stop();
});

test("a note opens where the person wants to write", () => {
  const select = vi.fn();
  setCurrentAdapter(fakeAdapter({ select }));
  appStore.reset();
  appStore.set({ doc: { phase: "ready", name: "", error: null, pages: [] }, tool: "note" });
  showRightPanel(null);
  setting({ noteText: true });
  openNoteForTyping("a");
  expect([appStore.get().tool, select.mock.calls, noteWishes.get().onSheet]).toEqual(["select", [[["a"]]], "a"]);
  setting({ noteText: false });
  openNoteForTyping("b");
  expect([panels()[1], noteWishes.get().inPanel]).toEqual(["notes", "b"]);
});

test("the editor stores its text before the step of the history ends", () => {
  const log: string[] = [];
  const off = onTextEditChange(() => log.push("told"));
  startTextEdit("a", true, () => () => log.push("released"));
  startTextEdit("b", false);
  endTextEdit();
  endTextEdit();
  off();
  // Starting "a" tells once. Starting "b" first ends "a", which tells, then releases the hold, and
  // then tells of "b". The first end tells again; the second finds nothing to end.
  expect(log).toEqual(["told", "told", "released", "told", "told"]);
});
