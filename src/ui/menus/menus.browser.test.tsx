/*
 * Tries the menu bar, the command search and the key handling in a real browser, and checks what
 * they ask of the rest of the app. The engine is a fake adapter and some view modes are mocked, so
 * that their calls land in `done` as text such as "rotate -90". The stores outlive a test:
 * `beforeEach` sets up a ready drawing with page 2 in front, and `afterEach` resets the app store
 * and part of the viewer store. A test that changes other stores, such as `pagePanelStore`, has to
 * put them back itself.
 */
import "@app/widgets/look";
import { designStore } from "@app/forms/design/designStore";
import { EMPTY_DOC, type TextHit } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { makeDrawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { desktopHooks } from "@app/state/engine-access/hooks/commandHooks";
import { hubStore, navigateHub } from "@app/state/hubStore";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { PageCommandsGroup } from "./command-search/PageCommandsGroup";
import { runCommand } from "./commands/runCommand";
import { setShortcuts } from "./commands/shortcuts";
import { handleViewKey } from "./commands/viewKeys";
import { AppMenuBar } from "./menu-bar/AppMenuBar";
import { allCommands } from "./testCommands";

/** What the commands asked for. */
const done: string[] = [];
/**
 * Hoisted, because `vi.mock` is moved above the imports, and its factories would otherwise reach
 * for these before they exist.
 */
const modes = vi.hoisted(() => ({ scrolls: false }));
const note = vi.hoisted(() => (name: string) => (argument?: unknown) => {
  // `join` turns a missing argument into nothing, so a call of `note("stop")` without one leaves
  // "stop " and, trimmed, "stop".
  done.push([name, argument].join(" ").trim());
});

vi.mock("@app/ui/sheet/view-modes/autoScroll", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  // Asked anew at each call, so a test can switch the scrolling on and off through `modes`.
  isAutoScrolling: () => modes.scrolls,
  changeAutoScrollSpeed: note("speed"),
  stopAutoScroll: note("stop"),
}));
vi.mock("@app/ui/sheet/view-modes/readMode", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  setReadMode: note("readMode"),
}));
vi.mock("@app/ui/sheet/view-modes/presentation", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  setPresentation: note("presentation"),
}));
vi.mock("@app/ui/sheet/pointer-input/marqueeZoom", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  setMarquee: note("marquee"),
}));

/**
 * Three pages, with the second in front, leave one page to turn to on either side, and End leads
 * to 3.
 */
const PAGES = [1, 2, 3].map((number) => ({ number, width: 9, height: 9, label: "" }));
const READY = { phase: "ready", name: "plan.pdf", error: null, pages: PAGES } as const;

let root: Root;
let host: HTMLElement;

beforeEach(() => {
  // Takes the place of the outer `note` for the adapter; `void` keeps the new length of the array
  // from being returned.
  const note = (name: string) => (argument: unknown) => void done.push(`${name} ${argument}`);
  setCurrentAdapter(fakeAdapter({ zoomBy: note("zoomBy"), rotate: note("rotate"), goTo: note("goTo") }));
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
  appStore.set({ doc: READY, page: 2 });
});
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
  // Emptied in place, as the mocks go on writing to this same array.
  done.length = 0;
  modes.scrolls = false;
  viewerStore.set({ shortcuts: {}, dialog: null, readMode: false, presentation: false, help: false, marquee: false });
  localStorage.clear();
});

/** What a key leads to, with "!" behind it when the menus took it. */
function press(keys: string, target: HTMLElement = document.body): string {
  // Starts from an empty list, so that the answer tells of this key alone.
  done.length = 0;
  // The last part is the key, those before it are modifiers: "Ctrl+Shift+=" gives "=" with two of
  // them. The plus key itself can't be written this way, since the split would leave an empty key.
  const parts = keys.split("+");
  const event = new KeyboardEvent("keydown", {
    key: parts.at(-1)!,
    ctrlKey: parts.includes("Ctrl"),
    shiftKey: parts.includes("Shift"),
    altKey: parts.includes("Alt"),
    bubbles: true,
  });
  let isTaken = false;
  const listener = (pressed: KeyboardEvent) => {
    isTaken = handleViewKey(pressed);
  };
  // Added for this one event only. `dispatchEvent` runs the listeners before it returns, so
  // `isTaken` is settled by the next line.
  window.addEventListener("keydown", listener, { once: true });
  target.dispatchEvent(event);
  // "zoomBy 0.8!" is a call and a taken key, "!" a key taken without a noted call, and "" a key
  // left alone.
  return done.join() + (isTaken ? "!" : "");
}

