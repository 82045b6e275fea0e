/*
 * Saves and loads through the browser's database: paths with one top folder share a catalogue, the
 * later save replaces the earlier, and another folder has none.
 */
import { expect, test } from "vitest";
import { catalogueStore } from "./catalogueStore";

test("the browser keeps a catalogue for each folder", async () => {
  const storeOf = (path: string) => catalogueStore([{ path, file: new File([], "plan.pdf") }])!;
  await storeOf("school/plan.pdf").save("rooms");
  await storeOf("school/plan.pdf").save("rooms and doors");
  expect(await storeOf("school/other.pdf").load()).toBe("rooms and doors");
  expect(await storeOf("bridge/plan.pdf").load()).toBeNull();
});
