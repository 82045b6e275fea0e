/*
 * Checks how work on a drawing is kept in the browser and found again, from the key of a file to
 * drafts, copies and data that moves with its pages. No real database takes part: storageOf and
 * MemoryDurableStore hold all in memory, and spies make putFile or putDraft reject to play a full
 * or failing disk. The spies on putFile come after the copies that have to be there. The last test
 * joins both kinds of storage in DraftStorage and tells which failures reach the caller.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { makeJsonElement } from "@quorvel/core/guardedXml";
import { linkFromXfdf, linkToXfdf } from "@quorvel/core/links/linkRecord";
import { expect, test, vi } from "vitest";
import { draftKey, endsOfFile, keptFileId } from "./draftKeys";
import type { DraftRecord } from "./draftRecords";
import { DraftStorage, NO_DATABASE } from "./draftStorage";
import { readKeptWork } from "./draftTexts";
import { keepDrawingCopy } from "./keptFiles";
import { draftNames, localDraftKeys, readLocalDraft, removeLocalDraft, writeLocalDraft } from "./localDrafts";
import { MemoryDurableStore } from "./memoryStore";
import { besideOnNewSheets, markupOnNewSheets, mergedBeside, movedBeside, type SheetWays } from "./pageWays";

const encode = (text: string) => new TextEncoder().encode(text);
const draft = (name: string, xfdf = "<xfdf/>"): DraftRecord => ({ name, xfdf, at: 1 });

/** A storage that holds so many characters. */
function storageOf(room = Number.POSITIVE_INFINITY) {
  const items = new Map<string, string>();
  return {
    items,
    getItem: (key: string) => items.get(key) ?? null,
    removeItem: (key: string) => void items.delete(key),
    setItem(key: string, value: string) {
      // The old value under the same key doesn't count, since the new one takes its place. A
      // refused write throws before anything changes.
      const others = [...items].filter(([other]) => other !== key);
      if (others.reduce((sum, [, text]) => sum + text.length, value.length) > room) throw new Error("full");
      items.set(key, value);
    },
  };
}

test("a file is known by its name and both ends, up to its last end mark", async () => {
  const file = encode(`%PDF-1.7${" ".repeat(9000)}%%EOF`);
  const key = draftKey("plan.pdf", [file]);
  expect(key).toMatch(/^plan\.pdf\|9013\|[\da-z]+$/);
  // How the bytes are cut into parts must not matter. This cut at 4000 falls inside the first 4096
  // bytes, so that end comes from both parts.
  expect(draftKey("plan.pdf", [file.subarray(0, 4000), file.subarray(4000)])).toBe(key);
  expect(draftKey("plan.pdf", [file, encode("\n9 0 obj <</Broken")])).toBe(key);
  // The first end reaches from 0 to 4095, the last one from 9012 - 4095 = 4917 to 9012. A change
  // at the edge of either has to give another key, as one at the very start does.
  for (const at of [0, 4095, 9012 - 4095]) {
    const other = file.slice();
    other[at] = 1;
    expect(draftKey("plan.pdf", [other])).not.toBe(key);
  }
  expect(draftKey("x".repeat(200), [file])).toMatch(/^x{120}\|/);

  // The same for one that is only read by ranges, before and after a save adds to it.
  const [update, broken] = [encode("9 0 obj 1 endobj %%EOF\n"), encode("9 0 obj <</Broken")];
  const endOf = async (parts: Uint8Array[], size?: number) => endsOfFile(new Blob(parts as BlobPart[]), size);
  expect(draftKey("plan.pdf", await endOf([file]))).toBe(key);
  expect(draftKey("plan.pdf", await endOf([file, broken]))).toBe(key);
  const saved = draftKey("plan.pdf", [file, update]);
  expect(draftKey("plan.pdf", await endOf([file, update]))).toBe(saved);
  // The size ends the old file at 9013, so the broken rest doesn't count. With the update put
  // behind these ends, the key is the same as that of the whole saved file.
  expect(draftKey("plan.pdf", [...(await endOf([file, broken], file.length)), update])).toBe(saved);
  expect(keptFileId(encode("abc"))).toBe("3-7aigaz-3772q3"); // copies of earlier days have to be found
});