/**
 * Gives a focused field inside the host, which goes with it after the test. Its label is what the
 * help is later expected to name.
 */
function addField(): HTMLInputElement {
  const field = document.createElement("input");
  field.ariaLabel = "Subject";
  host.append(field);
  field.focus();
  return field;
}

test("no key takes away the drawing of a dialog in which something was typed", () => {
  const dialog = host.appendChild(document.createElement("dialog"));
  // The toast is read right after the press, so a refusal has to be there without any waiting.
  const told = () => [press("Ctrl+Alt+ArrowRight"), appStore.get().toast?.text];
  // With this mark on the dialog the key is refused because of it. Once the dialog is gone, the
  // same key gets as far as finding no second drawing.
  dialog.dataset.begun = "";
  expect(told()).toEqual(["!", "Close this dialog first: what you typed in it would be lost."]);
  dialog.remove();
  expect(told()).toEqual(["!", "No other drawing is open."]);
});

test("what is typed into the command search stays there when another drawing comes", async () => {
  root.render(<AppMenuBar />);
  const drawings = ["a.pdf", "b.pdf"].map((name) => makeDrawing({ name, bytes: new Uint8Array(1), pageIds: [] }));
  await inTurn((turn) => setFrontDrawing(drawings[0]!, turn));
  runCommand("commandSearch");
  const field = page.getByRole("combobox", { name: "Find a command" });
  await field.fill("comm");
  await inTurn((turn) => setFrontDrawing(drawings[1]!, turn));
  await expect.element(field).toHaveValue("comm");
  // No drawing may stay in front for the next test, and `afterEach` doesn't see to that.
  await inTurn((turn) => setFrontDrawing(null, turn));
});

test("markups that are loaded go onto the drawing that was in front when the person asked for them", async () => {
  const [asked, later] = ["a.pdf", "b.pdf"].map((name) => makeDrawing({ name, bytes: new Uint8Array(1), pageIds: [] }));
  const importXfdf = vi.fn(async () => 1);
  setCurrentAdapter(fakeAdapter({ importXfdf }));
  await inTurn((turn) => setFrontDrawing(asked!, turn));
  // This puts the file input into the page. The other drawing comes to the front between here and
  // the "change" event, as it can while a person is still choosing a file.
  runCommand("loadXfdf");
  const field = document.querySelector<HTMLInputElement>("input[accept^='.xfdf']")!;
  await inTurn((turn) => setFrontDrawing(later!, turn));
  // A `FileList` can't be constructed, but a `DataTransfer` gives one that an input accepts.
  const picked = new DataTransfer();
  picked.items.add(new File([], "a.xfdf"));
  field.files = picked.files;
  field.dispatchEvent(new Event("change"));
  // Waited for first: before the message is there, a missing call could just mean that the import
  // hasn't been reached yet.
  await expect.poll(() => appStore.get().toast?.text).toMatch(/a\.pdf is no longer in front\.$/);
  expect(importXfdf).not.toHaveBeenCalled();
  await inTurn((turn) => setFrontDrawing(null, turn));
});

test("whoever walks through all commands finds each with what it does, or why it can't", () => {
  const found = allCommands();
  // A lower bound rather than an exact number. It also keeps the next check from passing on an
  // empty list.
  expect(found.length).toBeGreaterThan(250);
  expect(found.filter(({ disabled, why }) => disabled && !why)).toEqual([]);
  const names = found.map(({ path, label }) => `${path} > ${label}`);
  expect(names).toEqual(expect.arrayContaining(["File > Save", "Insert > Pages > Crop pages", "Tools > Length"]));
});

