import { hubStore } from "@app/state/hubStore";
import "@app/widgets/look";
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AppShell } from "./AppShell";

/** What the frame asked for, as "command argument". */
const done: string[] = [];

const NOTED = vi.hoisted(
  () =>
    /^(?:(?:delete|duplicate)Selection|select(?:Page)?Markups|(?:un|re)doCommand|chooseTool|saveMarkups|openPdf(?:Dialog|Files)|showRightPanel|copySelectedText|hintNoTextCopy)$/,
);
const noted = vi.hoisted(() => async (importOriginal: () => Promise<object>) => {
  const members = Object.entries(await importOriginal()).map(([name, member]) => {
    if (!NOTED.test(name)) return [name, member];
    return [name, (argument: unknown) => void done.push(argument === undefined ? name : `${name} ${nameOf(argument)}`)];
  });
  return Object.fromEntries(members);
});
vi.mock("@app/commands/markup-and-view/markups", noted);
vi.mock("@app/commands/markup-and-view/undo", noted);
vi.mock("@app/commands/tool-choice/chooseTool", noted);
vi.mock("@app/drawings/exporting/saveMarkups", noted);
vi.mock("@app/drawings/opening/openFiles", noted);
vi.mock("@app/state/sidePanels", noted);
vi.mock("../../sheet/menu-actions/copySelectedText", noted);
vi.mock("../../sheet/noTextHints", noted);

// What stands in the frame doesn't matter here, and there are a thousand modules of it.
vi.mock("@app/widgets/late-views/later", async (importOriginal) => ({
  ...(await importOriginal<typeof import("@app/widgets/late-views/later")>()),
  later: () => Object.assign(() => null, { isReady: () => true, prepare: async () => {} }),
}));

// The panels that would take what is typed never come.
vi.mock("@app/state/typeAhead", async (importOriginal) => ({
  ...(await importOriginal<typeof import("@app/state/typeAhead")>()),
  typeAhead() {},
  typeAheadOn() {},
}));

function nameOf(argument: unknown): string {
  if (!Array.isArray(argument)) return String(argument);
  return argument.map((part) => (part instanceof File ? part.name : String(part))).join();
}

let root: Root;
let host: HTMLElement;

beforeEach(async () => {
  const note = (name: string) => (argument: unknown) => void done.push(`${name} ${argument}`);
  setCurrentAdapter(
    fakeAdapter({
      mount: (element) => done.push(`mount ${element.className}`),
      unmount: () => done.push("unmount"),
      zoomBy: note("zoomBy"),
      fit: note("fit"),
      rotate: note("rotate"),
      goTo: note("goTo"),
      copyMarkups: () => done.push("copyMarkups"),
      pasteByKey: () => done.push("pasteByKey"),
      toolsJustHandledKey: (key) => key === "Enter",
    }),
  );
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
  root.render(<AppShell />);
  await vi.waitFor(() => expect(done).toEqual(["mount viewport"]));
  done.length = 0;
});
afterEach(async () => {
  root.unmount();
  await vi.waitFor(() => expect(done.at(-1)).toBe("unmount"));
  done.length = 0;
  host.remove();
  appStore.reset();
});

const PAGES = [1, 2, 3].map((number) => ({ number, width: 9, height: 9, label: "" }));
const READY = { phase: "ready", name: "plan.pdf", error: null, pages: PAGES } as const;

/** Presses keys as "Control+Shift+z", and tells what came of it; "!" stands behind it when the browser may not act. */
function press(keys: string, target: EventTarget = window, more: KeyboardEventInit = {}): string {
  const [key, ...held] = keys.split(/\+(?=.)/).reverse();
  const has = (name: string) => held.includes(name);
  const event = new KeyboardEvent("keydown", {
    ...{ key, bubbles: true, cancelable: true, ctrlKey: has("Control"), metaKey: has("Meta"), altKey: has("Alt") },
    ...{ shiftKey: has("Shift"), ...more },
  });
  target.dispatchEvent(event);
  return done.splice(0).join() + (event.defaultPrevented ? "!" : "");
}

test("keys of the whole window", async () => {
  expect(["Control+o", "Delete", "r"].map((keys) => press(keys))).toEqual(["openPdfDialog!", "", ""]);
  expect(["Control+s", "Control+a"].map((keys) => press(keys))).toEqual(["saveMarkups!", "!"]); // never the browser's own

  appStore.set({ doc: READY, page: 2 });
  const cases: Record<string, string> = {
    "Meta+s": "saveMarkups!",
    "Control+Shift+S": "saveMarkups true!",
    "Control+f": "showRightPanel search!",
    "Control+z": "undoCommand!",
    "Control+Shift+Z": "redoCommand!",
    "Control+y": "redoCommand!",
    "Control+d": "duplicateSelection!",
    "Control+a": "selectPageMarkups!",
    "Control+v": "pasteByKey",
    "Control+c": "hintNoTextCopy",
    "Control+=": "zoomBy 1.25!",
    "Control+Shift+=": "rotate 90!",
    "Control+-": "zoomBy 0.8!",
    "Control+0": "fit page!",
    "Control+r": "",
    "Alt+r": "",
    "+": "zoomBy 1.25",
    "9": "fit width",
    r: "chooseTool rectangle!",
    "Shift+R": "",
    Enter: "",
    Delete: "",
    Escape: "chooseTool select",
    PageDown: "goTo 3!",
    "Control+ArrowUp": "goTo 2!",
  };
  const found = Object.keys(cases).map((keys) => [keys, press(keys)]);
  expect(Object.fromEntries(found)).toEqual(cases);
  expect(press("Control+Insert", window, { code: "Numpad0" })).toBe("fit page!");

  viewerStore.set({ textSelection: { page: 0, text: "Door" } as never });
  expect(press("Control+c")).toBe("copySelectedText!");
  viewerStore.set({ textSelection: null });

  appStore.set({ selection: ["a"], popup: "style" });
  expect([press("Backspace"), press("Control+c")]).toEqual(["deleteSelection!", "copyMarkups!"]);
  expect([press("Escape"), appStore.get().popup, press("Escape")]).toEqual(["", null, "selectMarkups "]);
});

