/*
 * Tests the update rules and the Updates class at three depths. Tables and direct calls cover the
 * pure functions. Then startUpdates builds an Updates object on a fake host, where the test plays
 * the update service by emitting events and reads the statuses that were sent. The last two tests
 * start a whole test shell and drive it with the page's messages, so the order of those messages
 * matters.
 */
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { UpdateStatus } from "@quorvel/core/bridge/shell";
import { Emitter } from "@quorvel/core/events/emitter";
import { expect, onTestFinished, test, vi } from "vitest";
import type { UpdateEvents, UpdateServiceOptions } from "../../platform/desktopHost";
import { FakeHost } from "../../platform/fakeHost";
import { startTestShell } from "../../startup/testShell";
import { appImageInstallProblem, installKind, manualCheckMessage, updateErrorText } from "./updateRules";
import { CHECK_EVERY_MS, FIRST_CHECK_AFTER_MS, Updates } from "./updates";

// The row with both APPIMAGE and deb fixes which of the two wins, and the empty row shows a
// packaged Linux copy without any mark.
test.each([
  [{ isPackaged: false }, "unpackaged"],
  [{ platform: "win32", settings: { PORTABLE_EXECUTABLE_DIR: "D:\\" } }, "portable"],
  [{ platform: "win32" }, "nsis"],
  [{ settings: { APPIMAGE: "/a" }, packageType: "deb" }, "appimage"],
  [{ packageType: "deb" }, "deb"],
  [{ platform: "darwin" }, "mac"],
  [{}, "other"],
] as const)("an install with %j is %s", (facts, kind) => {
  // A row names just what differs from a packaged Linux copy, because its facts are spread over
  // these.
  const common = { platform: "linux", isPackaged: true, settings: {}, packageType: null } as const;
  expect(installKind({ ...common, ...facts })).toBe(kind);
});

test.each([
  ["net::ERR_CONNECTION_RESET", "The update server could not be reached. Check the internet connection and try again."],
  ["HttpError: 403", "The update server refused the request."],
  ["404 Not Found", "No update was found on the update server."],
  ["sha512 checksum mismatch", "The downloaded update was damaged. It will be downloaded again."],
  ["error 4040", "The update could not be checked or downloaded."],
])("%s is told as: %s", (message, sentence) => {
  expect(updateErrorText(message)).toBe(sentence);
});

/**
 * Builds Updates over a temporary folder that serves as the application's resources. The files
 * must be written before the constructor runs, since it reads them there and then.
 */