test("local storage keeps the last 12 drafts, and makes room for the newest", () => {
  const storage = storageOf();
  for (let n = 1; n <= 13; n++) expect(writeLocalDraft(storage, `plan${n}|1|a`, draft(`plan${n}`))).toBeNull();
  expect(localDraftKeys(storage)).toHaveLength(12);
  expect([localDraftKeys(storage)[0], readLocalDraft(storage, "plan1|1|a")]).toEqual(["plan13|1|a", null]);
  removeLocalDraft(storage, "plan13|1|a");
  expect(draftNames(storage)).not.toContain("plan13");
  expect(draftNames(storage)).toContain("plan12");

  // Two drafts of a bit more than 1000 characters fit into 2500, three don't, so writing c costs
  // the oldest, a.
  const small = storageOf(2500);
  for (const key of ["a", "b", "c"]) expect(writeLocalDraft(small, key, draft(key, "x".repeat(1000)))).toBeNull();
  expect(localDraftKeys(small)).toEqual(["c", "b"]);
  // This one wouldn't fit into an empty storage either. A write that fails anyway must not cost
  // the older drafts, so c and b are still there.
  expect(writeLocalDraft(small, "d", draft("d", "x".repeat(2600)))).toBe("browser storage is full or blocked");
  expect([localDraftKeys(small), readLocalDraft(small, "b")?.name]).toEqual([["c", "b"], "b"]);
  expect(writeLocalDraft(storage, "e", draft("e", "x".repeat(3_000_001)))).toMatch(/^too many markups/);
  expect(writeLocalDraft(null, "e", draft("e"))).toBe("this browser does not allow saving");
  storage.items.set("quorvel-markup.draft.f", '{"name":"f","at":"now"}');
  expect(readLocalDraft(storage, "f")).toBeNull();
});

test("a copy of a drawing takes the place of the oldest, and of none when it doesn't fit anyway", async () => {
  const keep = async (size: number, quota?: number, fails = 0) => {
    const store = new MemoryDurableStore();
    // Put out of order, so that old1 is the oldest by its time and not by its place. The spy
    // follows after these, so that the failures hit the new copy alone.
    for (const at of [3, 1, 2]) await store.putFile({ id: `old${at}`, name: "", size: 10, at }, new Uint8Array(10));
    const put = vi.spyOn(store, "putFile");
    for (let n = 0; n < fails; n++) put.mockRejectedValueOnce(new Error("no room"));
    const estimate = quota === undefined ? undefined : { quota, usage: 0 };
    const { dropped, ...answer } = await keepDrawingCopy(store, "new", "plan.pdf", new Uint8Array(size), { estimate });
    const left = (await store.listFiles()).map(({ id }) => id).sort();
    expect(left).toEqual(
      ["new", "old1", "old2", "old3"].filter((id) => (id === "new" ? answer.kept : !dropped.includes(id))),
    );
    return [answer.kept || answer.reason, ...dropped];
  };
  expect(await keep(10)).toEqual([true, "old1"]);
  expect(await keep(10, 15)).toEqual([true, "old1", "old2"]);
  // The 15 free bytes and the 30 of the three old copies make 45, too few for 50, so none is
  // dropped in vain.
  expect(await keep(50, 15)).toEqual(["full"]);
  expect(await keep(10, 100, 1)).toEqual([true, "old1"]);
  expect(await keep(10, 100, 2)).toEqual([true, "old1", "old2"]);
  // After a third refusal it gives up: old1 and old2 are gone by then, but old3 stays.
  expect(await keep(10, 100, 3)).toEqual(["full", "old1", "old2"]);
  expect(await keep(32, 15, 1)).toEqual([true, "old1", "old2"]); // the browser told that it takes their room, too
  expect(await keep(50, 10_000, 1)).toEqual(["full"]); // browsers tell of room that isn't there
  expect(await keep(128 * 1024 * 1024)).toEqual(["lazy"]);
});

test("a copy that is there already needs no room", async () => {
  const store = new MemoryDurableStore();
  const keep = () => keepDrawingCopy(store, "plan", "plan.pdf", new Uint8Array(9));
  await keep();
  vi.spyOn(store, "putFile").mockRejectedValue(new Error("full"));
  expect(await keep()).toEqual({ kept: true, dropped: [] });
});

test("a draft and the changes after it together tell what there was", () => {
  const markup = (id: string, contents: string) =>
    createAnnotation(
      "square",
      { page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0, contents },
      { idGenerator: () => id },
    );
  const xfdf = (...markups: ReturnType<typeof markup>[]) => writeXfdf(markups);
  vi.spyOn(console, "warn").mockImplementationOnce(() => {});
  // The draft covers all up to seq 10, so entry 9 must not bring back its older text. Entry 11
  // puts x back and so takes it out of gone. Entry 12 can't be read, which must not stop those
  // after it. Entry 13 has no xfdf, which removes b.
  const work = readKeptWork({
    draft: {
      name: "plan.pdf",
      at: 7,
      seq: 10,
      gone: ["x"],
      modified: { a: 1700 },
      xfdf: xfdf(markup("a", "1"), markup("b", "1")),
    },
    journal: [
      { seq: 9, id: "a", xfdf: xfdf(markup("a", "before the draft")) },
      { seq: 11, id: "x", xfdf: xfdf(markup("x", "undone")), modified: 2300 },
      { seq: 12, id: "torn", xfdf: "<xfdf" },
      { seq: 13, id: "b", xfdf: null },
    ],
  });
  expect(Array.from(work!.markups.values(), ({ id, contents }) => `${id}=${contents}`)).toEqual(["a=1", "x=undone"]);
  expect([...work!.gone]).toEqual(["b"]);
  expect(Array.from(work!.markups.values(), ({ modifiedAt }) => modifiedAt)).toEqual([1700, 2300]);
  expect(work).toMatchObject({ at: 13, lastSeq: 13 });
  expect(readKeptWork({ draft: null, journal: [] })).toBeNull();
});

