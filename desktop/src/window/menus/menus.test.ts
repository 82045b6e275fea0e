/*
 * Tests the menus from both ends. The first two tests call `menuTemplate` directly with mocked
 * handlers and compare labels and items; the other two start a test shell, send it messages as the
 * page would, and look at what the host, the window and the settings file show afterwards. Effects
 * that come after an await are polled for, while those that happen during the send are checked at
 * once.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { NativeMenuItem } from "../../platform/desktopHost";
import { startTestShell } from "../../startup/testShell";
import { type MenuHandlers, menuTemplate } from "./menuTemplate";

/**
 * Shared by the tests of this file and not reset between them, so recorded calls add up.
 */
const handlers = {
  command: vi.fn(),
  openDialog: vi.fn(),
  openRecent: vi.fn(),
  clearRecent: vi.fn(),
  quit: vi.fn(),
  toggleFullScreen: vi.fn(),
  about: vi.fn(),
  checkForUpdates: vi.fn(),
} satisfies MenuHandlers;

/**
 * Compares the raw label, so the "&" has to be given too. A submenu that isn't there gives an
 * empty list.
 */
const itemsOf = (menu: NativeMenuItem[], label: string) =>
  menu.flatMap((item) => (item.kind === "submenu" && item.label === label ? item.items : []));
const labels = (items: NativeMenuItem[]) => items.map((item) => ("label" in item ? item.label : item.kind));

test("the native menu offers what the page and the shell can do", () => {
  const menu = menuTemplate(handlers, [], "darwin");
  expect(labels(menu)).toEqual(["Quorvel PDF", "&File", "&Edit", "&View", "Window", "&Help"]);
  const save = itemsOf(menu, "&File").find((item) => "label" in item && item.label === "&Save");
  expect(save).toMatchObject({ accelerator: "CmdOrCtrl+S", registersKey: false });
  if (save?.kind === "command") save.choose();
  expect(handlers.command).toHaveBeenCalledWith("save");
  expect(labels(itemsOf(menu, "&View"))).not.toContain("Developer tools");
  const tools = { ...handlers, toggleDevTools: () => {}, reload: () => {} };
  expect(labels(itemsOf(menuTemplate(tools, [], "darwin"), "&View"))).toContain("Developer tools");
  // Any platform but "darwin" goes without the application menu and the Window menu.
  expect(labels(menuTemplate(handlers, [], "freebsd"))).toEqual(["&File", "&Edit", "&View", "&Help"]);
});

test("recent drawings are chosen by a digit, and their names hold no keys", () => {
  // Ten paths, one more than there are digits: "7.pdf" is the ninth and gets "&9", "8.pdf" is the
  // tenth and gets none.
  const recent = ["/site/A & B.pdf", ...Array.from({ length: 9 }, (_, index) => `/site/${index}.pdf`)];
  const items = itemsOf(itemsOf(menuTemplate(handlers, recent, "darwin"), "&File"), "Open &recent");
  expect(items[0]).toMatchObject({ label: "&1 A && B.pdf", sublabel: "/site/A & B.pdf" });
  expect(labels(items).slice(8)).toEqual(["&9 7.pdf", "8.pdf", "separator", "Clear recent files"]);
  const empty = itemsOf(itemsOf(menuTemplate(handlers, [], "darwin"), "&File"), "Open &recent");
  expect(empty).toMatchObject([{ label: "No recent files", enabled: false }]);
});

test("the page asks the shell for what it can't do itself", async () => {
  const { host, page, shell, window } = await startTestShell();
  const toggle = vi.spyOn(page, "toggleDeveloperTools");
  shell.drawings.recent.remember("/a.pdf");
  // The first two are refused while the host is packaged. "constructor" is a name that plain
  // objects inherit, and null is no name at all: neither may reach a function. "about" comes last
  // to show that the refused ones before it stop nothing.
  for (const action of ["devTools", "reload", "clearRecent", "constructor", null, "about"]) {
    host.send("desktop:shell", [action]);
  }
  expect([toggle.mock.calls.length, page.reloads, shell.drawings.recent.paths]).toEqual([0, 0, []]);
  expect(host.dialogs.shown).toMatchObject([{ message: "Quorvel PDF", detail: "Version 1.2.3" }]);
  host.send("desktop:shell", ["checkForUpdates"]);
  await expect.poll(() => host.dialogs.shown.at(-1)).toMatchObject({ message: "Updates" });
  host.packaged = false;
  host.send("desktop:shell", ["reload"]);
  // The same message that did nothing before works now, because `host.packaged` is read each time
  // the action runs.
  expect(page.reloads).toBe(1);
  window.isFocused = false;
  host.send("desktop:shell", ["bringToFront"]);
  await expect.poll(() => window.isFocused).toBe(true);
  host.send("desktop:shell", ["quit"]);
  await expect.poll(() => host.hasQuit).toBe(true);
});

test("the window takes the colours of the page, and the choice is kept", async () => {
  const { host, window, shell } = await startTestShell();
  host.send("desktop:save-settings", [{ theme: { mode: "grey" } }]);
  // A string is no patch, and an empty patch names no theme: both must leave "grey" as it is.
  host.send("desktop:save-settings", ["theme"]);
  host.send("desktop:save-settings", [{}]);
  expect(shell.theme.mode).toBe("grey");
  const kept = JSON.parse(await readFile(join(host.userData, "settings.json"), "utf8"));
  expect(kept.theme.mode).toBe("grey");
  const before = window.titleBar;
  // One colour that isn't in the expected form rejects the pair, so the title bar stays, while the
  // mode still takes effect.
  host.send("desktop:set-theme", ["grey", { color: "red", symbolColor: "#000000" }]);
  await expect.poll(() => window.backgroundColour).toBe("#1f1f21");
  expect([host.scheme, window.titleBar]).toEqual(["dark", before]);
  // Here it is the other way round: the unknown mode leaves the scheme dark, and the valid colours
  // are taken, in lower case.
  host.send("desktop:set-theme", ["pink", { color: "#AABBCC", symbolColor: "#000000" }]);
  expect([host.scheme, window.titleBar]).toEqual(["dark", { color: "#aabbcc", symbolColor: "#000000", height: 36 }]);
});
