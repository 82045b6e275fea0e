/*
 * Checks the rules of Library on a backend in memory, with ids, clock and size limit under the
 * test's control. Most steps go through the library, as its callers would. Where a test needs a
 * state that the library wouldn't write itself, or a write that fails, it changes the backend
 * directly and then looks at what the library makes of it.
 */
import { beforeEach, expect, test } from "vitest";
import { Library } from "./library";
import { type LibraryItem, markupsKey, PERSONAL } from "./libraryItems";
import { textFor, withNextText } from "./markupsText";
import { MemoryBackend } from "./memoryBackend";

let backend: MemoryBackend;
let library: Library;
let seconds: number;

beforeEach(() => {
  backend = new MemoryBackend();
  seconds = 0;
  let ids = 0;
  library = new Library(backend, {
    newId: () => `i${++ids}`,
    // Each stamp is a second later than the one before, so `saved` differs after each save and
    // lists by time have no ties.
    now: () => new Date(Date.UTC(2026, 0, 1, 0, 0, ++seconds)),
    maxFileSize: 20,
  });
});

const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * A file's contents are its name, so its size is the name's length in UTF-8 bytes.
 */
const upload = (name: string, parentId: string | null = null, space = PERSONAL) =>
  library.upload(space, parentId, name, bytes(name));
const folder = (name: string, parentId: string | null = null, space = PERSONAL) =>
  library.createFolder(space, parentId, name);
const names = (items: readonly LibraryItem[]) => items.map(({ name }) => name);

test("uploads never fail for a taken name, folders do", async () => {
  await upload("plan.pdf");
  expect((await upload("Plan.PDF")).name).toBe("Plan (2).PDF");
  await folder("Sheets");
  await expect(folder("sheets ")).rejects.toMatchObject({ code: "name-taken" });
  await expect(folder("a/b")).rejects.toMatchObject({ code: "invalid-name" });
  // 21 bytes are one over the limit of 20. The name alone would pass: unlike a folder's, a file's
  // name is fitted rather than refused.
  await expect(library.upload(PERSONAL, null, "a/b", new Uint8Array(21))).rejects.toMatchObject({ code: "too-large" });
  const { id } = await upload("a.pdf");
  await expect(upload("b.pdf", id)).rejects.toMatchObject({ code: "not-a-folder" });
  await expect(upload("b.pdf", "gone")).rejects.toMatchObject({ code: "not-found" });
});

test("a renamed item can change its case, and keeps its times when nothing changes", async () => {
  const item = await upload("a.pdf");
  await upload("b.pdf");
  const renamed = await library.rename(item.id, "A.pdf");
  // The checked name has lost its space and equals the present one, so `rename` returns before it
  // stamps a new time.
  expect([renamed.name, await library.rename(item.id, " A.pdf")]).toEqual(["A.pdf", renamed]);
  await expect(library.rename(item.id, "B.pdf")).rejects.toThrow("Something here already has that name.");
});

test("folders move with all that is in them, but not into themselves", async () => {
  const top = await folder("Top");
  const inner = await folder("Inner", top.id);
  const file = await upload("plan.pdf", inner.id);
  const target = await folder("Top", null, "p1");
  // The path to Inner starts with Top, which puts Top among the folders that can't be moved there.
  await expect(library.move([top.id], PERSONAL, inner.id)).rejects.toThrow('"Top" cannot go inside itself.');
  const [same] = await library.move([inner.id], PERSONAL, top.id);
  expect(same).toEqual(inner);
  // "Top" is taken in p1, hence the number. Inner and the file follow into the new space, which
  // leaves the personal one empty.
  const [moved] = await library.move([top.id], "p1", null);
  expect([moved!.name, await library.usage(PERSONAL)]).toEqual(["Top (2)", { files: 0, bytes: 0 }]);
  expect(names(await library.path(file.id))).toEqual(["Top (2)", "Inner", "plan.pdf"]);
  expect(await library.get(file.id)).toEqual({ ...file, space: "p1" });
  // Counted are the moved folder, Inner, the file and the other Top; the unknown id adds nothing.
  expect(await library.delete([top.id, target.id, "gone"])).toBe(4);
  expect([await library.search("plan"), await backend.readBlob(file.id)]).toEqual([[], null]);
});

test("what has lost its folder is found at the top", async () => {
  const top = await folder("Top");
  const lost = await upload("lost.pdf", top.id);
  const [a, b] = [await folder("A"), await folder("B")];
  // Deleting at the backend skips the library's own walk through the folder, so the file keeps a
  // parent that is gone.
  await backend.deleteItems([top.id]);
  await backend.putItem({ ...a, parentId: b.id }); // as two people can do it at once
  await backend.putItem({ ...b, parentId: a.id });
  // A and B are each inside the other. `folderOf` finds each above itself and places it at the
  // top.
  expect(names(await library.list(PERSONAL, null))).toEqual(["A", "B", "lost.pdf"]);
  expect((await library.move([lost.id, a.id], PERSONAL, null)).map(({ parentId }) => parentId)).toEqual([null, null]);
});

