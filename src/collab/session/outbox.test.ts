/*
 * Checks order, ownership, limits and failures of the Outbox against a storage in memory. Many
 * calls are made without waiting for the one before, as the Outbox queues them itself. A second
 * Outbox on the same storage plays a later visit, which has to rebuild its counts from the stored
 * entries.
 */
import { expect, test } from "vitest";
import { Outbox } from "./outbox";
import { memoryStorage } from "./testPerson";

const change = (rid: string, payload = "") => ({
  rid,
  op: { type: "put", docId: "d", id: rid, page: 1, parentId: null, payload, baseRev: 0 } as const,
  next: null,
});

test("changes of one session come back in their order, with what they became meanwhile", async () => {
  const storage = memoryStorage();
  const first = new Outbox(storage);
  const next = { type: "delete", docId: "d", id: "a", baseRev: 0 } as const;
  // The last call replaces the first change but keeps its place in the order, so "a" still comes
  // before "b" below, now with its follow-up.
  await Promise.all([
    first.add("s", "ann", change("a")),
    first.add("s", "ann", change("b")),
    first.add("other", "ann", change("c")),
    first.add("s", "bob", change("d")),
    first.add("s", "ann", { ...change("a"), next }),
  ]);
  // Without a number for its order, this entry is neither counted nor given back, yet it stays in
  // the storage.
  storage.entries.set("torn", { rid: "torn" });
  const old = { ...change("old"), seq: 1, sessionId: "s" }; // from before persons were noted
  storage.entries.set("old", old);
  const later = new Outbox(storage);
  expect((await later.pending("s", "ann")).map((kept) => [kept.rid, kept.next])).toEqual([
    ["a", next],
    ["b", null],
  ]);
  expect((await later.pending("s", "bob")).map(({ rid }) => rid)).toEqual(["d"]); // never sent in Ann's name
  expect((await later.pending("s", null)).map(({ rid }) => rid)).toEqual(["old"]);
  expect(await later.left("ann")).toEqual(
    new Map([
      ["s", 2],
      ["other", 1],
    ]),
  );
  await later.done("a"); // sent in the earlier visit, answered in this one
  expect([[...storage.entries.keys()], later.count]).toEqual([["b", "c", "d", "torn", "old"], 4]);
  // The old entry has no size noted and counts as 0 bytes. The first Outbox still counts "a",
  // since only the later one was told that it is done.
  expect(later.bytes).toBe(first.bytes - JSON.stringify(change("a").op).length - JSON.stringify(next).length);
});

test("there is room for 2000 changes and 4 MiB", async () => {
  const many = new Outbox(memoryStorage());
  const added = await Promise.all(
    Array.from({ length: 2001 }, (_, index) => many.add("s", "ann", change(String(index)))),
  );
  expect([added.lastIndexOf(true), added.indexOf(false)]).toEqual([1999, 2000]);
  // At the limit, a change of a request that is already kept still fits, because the count doesn't
  // grow.
  expect(await many.add("s", "ann", change("7", "changed"))).toBe(true);

  const big = new Outbox(memoryStorage());
  // Each op adds 85 characters around its payload, so two take 4,194,074 of 4,194,304 bytes. The
  // 230 left are too few for the third with its 485.
  const half = "x".repeat(2 * 1024 * 1024 - 200);
  const answers = [await big.add("s", "ann", change("a", half)), await big.add("s", "ann", change("b", half))];
  expect([...answers, await big.add("s", "ann", change("c", "y".repeat(400)))]).toEqual([true, true, false]);
  await big.done("a");
  expect(await big.add("s", "ann", change("c", half))).toBe(true);
});

test("a failure stops neither the session nor what comes after", async () => {
  const storage = memoryStorage();
  const outbox = new Outbox({
    ...storage,
    all: () => Promise.reject(new Error("blocked")),
    put: (entry) => (entry.rid === "a" ? Promise.reject(new Error("full")) : storage.put(entry)),
  });
  // Loading has failed by then, and so does the first write; only what was really stored is
  // counted.
  const [failed, kept] = [outbox.add("s", "ann", change("a")), outbox.add("s", "ann", change("b"))];
  await expect(failed).rejects.toThrow("full");
  expect([await kept, outbox.count]).toEqual([true, 1]);
});
