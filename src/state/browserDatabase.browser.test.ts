import { expect, test } from "vitest";
import { EntryStore } from "./browserDatabase";

test("changes that belong together are kept all or not at all", async () => {
  const store = new EntryStore<{ readonly id: string; readonly value?: unknown }>("test-entries", "entries", "id");
  await store.put({ id: "there" });
  const unstorable = { id: "c", value: () => {} };
  await expect(store.change([{ id: "a" }, { id: "b" }, unstorable], ["there"])).rejects.toThrow();
  expect(await store.all()).toEqual([{ id: "there" }]);
  await store.change([{ id: "a" }, { id: "b" }], ["there"]);
  expect(await store.all()).toEqual([{ id: "a" }, { id: "b" }]);
});