test("scales and matchlines go with their pages", () => {
  const scales = (...pages: number[]) =>
    makeJsonElement(
      "quorvel-page-scales",
      pages.map((page) => ({ page })),
    );
  // The elements count pages from 1, this function from 0, and -1 tells that a page is gone. So
  // page 1 comes in as 0 and ends up as page 2, while page 3 comes in as 2 and goes, along with
  // the matchline that leads to it.
  const toNext = (page: number) => (page === 2 ? -1 : page + 1);
  expect(
    movedBeside(
      [
        scales(1, 3),
        makeJsonElement("quorvel-matchlines", [
          { from: 1, to: 2 },
          { from: 2, to: 3 },
        ]),
      ],
      toNext,
    ),
  ).toEqual([scales(2), makeJsonElement("quorvel-matchlines", [{ from: 2, to: 3 }])]);
  // Here, too, the function counts from 0: page 2 keeps its scale from the first list, page 1
  // loses its own, and the second list's scale goes in front.
  const merged = mergedBeside([scales(1, 2)], [scales(3)], (page) => page === 1);
  expect(merged).toEqual([scales(3, 2)]);
});

test("a matchline stays where it shows when a sheet that is stored turned takes the place of one", () => {
  const at = (x: number, y: number) => ({ x, y });
  const join = (toLine: unknown) =>
    makeJsonElement("quorvel-matchlines", [{ id: "j", from: 1, to: 2, fromLine: [at(10, 0), at(10, 80)], toLine }]);
  // The six numbers take (x, y) to (100 - y, x), so (30, 80) becomes (20, 30). The map counts
  // sheets from 0: its 1 is the matchline's page 2, so toLine turns, while fromLine on page 1
  // stays.
  const turned = new Map([[1, { way: [0, 1, -1, 0, 100, 0], print: 1 }]]) as SheetWays;
  const moved = besideOnNewSheets([join([at(30, 0), at(30, 80)])], turned);
  expect(moved).toEqual([join([at(100, 30), at(20, 30)])]);
});

test("a link leads to the same place of a sheet that is stored turned in place of another", () => {
  const to = (x: number, y: number) => ({ kind: "page", page: 1, at: { x, y, zoom: null } }) as const;
  const link = { id: "a", page: 0, rect: { x1: 0, y1: 0, x2: 9, y2: 9 }, source: "markup" } as const;
  const element = linkToXfdf({ ...link, target: to(30, 80) });
  const turned = new Map([[1, { way: [0, 1, -1, 0, 100, 0], print: 1 }]]) as SheetWays;
  const moved = markupOnNewSheets(createAnnotation("unknown", { page: 0, element }), turned);
  expect(moved.type === "unknown" && linkFromXfdf(moved.element)?.target).toEqual(to(20, 30));
});

test("a full disk is told, although the local storage would take the draft, which serves without a database", async () => {
  const durable = new MemoryDurableStore();
  const storage = new DraftStorage(durable, storageOf() as unknown as Storage);
  const put = vi.spyOn(durable, "putDraft");
  // Both errors carry the same message, so a full disk has to be known by more than one error
  // name. The draft must not slip into the local storage then, as the read after the loop shows.
  for (const name of ["QuotaExceededError", "DataError"]) {
    put.mockRejectedValue(new DOMException("Encountered disk full while committing transaction.", name));
    await expect(storage.keep("a", draft("a"))).rejects.toThrow("the disk is full, or can't be written to");
  }
  expect((await storage.read("a")).draft).toBeNull();
  put.mockRejectedValue(new DOMException("Internal error opening backing store.", "UnknownError"));
  await expect(storage.keep("held", draft("held"))).rejects.toThrow("can't be written to");
  expect((await storage.read("held")).draft?.name).toBe("held");
  // A closing connection is no failure for the caller: keep resolves, and the draft is read again
  // although putDraft has refused it.
  put.mockRejectedValue(new DOMException("The database connection is closing.", "InvalidStateError"));
  await storage.keep("a", draft("a"));
  expect((await storage.read("a")).draft?.name).toBe("a");

  const inPrivate = new DraftStorage(NO_DATABASE, storageOf() as unknown as Storage);
  await expect(inPrivate.appendJournal("a", [])).rejects.toThrow(); // so the whole draft is written at once
  const typed = { page: 0, text: "half a sent" } as unknown as DraftRecord["typed"];
  const whole: DraftRecord = { ...draft("a"), typed, unredacted: ["m"], gone: ["x"], modified: { m: 1700 } };
  await inPrivate.keep("a", whole);
  expect((await inPrivate.read("a")).draft).toEqual(whole);
  // With no storage passed either, keep has to reject, or the caller would take the draft for
  // kept.
  await expect(new DraftStorage(NO_DATABASE).keep("a", draft("a"))).rejects.toThrow("does not allow saving");
});
