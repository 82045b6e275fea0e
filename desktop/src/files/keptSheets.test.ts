/*
 * Opens real files through a test shell and lets the page hand over how their first sheets looked.
 * Each test then changes a file or the recent list, and looks up whether the look still counts.
 */
import { appendFile, mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { startTestShell, type TestShell } from "../startup/testShell";
import { stateOf } from "./fileState";

const BYTES = new TextEncoder().encode("a drawing");

/**
 * `take` empties what `find` has found, so each check needs a fresh pair of calls, in this order.
 */
async function keptAfterLookingUp({ shell }: TestShell, path: string) {
  await shell.drawings.keptSheets.find(path);
  return shell.drawings.keptSheets.take(path);
}

async function openOnce(test: TestShell, name: string): Promise<string> {
  const path = join(test.folder, name);
  await writeFile(path, BYTES);
  test.host.send("desktop:ready", []);
  await test.shell.drawings.open(path);
  const { token, state } = test.received("desktop:open") as { token: string; state: object };
  test.host.send("desktop:keep-sheet", [token, state, `look of ${name}`]);
  // Sending a message gives nothing to await, so this looks until the look is on the disk.
  await vi.waitUntil(async () => (await keptAfterLookingUp(test, path)) !== undefined);
  return path;
}

test("a sheet is shown as it was only while its file holds the same bytes", async () => {
  const test = await startTestShell();
  const path = await openOnce(test, "plan.pdf");
  const kept = { name: "plan.pdf", digest: stateOf(BYTES).digest, look: "look of plan.pdf" };
  expect(await keptAfterLookingUp(test, path)).toEqual(kept);
  await appendFile(path, "!");
  expect(await keptAfterLookingUp(test, path)).toBeUndefined();
  // The look-up before only refused the look and left it on the disk, so the old bytes make it
  // count again.
  await writeFile(path, BYTES);
  expect(await keptAfterLookingUp(test, path)).toEqual(kept);
  // A saved drawing may have been redacted, and the page may tell late how it looked before.
  const { drawings } = test.shell;
  await drawings.save(drawings.registry.register(path), new TextEncoder().encode("redacted"), stateOf(BYTES));
  // The file holds "redacted" by now, so its digest isn't that of `BYTES` and `keep` returns
  // before it writes.
  await drawings.keptSheets.keep(path, stateOf(BYTES), "old look");
  expect(await readdir(join(test.host.userData, "first-sheets"))).toEqual([]);
});

test("nothing is kept of drawings that left the recent list", async () => {
  const test = await startTestShell();
  const paths = [await openOnce(test, "plan.pdf"), await openOnce(test, "section.pdf")];
  // The look is removed behind the list's event, which nobody awaits, hence the polling.
  test.shell.drawings.recent.forget(paths[0]!);
  await vi.waitUntil(async () => (await keptAfterLookingUp(test, paths[0]!)) === undefined);
  expect(await keptAfterLookingUp(test, paths[1]!)).toBeDefined();
  test.shell.drawings.recent.clear();
  const folder = join(test.host.userData, "first-sheets");
  await mkdir(folder, { recursive: true });
  await vi.waitUntil(async () => (await readdir(folder)).length === 0);
});
