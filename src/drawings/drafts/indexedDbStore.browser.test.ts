/*
 * Runs IndexedDbStore against the browser's real IndexedDB, with a random database name for each
 * test so that they don't meet. A second store on the same name plays the page that is opened
 * later and sees what reached the database. Where the number of transactions matters, a spy counts
 * them: changes that follow closely share one, until it is full or the page is hidden. An iframe
 * that is removed plays a page that closes.
 */
import { askOnce } from "@quorvel/core/events/workerReply";
import { expect, test, vi } from "vitest";
import { IndexedDbStore } from "./indexedDbStore";

test("drafts, journals and copies are there again after the page is gone", async () => {
  const name = `test-${Math.random()}`;
  const store = new IndexedDbStore(indexedDB, name);
  const change = (seq: number) => ({ seq, id: `m${seq}`, xfdf: null });
  // Written out of order, and 100 would sort before 43 as plain text, but the keys pad the numbers
  // with zeros to 16 digits. The draft with seq 42 then removes 41 and 42 and leaves 43 and 100.
  await store.appendJournal("plan|1|a", [change(41), change(100), change(42), change(43)]);
  // This key begins like the other one and has a journal but no draft. It must still be listed,
  // and must outlive the drop of its neighbour.
  await store.appendJournal("plan|1|a-2", [change(1)]);
  await store.putDraft("plan|1|a", { name: "plan.pdf", xfdf: "<xfdf/>", at: 1, seq: 42 });
  await store.putFile({ id: "copy", name: "plan.pdf", size: 3, at: 1 }, new Uint8Array([1, 2, 3]));

  const later = new IndexedDbStore(indexedDB, name);
  expect((await later.readJournal("plan|1|a")).map(({ seq }) => seq)).toEqual([43, 100]);
  expect(await later.getDraft("plan|1|a")).toMatchObject({ seq: 42 });
  expect([...(await later.keysWithDrafts("plan|"))].sort()).toEqual(["plan|1|a", "plan|1|a-2"]);
  expect((await later.getFile("copy"))?.bytes).toEqual(new Uint8Array([1, 2, 3]));
  expect(await later.listFiles()).toHaveLength(1);

  await later.dropDraft("plan|1|a");
  await later.deleteFile("copy");
  expect([await store.getDraft("plan|1|a"), await store.readJournal("plan|1|a")]).toEqual([null, []]);
  expect([await store.getFile("copy"), (await store.readJournal("plan|1|a-2")).length]).toEqual([null, 1]);
});

test("a copy that was being written when the browser closed its database is written again", async () => {
  const store = new IndexedDbStore(indexedDB, `test-${Math.random()}`);
  const database = await store.open();
  const files = { put: vi.fn() };
  const unending = { objectStore: () => files, commit() {} } as unknown as IDBTransaction; // as Chromium leaves it
  vi.spyOn(database, "transaction").mockReturnValueOnce(unending);
  const written = store.putFile({ id: "copy", name: "plan.pdf", size: 1, at: 1 }, new Uint8Array([7]));
  // putFile makes a blob before it writes, so the event has to wait until the put is under way.
  // The mocked transaction never completes: without the event, the promise would stay open.
  await vi.waitFor(() => expect(files.put).toHaveBeenCalled());
  database.dispatchEvent(new Event("close"));
  await written;
  expect((await store.getFile("copy"))?.bytes).toEqual(new Uint8Array([7]));
});

test("big drafts and thousands of changes at once are read again", async () => {
  const name = `test-${Math.random()}`;
  const store = new IndexedDbStore(indexedDB, name);
  const xfdf = "x".repeat(500_000);
  await store.putDraft("plan|1|a", { name: "plan.pdf", xfdf, at: 1, seq: 1 });
  const removed = Array.from({ length: 50 }, (_, at) => `${"m".repeat(700)}${at}`);
  const changes = Array.from({ length: 400 }, (_, at) => ({ seq: at + 2, markups: [], removed }));
  await store.appendJournal("plan|1|a", changes);

  const later = new IndexedDbStore(indexedDB, name);
  expect((await later.getDraft("plan|1|a"))?.xfdf).toHaveLength(500_000);
  expect(await later.readJournal("plan|1|a")).toHaveLength(400);
});

