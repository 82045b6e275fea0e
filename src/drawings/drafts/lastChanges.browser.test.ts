/*
 * Follows changes whose database write hangs while the page ends. One `DraftStorage` plays the
 * ending page and another the next one; they share only the local storage, so whatever the second
 * reads of the first's changes came through there. The write is released at the end, to show that
 * the stored items go away with it.
 */
import { afterEach, expect, test } from "vitest";
import { DraftStorage } from "./draftStorage";
import { MemoryDurableStore } from "./memoryStore";

afterEach(() => void window.dispatchEvent(new PageTransitionEvent("pageshow")));

/** Other tests leave things in the browser's own. */
class OwnStorage {
  /**
   * Items are the object's own properties, as `Object.keys` must find them when left changes are
   * looked for.
   */
  [item: string]: unknown;

  getItem(item: string): unknown {
    return this[item] ?? null;
  }

  setItem(item: string, text: string): void {
    this[item] = text;
  }

  removeItem(item: string): void {
    delete this[item];
  }
}

/** A database that is too busy to take changes before the page has ended. */
class BusyStore extends MemoryDurableStore {
  goOn = () => {};
  /**
   * Has to come after `goOn`: the promise runs its callback at once, and a later initializer would
   * put the empty function back.
   */
  readonly #free = new Promise<void>((resolve) => {
    this.goOn = resolve;
  });

  override async appendJournal(...change: Parameters<MemoryDurableStore["appendJournal"]>): Promise<void> {
    await this.#free;
    return super.appendJournal(...change);
  }
}

test("what is still on its way to the database as a page ends is there for the next one, until a draft has it", async () => {
  const storage = new OwnStorage() as unknown as Storage;
  const stored = () => Object.keys(storage).filter((item) => item.includes("last-changes"));
  const busy = new BusyStore();
  const ending = new DraftStorage(busy, storage);
  const change = (seq: number) => ({ seq, id: `m${seq}`, xfdf: "<xfdf/>" });
  const before = ending.appendJournal("plan", [change(2)]);
  expect(stored()).toEqual([]);
  window.dispatchEvent(new PageTransitionEvent("pagehide"));
  const after = ending.appendJournal("plan", [change(3)]);
  void ending.appendJournal("plan b", [change(4)]);
  void ending.appendJournal("dropped", [change(5)]);
  await ending.drop("dropped");

  const next = new DraftStorage(new MemoryDurableStore(), storage);
  await next.appendJournal("plan", [change(1)]);
  expect([...(await next.keys("plan"))].sort()).toEqual(["plan", "plan b"]);
  expect((await next.read("plan")).journal).toEqual([change(1), change(2), change(3)]);
  expect((await next.read("dropped")).journal).toEqual([]);
  // The item holds changes 2 and 3 together and goes only when all are covered: a draft up to 2
  // leaves it, one up to 3 removes it.
  await next.keep("plan", { name: "plan", xfdf: "<xfdf/>", at: 1, seq: 2 });
  expect((await next.read("plan")).journal).toContainEqual(change(3));
  await next.keep("plan", { name: "plan", xfdf: "<xfdf/>", at: 1, seq: 3 });
  await next.drop("plan b");
  expect([(await next.read("plan")).journal, [...(await next.keys("plan b"))]]).toEqual([[], []]);

  // The page was only hidden, and the database has them after all.
  const again = ending.appendJournal("plan", [change(6)]);
  busy.goOn();
  await Promise.all([before, after, again]);
  expect(stored()).toEqual([]);
});
