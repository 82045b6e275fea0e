/*
 * Checks which file the holder keeps between requests, and that the queue makes only big files
 * wait.
 */
import { expect, test } from "vitest";
import type { PageEditsRequest } from "./pageEditsMessages";
import { BIG_FILE_BYTES, BigJobQueue, WorkerBytesHolder } from "./workerBytes";

const bytes = Uint8Array.of(1);
const request = (file: object) => ({ id: 1, read: "facts", ...file }) as PageEditsRequest;

test("one file is held, under its number, until it is released or another comes", () => {
  const holder = new WorkerBytesHolder();
  expect(holder.take(request({ bytes, hold: 1 }))).toBe(bytes);
  // A file sent without a number is handed back but not kept, so file 1 stays held, and releasing
  // 7 doesn't touch it.
  expect(holder.take(request({ bytes: Uint8Array.of(2) }))).toEqual(Uint8Array.of(2));
  holder.release({ release: 7 });
  expect(holder.take(request({ ref: 1 }))).toBe(bytes);
  holder.take(request({ bytes, hold: 2 }));
  expect(holder.take(request({ ref: 1 }))).toBeNull();
  holder.release({ release: 2 });
  expect(holder.take(request({ ref: 2 }))).toBeNull();
});

test("big files wait for each other, small ones for nothing", async () => {
  const queue = new BigJobQueue();
  const order: string[] = [];
  let fail = (_: Error) => {};
  const first = queue.run(BIG_FILE_BYTES + 1, () => new Promise((_, reject) => (fail = reject)));
  // Lets the first task start, so that `fail` is its `reject` by the time it is called.
  await Promise.resolve();
  const second = queue.run(BIG_FILE_BYTES + 1, async () => order.push("big"));
  // Exactly the limit still counts as small, so this finishes while the first big job is pending.
  // The second runs although the first failed.
  await queue.run(BIG_FILE_BYTES, async () => order.push("small"));
  fail(new Error("broken"));
  await expect(first).rejects.toThrow("broken");
  await second;
  expect(order).toEqual(["small", "big"]);
});
