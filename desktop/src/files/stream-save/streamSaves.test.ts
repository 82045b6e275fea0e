/*
 * Tests streamed saves in two ways. The first tests go through the page's messages with a real
 * folder, to see names, dialogs and files left behind. The later ones use StreamSaves directly on
 * a made-up disk, which takes bytes slowly or fails on demand, to check order, limits and errors.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startTestShell } from "../../startup/testShell";
import { MAX_STREAM_PART_BYTES, MAX_STREAM_TOTAL_BYTES, type StreamFile, StreamSaves } from "./streamSaves";

const bytes = (text: string) => new TextEncoder().encode(text);

test("a combined file is written in parts, takes its place at the end, and opens", async () => {
  const { host, folder, received } = await startTestShell();
  await writeFile(join(folder, "set.pdf"), "old");
  // The first answer is the chosen file, still without its extension; the second is the button
  // pressed when asked about replacing it.
  host.dialogs.answers.push(join(folder, "set"), 0);
  const begun = (await host.ask("desktop:stream-save-begin", [null, "no token"])) as { id: string; name: string };
  expect(begun.name).toBe("set.pdf");
  expect(host.dialogs.shown).toMatchObject([
    { dialog: "saveFile", title: "Save the combined file as", path: join(folder, "Combined.pdf") },
    { dialog: "showMessage", message: "set.pdf is there already. Replace it?" },
  ]);
  // The parts are sent without waiting for each other, so their order rests on the chain of writes
  // within the save.
  const parts = ["%PDF ", "one ", "two"].map((text) => host.ask("desktop:stream-save-append", [begun.id, bytes(text)]));
  expect(await Promise.all(parts)).toEqual([true, true, true]);
  // Until the end the parts are in a temporary file, and the old content can still be read.
  expect(await readFile(join(folder, "set.pdf"), "utf8")).toBe("old");
  const saved = await host.ask("desktop:stream-save-end", [begun.id]);
  expect(await readFile(join(folder, "set.pdf"), "utf8")).toBe("%PDF one two");
  const opened = received("desktop:open") as { token: string; name: string };
  expect(saved).toMatchObject({ token: opened.token, name: "set.pdf" });
  expect((await readdir(folder)).filter((name) => name.endsWith(".saving"))).toEqual([]);
  // The first end took the save out of the list, so its id means nothing now.
  expect(await host.ask("desktop:stream-save-end", [begun.id])).toBeNull();
});

test("two new files of one name are both kept", async () => {
  const { host, folder } = await startTestShell();
  host.dialogs.answers.push(join(folder, "a.pdf"), join(folder, "a.pdf"));
  const begin = async () => ((await host.ask("desktop:stream-save-begin", ["a", null])) as { id: string }).id;
  // Both saves begin before either file exists, so neither is allowed to overwrite. The one that
  // ends second finds the name taken and gets a new one.
  const ids = [await begin(), await begin()];
  for (const id of ids) await host.ask("desktop:stream-save-append", [id, bytes(id)]);
  expect(await host.ask("desktop:stream-save-end", [ids[0]])).toMatchObject({ name: "a.pdf" });
  expect(await host.ask("desktop:stream-save-end", [ids[1]])).toMatchObject({ name: "a (2).pdf" });
  expect(await readFile(join(folder, "a.pdf"), "utf8")).toBe(ids[0]);
});

test("no more than four at once, and none outlives its page", async () => {
  const { host, folder, page } = await startTestShell();
  const begin = () => {
    host.dialogs.answers.push(join(folder, "a.pdf"));
    return host.ask("desktop:stream-save-begin", ["a", null]);
  };
  for (let count = 0; count < 4; count++) expect(await begin()).not.toBeNull();
  expect(await begin()).toBeNull();
  expect(host.dialogs.shown.at(-1)).toMatchObject({ message: "Too many files are being saved at once." });
  await page.reload();
  // The reload doesn't wait for the saves to be dropped, so the folder is polled until their
  // temporary files are gone.
  await expect.poll(() => readdir(folder)).not.toContainEqual(expect.stringContaining(".saving"));
  // Dropping the four saves has also given back their places in the count.
  expect(await begin()).not.toBeNull();
});

/** A disk that takes a few bytes with each write, and fails as it is told. */
async function startDisk(failures: { write?: string; renames?: string[] } = {}) {
  const folder = await mkdtemp(join(tmpdir(), "quorvel-stream-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const target = join(folder, "big.pdf");
  // As the target exists, the final move goes through the rename given below, where the tests can
  // count it and make it fail.
  await writeFile(target, "old");
  const fail = (code: string) => Promise.reject(Object.assign(new Error(code), { code }));
  const written: string[] = [];
  const file: StreamFile = {
    write: (part, start) => {
      if (failures.write) return fail(failures.write);
      // At most three bytes are taken at a time: "abcde" goes down as "abc" and "de", so the
      // writer has to go on from where the disk stopped.
      const taken = part.subarray(start, start + 3);
      written.push(new TextDecoder().decode(taken));
      return Promise.resolve(taken.length);
    },
    sync: async () => {},
    close: async () => {},
  };
  const renames: string[] = [];
  const saves = new StreamSaves((_, move) => move(), {
    open: async () => file,
    rename: async (_, to) => {
      // Noted before it can fail, so the list counts attempts and not successes.
      renames.push(to);
      const code = failures.renames?.shift();
      if (code) await fail(code);
    },
  });
  return { saves, target, written, renames, id: await saves.begin(target) };
}

test("parts land in the order in which they came, however little the disk takes", async () => {
  const { saves, id, written } = await startDisk();
  const counts = await Promise.all([saves.append(id, bytes("abcde")), saves.append(id, bytes("fg"))]);
  // Bytes are counted when a part is accepted, before it is written: 5 for the first, then 5 + 2 =
  // 7.
  expect(counts).toEqual([5, 7]);
  expect(written.join("")).toBe("abcdefg");
});

test("a part that is too large ends the save", async () => {
  const { saves, id } = await startDisk();
  await expect(saves.append(id, new Uint8Array(MAX_STREAM_PART_BYTES + 1))).rejects.toThrow("refused");
  // The refusal has already dropped the save, so even a part that fits finds nothing to join.
  await expect(saves.append(id, bytes("a"))).rejects.toThrow("not open");
  expect(saves.count).toBe(0);
  expect(MAX_STREAM_TOTAL_BYTES / MAX_STREAM_PART_BYTES).toBe(256);
});

test("a full disk is told, and the old file stays", async () => {
  const { saves, id, renames } = await startDisk({ write: "ENOSPC" });
  const part = saves.append(id, bytes("a"));
  // The end is asked for while the write is still under way. It waits for that write and fails
  // with it, so both calls give the same message and the move is never tried.
  const end = saves.end(id);
  await expect(part).rejects.toThrow("big.pdf could not be saved: the disk is full.");
  await expect(end).rejects.toThrow("big.pdf could not be saved: the disk is full.");
  expect(renames).toEqual([]);
});

test("a busy file is waited for, a while", async () => {
  const patient = await startDisk({ renames: ["EPERM", "EBUSY"] });
  await patient.saves.end(patient.id);
  // Two failures and then a success make three attempts. Below, a third failure is the last, and
  // the error reaches the caller.
  expect(patient.renames).toHaveLength(3);
  const vain = await startDisk({ renames: ["EPERM", "EPERM", "EPERM"] });
  await expect(vain.saves.end(vain.id)).rejects.toThrow("It may be open in another program, or read-only.");
});
