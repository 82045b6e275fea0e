/*
 * Checks saving into a chosen folder, on real temporary folders: which names are taken, the batch
 * sent through the test shell, the session that saves file by file, and the sweep of crash
 * leftovers. `makeFolder` fills its files with "old", so an overwritten one can be told from the
 * new content. Listings taken before and after show whether a part file or marker was left behind.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startTestShell } from "../../startup/testShell";
import { placeNoOverwrite } from "../access/placeNoOverwrite";
import { FolderSession, MAX_SESSION_FILES } from "./folderSession";
import { plainFileName } from "./plainFileName";
import { markerText, partNames, STALE_PART_MS, sweepStaleParts } from "./stalePartFiles";

const content = new TextEncoder().encode("new");

async function makeFolder(...names: string[]): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "quorvel-out-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  for (const name of names) await writeFile(join(folder, name), "old");
  return folder;
}

test("only plain names are taken", () => {
  const refused = [
    "a/b.pdf",
    "a\\b",
    "con.pdf",
    "COM1.final.pdf",
    "a.",
    "a ",
    " a",
    "..",
    "",
    "a\tb",
    "a:b",
    "x".repeat(121),
  ];
  expect(refused.filter((name) => plainFileName(name) !== null)).toEqual([]);
  // A device name must match all that stands before the first dot, so `com10` and `console` pass
  // although they begin like one.
  expect(["plan (A).pdf", "com10.pdf", "console.pdf", ".a"].filter((name) => plainFileName(name) === null)).toEqual([]);
});

test("several files go into the chosen folder, over none that is there", async () => {
  const { host } = await startTestShell();
  const folder = await makeFolder("a.pdf", "a (2).pdf", "readme");
  const write = (files: unknown, title?: unknown) => {
    // The answer has to be queued before the request, because the dialog takes it while the
    // request runs.
    host.dialogs.answers.push(folder);
    return host.ask("desktop:folder-write", [files, title]);
  };
  const files = ["a.pdf", "readme", "b.pdf", "b.pdf"].map((name) => ({ name, bytes: content }));
  // "a.pdf" and "a (2).pdf" are there already, so the first file gets (3). The second "b.pdf"
  // meets the one just placed and gets (2).
  const written = ["a (3).pdf", "readme (2)", "b.pdf", "b (2).pdf"];
  expect(await write(files, "4 sheets")).toEqual({ folder, written });
  expect(host.dialogs.shown).toMatchObject([{ dialog: "chooseFolder", title: "Save 4 sheets in a folder" }]);
  expect(await readFile(join(folder, "a.pdf"), "utf8")).toBe("old");
  // All names are checked before the first write, so the good "c.pdf" isn't written either when
  // "../d.pdf" is refused.
  const before = await readdir(folder);
  expect(
    await write([
      { name: "c.pdf", bytes: content },
      { name: "../d.pdf", bytes: content },
    ]),
  ).toEqual({ folder, written: [] });
  expect(host.dialogs.shown.at(-1)).toMatchObject({ message: "A file name is not allowed." });
  expect(await write([null])).toEqual({ folder, written: [] });
  expect(await readdir(folder)).toEqual(before);
  // The disk takes no name as long as this one.
  const onDisk = ["e.pdf", `${"平".repeat(100)}.pdf`, "f.pdf"].map((name) => ({ name, bytes: content }));
  // With 104 characters the long name passes the limit of 120, but it takes 304 bytes in UTF-8.
  // "e.pdf" was placed before the failure and stays; "f.pdf" is not tried any more.
  expect(await write(onDisk)).toEqual({ folder, written: ["e.pdf"] });
  expect(host.dialogs.shown.at(-1)).toMatchObject({ message: expect.stringContaining("could not be saved") });
  // A link that leads nowhere still occupies its name, so the new file has to become "g (2).pdf".
  await symlink("/dev/null/elsewhere.pdf", join(folder, "g.pdf"));
  expect(await write([{ name: "g.pdf", bytes: content }])).toEqual({ folder, written: ["g (2).pdf"] });
  const dialogs = host.dialogs.shown.length;
  // 521 is one more than `MAX_FOLDER_FILES`. Both requests are refused before the dialog opens, so
  // the number of dialogs stays the same.
  expect(await write(Array(521).fill(files[0]))).toBeNull();
  expect(await write("all")).toBeNull();
  expect(host.dialogs.shown).toHaveLength(dialogs);
});

test("a batch places each file when it is finished; what is dropped leaves nothing", async () => {
  const folder = await makeFolder("a.pdf");
  let whileWriting = async () => {};
  // The arrow looks `whileWriting` up at each call, so assigning it later changes what happens
  // between writing and placing.
  const session = new FolderSession(() => whileWriting());
  expect(await session.put("a.pdf", content)).toBeNull();
  expect(await session.begin(async () => folder)).toEqual({ folder });
  expect(await Promise.all([session.put("a.pdf", content), session.put("b.pdf", content)])).toEqual([
    { name: "a (2).pdf" },
    { name: "b.pdf" },
  ]);
  expect(await session.put("c.pdf", "text")).toBeNull();
  const before = await readdir(folder);
  whileWriting = async () => {
    expect(await readdir(folder)).toHaveLength(before.length + 2); // the file and its marker
    session.abort();
  };
  // The abort comes when the part is written but not yet placed: `put` then removes part and
  // marker and gives null, not an error.
  expect(await session.put("c.pdf", content)).toBeNull();
  expect(await readdir(folder)).toEqual(before);
  whileWriting = async () => {};
  // An abort keeps the folder, so the session takes further files without a new `begin`.
  expect(await session.put("c.pdf", content)).toEqual({ name: "c.pdf" });
  // 83 characters of three bytes and ".pdf" make 253 bytes. The 14 bytes of ".<digits>.part" would
  // bring that to 267, over the usual limit of 255, so `partNames` has to shorten the name while
  // writing.
  const longest = `${"平".repeat(83)}.pdf`;
  expect(await session.put(longest, content)).toEqual({ name: longest });
  whileWriting = () => Promise.reject(Object.assign(new Error(), { code: "ENOSPC" }));
  expect(await session.put("d.pdf", content)).toEqual({ error: "d.pdf could not be saved: the disk is full." });
  session.end();
  expect(await session.put("d.pdf", content)).toBeNull();
});

test("a batch has an end, and a new one counts anew", async () => {
  const folder = await makeFolder();
  const session = new FolderSession();
  await session.begin(async () => folder);
  const put = (index: number) => session.put(`${index}.pdf`, new Uint8Array());
  // The names run from 0 to 999, which brings the count of placed files exactly to the limit.
  await Promise.all(Array.from({ length: MAX_SESSION_FILES }, (_, index) => put(index)));
  expect(await put(1000)).toBeNull();
  // `begin` calls `end` first, and that sets the count back to zero even for the same folder.
  await session.begin(async () => folder);
  expect(await put(1000)).toEqual({ name: "1000.pdf" });
});

test("a disk without hard links loses no file either", async () => {
  const folder = await makeFolder("a.pdf", "new");
  // The dangling link counts as a taken name, so (2) is skipped.
  await symlink("nowhere", join(folder, "a (2).pdf"));
  const noLinks = () => Promise.reject(Object.assign(new Error(), { code: "EPERM" }));
  expect(await placeNoOverwrite(join(folder, "new"), folder, "a.pdf", noLinks)).toBe("a (3).pdf");
  expect((await readdir(folder)).sort()).toEqual(["a (2).pdf", "a (3).pdf", "a.pdf"]);
});

test("leftovers of a crash are removed, and nothing else", async () => {
  const folder = await makeFolder("mine.00000001.part");
  // Leaves a marker and the part it names. A part name with a path in it gets no file, as that
  // would land outside the folder.
  const leave = async (
    digits: string,
    { part = partNames("a.pdf", digits).part, text = markerText(part), old = true },
  ) => {
    const files = [join(folder, partNames("", digits).marker), ...(/^[\w.]+$/.test(part) ? [join(folder, part)] : [])];
    await writeFile(files[0]!, text);
    if (files[1]) await writeFile(files[1], "half");
    // One second past the limit makes both files stale.
    const time = new Date(Date.now() - (old ? STALE_PART_MS + 1000 : 0));
    for (const file of files) await utimes(file, time, time);
  };
  await leave("aaaaaaaa", {});
  await leave("bbbbbbbb", { old: false });
  // These digits differ from the marker's own, so the marker proves nothing and both files stay.
  await leave("cccccccc", { part: "other.12345678.part" });
  await leave("dddddddd", { part: "../x.dddddddd.part" });
  await leave("eeeeeeee", { text: "my notes" });
  // Here the part is already gone. Its marker is still removed, but not counted, which is why the
  // sweep gives 1 while three names disappear.
  await leave("ffffffff", {});
  await rm(join(folder, "a.pdf.ffffffff.part"));
  // The name fits the marker pattern, but a folder is no regular file and is left alone.
  await mkdir(join(folder, ".quorvel-batch-00000000.pending"));
  const before = await readdir(folder);
  expect(await sweepStaleParts(folder)).toBe(1);
  const gone = [".quorvel-batch-aaaaaaaa.pending", ".quorvel-batch-ffffffff.pending", "a.pdf.aaaaaaaa.part"];
  const after = await readdir(folder);
  expect(before.filter((name) => !after.includes(name)).sort()).toEqual(gone);
  expect(await sweepStaleParts(join(folder, "none"))).toBe(0);
});
