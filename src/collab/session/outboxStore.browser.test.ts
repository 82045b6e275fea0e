import { expect, test } from "vitest";
import { beginVisit, Outbox } from "./outbox";

test("the browser's database keeps changes from visit to visit", async () => {
  indexedDB.deleteDatabase("quorvel-outbox");
  const op = { type: "status", docId: "d", id: "m", model: "Review", value: "Accepted" } as const;
  const before = new Outbox();
  expect(await before.add("s", "ann", { rid: "a", op, next: null })).toBe(true);
  expect(await before.add("s", "ann", { rid: "b", op, next: null })).toBe(true);
  await before.done("a");
  const after = new Outbox();
  expect(await after.pending("s", "ann")).toMatchObject([{ rid: "b", op, next: null }]);
  expect([after.count, after.bytes]).toEqual([1, JSON.stringify(op).length]);
});

test("what a visit in another window will send itself is not left to others", async () => {
  indexedDB.deleteDatabase("quorvel-outbox");
  const op = { type: "delete", docId: "d", id: "m", baseRev: 1 } as const;
  const outbox = new Outbox();
  const end = beginVisit("aaaaaa");
  await outbox.add("s", "ann", { rid: "aaaaaa-1", op, next: null });
  await outbox.add("s", "ann", { rid: "bbbbbb-1", op, next: null });
  expect((await outbox.pending("s", "ann")).map(({ rid }) => rid)).toEqual(["bbbbbb-1"]);
  end();
  await expect.poll(async () => (await outbox.left("ann")).get("s")).toBe(2);
});