test("what the view is doing has the first word on keys", () => {
  const field = addField();
  modes.scrolls = true;
  // "x" is no key of the scrolling and leads to no command, so it comes back empty and not taken.
  const scrolling = ["ArrowDown", "ArrowUp", "Escape", "x"].map((key) => press(key));
  expect(scrolling).toEqual(["speed 1!", "speed -1!", "stop!", ""]);
  // From within a field the key counts as taken, too, but the speed isn't changed.
  expect(press("ArrowDown", field)).toBe("!");
  modes.scrolls = false;

  viewerStore.set({ presentation: true });
  // Enter leads from page 2 to 3, and Backspace from there to 2, so each key counts from where the
  // last one led. Escape only notes its call, since the setter is mocked; the presentation is
  // still on when "v" comes and is swallowed.
  const presenting = ["Enter", "Backspace", "End", "Escape", "v"].map((key) => press(key));
  expect(presenting).toEqual(["goTo 3!", "goTo 2!", "goTo 3!", "presentation false!", "!"]);
  const exit = host.appendChild(document.createElement("button"));
  // With this mark on the root, Enter and the space bar are left to the focused button, while End
  // turns the page all the same.
  document.documentElement.toggleAttribute("data-by-key", true);
  expect([press("Enter", exit), press(" ", exit), press("End", exit)]).toEqual(["", "", "goTo 3!"]);
  document.documentElement.removeAttribute("data-by-key");
  expect(press("Enter", exit)).toBe("goTo 3!"); // it was pressed with the pointer, and the next key turns the page
  const dialog = document.createElement("dialog");
  host.append(dialog);
  dialog.showModal();
  expect([press("Enter", dialog), press("Backspace", dialog)]).toEqual(["", ""]);
  dialog.remove();
  // Still presenting, yet a space typed into a field stays with the field.
  expect(press(" ", field)).toBe("");
  viewerStore.set({ presentation: false, marquee: true, dialog: "shortcuts" });
  // The list is filled from left to right: the first Escape closes the dialog, which is read as
  // null right after, and only the second one ends the marquee.
  expect([press("Escape"), viewerStore.get().dialog, press("Escape")]).toEqual(["!", null, "marquee false!"]);
});

test("the menu key is left to the pictures of pages, which have a menu of their own", () => {
  host.innerHTML = `<main class="stage"></main><section class="pages"><button class="pick">A-101</button></section>`;
  const opened = vi.fn((event: Event) => event.preventDefault());
  host.querySelector(".stage")!.addEventListener("contextmenu", opened);
  // From a picture in the list of pages nothing reaches the stage. From the body, the same key
  // becomes a "contextmenu" event on the stage.
  press("ContextMenu", host.querySelector<HTMLElement>(".pick")!);
  expect(opened).not.toHaveBeenCalled();
  expect(press("ContextMenu")).toBe("!");
  expect(opened).toHaveBeenCalledOnce();
});

test("keys run commands, the user's own ones, too", () => {
  expect([press("End"), press("Ctrl+Shift+="), press("-")]).toEqual(["goTo 3!", "rotate 90!", ""]);
  setShortcuts({ zoomOut: "Q", undo: "Ctrl+U" });
  // The case of a letter doesn't matter: "Q" was set, and "q" zooms by 0.8.
  expect([press("q"), press("-")]).toEqual(["zoomBy 0.8!", "!"]);
  const dialog = document.createElement("dialog");
  host.append(dialog);
  dialog.showModal();
  // Over a modal dialog a plain letter is left alone, while Ctrl+U is still taken.
  expect([press("q"), press("Ctrl+U")]).toEqual(["", "!"]);
  dialog.remove();

  const field = addField();
  expect([press("q", field), press("F1", field)]).toEqual(["", "!"]);
  // F1 works from within a field, and the help is told the label of the field that had the focus.
  expect(viewerStore.get()).toMatchObject({ help: true, helpField: "Subject" });
});

