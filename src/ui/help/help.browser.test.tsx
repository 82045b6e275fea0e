/*
 * Tests the help search on its own and the panel in a real browser, where focus, modal dialogs and
 * key presses behave as they do for a user. The panel tests share a mounted `HelpHost` and drive
 * it through the viewer store, the keyboard and clicks. As the stores outlive a test, they are put
 * back after each one.
 */
import "@app/widgets/look";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { addEscapeStep } from "@app/widgets/popup/escape";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { HelpHost } from "./HelpPanel";
import { type HelpResult, helpQueryForField, searchHelp } from "./searchHelp";
import { showMe } from "./showMe";

/**
 * Nine zoom commands are one more than a search lists, so the limit of eight can be seen.
 */
const COMMANDS = [
  { id: "save", label: "Save", group: "File" },
  { id: "pages", label: "Number of sheets", group: "Navigate" },
  ...Array.from({ length: 9 }, (_, index) => ({ id: `zoom${index}`, label: `Zoom ${index}`, group: "View" })),
];
const key = (id: string) => (id === "save" ? "Ctrl+S" : undefined);
const found = (query: string) =>
  searchHelp(query, COMMANDS, key).map((result: HelpResult) => (result.kind === "topic" ? result.topic.id : result.id));

test("words find topics and commands by how they begin", () => {
  expect(found("meas len").slice(0, 2)).toEqual(["calibrate", "length"]);
  expect(found("easure")).toEqual([]);
  // Becomes "ctrl s". Commands are matched by label alone, so this "save" is a topic: the steps
  // are searched with the shortcut filled in.
  expect(found("CTRL+s")).toContain("save");
  expect(found("zoom")).toHaveLength(8);
  expect(found("  ")[0]).toBe("open");
});

test("a field's label is looked for whole, then by its longest word that finds anything", () => {
  // "sheet numbers" fails as a whole, since no word begins with "numbers". Without the final s,
  // "number" is longer than "sheet" and is tried first. "Zzz" and the words of "Of it" are under
  // four letters and are dropped.
  const queries = ["Sheet numbers", "Zzz sheets", "Of it", ""].map((label) => helpQueryForField(label, COMMANDS, key));
  expect(queries).toEqual(["number", "sheet", "", ""]);
});

let root: Root;
let host: HTMLElement;

beforeEach(() => {
  setCurrentAdapter(fakeAdapter());
  host = document.createElement("div");
  // The button is what the length topic points at; the empty div takes the React root.
  host.innerHTML = '<button data-tool="length">Length</button><div></div>';
  document.body.append(host);
  root = createRoot(host.lastElementChild!);
  root.render(<HelpHost />);
  host.querySelector("button")!.focus();
  viewerStore.set({ help: true });
});
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
  viewerStore.set({ help: false, helpField: null });
});

const ring = () => document.querySelector(".help-ring");

test("a topic shows its control; Escape takes the ring away first, then the panel", async () => {
  await expect.element(page.getByRole("textbox", { name: "Search help" })).toHaveFocus();
  // The first arrow goes from the field to the first row, the second to the next one, and Enter
  // unfolds it. The exact name in the next step leaves out the commands' buttons, which are called
  // "Show me" and a label.
  await userEvent.keyboard("length{ArrowDown}{ArrowDown}{Enter}");
  await page.getByRole("button", { name: "Show me", exact: true }).click();
  await vi.waitFor(() => expect(ring()?.textContent).toBe("Length"));
  await expect.element(page.getByText("Showing Length.")).toBeVisible();
  await userEvent.keyboard("{Escape}");
  expect([ring(), viewerStore.get().help]).toEqual([null, true]);
  const closeOther = vi.fn();
  // Stands for something else that is open: the panel must leave this Escape to it and close only
  // at the next.
  const removeOther = addEscapeStep(closeOther);
  await userEvent.keyboard("{Escape}");
  expect([closeOther.mock.calls.length, viewerStore.get().help]).toEqual([1, true]);
  removeOther();
  await userEvent.keyboard("{Escape}");
  expect(viewerStore.get().help).toBe(false);
});

test("help that is asked for in a dialog can be used there, and goes with it", async () => {
  // Help is already open from the setup, so it is shut before being asked for from within the
  // dialog.
  viewerStore.set({ help: false });
  const dialog = document.createElement("dialog");
  dialog.innerHTML = "<input>";
  host.append(dialog);
  // A modal dialog makes the rest of the page inert, so the search field can only get focus if the
  // panel stands inside it.
  dialog.showModal();
  viewerStore.set({ help: true, helpField: "Scale" });
  await expect.element(page.getByRole("textbox", { name: "Search help" })).toHaveFocus();
  await userEvent.keyboard("{Escape}{Escape}");
  await vi.waitFor(() => expect(document.activeElement).toBe(dialog.firstElementChild));
  expect([viewerStore.get().help, dialog.open]).toEqual([false, true]);
  viewerStore.set({ help: true });
  // The panel has to be in the dialog before that closes, or nothing would be listening for its
  // close event.
  await vi.waitFor(() => expect(dialog.querySelector("aside")).not.toBeNull());
  dialog.close();
  await vi.waitFor(() => expect(viewerStore.get().help).toBe(false));
});

test("a menu that was opened in vain closes again", async () => {
  const asked: unknown[] = [];
  const listener = (event: Event) => asked.push((event as CustomEvent).detail);
  window.addEventListener("quorvel:help-menu", listener);
  // Nothing matches the selector, so `showMe` waits out its 1500 ms and then sends null to close
  // the menu. No ring was up before, so no other event precedes "File".
  expect(await showMe({ selector: ".not-there", label: "Gone", menu: "File" })).toBe(false);
  window.removeEventListener("quorvel:help-menu", listener);
  expect([asked, ring()]).toEqual([["File", null], null]);
});
