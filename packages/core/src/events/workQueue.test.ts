/*
 * Queues a slow job that fails and a quick one behind it, and reads their order from one shared
 * array.
 */
import { expect, test } from "vitest";
import { WorkQueue } from "./workQueue";

test("work is done in order, also after a failure, which only its caller hears of", async () => {
  const { run } = new WorkQueue();
  const told: string[] = [];
  const slow = run(async () => {
    await new Promise((done) => setTimeout(done, 5));
    told.push("slow");
    throw new Error("torn");
  });
  const quick = run(() => told.push("quick"));
  await expect(slow).rejects.toThrow("torn");
  // `push` gives the new length, so 2 means that "slow" was there first.
  expect([await quick, told]).toEqual([2, ["slow", "quick"]]);
});
