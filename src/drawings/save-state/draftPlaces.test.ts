/*
 * Checks which kept drafts an opening is led to, when name, content and home of the file agree
 * only in part. Drafts are first put into a storage under chosen keys, then a file is opened and
 * the returned key is compared. Whether another home still has its file is answered by a stubbed
 * desktop bridge or, in a browser, by a library hook. Tests that pass no storage share the one
 * from draftStorage(), so drafts kept by one are still there for the next, and they use different
 * file names.
 */
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { type PageActions, setPageActions } from "@app/state/engine-access/pageActions";
import { afterEach, expect, test, vi } from "vitest";
import { draftKey, keptFileId } from "../drafts/draftKeys";
import { DraftStorage, draftStorage } from "../drafts/draftStorage";
import { copyIdFor } from "../drafts/keptFiles";
import { MemoryDurableStore } from "../drafts/memoryStore";
import { comeBackUnasked } from "../drafts/wantedDrafts";
import { draftKeyForCopy, draftKeyForOpening } from "./draftPlaces";

afterEach(() => vi.unstubAllGlobals());

const FILE = new TextEncoder().encode("%PDF-1.7 trailer << /ID [<AB> <02>] >> %%EOF");
const formerName = draftKey("first draft.pdf", [FILE], "b");
/**
 * Name and bytes are the same for all four, so these keys can differ only by home; null is a draft
 * that doesn't say where it was made.
 */
const [ofA, ofB, ofNobody, picked] = ["a", "b", null, ""].map((home) => draftKey("plan.pdf", [FILE], home));

// The columns are the keys with drafts, the homes whose file still exists, the key expected for a
// file opened at home "a", and whether its drafts return without asking. With drafts of "b"
// waiting, "b" being there gives the key of "a"; once "b" is gone the same drafts are chosen, but
// only offered.
test.each([
  ["never come from an equal copy that is still there", [ofB], ["b"], ofA, true],
  ["come to the file that they were made on", [ofNobody, ofB, ofA], ["b"], ofA, true],
  ["come, if nobody knows where they were made", [ofB, ofNobody], ["b"], ofNobody, true],
  ["are offered where their file may have been moved", [ofB], [], ofB, false],
  ["are offered where their file may have been renamed", [formerName], [], formerName, false],
  ["never come from an equal file of another name", [formerName], ["b"], ofA, true],
])("drafts %s", async (_, waiting, there, expected, isUnasked) => {
  const hasFile = async (token: string) => there.includes(token);
  // This object is the whole window that the code sees, so it brings an addEventListener that does
  // nothing.
  vi.stubGlobal("window", { quorvelDesktop: { hasFile }, addEventListener() {} });
  const storage = new DraftStorage(new MemoryDurableStore());
  for (const key of waiting) await storage.keep(key!, { name: "plan.pdf", xfdf: "<xfdf/>", at: 1, seq: 1 });
  const options = { home: "a", storage, heldKeys: () => new Set<string>() };
  const key = await draftKeyForOpening("plan.pdf", FILE, options);
  expect([key, comeBackUnasked(key, true)]).toEqual([expected, isUnasked]);
});

test.each([
  ["a file of the library", "a", ofB, ["b"], ofA],
  ["a file that was picked", "", ofB, ["b"], picked],
  ["a file of the library, if that is gone", "a", ofB, [], ofB],
  ["a file of the library, of earlier days", "a", ofNobody, [], ofNobody],
])("in a browser drafts of an equal drawing, and %s", async (_, home, waiting, there, expected) => {
  // The hook lives on a shared object that unstubAllGlobals doesn't touch, so it is taken away
  // again at the end.
  libraryHooks.hasFile = async (id) => there.includes(id);
  const storage = new DraftStorage(new MemoryDurableStore());
  await storage.keep(waiting!, { name: "plan.pdf", xfdf: "<xfdf/>", at: 1, seq: 1 });
  expect(await draftKeyForOpening("plan.pdf", FILE, { home, storage, heldKeys: () => new Set() })).toBe(expected);
  libraryHooks.hasFile = undefined;
});

test("a kept copy leads to its own drafts, and one of earlier days to those of its file", async () => {
  const [former, own] = [null, "session"].map((home) => draftKey("copied.pdf", [FILE], home));
  for (const key of [former, own])
    await draftStorage().keep(key!, { name: "copied.pdf", xfdf: "<xfdf/>", at: 1, seq: 1 });
  // Both copies have the same bytes, so only the id can tell them apart: one is made from the
  // bytes and a draft key, the other from the bytes alone and leads to the key without a home.
  for (const [id, expected] of [
    [copyIdFor(FILE, own!), own],
    [keptFileId(FILE), former],
  ]) {
    const key = await draftKeyForCopy({ id: id! }, "copied.pdf", FILE);
    expect([key, comeBackUnasked(key, false)]).toEqual([expected, true]);
  }
});

