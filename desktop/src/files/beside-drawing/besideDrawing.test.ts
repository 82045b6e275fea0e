/*
 * Tests which files the page can reach beside a drawing: reviewers' markups in a shared folder,
 * sibling drawings, and members of a set. Most tests start a shell with a real folder, send
 * messages as the page would, and look at answers, dialogs and what was opened. Links, pipes,
 * folders and paths that lead out are placed among good files to see them refused. Two tests
 * replace functions of node:fs to imitate shares that hang or can't be watched. Files mostly hold
 * their own name as text, which gives their expected content and size.
 */
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { startTestShell } from "../../startup/testShell";
import { findSetMembers, setMemberPath } from "./setMembers";
import { isSideName, SIDE_FILE_MAX_BYTES, SideFolder } from "./sideFolder";

// The colon in the second drawing's name is a hyphen in its side file. The refused names have a
// capital in the reviewer's part, an empty or missing reviewer, something after the ending,
// another drawing's name, or a path.
test.each([
  ["A.PDF", "A.bob.markups.xfdf", true],
  ["a:b.pdf", "a-b.ann-lee.markups.xfdf", true],
  ["A.pdf", "A.Bob.markups.xfdf", false],
  ["A.pdf", "A..markups.xfdf", false],
  ["A.pdf", "A.markups.xfdf", false],
  ["A.pdf", "A.x.markups.xfdf.bak", false],
  ["A.pdf", "B.x.markups.xfdf", false],
  ["a/../A.pdf", "a/../A.x.markups.xfdf", false],
])("beside %s, %s holds a reviewer's markups: %s", (drawing, name, isSide) => {
  expect(isSideName(drawing, name)).toBe(isSide);
});

test("the page reaches a drawing's side files in the picked folder, and no others", async () => {
  const { host, folder, page } = await startTestShell();
  const shared = join(folder, "shared");
  const [side, linked, pipe] = ["A.bob.markups.xfdf", "A.link.markups.xfdf", "A.pipe.markups.xfdf"];
  await mkdir(join(shared, "A.dir.markups.xfdf"), { recursive: true });
  const copy = "A.bob.markups (conflicted copy).xfdf";
  for (const name of ["A.pdf", "B.pdf", side, copy]) await writeFile(join(shared, name), name);
  // The link's own name fits the drawing, but it leads to B.pdf, which must stay out of reach.
  await symlink(join(shared, "B.pdf"), join(shared, linked));
  // Opening a pipe for reading normally waits until somebody writes to it, so a read that didn't
  // look at the kind of file first could hang here.
  execFileSync("mkfifo", [join(shared, pipe)]);

  // Refused for its name, before any dialog.
  expect(await host.ask("desktop:side-pick", ["..\\A.pdf"])).toBe(false);
  expect(host.dialogs.shown).toEqual([]);
  await expect(host.ask("desktop:side-read", [side])).rejects.toThrow("not a side file");
  // Answers for the next three dialogs, in order: a cancel, the shared folder, and its parent,
  // where this test puts no A.pdf.
  host.dialogs.answers.push(null, shared, folder);
  expect(await host.ask("desktop:side-pick", ["A.pdf"])).toBeNull();
  expect(await host.ask("desktop:side-pick", ["A.pdf"])).toBe(true);
  expect(await host.ask("desktop:side-pick", ["A.pdf"])).toBe(false); // the folder before stays
  expect(await host.ask("desktop:side-list", [])).toEqual(expect.arrayContaining(["A.pdf", side]));
  expect(await host.ask("desktop:side-list", [])).not.toContain("B.pdf");
  // A copy that a sync program made after a conflict can be read, but not written.
  expect(await host.ask("desktop:side-read", [copy])).toBe(copy);
  await expect(host.ask("desktop:side-write", [copy, "x"])).rejects.toThrow("not allowed");
  expect(await host.ask("desktop:side-size", [side])).toBe(side.length);
  expect(await host.ask("desktop:side-read", [side])).toBe(side);
  for (const name of [linked, pipe, "A.dir.markups.xfdf", "B.pdf", "../A.x.markups.xfdf", null]) {
    await expect(host.ask("desktop:side-read", [name])).rejects.toThrow("not a side file");
    await expect(host.ask("desktop:side-size", [name])).rejects.toThrow("not a side file");
    // A refused write needn't use the words of a refused read, so just the start is compared.
    await expect(host.ask("desktop:side-write", [name, "x"])).rejects.toThrow(/^not /);
  }
  // The write through the link has not reached the file behind it.
  expect(await readFile(join(shared, "B.pdf"), "utf8")).toBe("B.pdf");

  const changes = () => page.received.filter(([channel]) => channel === "desktop:side-changed").length;
  const most = "x".repeat(SIDE_FILE_MAX_BYTES);
  // Five writes of the greatest size in a row must come to one notice. A second one would show in
  // the later count of 2.
  for (let count = 0; count < 5; count++) await host.ask("desktop:side-write", [side, most]);
  expect(await host.ask("desktop:side-read", [side])).toBe(most);
  await expect.poll(changes).toBe(1);
  await expect(host.ask("desktop:side-write", [side, `${most}x`])).rejects.toThrow("not allowed");
  // Written past the shell, as a colleague's program would do it: one byte over the cap, which
  // reading has to check for itself.
  await writeFile(join(shared, side), `${most}x`);
  await expect(host.ask("desktop:side-read", [side])).rejects.toThrow("over the size cap");
  await expect.poll(changes).toBe(2);
  // The drawing is in the list, but its change is no news of markups. The wait gives a wrong
  // notice time to arrive.
  await writeFile(join(shared, "A.pdf"), "changed");
  await wait(500);
  expect(changes()).toBe(2);
  host.send("desktop:side-stop", []);
  // After the stop the picked folder is forgotten.
  expect(await host.ask("desktop:side-list", [])).toEqual([]);
});