test("lists have folders first in either direction, and numbers in their order", async () => {
  for (const name of ["10.pdf", "2.pdf", "é.txt", "E.pdf"]) await upload(name);
  await folder("Z");
  expect(names(await library.list(PERSONAL, null))).toEqual(["Z", "2.pdf", "10.pdf", "E.pdf", "é.txt"]);
  // Two pairs tie: é.txt and 10.pdf have 6 bytes, E.pdf and 2.pdf have 5. Within a pair the names
  // run backwards, too.
  expect(names(await library.list(PERSONAL, null, "size", true))).toEqual(["Z", "é.txt", "10.pdf", "E.pdf", "2.pdf"]);
  expect(names(await library.list(PERSONAL, null, "modified", true))[1]).toBe("E.pdf");
  expect(names(await library.list(PERSONAL, null, "kind")).at(-1)).toBe("é.txt");
});

test("a search finds every word, the closest name first", async () => {
  for (const name of ["site plan.pdf", "plans.pdf", "plan.pdf", "Café.pdf"]) await upload(name);
  expect(names(await library.search(" PLAN "))).toEqual(["plan.pdf", "plans.pdf", "site plan.pdf"]);
  expect(names(await library.search("plan site"))).toEqual(["site plan.pdf"]);
  // Accents don't count, and a query of blanks finds nothing rather than everything.
  expect([names(await library.search("cafe")), await library.search("  ")]).toEqual([["Café.pdf"], []]);
});

test("a copy has the markups, and only opened files are recent, but new ones are among the latest", async () => {
  const { id } = await upload("plan.pdf");
  await library.saveMarkups(id, "<xfdf/>");
  const copy = await library.duplicate(id);
  expect([copy.name, copy.hasMarkups, await library.readMarkups(copy.id)]).toEqual(["plan (2).pdf", true, "<xfdf/>"]);
  await expect(library.duplicate((await folder("F")).id)).rejects.toMatchObject({ code: "not-allowed" });
  await library.markOpened(copy.id);
  await library.markOpened(id);
  await upload("new.pdf");
  expect(names(await library.recent())).toEqual(["plan.pdf", "plan (2).pdf"]);
  // The new file was never opened and counts by its creation, which is later than both openings.
  expect(names(await library.latest(2))).toEqual(["new.pdf", "plan.pdf"]);
});

test("a file that somebody else has saved is not replaced", async () => {
  const { id, saved } = await upload("plan.pdf");
  // A rename stamps `modified` but leaves `saved` alone, so the save below still matches.
  await library.rename(id, "house.pdf"); // no reason to keep it
  const mine = await library.saveFile(id, { markups: "mine", since: saved });
  // The save before has moved `saved` on, so the old stamp no longer fits and nothing is written.
  expect(await library.saveFile(id, { markups: "theirs", since: saved })).toBeNull();
  expect(await library.readMarkups(id)).toBe("mine");
  expect(await library.saveFile(id, { markups: "next", since: mine!.saved })).toMatchObject({ name: "house.pdf" });
});

// The save writes three blobs: both markup texts together, then the pages, then the new text
// alone. Failing at 1 changes nothing; at 2 the old pages pick the old text from the pair; at 3
// the new pages pick the new one. The 9 is never reached.
test.each([
  [1, "old pages", "old"],
  [2, "old pages", "old"],
  [3, "new pages", "new"],
  [9, "new pages", "new"],
])("cut off at write %s, a save leaves markups that fit the pages", async (writes, contents, markups) => {
  const { id } = await upload("plan.pdf");
  await backend.writeBlob(id, bytes("old pages"));
  const { saved } = await library.saveMarkups(id, "old");
  let left = writes;
  const write = backend.writeBlob.bind(backend);
  // Only the write that brings the count to 0 fails. Later ones succeed, so the save at the end
  // can go through.
  backend.writeBlob = async (key, value) => {
    if (--left === 0) throw new Error("The disk is full.");
    await write(key, value);
  };
  const saving = library.saveFile(id, { markups: "new", bytes: bytes("new pages"), since: saved });
  if (writes < 9) await expect(saving).rejects.toThrow("The disk is full.");
  else await saving;
  const read = await library.read(id);
  expect([new TextDecoder().decode(read), await library.readMarkups(id, read)]).toEqual([contents, markups]);

  // The next one works from there.
  const { saved: since } = await library.get(id);
  // A save that was cut off never reached the item, so its `saved` is still the earlier stamp.
  // Leftover pairs of texts are settled before the new one is written.
  await library.saveFile(id, { markups: "last", bytes: bytes("last pages"), since });
  expect(await library.readMarkups(id)).toBe("last");
});

test("markups that belonged to no text before are none for the old pages", () => {
  // With null there is no earlier text to pair with the old pages, so only the new contents find
  // one.
  const stored = withNextText(null, "ü", bytes("new"));
  expect([textFor(stored, bytes("old")), textFor(stored, bytes("new"))]).toEqual([null, "ü"]);
});

test("an upload that fails leaves nothing behind", async () => {
  // The item is written last, after the contents and the markups, so both blobs exist when this
  // fails and have to be removed again.
  backend.putItem = () => Promise.reject(new Error("The disk is full."));
  const place = { space: PERSONAL, parentId: null, name: "a.pdf", mime: "application/pdf" };
  await expect(library.addDrawing(place, bytes("a"), "<xfdf/>")).rejects.toThrow("full");
  expect([await backend.readBlob("i1"), await backend.readBlob(markupsKey("i1"))]).toEqual([null, null]);
});
