import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { atomicWrite } from "./atomicWrite";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "atomic-write-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test("a new file takes the old one's place and permissions", async () => {
  const plan = join(folder, "plan.pdf");
  await writeFile(plan, "old");
  await chmod(plan, 0o640);
  await atomicWrite(plan, new TextEncoder().encode("new"));
  expect(await readFile(plan, "utf8")).toBe("new");
  expect((await stat(plan)).mode & 0o777).toBe(0o640);
  expect(await readdir(folder)).toEqual(["plan.pdf"]);
});

test("a failed write says why and leaves nothing behind", async () => {
  const gone = atomicWrite(join(folder, "gone", "plan.pdf"), new Uint8Array(3));
  await expect(gone).rejects.toThrow("plan.pdf could not be saved: its folder no longer exists.");
  await mkdir(join(folder, "taken", "inside"), { recursive: true });
  await expect(atomicWrite(join(folder, "taken"), new Uint8Array(3))).rejects.toThrow("taken could not be saved");
  expect(await readdir(folder)).toEqual(["taken"]);
});