test("Escape leads from a bar to the drawing, and only after a press of the pointer lets go of what is selected", () => {
  appStore.set({ doc: READY, selection: ["a"] });
  const bar = document.createElement("div");
  bar.role = "toolbar";
  const button = document.createElement("button");
  bar.append(button);
  host.append(bar);
  const page = document.documentElement;
  viewerStore.set({ textSelection: { page: 0, text: "Door" } as never });
  page.toggleAttribute("data-by-key", true); // the focus has come by a key
  expect([press("Escape", button), viewerStore.get().textSelection?.text]).toEqual(["", "Door"]);
  viewerStore.set({ textSelection: null });
  page.toggleAttribute("data-by-key", false);
  expect(press("Escape", button)).toBe("selectMarkups ");
  bar.remove();
});

test("fields keep their keys, menus their letters, and a dialog what lies behind it", () => {
  appStore.set({ doc: READY, selection: ["a"] });
  const pressIn = (html: string) => {
    const place = document.createElement("div");
    place.innerHTML = html;
    host.append(place);
    const answers = ["r", "Delete", "Control+a", "Control+z", "Control+s"].map((keys) =>
      press(keys, place.firstElementChild!),
    );
    place.remove();
    return answers;
  };
  const kept = ["", "", "", "", "saveMarkups!"];
  expect(pressIn("<input>")).toEqual(kept);
  expect(pressIn("<textarea></textarea>")).toEqual(kept);
  expect(pressIn("<p contenteditable></p>")).toEqual(kept);
  const ticked = ["chooseTool rectangle!", "", "!", "undoCommand!", "saveMarkups!"];
  expect(pressIn("<input type=checkbox>")).toEqual(ticked); // with the pointer
  document.documentElement.toggleAttribute("data-by-key", true);
  expect(pressIn("<input type=checkbox>")).toEqual(["", ...ticked.slice(1)]);
  document.documentElement.removeAttribute("data-by-key");
  expect(pressIn("<button></button>")).toEqual([
    "chooseTool rectangle!",
    "deleteSelection!",
    "selectPageMarkups!",
    "undoCommand!",
    "saveMarkups!",
  ]);
  expect(pressIn("<p role=menu></p>")[0]).toBe("");
  expect(pressIn("<dialog open></dialog>")).toEqual(["", "", "!", "!", "saveMarkups!"]);
  expect([press("z"), viewerStore.get().marquee]).toEqual(["!", true]);
  host.append(Object.assign(document.createElement("dialog"), { open: true }));
  expect([press("z"), viewerStore.get().marquee]).toEqual(["", true]);
  viewerStore.set({ marquee: false });
});

test.each(["viewer", "sessions"] as const)("no command search opens behind a dialog in %s", (view) => {
  hubStore.set({ route: { view } });
  host.append(Object.assign(document.createElement("dialog"), { open: true }));
  expect([press("Control+Shift+K"), viewerStore.get().dialog]).toEqual(["!", null]);
  hubStore.set({ route: { view: "viewer" } });
});

test("PDFs are opened wherever they are dropped, unless somebody else took them", () => {
  const drop = (...names: string[]) => {
    const dataTransfer = new DataTransfer();
    for (const name of names) dataTransfer.items.add(new File([], name));
    const event = new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true });
    const isLeft = host.querySelector(".workspace")!.dispatchEvent(event);
    return done.splice(0).join() + (isLeft ? " and the browser opens it" : "");
  };
  expect([drop("a.PDF", "photo.png", "b.pdf"), drop("photo.png")]).toEqual(["openPdfFiles a.PDF,b.pdf", ""]);
  const refuse = (event: Event) => event.preventDefault();
  host.addEventListener("drop", refuse);
  expect(drop("a.pdf")).toBe("");
});

test("the browser asks before it leaves unsaved drawings, in front or not", async () => {
  const asks = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  const tab = { id: "1", name: "plan.pdf", dirty: true, drawing: {} as never };
  expect(asks()).toBe(false);
  viewerStore.set({ tabs: { tabs: [tab], active: null } });
  await vi.waitFor(() => expect(asks()).toBe(true));
  viewerStore.set({ tabs: { tabs: [{ ...tab, dirty: false }], active: null } });
  await vi.waitFor(() => expect(asks()).toBe(false));
  viewerStore.set({ tabs: { tabs: [], active: null } });
});

test("comments on the left take the place of the left panel", async () => {
  const sides = () => Array.from(host.querySelectorAll(".beside"), ({ classList }) => classList[1]).join();
  const { settings } = viewerStore.get();
  const panels = { left: "thumbnails", right: "notes", notesWide: false, scale: false } as const;
  appStore.set({ doc: EMPTY_DOC, panels });
  await vi.waitFor(() => expect(sides()).toBe("left,right"));
  viewerStore.set({ settings: { ...settings, commentsLeft: true } });
  await vi.waitFor(() => expect(sides()).toBe("left"));
  appStore.set({ panels: { ...panels, notesWide: true } });
  await vi.waitFor(() => expect(sides()).toBe("left,list"));
  viewerStore.set({ settings });
});