test("commands that need a drawing wait for one", () => {
  // The pages are known in this phase, but the drawing isn't ready, so zooming has to do nothing.
  appStore.set({ doc: { ...READY, phase: "preview" } });
  runCommand("zoomIn");
  expect(done).toEqual([]);
  // The hook is shared by all tests and has to be deleted again below. Closing works during the
  // preview, unlike zooming.
  desktopHooks.closeDrawing = async () => void done.push("close");
  runCommand("closeDoc");
  // Without a document the second `closeDoc` adds nothing, so "close" stands in the list once.
  appStore.set({ doc: EMPTY_DOC });
  runCommand("closeDoc");
  delete desktopHooks.closeDrawing;
  expect(done).toEqual(["close"]);
});

const focused = () => document.activeElement?.textContent;

test("Alt leads into the menus, and the focus comes back", async () => {
  root.render(<AppMenuBar />);
  await vi.waitFor(() => expect(host.querySelector("[role=menubar]")).not.toBeNull());
  // Focused before Alt is pressed, so this is the place the focus has to come back to.
  const field = addField();
  await userEvent.keyboard("{Alt}");
  expect(focused()).toBe("File");
  await userEvent.keyboard("{ArrowDown}");
  expect(focused()).toContain("Open...");
  await userEvent.keyboard("{Escape}{Escape}");
  expect(document.activeElement).toBe(field);

  // No menu has the letter x. Alt was not pressed alone either, so letting go of it must not lead
  // into the bar.
  await userEvent.keyboard("{Alt>}x{/Alt}");
  expect(document.activeElement).toBe(field);
  // The letter opens the View menu at its first row, and letting go of Alt afterwards must not
  // close it again.
  await userEvent.keyboard("{Alt>}v{/Alt}");
  expect(focused()).toContain("Zoom in");
  await userEvent.keyboard("{Enter}");
  // An entry runs from a timer once the menus have closed, so its call has to be waited for.
  await vi.waitFor(() => expect(done).toEqual(["zoomBy 1.25"]));
  expect(document.activeElement).toBe(field);
  expect(document.querySelector(".app-menu")).toBeNull();
});

test("the Tab key leads into the menus and out again", async () => {
  root.render(<AppMenuBar />);
  await vi.waitFor(() => expect(host.querySelector("[role=menubar]")).not.toBeNull());
  const field = addField();
  // This stands right before the bar in the Tab order: one Tab reaches the first button, and the
  // arrow goes on to "Edit".
  host.querySelector<HTMLElement>(".home")!.focus();
  await userEvent.keyboard("{Tab}{ArrowRight}");
  expect(focused()).toBe("Edit");
  // Tab leaves the bar as a whole instead of stopping at the button after "Edit".
  await userEvent.keyboard("{Tab}");
  expect(document.activeElement).toBe(field);
});

test("the home area is in the File menu, without what needs servers in the desktop window", async () => {
  const shownRows = async (id: string) => {
    await userEvent.click(page.getByRole("menuitem", { name: "File", exact: true }));
    await userEvent.hover(document.querySelector(`.app-menu [data-help=${id}]`)!);
    // The submenu that hovering opened is the last menu on the page, so these are its rows and not
    // those of File.
    const labels = [...document.querySelectorAll(".app-menu:last-child button")].map((row) => row.ariaLabel);
    await userEvent.keyboard("{Escape}{Escape}{Escape}");
    return labels;
  };
  root.render(<AppMenuBar />);
  expect(await shownRows("goTo")).toEqual(["Home", "My documents", "Projects", "Sessions", "Accounts"]);
  expect(await shownRows("workTogether")).toContain("Start session...");

  const info = { platform: "linux", dev: false };
  vi.stubGlobal("quorvelDesktop", { info, recentFiles: async () => [], onRecent: () => () => {} });
  // A new key mounts the bar afresh, so that nothing is kept from the browser's version of it.
  root.render(<AppMenuBar key="desktop" />);
  expect(await shownRows("goTo")).toEqual(["Home", "My documents", "Projects"]);
  expect(await shownRows("workTogether")).toEqual(["Work together on this file"]);
  // Undone here, as `afterEach` leaves stubbed globals alone.
  vi.unstubAllGlobals();
});

