/*
 * Runs the whole shell over a fake host and real files, and plays the part of the page, of the
 * browser and of further starts. A test sends the page's messages through `host`, emits events on
 * the host or the page, and then looks at what the page received or what became of the window. The
 * page counts as ready only after a test sends `desktop:ready`. The last tests need no shell: they
 * check which switches and settings get through.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { CommandLineSwitches } from "../platform/browser/engineSwitches";
import type { FakeContents } from "../platform/fakeHost";
import { readDevelopmentSwitches } from "./developmentSwitches";
import { firstWindow } from "./firstWindow";
import { applyMemorySwitches } from "./memorySwitches";
import { startTestShell } from "./testShell";

/**
 * Names are given in the order in which they were sent, and a drawing that is sent again counts
 * again, so the lengths below are running totals.
 */
const opened = (page: FakeContents) =>
  page.received.filter(([channel]) => channel === "desktop:open").map(([, file]) => (file as { name: string }).name);

test("drawings of every start wait until the page is ready", async () => {
  const { host, folder, page, window, shell } = await startTestShell(["--new", "first.pdf", "notes.txt"]);
  for (const name of ["NEXT.PDF", "third.pdf"]) await writeFile(join(folder, name), name);
  // At 32 MiB this file takes the longest to read, so the order expected below shows that drawings
  // reach the page as they were asked for, not as their reading ends.
  await writeFile(join(folder, "first.pdf"), new Uint8Array(2 ** 25)); // the others are read far sooner
  const taken: string[][] = [];
  const startAgain = (...names: string[]) =>
    host.events.emit("second-instance", {
      argv: ["quorvel", ...names],
      workingFolder: folder,
      taken: () => taken.push(names),
    });
  // The flag and the text file are dropped from the command line, which leaves one drawing. With
  // first.pdf from the first start that makes the two awaited below.
  startAgain("--flag", "notes.txt", "NEXT.PDF");
  await wait(50);
  expect(opened(page)).toEqual([]);
  expect(host.askSync("desktop:start", [])).toMatchObject({ opensDrawing: true });
  host.send("desktop:ready", []);
  await vi.waitUntil(() => opened(page).length === 2);
  expect(opened(page)).toEqual(["first.pdf", "NEXT.PDF"]);

  window.isFocused = false;
  host.dialogs.isOpen = true;
  // A start without drawings only asks for the window to come to the front, so focus is the one
  // thing that can change here.
  startAgain();
  await wait(20);
  expect(window.isFocused).toBe(false); // it would cover the dialog
  host.dialogs.isOpen = false;
  startAgain();
  await vi.waitUntil(() => window.isFocused);
  startAgain("third.pdf");
  await vi.waitUntil(() => opened(page).length === 3);

  // A page that is loaded anew is given what the one before it showed.
  const open = ["first.pdf", "third.pdf"].map((name) => shell.drawings.registry.register(join(folder, name)));
  const files = { open: open.map((token) => ({ token, page: 1 })), active: open.slice(1), unsaved: open };
  // This report puts third.pdf in front, which lets the start that named it finish. The wait below
  // gives up after a second by default, so the shell's own limit of five seconds can't be what
  // ends it.
  host.send("desktop:state", [{ active: "third.pdf", dirty: true, unsaved: ["first.pdf", "third.pdf"], files }]);
  await vi.waitUntil(() => taken.flat().includes("third.pdf"));
  // The new document has not said that it is ready, so NEXT.PDF has to wait and the count stays at
  // 3. After `desktop:ready` come the two drawings that were open before and NEXT.PDF, which makes
  // 6. They are sorted because their order doesn't matter here.
  await page.reload();
  startAgain("NEXT.PDF");
  await wait(50);
  expect(opened(page)).toHaveLength(3);
  host.send("desktop:ready", []);
  await vi.waitUntil(() => opened(page).length === 6);
  expect(opened(page).slice(3).sort()).toEqual(["NEXT.PDF", "first.pdf", "third.pdf"]);
});