async function startUpdates(feed = "provider: generic\n", settings: Record<string, string> = {}) {
  const folder = await mkdtemp(join(tmpdir(), "quorvel-updates-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const host = new FakeHost(folder);
  // An APPIMAGE setting needs Linux to count; otherwise Windows gives nsis, or portable when its
  // variable is set.
  host.platform = settings.APPIMAGE ? "linux" : "win32";
  host.resources = folder;
  await writeFile(join(folder, "app-update.yml"), feed);
  // Lies there in every case, but is read only for a private GitHub feed. The line break is
  // trimmed off, so the token is "KEY".
  await writeFile(join(folder, "update-token"), "KEY\n");
  const events = new Emitter<UpdateEvents>();
  // Announces a check and finds nothing, which Updates turns from "checking" into "none" once the
  // promise resolves.
  const check = vi.fn(async () => events.emit("checking"));
  const install = vi.fn();
  const made: UpdateServiceOptions[] = [];
  host.makeUpdateService = (_kind?: string, options?: UpdateServiceOptions) => {
    made.push(options!);
    return { events, check, install, keepOpen: () => {} };
  };
  const sent: UpdateStatus[] = [];
  // The listener hands out this same array, so a test changes what is unsaved by pushing and
  // popping.
  const unsaved: string[] = [];
  const listener = { send: (status: UpdateStatus) => void sent.push(status), unsaved: () => unsaved };
  return { folder, updates: new Updates(host, listener, settings), events, check, install, made, sent, unsaved };
}

test("an update downloads by itself, and installs when nothing is unsaved", async () => {
  const { updates, events, check, install, sent, unsaved } = await startUpdates();
  expect(await updates.check()).toEqual({ kind: "none" });
  check.mockImplementationOnce(async () => events.emit("available", "2.0"));
  expect(await updates.check()).toEqual({ kind: "downloading", version: "2.0", percent: 0 });
  events.emit("progress", 41.7);
  expect(await updates.check()).toEqual({ kind: "downloading", version: "2.0", percent: 42 });
  // Three calls of updates.check made two here: the last came during the download and just gave
  // back the status.
  expect(check).toHaveBeenCalledTimes(2);

  unsaved.push("plan.pdf");
  events.emit("downloaded", "2.0");
  expect(sent.at(-1)).toEqual({ kind: "ready", version: "2.0", canRestart: false });
  expect(updates.restart()).toBe(false);
  // An update that is ready outlasts a later error, and also the "checking" that the next check
  // emits.
  events.emit("error", new Error("ECONNRESET"));
  expect(await updates.check()).toMatchObject({ kind: "ready" });
  expect(install).not.toHaveBeenCalled();
  unsaved.pop();
  // Popping the name tells Updates nothing by itself; refresh works out canRestart again and sends
  // it.
  updates.refresh();
  expect(sent.at(-1)).toEqual({ kind: "ready", version: "2.0", canRestart: true });
  expect(updates.restart()).toBe(true);
  expect(install).toHaveBeenCalledWith({ silent: true, startAgain: true });
});

test("a failure is told in a sentence, without the server's key", async () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const { updates, check, made } = await startUpdates("provider: github\nprivate: true\n");
  // A rejected promise takes the catch in check, not the error event, but both end in the same
  // handling.
  check.mockRejectedValueOnce(new Error("401 for https://x/?token=KEY"));
  expect(await updates.check()).toEqual({ kind: "error", message: "The update server refused the request." });
  expect(made[0]!.feed).toEqual({ provider: "github", private: true, token: "KEY" });
  made[0]!.log("asking with KEY");
  // Two lines were logged, the failure and the service's own, and the key must be replaced in
  // both.
  expect(log.mock.calls.flat().join(" ")).toMatch(/token=\[token\].*asking with \[token\]/);
  log.mockRestore();
});

test("checks come soon after the start, then every few hours; a copy that can't update makes none", async () => {
  // Comes before start, so that its timeout and interval are made on the fake clock.
  vi.useFakeTimers();
  const { updates, check } = await startUpdates();
  updates.start();
  await vi.advanceTimersByTimeAsync(FIRST_CHECK_AFTER_MS - 1);
  expect(check).not.toHaveBeenCalled();
  // The clock now stands at 28,809,999 ms. Checks fell at 10,000, 14,400,000 and 28,800,000, as
  // the interval counts from the start and not from the first check.
  await vi.advanceTimersByTimeAsync(2 * CHECK_EVERY_MS);
  expect(check).toHaveBeenCalledTimes(3);
  const portable = await startUpdates("", { PORTABLE_EXECUTABLE_DIR: "D:\\" });
  portable.updates.start();
  await vi.advanceTimersByTimeAsync(CHECK_EVERY_MS);
  expect(portable.check).not.toHaveBeenCalled();
  expect(portable.updates.reasonOff).toContain("The portable app does not update itself.");
  // The file exists but yields no feed, which counts the same as a missing file.
  expect((await startUpdates("words")).updates.reasonOff).toBe("This build has no update feed.");
  vi.useRealTimers();
});

test("an AppImage that can't be replaced says so before it downloads anything", async () => {
  // The folder is missing as well, yet the message speaks of the file because exists is tested
  // before isFolderWritable.
  const gone = await startUpdates(undefined, { APPIMAGE: "/nowhere/quorvel.AppImage" });
  expect(await gone.updates.check()).toMatchObject({ kind: "error", message: expect.stringContaining("is gone") });
  // The problem is found before the service is even made.
  expect(gone.check).not.toHaveBeenCalled();
  const facts = { path: "/a", exists: true, isFolderWritable: true };
  expect(appImageInstallProblem(facts)).toBeNull();
  expect(appImageInstallProblem({ ...facts, isFolderWritable: false })).toContain("a folder you cannot change");
  expect(appImageInstallProblem({ ...facts, path: "a" })).toContain("cannot find the AppImage file");
});

test("the person who asks for updates is told what was found", () => {
  // Joins message and detail into one text, in the order in which the properties were written.
  const tell = (status: UpdateStatus) => Object.values(manualCheckMessage(status, "1.0")).join(" ");
  expect(tell({ kind: "none" })).toBe("Quorvel PDF 1.0 is the latest version.");
  expect(tell({ kind: "ready", version: "2.0", canRestart: false })).toContain("Save your drawings first");
  expect(tell({ kind: "error", message: "No." })).toBe("Could not check for updates. No.");
});

test("a simulated update reaches the page, and the restart ends the application", async () => {
  // Must be set before the shell starts, because the constructor of Updates reads it once. That is
  // also why it can be removed right afterwards.
  vi.stubEnv("QUORVEL_PDF_FAKE_UPDATER", "1");
  const { host, shell, received } = await startTestShell();
  vi.unstubAllEnvs();
  // The simulated install writes its file here and doesn't create the folder.
  await mkdir(host.userData, { recursive: true });
  await chmod(host.userData, 0o700);
  shell.updates.tellFake("downloaded", "9.9");
  expect(received("desktop:update")).toBeUndefined(); // nobody listens yet
  host.send("desktop:ready", []);
  expect(received("desktop:update")).toEqual({ kind: "ready", version: "9.9", canRestart: true });
  host.send("desktop:state", [{ active: "a.pdf", dirty: true, unsaved: ["a.pdf"] }]);
  expect(received("desktop:update")).toMatchObject({ canRestart: false });
  host.send("desktop:update-restart", []);
  // The unsaved drawing makes restart give false, so the request merely sends the status again.
  expect(host.hasQuit).toBe(false);
  host.send("desktop:state", [{ active: "a.pdf", dirty: false, unsaved: [] }]);
  host.send("desktop:update-restart", []);
  await expect.poll(() => host.hasQuit, { timeout: 15_000 }).toBe(true);
  // The file is written before the host is told to quit, so it is complete by now.
  const installed = await readFile(join(host.userData, "fake-install.json"), "utf8");
  expect(JSON.parse(installed)).toEqual({ silent: true, startAgain: true });
});

test("an application that the person keeps open after all doesn't start again when it ends later", async () => {
  const { host, shell, page } = await startTestShell();
  const keepOpen = vi.fn();
  const events = new Emitter<UpdateEvents>();
  // Replacing this after the start still works, since the service is made at the first check.
  host.makeUpdateService = () => ({ events, check: async () => {}, install: () => host.quit(), keepOpen });
  vi.spyOn(shell.updates, "reasonOff", "get").mockReturnValue(null);
  // Makes the service and subscribes to its events; a "downloaded" emitted earlier would reach
  // nobody.
  await shell.updates.check();
  events.emit("downloaded", "9.9");
  host.send("desktop:ready", []);
  const restartWhileTyping = async (answer: number) => {
    // Nothing may be unsaved when the restart is asked for, or it would be refused before any
    // question. The drawing changes later, while the application is already ending.
    host.send("desktop:state", [{ active: "a.pdf", dirty: false, unsaved: [] }]);
    // The answer has to be waiting before the dialog appears.
    host.dialogs.answers.push(answer);
    const asked = host.dialogs.shown.length;
    host.send("desktop:update-restart", []);
    await vi.waitFor(() => expect(page.received.at(-1)?.[0]).toBe("desktop:report"));
    host.send("desktop:state", [{ active: "a.pdf", dirty: true, unsaved: ["a.pdf"] }]);
    await vi.waitFor(() => expect(host.dialogs.shown).toHaveLength(asked + 1));
    await wait(10);
  };
  await restartWhileTyping(2); // Cancel
  // Cancel clears the mark and tells the service once. The update stays ready, so the next restart
  // can use it.
  expect([shell.updates.isRestarting, keepOpen.mock.calls.length]).toEqual([false, 1]);
  await restartWhileTyping(0); // Save
  // Still one call: saving goes on with the restart.
  expect([shell.updates.isRestarting, keepOpen.mock.calls.length]).toEqual([true, 1]);
  host.send("desktop:save-all-done", [1, false]); // the disk is full
  // A failed save keeps the application open too, so the mark must go although nobody chose
  // Cancel.
  await vi.waitFor(() => expect(shell.updates.isRestarting).toBe(false));
});