test("the pointer opens menus and submenus, and a press elsewhere closes them", async () => {
  root.render(<AppMenuBar />);
  await vi.waitFor(() => expect(host.querySelector("[role=menubar]")).not.toBeNull());
  // The gap skips Edit, the second button.
  const [file, , view] = host.querySelectorAll<HTMLElement>("[role=menubar] button");
  const menus = () => [...document.querySelectorAll(".app-menu")].map((menu) => menu.ariaLabel);
  await userEvent.click(file!);
  // No click is needed, since File is open already and hovering then switches menus.
  await userEvent.hover(view!);
  expect(menus()).toEqual(["View"]);
  await userEvent.hover(document.querySelector(".app-menu [data-help=rotateView]")!);
  expect(menus()).toEqual(["View", "Rotate view"]);
  await userEvent.click(document.querySelector(".app-menu [data-help=rotateCcw]")!);
  await vi.waitFor(() => expect(done).toEqual(["rotate -90"]));
  await userEvent.click(file!);
  // A bare "pointerdown" is enough for the listener on the window, and the body lies outside both
  // the bar and its menus.
  document.body.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  await vi.waitFor(() => expect(menus()).toEqual([]));
});

test("a menu that is longer than the window leaves the other menus within reach", async () => {
  await page.viewport(800, 300);
  root.render(<AppMenuBar />);
  await vi.waitFor(() => expect(host.querySelector("[role=menubar]")).not.toBeNull());
  const [file, edit] = host.querySelectorAll<HTMLElement>("[role=menubar] button");
  await userEvent.click(file!);
  // The menu has to start below the buttons and end within the 300 pixels of the window, so it
  // can't make room by moving up over the bar.
  const { top, bottom } = document.querySelector(".app-menu")!.getBoundingClientRect();
  expect(top).toBeGreaterThanOrEqual(edit!.getBoundingClientRect().bottom);
  expect(bottom).toBeLessThanOrEqual(300);
});

test("fields that are being designed can be duplicated and deleted", async () => {
  root.render(<AppMenuBar />);
  designStore.set({ isEditing: true, selected: ["Sheet"] });
  await userEvent.click(page.getByRole("menuitem", { name: "Edit", exact: true }));
  const isOff = (id: string) => document.querySelector<HTMLButtonElement>(`.app-menu [data-help=${id}]`)!.disabled;
  // Copying stays off for a field being designed, even with one selected.
  expect(["copy", "duplicate", "delete"].map(isOff)).toEqual([true, false, false]);
  designStore.set({ isEditing: false, selected: [] });
  await userEvent.keyboard("{Escape}{Escape}");
});

test("the command search opens the side panels, also from the home area", async () => {
  root.render(<AppMenuBar />);
  // The home area lies over the drawing, so the command has to lead back to the viewer as well as
  // open the panel.
  navigateHub({ view: "projects" });
  runCommand("commandSearch");
  // Keys typed before the field has the focus would go elsewhere.
  await vi.waitFor(() => expect(document.activeElement?.role).toBe("combobox"));
  await userEvent.keyboard("layers panel{Enter}");
  await vi.waitFor(() => expect(appStore.get().panels.left).toBe("layers"));
  expect(hubStore.get().route.view).toBe("viewer");
});

test("the command search finds, runs and remembers", async () => {
  root.render(<AppMenuBar />);
  runCommand("commandSearch");
  await vi.waitFor(() => expect(document.activeElement?.role).toBe("combobox"));
  // The label says "counterclockwise", so this is found by another word for the same thing.
  await userEvent.keyboard("anticlockwise");
  // Sent straight to the field, so that only a microtask lies between the key and the check. By
  // then the command has to have run and the search has to be closed.
  document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  await Promise.resolve(); // a press that follows at once comes later than this
  expect(done).toEqual(["rotate -90"]);
  expect(document.querySelector("[role=combobox]")).toBeNull();
  runCommand("commandSearch");
  // Opened again with nothing typed, the search lists the command under Recent. Its label and its
  // path follow each other without a space in the text.
  await vi.waitFor(() =>
    expect(document.querySelector("[role=group][aria-label=Recent] [role=option]")?.textContent).toContain(
      "Rotate counterclockwiseView > Rotate view",
    ),
  );
});

