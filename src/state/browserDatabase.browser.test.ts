import { expect, test, vi } from "vitest";
import { BrowserDatabase, EntryStore } from "./browserDatabase";

test("changes that belong together are kept all or not at all", async () => {
  const store = new EntryStore<{ readonly id: string; readonly value?: unknown }>("test-entries", "entries", "id");
  await store.put({ id: "there" });
  const unstorable = { id: "c", value: () => {} };
  await expect(store.change([{ id: "a" }, { id: "b" }, unstorable], ["there"])).rejects.toThrow();
  expect(await store.all()).toEqual([{ id: "there" }]);
  await store.change([{ id: "a" }, { id: "b" }], ["there"]);
  expect(await store.all()).toEqual([{ id: "a" }, { id: "b" }]);
});

test("files that a browser which is just ending still holds are tried again", async () => {
  let tries = 0;
  const held = {
    open(...request: Parameters<IDBFactory["open"]>) {
      if (++tries > 2) return indexedDB.open(...request);
      const error = new DOMException("Internal error opening backing store for indexedDB.open.", "UnknownError");
      const failed = { error, onerror: () => {} };
      queueMicrotask(() => failed.onerror());
      return failed;
    },
  } as unknown as IDBFactory;
  const database = new BrowserDatabase("test-held", ({ result }) => void result.createObjectStore("entries"), held);
  expect(await database.ask("entries", "readonly", (store) => store.count())).toBe(0);
  expect(tries).toBe(3);

  // The next time is no part of the same hold.
  database.opened!.onclose!(new Event("close"));
  tries = 0;
  const now = performance.now() + 60_000;
  vi.spyOn(performance, "now").mockReturnValue(now);
  expect(await database.ask("entries", "readonly", (store) => store.count())).toBe(0);

  // Held for longer, it is told in words, and as what it is.
  database.opened!.onclose!(new Event("close"));
  tries = Number.NEGATIVE_INFINITY;
  vi.mocked(performance.now).mockReturnValueOnce(now - 60_000);
  const failure = { name: "UnknownError", message: "the browser can't open its own storage" };
  await expect(database.open()).rejects.toMatchObject(failure);
  tries = 2;
  await expect(database.open()).rejects.toMatchObject(failure); // whoever asks right after that is told at once

  // The next visit doesn't wait as long for what nobody holds, unless it could be opened in between.
  const triesOf = async (isHeldFor: number) => {
    const next = new BrowserDatabase("test-held", () => {}, held);
    tries = Number.NEGATIVE_INFINITY;
    vi.mocked(performance.now).mockReturnValueOnce(now - isHeldFor);
    setTimeout(() => {
      tries = 2;
    }, 100);
    return next.open().then(
      () => "opened",
      () => "given up",
    );
  };
  expect([await triesOf(5000), await triesOf(1000), await triesOf(5000)]).toEqual(["given up", "opened", "opened"]);

  vi.mocked(performance.now).mockReturnValue(now + 60_000);
  await database.open(); // by now it is tried again
  vi.restoreAllMocks();
});
