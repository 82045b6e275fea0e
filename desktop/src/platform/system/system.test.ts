import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { parseDisplays } from "./displays";
import { KeyringStorage } from "./keyring";
import { takeInstanceLock } from "./singleInstance";
import type { RunTool } from "./tools";
import { documentsFolder } from "./userFolders";

const folder = mkdtempSync(join(tmpdir(), "quorvel-system-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("displays are read with the main one first", () => {
  const listing = `Screen 0: minimum 8 x 8, current 4480 x 1440, maximum 32767 x 32767
HDMI-1 connected 2560x1440+1920+0 (normal left inverted right x axis y axis) 597mm x 336mm
DP-1 disconnected (normal left inverted right x axis y axis)
eDP-1 connected primary 1920x1080+0-20 (normal left inverted right x axis y axis) 344mm x 194mm`;
  expect(parseDisplays(listing)).toEqual([
    { x: 0, y: -20, width: 1920, height: 1080 },
    { x: 1920, y: 0, width: 2560, height: 1440 },
  ]);
});

test("secrets are sealed with a key of the keyring, and not at all without one", async () => {
  let kept = "";
  const keyring: RunTool = async (_, [verb], input) => {
    if (verb === "store") kept = input!;
    return { code: verb === "lookup" && !kept ? 1 : 0, output: kept };
  };
  const storage = new KeyringStorage(keyring, "secret-tool");
  const sealed = await storage.seal("sécret");
  expect(await new KeyringStorage(keyring, "secret-tool").open(sealed)).toBe("sécret");
  await expect(storage.open(sealed.with(-1, sealed.at(-1)! ^ 1))).rejects.toThrow();

  const locked = vi.fn<RunTool>(async (_, [verb]) => ({ code: 1, output: verb === "search" ? "[/1]" : "" }));
  await expect(new KeyringStorage(locked, "secret-tool").seal("secret")).rejects.toThrow("locked");
  expect(locked.mock.calls.map(([, [verb]]) => verb)).not.toContain("store");

  const without = new KeyringStorage(keyring, null);
  expect(await without.isAvailable()).toBe(false);
  await expect(without.seal("secret")).rejects.toThrow("no keyring");
});

test("of starts at the same moment one is the first, and is given the others", async () => {
  writeFileSync(join(folder, "instance.sock"), ""); // left by an instance that was killed
  const opened = vi.fn();
  const starts = ["a.pdf", "b.pdf", "c.pdf"].map((name) => ({ argv: [name], workingFolder: "/plans" }));
  const locks = await Promise.all(starts.map((start) => takeInstanceLock(folder, start, opened)));
  const first = locks.findIndex((lock) => lock !== null);
  expect(locks.filter((lock) => lock !== null)).toHaveLength(1);
  const others = starts.filter((_, index) => index !== first);
  await vi.waitFor(() => expect(opened.mock.calls.flat()).toEqual(expect.arrayContaining(others)), 20_000);
  locks[first]!.close();
});

test("the documents folder has the name that the desktop gives it", () => {
  expect(documentsFolder(folder, folder)).toBe(folder);
  mkdirSync(join(folder, "Dokumente"));
  writeFileSync(join(folder, "user-dirs.dirs"), '# a comment\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\n');
  expect(documentsFolder(folder, folder)).toBe(join(folder, "Dokumente"));
});
