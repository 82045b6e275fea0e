/*
 * Exercises IndexedDbBackend on the global `indexedDB`, under one database name that the tests
 * share. Each call of `backend` opens a connection of its own, so two backends behave like two
 * windows on the same data. The connections are gathered in `open`, and after each test they are
 * closed before the database is deleted, so the next test starts from an empty one.
 */
import { afterEach, expect, test } from "vitest";
import { IndexedDbBackend } from "./indexedDbBackend";
import type { LibraryItem } from "./libraryItems";

const NAME = "test-library";
const open: IDBDatabase[] = [];

afterEach(async () => {
  // A deletion waits for connections that are still open, so they are closed first. `splice(0)`
  // also empties the list for the next test.
  for (const database of open.splice(0)) database.close();
  await new Promise((done) => {
    indexedDB.deleteDatabase(NAME).onsuccess = done;
  });
});

async function backend(): Promise<IndexedDbBackend> {
  const made = new IndexedDbBackend(indexedDB, NAME);
  open.push(await made.open());
  return made;
}

const TIMES = { created: "2026-01-01", modified: "2026-01-01", opened: null };
const item = (id: string, more: object = {}): LibraryItem => ({
  ...{ id, kind: "file", name: `${id}.pdf`, parentId: null, space: "personal", size: 1, mime: "application/pdf" },
  ...TIMES,
  ...more,
});

test("items, bytes and values are there for the next window", async () => {
  const first = await backend();
  await first.putItem(item("a"));
  await first.putItem(item("b", { space: "p" }));
  // The view covers only the last two of three bytes. Reading must give 2 and 3, not the whole
  // buffer behind them.
  await first.writeBlob("a", new Uint8Array([1, 2, 3]).subarray(1));
  await first.setKv("accounts", [1]);
  const next = await backend();
  expect(await next.listSpace("p")).toEqual([item("b", { space: "p" })]);
  expect([await next.readBlob("a"), await next.getKv("accounts")]).toEqual([new Uint8Array([2, 3]), [1]]);
  await next.deleteItems(["a", "gone"]);
  await next.deleteBlobs(["a"]);
  await next.setKv("accounts", null);
  expect([await first.getItem("a"), await first.readBlob("a"), await first.getKv("accounts")]).toEqual([
    null,
    null,
    null,
  ]);
});

test("two windows change one value, and neither change is lost", async () => {
  const windows = await Promise.all([backend(), backend()]);
  // A missing value arrives as null, and `Number(null)` is 0, so twenty changes in a row end at
  // 20.
  const add = (value: unknown) => Number(value) + 1;
  await Promise.all(Array.from({ length: 20 }, (_, index) => windows[index % 2]!.changeKv("count", add)));
  expect(await windows[0]!.getKv("count")).toBe(20);
  const refuse = () => Promise.resolve().then(() => windows[0]!.changeKv("count", () => expect.fail("checked out")));
  await expect(refuse()).rejects.toThrow("checked out");
  expect(await windows[1]!.getKv("count")).toBe(20);
});

test("what a newer version has stored is read as far as it can be, and kept", async () => {
  await new Promise<void>((done) => {
    // Version 7 has a store, a field and a kind of item that the backend doesn't know.
    const request = indexedDB.open(NAME, 7);
    request.onupgradeneeded = () => {
      const { result } = request;
      result.createObjectStore("items", { keyPath: "id" }).createIndex("space", "space");
      for (const name of ["blobs", "kv", "links"]) result.createObjectStore(name);
      request.transaction!.objectStore("items").put({ ...item("a"), colour: "red" });
      request.transaction!.objectStore("items").put({ ...item("b"), kind: "link" });
    };
    request.onsuccess = () => {
      request.result.close();
      done();
    };
  });
  const old = await backend();
  const [known, ...others] = await old.listSpace("personal");
  expect([known!.id, others]).toEqual(["a", []]);
  // The item still carries `colour` from the listing. A put replaces the whole record, so a field
  // dropped on the way would be lost.
  await old.putItem({ ...known!, name: "new.pdf" });
  expect(await old.getItem("a")).toMatchObject({ name: "new.pdf", colour: "red" });
});

test("a window with a newer version doesn't have to wait, and a browser without a database says so", async () => {
  await (await backend()).putItem(item("a"));
  await new Promise<void>((done, fail) => {
    const request = indexedDB.open(NAME, 2);
    // This fires when another connection stays open after being told of the version change, so the
    // backend's must give way by itself.
    request.onblocked = () => fail(new Error("blocked"));
    request.onsuccess = () => {
      request.result.close();
      done();
    };
  });
  expect(await (await backend()).listAll()).toHaveLength(1);
  await expect(new IndexedDbBackend(null as never).open()).rejects.toThrow("This browser has no local database.");
});