// A busy browser may drop what is just beginning when the frame goes at once. A page has a moment longer, and keeps its last
// changes elsewhere, too.
test("a page that closes while thousands of changes go over, in several batches, keeps them all", {
  retry: 3,
}, async () => {
  const name = `test-${Math.random()}`;
  const page = document.body.appendChild(document.createElement("iframe"));
  // The store writes through the iframe's IndexedDB, so its connection goes with the frame, while
  // the other store stays to read. It listens on this page's document, though, which is why hide
  // sends the event there.
  const store = new IndexedDbStore(page.contentWindow!.indexedDB, name);
  const later = new IndexedDbStore(indexedDB, name);
  const removed = Array.from({ length: 50 }, (_, at) => `${"m".repeat(700)}${at}`);
  const changes = (first: number) =>
    Array.from({ length: 400 }, (_, at) => ({ seq: first + at, markups: [], removed }));
  const hide = () => {
    vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
    document.dispatchEvent(new Event("visibilitychange"));
    vi.restoreAllMocks();
  };
  const written = store.appendJournal("a", changes(1));
  const dropped = store.dropDraft("a"); // its changes don't come back
  const afterwards = store.appendJournal("a", [{ seq: 999, id: "new", xfdf: null }]);
  hide();
  await Promise.all([written, dropped, afterwards]);
  expect((await later.readJournal("a")).map(({ seq }) => seq)).toEqual([999]);
  await later.dropDraft("a");

  const { IDBDatabase } = page.contentWindow as unknown as typeof globalThis;
  const transactions = vi.spyOn(IDBDatabase.prototype, "transaction");
  // The first 400 changes don't get over in one slice, so the rest join them, those of another key
  // as well: 800, 1200, then 1201 entries, with room to join as long as there are fewer than 400 +
  // 1000.
  for (const first of [1, 401]) void store.appendJournal("a", changes(first));
  void store.appendJournal("b", changes(801));
  void store.appendJournal("b", [{ seq: 1201, id: "small", xfdf: null }]);
  expect(transactions).toHaveBeenCalledTimes(1);
  // Hiding aborts the running transaction and puts all 1201 entries into a single new one within
  // the event itself, before the frame is removed.
  hide();
  expect(transactions).toHaveBeenCalledTimes(2); // browsers drop what waits behind it
  page.remove();
  const lengths = () => Promise.all(["a", "b"].map(async (key) => (await later.readJournal(key)).length));
  await expect.poll(lengths).toEqual([800, 401]); // the browser may still be at it
});

test("while changes follow without a pause, those before them are kept", async () => {
  const store = new IndexedDbStore(indexedDB, `test-${Math.random()}`);
  await store.open();
  const transactions = vi.spyOn(IDBDatabase.prototype, "transaction");
  const removed = Array.from({ length: 50 }, (_, at) => `${"m".repeat(700)}${at}`);
  const change = (first: number) =>
    store.appendJournal(
      "a",
      Array.from({ length: 400 }, (_, at) => ({ seq: first + at, markups: [], removed })),
    );
  // The first crossing is full at 400 + 1000 = 1400. It has 400, 800 and 1200 entries when the
  // next three calls join, and 1600 when the fifth comes, which therefore starts a second
  // transaction.
  const written = [1, 401, 801, 1201, 1601].map(change);
  expect(transactions).toHaveBeenCalledTimes(2);
  vi.restoreAllMocks();
  await Promise.all(written);
  expect(await store.readJournal("a")).toHaveLength(2000);
});

test("reading copies makes no empty database where the browser has just deleted it", async () => {
  const name = `test-${Math.random()}`;
  const worker = new Worker(new URL("./copyReader.ts", import.meta.url), { type: "module" });
  // Opening a name that doesn't exist creates a database, so the reader has to answer with an
  // error and leave none behind.
  expect(await askOnce(worker, { name, id: null })).toHaveProperty("error");
  expect((await indexedDB.databases()).map((database) => database.name)).not.toContain(name);
});
