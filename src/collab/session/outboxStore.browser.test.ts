import { expect, test } from "vitest";
import { Outbox, OutboxStore } from "./outbox";

test("the browser's database keeps changes from visit to visit", async () => {
  indexedDB.deleteDatabase("quorvel-outbox");
  const op = { type: "status", docId: "d", id: "m", model: "Review", value: "Accepted" } as const;
  const before = new Outbox(new OutboxStore());
  expect(await before.add("s", { rid: "a", op, next: null })).toBe(true);
  expect(await before.add("s", { rid: "b", op, next: null })).toBe(true);
  await before.done("a");
  const after = new Outbox(new OutboxStore());
  expect(await after.pending("s")).toMatchObject([{ rid: "b", op, next: null }]);
  expect([after.count, after.bytes]).toEqual([1, JSON.stringify(op).length]);
});
