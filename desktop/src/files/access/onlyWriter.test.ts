import { spawnSync } from "node:child_process";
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
  const ended = spawnSync(process.execPath, ["--version"]).pid;
  await writeFile(join(folder, ".plan.pdf.writing"), `${MACHINE}-${ended}-1`);
  const steps: string[] = [];
  const write = (name: string) =>
    asOnlyWriter(plan, async () => {
      steps.push(`${name} begins`);
      await wait(30);
      steps.push(`${name} ends`);
    });
  await Promise.all([write("one"), write("other")]);
  const [first] = steps[0]!.split(" ");
  const second = first === "one" ? "other" : "one";
  expect(steps).toEqual([`${first} begins`, `${first} ends`, `${second} begins`, `${second} ends`]);
  expect(await readdir(folder)).toEqual([]);
  expect(await asOnlyWriter(join(folder, "gone", "plan.pdf"), async () => "done without")).toBe("done without");
});