test("a search for members of a set gives what it has found when a share hangs", async () => {
  const { folder } = await startTestShell();
  await mkdir(join(folder, "sub"));
  for (const name of ["a.pdf", "sub/b.pdf"]) await writeFile(join(folder, name), name);
  // Kept from before the spy, for the replacement would otherwise call itself. Folders whose path
  // has "sub" in it never answer, so the temporary folder's own path must not contain it.
  const { readdir } = fs.promises;
  const hanging = vi
    .spyOn(fs.promises, "readdir")
    .mockImplementation(((path: string, options: object) =>
      path.includes("sub") ? new Promise(() => {}) : readdir(path, options)) as typeof readdir);
  // Named imports of a built-in module keep the old function until this call, so it is needed
  // after the spy is set and again after it is removed.
  syncBuiltinESMExports();
  const found = await findSetMembers(join(folder, "a.qpset"), ["a.pdf", "b.pdf"], 100);
  hanging.mockRestore();
  syncBuiltinESMExports();
  // b.pdf lies in the folder that hangs and is left out; a.pdf holds its own name, 5 bytes.
  expect(found).toEqual([{ path: "a.pdf", size: 5 }]);
});

test("changes on a share that tells of none are found", async () => {
  const { folder } = await startTestShell();
  // With no watcher to be had, SideFolder has to find changes by looking again itself.
  const unwatched = vi.spyOn(fs, "watch").mockImplementation(() => {
    throw new Error("not supported");
  });
  syncBuiltinESMExports();
  for (const name of ["A.pdf", "A.bob.markups.xfdf"]) await writeFile(join(folder, name), name);
  let notices = 0;
  const side = new SideFolder(() => notices++, 0, 20);
  expect(await side.pick("A.pdf", async () => folder)).toBe(true);
  // Time for several looks at an unchanged folder, so that the notice below can come from nothing
  // but the write.
  await wait(100);
  expect(notices).toBe(0);
  await writeFile(join(folder, "A.bob.markups.xfdf"), "changed");
  await expect.poll(() => notices).toBeGreaterThan(0);
  side.stop();
  unwatched.mockRestore();
  syncBuiltinESMExports();
});