test("the browser starts with the window's last place, dark for a dark theme", async () => {
  const folder = await mkdtemp(join(tmpdir(), "quorvel-dark-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  vi.stubEnv("PATH", folder);
  await writeFile(join(folder, "xrandr"), "", { mode: 0o755 }); // will tell whether the place is still there
  const bounds = { x: 2000, y: 40, width: 900, height: 600 };
  await writeFile(join(folder, "window-state.json"), JSON.stringify({ bounds }));
  await writeFile(join(folder, "settings.json"), JSON.stringify({ theme: { mode: "grey" } }));
  expect(firstWindow(folder)).toEqual({ bounds, isDark: true });
  // Now xrandr can't be found, so nothing tells whether x 2000 is still on a display: the position
  // is dropped and the size is kept.
  vi.stubEnv("PATH", "");
  expect(firstWindow(folder).bounds).toEqual({ width: 900, height: 600 });
  vi.unstubAllEnvs();
});

test("a page that crashed can be loaded again", async () => {
  const { host, page, window } = await startTestShell();
  // One answer is queued for two crashes. The first crash takes button 0 and loads the page again;
  // the second finds no answer, and the window closes.
  host.dialogs.answers.push(0);
  page.events.emit("crashed");
  await vi.waitUntil(() => page.reloads === 1);
  page.events.emit("crashed");
  await vi.waitUntil(() => !window.isOpen);
});

test("a page that the browser has loaded again meanwhile is left alone", async () => {
  const { host, page, window } = await startTestShell();
  // The dialog stays open until its signal aborts, then answers as if it were cancelled. If the
  // new document didn't abort it, the wait for its result would never end.
  const answered = vi.spyOn(host.dialogs, "showMessage").mockImplementation(async ({ until, cancelButton }) => {
    await new Promise((done) => until!.addEventListener("abort", done));
    return cancelButton!;
  });
  page.events.emit("crashed");
  page.events.emit("new-document");
  await answered.mock.results[0]!.value;
  await wait(20);
  expect([window.isOpen, page.reloads]).toEqual([true, 0]);
});

test("only the application's own page is answered", async () => {
  const { host, window } = await startTestShell();
  // Each sender differs from the application's page in one respect: its frame, its address or its
  // contents. One difference is enough to be refused.
  const strangers = [{ mainFrame: false }, { url: "https://example.com/" }, { contents: {} as never }];
  for (const from of strangers) {
    expect(await host.ask("desktop:save", [], from)).toEqual({ ok: false, error: "Not allowed." });
    expect(await host.ask("desktop:recent", [], from)).toEqual([]);
    host.send("desktop:state", [{ active: "theirs" }], from);
  }
  // The title is unchanged, so the state that the strangers reported was dropped, though a sent
  // message has no answer that could say so.
  expect(window.title).toBe("Quorvel PDF");
  expect(host.askSync("desktop:start", [], strangers[2])).toEqual({});
  expect(host.askSync("desktop:start", [])).toMatchObject({
    info: { frame: "overlay", dev: false, version: "1.2.3" },
    opensDrawing: false,
  });
});

test("a request whose handler fails is answered all the same, without the error's own words", async () => {
  const { host, shell } = await startTestShell();
  const log = vi.spyOn(console, "error").mockReturnValue();
  const fail = () => Promise.reject(new Error("/home/user/secret.pdf"));
  // A failure takes the form that the channel's caller can handle: an object with a general
  // sentence, null, or a rejection. The path in the real error goes to the log alone.
  shell.page.answer("desktop:web-page", fail);
  shell.page.answer("desktop:folder-begin", fail);
  shell.page.answer("desktop:side-read", fail);
  const error = "Something went wrong in the application.";
  expect(await host.ask("desktop:web-page", [])).toEqual({ ok: false, error });
  expect(await host.ask("desktop:folder-begin", [])).toBeNull();
  await expect(host.ask("desktop:side-read", [])).rejects.toThrow("refused");
  expect(log).toHaveBeenCalledTimes(3);
  log.mockRestore();
});

test("of the command line only harmless switches reach the engine", () => {
  const given = ["--js-flags= --expose-gc", "--force-gpu-mem-discardable-limit-mb=64", "--force-device-scale-factor=2"];
  // `--js-flags` is allowed above but refused here, so its value is checked as well as its name.
  // `toString` is a name that plain objects inherit, which a careless lookup would find in a list
  // of allowed names.
  const harmful = ["--renderer-cmd-prefix=xterm", "--remote-debugging-port=1", "--js-flags=--logfile=/x", "--toString"];
  const switches = new CommandLineSwitches([...given, ...harmful, "--disable-gpu=plan.pdf"]);
  applyMemorySwitches(switches);
  // The shell's own engine flag stands before the given one, so that a given flag can overrule it.
  // The limit of 64 stays, since 32 is set only where none was given.
  expect(switches.list()).toEqual([
    "--js-flags=--max-semi-space-size=4 --expose-gc",
    "--force-gpu-mem-discardable-limit-mb=64",
    "--force-device-scale-factor=2",
  ]);
});

test("an installed application takes no notice of a developer's settings", () => {
  const settings = { QUORVEL_PDF_RANGED: "0", QUORVEL_PDF_APPEND: "0", QUORVEL_PDF_RANGED_MIN_BYTES: "9" };
  expect(readDevelopmentSwitches(true, settings)).toEqual({});
  expect(readDevelopmentSwitches(false, settings)).toMatchObject({
    ranged: { enabled: false, minBytes: 9 },
    appendIsOff: true,
  });
});
