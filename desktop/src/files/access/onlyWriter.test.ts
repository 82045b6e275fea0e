/*
 * Runs asOnlyWriter on a real temporary folder to show that writers of one file take turns and
 * that their mark names its owner whenever it can be read. The first test begins with the mark of
 * an ended process, the second reads the mark again and again while a writer works. Both expect an
 * empty folder at the end, so neither the mark nor the file it was made from may stay.
 */
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { asOnlyWriter } from "./onlyWriter";
import { MACHINE } from "./unfinishedFiles";

test("whoever writes a file is alone, also after a writer that was killed", async () => {
  const folder = await mkdtemp(join(tmpdir(), "only-writer-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const plan = join(folder, "plan.pdf");
  // spawnSync returns once the process has ended, so isRunning is false for this id and setMark
  // takes the mark over without waiting for ABANDONED_MS.
  const ended = spawnSync(process.execPath, ["--version"]).pid;
  await writeFile(join(folder, ".plan.pdf.writing"), `${MACHINE}-${ended}-1`);
  const inside: number[] = [];
  let writers = 0;
  const write = () =>
    asOnlyWriter(plan, async () => {
      // Counts this writer too: a second one inside during the 10 ms would push 2.
      inside.push(++writers);
      await wait(10);
      writers--;
    });
  await Promise.all(Array.from({ length: 8 }, write)); // all of them find its mark
  expect(inside).toEqual(Array(8).fill(1));
  expect(await readdir(folder)).toEqual([]);
  // Without the folder no mark can be made, and the work still runs.
  expect(await asOnlyWriter(join(folder, "gone", "plan.pdf"), async () => "done without")).toBe("done without");
});

test("the mark tells whose it is from its first moment on, for a writer may be killed at any", async () => {
  const folder = await mkdtemp(join(tmpdir(), "only-writer-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const marks = new Set<string>();
  let isOver = false;
  const look = () => {
    try {
      marks.add(readFileSync(join(folder, ".plan.pdf.writing"), "utf8"));
    } catch {
      // not there
    }
  };
  const writing = asOnlyWriter(join(folder, "plan.pdf"), async () => look()).finally(() => {
    isOver = true;
  });
  while (!isOver) {
    // What the writer has asked of the disk is done meanwhile, and nothing more.
    for (const end = performance.now() + 5; performance.now() < end; ) look();
    await new Promise(setImmediate);
  }
  await writing;
  expect([...marks]).toEqual([expect.stringMatching(`^${MACHINE}-${process.pid}-`)]);
  expect(await readdir(folder)).toEqual([]);
});