test("the other drawings of a folder are listed and opened, but nothing outside it", async () => {
  const { host, folder, received } = await startTestShell();
  await mkdir(join(folder, "dir.pdf"));
  await mkdir(join(folder, "other"));
  const names = ["own.pdf", "Sheet 10.pdf", "sheet 2.PDF", "notes.txt", "other/far.pdf"];
  for (const name of names) await writeFile(join(folder, name), name);
  await symlink("other/far.pdf", join(folder, "far.pdf"));
  await symlink("Sheet 10.pdf", join(folder, "near.pdf"));
  // The page sends the number 1 for a picked file, and the host knows the path that belongs to it.
  host.pickedPaths.set(1, join(folder, "own.pdf"));
  host.send("desktop:open-picked", [1]);
  await expect.poll(() => received("desktop:open")).toBeTruthy();
  const { token } = received("desktop:open") as { token: string };
  // Sorted without regard to case and with numbers by value, so 2 comes before 10. The drawing
  // itself, the text file, the folder and the link that leads out are missing; near.pdf stays, as
  // its target is in the same folder.
  expect(await host.ask("desktop:siblings-list", [token])).toEqual(["near.pdf", "sheet 2.PDF", "Sheet 10.pdf"]);
  // A path is no token, even that of the open drawing.
  expect(await host.ask("desktop:siblings-list", [join(folder, "own.pdf")])).toEqual([]);
  host.send("desktop:siblings-open", [token, "sheet 2.PDF"]);
  await expect.poll(() => received("desktop:open")).toMatchObject({ name: "sheet 2.PDF" });
  for (const [index, name] of ["far.pdf", "other/far.pdf", "notes.txt", "dir.pdf"].entries()) {
    host.send("desktop:siblings-open", [token, name]);
    // Waiting for one more dialog after each name keeps the refusals apart, so that none can hide
    // behind another.
    await expect.poll(() => host.dialogs.shown.length).toBe(index + 1);
  }
  expect(host.dialogs.shown[0]).toMatchObject({ message: "That drawing cannot be opened from here." });
  expect(received("desktop:open")).toMatchObject({ name: "sheet 2.PDF" });
});

test("members of a set lie in the set's own folder", async () => {
  const { host, folder, received } = await startTestShell();
  await mkdir(join(folder, "set", "sub"), { recursive: true });
  for (const name of ["out.pdf", "set/a.qpset", "set/sub/x.pdf"]) await writeFile(join(folder, name), name);
  await symlink("../out.pdf", join(folder, "set", "link.pdf"));
  host.pickedPaths.set(1, join(folder, "set", "a.qpset"));
  host.pickedPaths.set(2, join(folder, "out.pdf"));
  const read = (...args: unknown[]) => host.ask("desktop:set-member-read", args);
  // A backslash in a set's path separates folders too, also on systems where it is an ordinary
  // character.
  expect(new TextDecoder().decode((await read(1, "sub\\x.pdf", false)) as Uint8Array)).toBe("set/sub/x.pdf");
  // A probe gives no bytes for a member that is there, and so differs from the null for one that
  // isn't.
  expect(await read(1, "sub/x.pdf", true)).toEqual(new Uint8Array());
  const set = join(folder, "set", "a.qpset");
  // Paths that climb out, start at a root or have an empty or padded part, then the set itself, a
  // link that leads out, a missing file and no text at all.
  const refused = [
    "../out.pdf",
    "/x.pdf",
    "C:\\x.pdf",
    "sub//x.pdf",
    "sub/ x.pdf",
    "a.qpset",
    "link.pdf",
    "none.pdf",
    null,
  ];
  for (const path of refused) expect(await read(1, path, false)).toBeNull();
  // Neither a picked PDF nor the bare path of a set counts as a picked set.
  expect([await read(2, "sub/x.pdf", false), await read(set, "sub/x.pdf", false)]).toEqual([null, null]);
  // 128 times "a/" and "x.pdf" make 256 + 5 characters.
  expect(setMemberPath(set, `${"a/".repeat(128)}x.pdf`)).toBeNull(); // 261 characters
  const find = (...args: unknown[]) => host.ask("desktop:set-member-find", args);
  // Found in a subfolder and without regard to case, with the 13 bytes of "set/sub/x.pdf". The
  // other names lead outside, are no drawing or are no text.
  expect(await find(1, ["X.pdf", "out.pdf", "link.pdf", "a.qpset", null])).toEqual([{ path: "sub/x.pdf", size: 13 }]);
  expect([await find(2, ["x.pdf"]), await find(set, ["x.pdf"]), await find(1, "x.pdf")]).toEqual([[], [], []]);

  host.send("desktop:set-member-open", [1, "../out.pdf"]);
  await expect.poll(() => host.dialogs.shown).toMatchObject([{ message: "That drawing cannot be opened from here." }]);
  host.send("desktop:set-member-open", [1, "sub/x.pdf"]);
  const tokenOf = (...args: unknown[]) => host.ask("desktop:token-of", args);
  // Asking for a member's token and opening it must give the same token, or the page would take
  // them for two drawings.
  await expect
    .poll(() => received("desktop:open"))
    .toMatchObject({ name: "x.pdf", token: await tokenOf(1, "sub/x.pdf") });
  expect(await tokenOf(2, null)).toEqual(expect.any(String));
  // The set itself is no PDF, the second path climbs out, and nothing was picked as 3.
  expect([await tokenOf(1, null), await tokenOf(1, "../out.pdf"), await tokenOf(3, null)]).toEqual([null, null, null]);
});
