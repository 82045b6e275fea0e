/*
 * Tests the rules by which the shell names, accepts, reads and queues files. Paths, tokens and
 * save names are checked as plain values, with the platform passed in where it matters, so the
 * Windows rules are tested on other systems too. Reading uses a real temporary folder, and the
 * turns use timers in place of disk work.
 */
import { mkdtemp, rm, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { FileRegistry } from "./fileRegistry";
import { FileTurns } from "./fileTurns";
import { isAcceptablePickedPath, pdfPathsFromArgv } from "./paths";
import { bufferBytes, MAX_FILE_BYTES, readPdf } from "./readPdf";
import { suggestedFileName, withExtension } from "./saveNames";

test("a file has one token, and only tokens lead to paths", () => {
  const registry = new FileRegistry("linux");
  const token = registry.register("plans/a.pdf");
  expect(registry.resolve(token)).toBe(resolve("plans/a.pdf"));
  // The registry resolves a path before it looks it up, so the relative and the absolute form
  // share a token.
  expect(registry.register(resolve("plans/a.pdf"))).toBe(token);
  expect(registry.register("plans/A.pdf")).not.toBe(token);
  // A random UUID has the form of a token, but this registry never gave it out.
  for (const forged of [7, null, "", crypto.randomUUID()]) expect(registry.resolve(forged)).toBeNull();
  const onWindows = new FileRegistry("win32");
  expect(onWindows.register("plans/a.PDF")).toBe(onWindows.register("Plans/A.pdf"));
});

// On Windows, drive and share paths pass, while device paths and paths that depend on a current
// drive or folder don't.
test.each([
  ["win32", ["C:/plans/a.pdf", "c:\\a.PDF", "\\\\server\\share\\a.pdf", "//server/share/a.pdf"], true],
  ["win32", ["\\\\?\\C:\\a.pdf", "\\\\.\\C:\\a.pdf", "\\\\.server\\a.pdf", "C:a.pdf", "\\a.pdf", "a.pdf"], false],
  ["linux", ["/home/a.PDF"], true],
  ["linux", ["~/a.pdf", "/a.pdf.txt", "/a\0.pdf", 7, ""], false],
] as const)("on %s the picked paths %j are acceptable: %s", (platform, paths, isAcceptable) => {
  for (const path of paths) expect(isAcceptablePickedPath(path, platform), String(path)).toBe(isAcceptable);
});

test("a command line names drawings among other things", () => {
  // The first entry is the program and is skipped although it ends in .pdf. Relative names are
  // resolved against /w, even one that looks like a flag.
  const argv = ["app.pdf", "--flag=1", "", "notes.txt", "--renderer-cmd-prefix=x.pdf", "a.pdf", "a\0.pdf", "/b.PDF"];
  expect(pdfPathsFromArgv(argv, "/w")).toEqual(["/w/--renderer-cmd-prefix=x.pdf", "/w/a.pdf", "/b.PDF"]);
});

test("drawings are read up to 1 GB, in memory of their own", async () => {
  const folder = await mkdtemp(join(tmpdir(), "access-"));
  const path = join(folder, "plan.pdf");
  await writeFile(path, "plan");
  expect(await readPdf(path)).toEqual(new TextEncoder().encode("plan"));
  // Stretches the file to one byte over the limit without writing its contents.
  await truncate(path, MAX_FILE_BYTES + 1);
  await expect(readPdf(path)).rejects.toThrow("plan.pdf is larger than 1 GB.");
  await expect(readPdf(folder)).rejects.toThrow("is not a file.");
  await rm(folder, { recursive: true });

  const block = Buffer.from(new ArrayBuffer(8));
  // A view of the whole block keeps its memory; the two bytes taken from the middle get two bytes
  // of their own.
  expect(bufferBytes(block).buffer).toBe(block.buffer);
  expect(bufferBytes(block.subarray(2, 4)).buffer.byteLength).toBe(2);
});

test("names for saving", () => {
  // A name with nothing before its extension becomes "drawing", and only one extension is
  // exchanged, so plan.pdf.pdf keeps both.
  expect([" .pdf", "a:b?.xfdf", "plan.pdf.pdf"].map((name) => suggestedFileName(name, "pdf"))).toEqual([
    "drawing.pdf",
    "a_b_.pdf",
    "plan.pdf.pdf",
  ]);
  expect(suggestedFileName("plan markups.csv", "csv")).toBe("plan markups.csv");
  expect(["plan", "plan.PDF"].map((path) => withExtension(path, "pdf"))).toEqual(["plan.pdf", "plan.PDF"]);
});

test("writes of one file wait for each other, also after a failure", async () => {
  const turns = new FileTurns();
  const done: number[] = [];
  // The number is noted when the work ends, so done holds the order of finishing.
  const write = (path: string, number: number, ms: number) =>
    turns.take(path, () => new Promise<void>((end) => setTimeout(() => end(void done.push(number)), ms)));
  const failed = turns.take("/a.pdf", () => Promise.reject(new Error("full")));
  const read = (number: number, ms: number) =>
    turns.read("/a.pdf", () => new Promise<void>((end) => setTimeout(() => end(void done.push(number)), ms)));
  // Write 3 has another file and ends first. Write 1 follows the failed one; then both reads start
  // together, and 5 ends before 4 because it takes 0 ms against 40. Write 2 waits for both reads.
  const all = [write("/a.pdf", 1, 40), read(4, 40), read(5, 0), write("/a.pdf", 2, 0), write("/b.pdf", 3, 0)];
  await expect(failed).rejects.toThrow("full");
  await Promise.all(all);
  expect(done).toEqual([3, 1, 5, 4, 2]);
});
