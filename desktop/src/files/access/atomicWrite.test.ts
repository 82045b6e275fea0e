/*
 * Tests saving on a real disk: each test gets a folder of its own, saves into it, and then looks
 * at the contents, the rights and the names that are left. An exact list of names shows that no
 * unfinished file stayed behind. The last test needs no disk and checks how system errors turn
 * into sentences.
 */
import { spawnSync } from "node:child_process";
import { chmod, chown, lstat, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { atomicWrite, atomicWriteReleasing, clearAbandoned, SaveError, savingPlace } from "./atomicWrite";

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
  // The rights come from the former file: a new file made with the usual defaults would be open to
  // more than 0o640 allows.
  expect((await stat(plan)).mode & 0o777).toBe(0o640);
  expect(await readdir(folder)).toEqual(["plan.pdf"]);
  // Each "план" takes 8 bytes in UTF-8, so 31 of them and ".pdf" make 252. With the common limit
  // of 255, the temporary name can't be the whole name with much added.
  await atomicWrite(join(folder, `${"план".repeat(31)}.pdf`), new Uint8Array(3)); // 252 bytes
});

// Changing owners and the effective user takes root. Where getuid doesn't exist, as on Windows,
// the test is skipped.
test.runIf(process.getuid?.() === 0)("a shared file stays its owner's and its group's", async () => {
  const plan = join(folder, "plan.pdf");
  await writeFile(plan, "former drawing");
  // Lets user 5678 create the temporary file beside the drawing.
  await chmod(folder, 0o777);
  const saveAs = async (user: number, text: string) => {
    process.seteuid!(user);
    // Goes back to root even after a refused save; otherwise the checks and the cleaning up would
    // run as the other user.
    await atomicWrite(plan, new TextEncoder().encode(text)).finally(() => process.seteuid!(0));
    const { uid, gid, mode } = await stat(plan);
    return [await readFile(plan, "utf8"), uid, gid, mode & 0o7777];
  };
  await chown(plan, 1234, 4321);
  await chmod(plan, 0o2666);
  expect(await saveAs(0, "new")).toEqual(["new", 1234, 4321, 0o2666]);
  // Somebody else can't give files away. (Writing takes the set-group bit.)
  expect(await saveAs(5678, "longer than it was")).toEqual(["longer than it was", 1234, 4321, expect.any(Number)]);
  // Shorter than the 18 bytes before it, so a leftover end of the old text would show.
  expect(await saveAs(5678, "short")).toEqual(["short", 1234, 4321, 0o666]);
  expect(await readdir(folder)).toEqual(["plan.pdf"]);
  // User 5678 can still create files in the folder but can't open this one for writing, which is
  // why the sentence speaks of the file and not of the folder.
  await chmod(plan, 0o444);
  await expect(saveAs(5678, "refused")).rejects.toThrow("plan.pdf could not be saved: it is read-only.");
});

test("a link stays, and the file that it leads to is written", async () => {
  await mkdir(join(folder, "shared"));
  await symlink("shared", join(folder, "project"));
  await symlink("project/plan.pdf", join(folder, "plan.pdf"));
  // The chain runs from mine.pdf to plan.pdf to project/plan.pdf, and project itself leads to
  // shared.
  await symlink("plan.pdf", join(folder, "mine.pdf"));
  // The first pass creates the file at the end of links that lead nowhere yet, and the second
  // replaces it.
  for (const text of ["first", "second"]) {
    await atomicWrite(join(folder, "mine.pdf"), new TextEncoder().encode(text));
    expect(await readFile(join(folder, "shared", "plan.pdf"), "utf8")).toBe(text);
  }
  for (const link of ["mine.pdf", "plan.pdf"]) expect((await lstat(join(folder, link))).isSymbolicLink()).toBe(true);
  expect(await readdir(join(folder, "shared"))).toEqual(["plan.pdf"]);
});

test("a failed write says why and leaves nothing behind", async () => {
  const released: string[] = [];
  const gone = join(folder, "gone", "plan.pdf");
  const write = atomicWriteReleasing(gone, new Uint8Array(3), (path) => released.push(path));
  await expect(write).rejects.toThrow("plan.pdf could not be saved: its folder no longer exists.");
  // The release comes once, before the first try, and so also when the write fails. A missing
  // folder doesn't count as busy, so nothing is tried again.
  expect(released).toEqual([gone]);
  // These 264 bytes are over the 255 that common file systems allow for a name.
  const long = `${"x".repeat(260)}.pdf`;
  await expect(atomicWrite(join(folder, long), new Uint8Array(3))).rejects.toThrow(
    `${long} could not be saved: its name is too long.`,
  );
  // A folder with something in it can't be replaced by a file.
  await mkdir(join(folder, "taken", "inside"), { recursive: true });
  await expect(atomicWrite(join(folder, "taken"), new Uint8Array(3))).rejects.toThrow("taken could not be saved");
  expect(await readdir(folder)).toEqual(["taken"]);
});

test("what a killed save left behind goes with the next one, but not a save that is under way", async () => {
  const plan = join(folder, "plan.pdf");
  // Only works out the name, which carries the id of this process; the file itself is written
  // below.
  const { temporary } = await savingPlace(plan);
  // spawnSync returns after the child has ended, so this id belongs to a process that no longer
  // runs.
  const ended = spawnSync(process.execPath, ["--version"]).pid;
  await writeFile(temporary, "under way");
  await writeFile(temporary.replace(`-${process.pid}-`, `-${ended}-`), "killed");
  await atomicWrite(plan, new Uint8Array(3));
  // The file with the id of this running process stays, and the one with the ended id is gone.
  expect(await readdir(folder)).toEqual([basename(temporary), "plan.pdf"]);
  await writeFile(temporary.replace(`-${process.pid}-`, `-${ended}-`), "killed");
  await clearAbandoned(plan);
  expect(await readdir(folder)).toEqual([basename(temporary), "plan.pdf"]);
});

test.each([
  ["ENOTCONN", "plan.pdf could not be saved: its disk or network drive isn't connected.", false],
  ["EIO", "plan.pdf could not be saved: its disk or network drive doesn't work as it should.", false],
  ["EMFILE", "plan.pdf could not be saved: too many open files", false],
  ["EBUSY", "plan.pdf could not be saved. It may be open in another program, or read-only.", true],
])("%s is told in words", (code, message, isBusy) => {
  // Built like a message from Node. For EMFILE the code in front and the call with its path at the
  // end are cut off, which leaves "too many open files".
  const cause = Object.assign(new Error(`${code}: too many open files, open '/mnt/plans/plan.pdf'`), { code });
  // The outer error takes both the sentence and isBusy from the inner one, which has no code of
  // its own to judge by.
  const error = new SaveError("/mnt/plans/plan.pdf", new SaveError("/mnt/plans/plan.pdf", cause));
  expect([error.message, error.isBusy]).toEqual([message, isBusy]);
});