test("Enter waits for the place in the drawing that is still being sought, unless a command is there", async () => {
  let find = (_: readonly TextHit[]) => {};
  // Calling the search puts the promise's resolver into `find`, so the test decides when the
  // places are found.
  const search = vi.fn(() => new Promise<readonly TextHit[]>((resolve) => (find = resolve)));
  setCurrentAdapter(fakeAdapter({ search }));
  root.render(<AppMenuBar />);
  viewerStore.set({ dialog: "commands" });
  const field = page.getByRole("combobox", { name: "Find a command" });
  await field.fill("quarry tile");
  await userEvent.keyboard("{Enter}");
  await vi.waitFor(() => expect(search).toHaveBeenCalledOnce());
  // Nothing is found yet, so Enter must leave the search open.
  expect(viewerStore.get().dialog).toBe("commands");
  find([{ page: 2, index: 0, text: "Quarry tile" } as TextHit]);
  await vi.waitFor(() => expect([viewerStore.get().dialog, appStore.get().panels.right]).toEqual([null, "search"]));
});

/** Looks for a tool while a drawing opens. Settings that tell of lengths work already. */
async function findLengthTooSoon(thenPress: string): Promise<void> {
  appStore.set({ doc: { ...EMPTY_DOC, phase: "loading" }, tool: "select" });
  root.render(<AppMenuBar />);
  viewerStore.set({ dialog: "commands" });
  await page.getByRole("combobox", { name: "Find a command" }).fill("length");
  await userEvent.keyboard(thenPress);
}

test("Enter before the drawing is there takes the command that was named, as soon as it works", async () => {
  await findLengthTooSoon("{Enter}");
  // Enter has been pressed, but the tool can't be used while the drawing loads: the search stays
  // open and the tool unchanged.
  expect([viewerStore.get().dialog, appStore.get().tool]).toEqual(["commands", "select"]);
  appStore.set({ doc: READY });
  await vi.waitFor(() => expect([viewerStore.get().dialog, appStore.get().tool]).toEqual([null, "length"]));
});

test("who types on after Enter is asked for it again, even for the same words", async () => {
  // The text is "length" again afterwards, but typing has called off the Enter that was waiting.
  await findLengthTooSoon("{Enter}s{Backspace}");
  appStore.set({ doc: READY });
  await expect.element(page.getByRole("option", { name: "Length" }).first()).toHaveAttribute("aria-selected", "true");
  // That nothing happens can't be polled for, so some time is given in which a leftover Enter
  // would show.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([viewerStore.get().dialog, appStore.get().tool]).toEqual(["commands", "select"]);
});

test("Enter on a command that can't run now says why", async () => {
  root.render(<AppMenuBar />);
  // Work on pages that is still going on blocks the command, and the message joins its label with
  // that reason.
  pagePanelStore.set({ busy: "Extract pages" });
  viewerStore.set({ dialog: "commands" });
  await page.getByRole("combobox", { name: "Find a command" }).fill("extract pages");
  await userEvent.keyboard("{Enter}");
  await vi.waitFor(() => expect(appStore.get().toast?.text).toBe("Extract pages: Wait for the page work to finish."));
  expect(viewerStore.get().dialog).toBe("commands");
  pagePanelStore.reset();
});

test("page commands are for the pages chosen in the Sheets panel only while it shows them", async () => {
  root.render(<PageCommandsGroup />);
  pagePanelStore.set({ selected: [1, 3] });
  // With the panel open, pages 1 and 3 are meant. With no panel on the left the same choice is
  // still stored but doesn't count, and the page in front, 2, is taken.
  for (const [left, pages] of [["thumbnails", [1, 3]] as const, [null, [2]] as const]) {
    appStore.set(({ panels }) => ({ panels: { ...panels, left } }));
    await page.getByRole("button", { name: "Extract pages" }).click();
    expect(pagePanelStore.get().dialog).toMatchObject({ kind: "extract", pages });
  }
  pagePanelStore.reset();
});
