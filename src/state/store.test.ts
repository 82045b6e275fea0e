/*
 * Pins down what followers of a `Store` can rely on: a new record at each set, listeners told in
 * the order they were added, and failures that stay with the listener that caused them.
 */
import { expect, test, vi } from "vitest";
import { Store } from "./store";

test("a set makes a new record and tells everyone in order, even when nothing differs", () => {
  const store = new Store({ count: 1, style: { width: 2, colour: "red" } as object });
  const before = store.get();
  const told: string[] = [];
  const first = () => told.push("first");
  const remove = store.subscribe(first);
  store.subscribe(() => told.push("second"));
  // Adding it again neither doubles it nor moves it behind "second".
  store.subscribe(first);

  store.set({ count: 1 });
  expect(store.get()).not.toBe(before);
  expect(told).toEqual(["first", "second"]);

  remove();
  // Nested records are replaced whole, so the colour is gone.
  store.set(({ count }) => ({ count: count + 1, style: { width: 3 } }));
  expect(store.get()).toEqual({ count: 2, style: { width: 3 } });
  expect(told).toEqual(["first", "second", "second"]);
});

test("a listener that fails keeps nobody else from being told, nor does one that changes the record again", () => {
  const report = vi.spyOn(console, "error").mockImplementation(() => {});
  const store = new Store({ count: 0 });
  const seen: number[] = [];
  store.subscribe(() => {
    throw new Error("a view failed");
  });
  store.subscribe(() => {
    if (store.get().count === 1) store.set({ count: 2 });
  });
  store.subscribe(() => seen.push(store.get().count));
  store.set({ count: 1 });
  // The inner set tells everyone of 2 before the outer round reaches this listener, which then
  // reads 2 again. The failing listener ran in both rounds, hence two reports.
  expect(seen).toEqual([2, 2]);
  expect(report).toHaveBeenCalledTimes(2);
  report.mockRestore();
});