test("what was made on a file before others changed it comes to no file of the same name elsewhere", async () => {
  vi.stubGlobal("window", { quorvelDesktop: { hasFile: async () => true }, addEventListener() {} });
  // The documentId equals the first ID in the trailer of FILE, so name and ID both match, and
  // still home "a" must not get this draft.
  const former = { name: "plan.pdf", at: 5, seq: 1, xfdf: "<xfdf/>", documentId: "AB" };
  await draftStorage().keep("plan.pdf|9|former@b", former);
  const open = (file: Uint8Array, home: string) => draftKeyForOpening("plan.pdf", file, { home });
  expect(await open(FILE, "a")).toBe(ofA);
  const withoutId = new TextEncoder().encode("%PDF-1.7 %%EOF");
  // At home "b" the draft is found even for a file without an ID, so the home and name are enough
  // there.
  for (const file of [FILE, withoutId]) {
    expect(await open(file, "b")).toBe("plan.pdf|9|former@b");
  }
  expect(await open(withoutId, "")).toBe(draftKey("plan.pdf", [withoutId], ""));
});

test("pages that were changed on an equal file, which is gone, open in a tab of their own", async () => {
  vi.stubGlobal("window", { quorvelDesktop: { hasFile: async () => false }, addEventListener() {} });
  const openBytes = vi.fn(async () => null);
  setPageActions({ openBytes } as Partial<PageActions> as PageActions);
  const file = new TextEncoder().encode("%PDF-1.7 of a hall %%EOF");
  const moved = draftKey("hall.pdf", [file], "b");
  const changedPages = { file: "pages 1", pages: [0], of: null, count: 1 };
  const draft = { name: "hall.pdf", xfdf: "<xfdf/>", at: 1, seq: 1, changedPages };
  const changed = new Uint8Array([7]);
  // The draft refers to its pages only by the id "pages 1", so the bytes have to be in the store
  // under that id.
  await (await draftStorage().durable).putFile({ id: "pages 1", name: "hall.pdf", size: 1, at: 1 }, changed);
  await draftStorage().keep(moved, draft);
  const open = () => draftKeyForOpening("hall.pdf", file, { home: "a" });
  expect(await open()).toBe(draftKey("hall.pdf", [file], "a"));
  // The tab is waited for separately, as the opening may return its key before openBytes is
  // called.
  await vi.waitFor(() => expect(openBytes.mock.calls).toMatchObject([[changed, "hall.pdf", { newCopy: {} }]]));
  expect(await draftStorage().keys("hall.pdf|")).toEqual(new Set());

  // What only stands behind that file can't be opened without it.
  await draftStorage().keep(moved, { ...draft, changedPages: { ...changedPages, behind: 9 } });
  // The opening gets its own key as before, but this time the draft stays in the store under its
  // old key.
  expect(await open()).toBe(draftKey("hall.pdf", [file], "a"));
  expect(await draftStorage().keys("hall.pdf|")).toEqual(new Set([moved]));
});

test("of drafts for several versions of a file the last ones come back first", async () => {
  vi.stubGlobal("window", { quorvelDesktop: { hasFile: async () => true }, addEventListener() {} });
  const file = new TextEncoder().encode("%PDF-1.7 as another program wrote it %%EOF");
  const present = draftKey("wing.pdf", [file], "c");
  // Time and sequence get the same number, so both agree on which draft is the later one.
  const keep = (key: string, seq: number) =>
    draftStorage().keep(key, { name: "wing.pdf", xfdf: "<xfdf/>", at: seq, seq });
  const chosen = () => draftKeyForOpening("wing.pdf", file, { home: "c" });
  await keep("wing.pdf|1|left@c", 10);
  await keep("wing.pdf|2|last@c", 20);
  expect(await chosen()).toBe("wing.pdf|2|last@c");
  // An exact match of the content doesn't win by itself: 15 is older than the 20 of another
  // version, and only 30 brings the present key to the front.
  await keep(present, 15);
  expect(await chosen()).toBe("wing.pdf|2|last@c");
  await keep(present, 30);
  expect(await chosen()).toBe(present);
});
