/*
 * Checks how `Emitter` handles its listener lists: double registration, removal, one-time
 * listeners, changes during an emit, and errors. Each test builds its own emitter, so no
 * registration carries over from one to the next.
 */
import { expect, test, vi } from "vitest";
import { Emitter } from "./emitter";

type Events = { change: number; done: undefined };

/**
 * Returns the listener that throws, so registering it is harmless and the error comes only on
 * emit.
 */
const failWith = (message: string) => () => {
  throw new Error(message);
};

test("calls listeners in order and keeps each registration apart", () => {
  const events = new Emitter<Events>();
  const calls: string[] = [];
  const twice = (value: number) => calls.push(`twice ${value}`);
  const removeOne = events.on("change", twice);
  events.on("change", twice);
  events.on("change", (value) => calls.push(`last ${value}`));
  events.emit("change", 1);
  expect(calls).toEqual(["twice 1", "twice 1", "last 1"]);

  removeOne();
  // The second call finds its record gone and must leave the other registration of `twice` alone:
  // 3 listeners become 2, not 1.
  removeOne();
  expect(events.listenerCount("change")).toBe(2);
  events.on("change", twice);
  // Matches by function, so the older registration goes with the new one: 3 down to 1.
  events.off("change", twice);
  expect(events.listenerCount("change")).toBe(1);
  events.once("done", () => {});
  expect(events.listenerCount()).toBe(2);
  events.clear();
  expect(events.listenerCount()).toBe(0);
});

test("a once listener that emits its own event again is called once", () => {
  const events = new Emitter<Events>();
  // Would recurse without end if the record were removed only after its listener returned.
  const listener = vi.fn(() => events.emit("change", 2));
  events.once("change", listener);
  events.emit("change", 1);
  expect(listener).toHaveBeenCalledExactlyOnceWith(1);
});

test("an emit skips listeners removed while it runs and those added meanwhile", () => {
  const events = new Emitter<Events>();
  const removed = vi.fn();
  const added = vi.fn();
  events.on("change", () => {
    events.off("change", removed);
    events.on("change", added);
  });
  events.on("change", removed);
  // `removed` is still in the list being walked and is skipped by a lookup in the current one;
  // `added` is only in the newer list.
  events.emit("change", 1);
  expect(removed).not.toHaveBeenCalled();
  expect(added).not.toHaveBeenCalled();
});

test("errors come after every listener ran: one as it is, several together, none with a hook", () => {
  const events = new Emitter<Events>();
  const last = vi.fn();
  events.on("change", failWith("first"));
  const removeSecond = events.on("change", failWith("second"));
  events.on("change", last);
  expect(() => events.emit("change", 1)).toThrow(
    expect.objectContaining({
      message: '2 listeners for "change" threw',
      errors: [new Error("first"), new Error("second")],
    }),
  );
  expect(last).toHaveBeenCalledTimes(1);
  // With one error left, it is thrown itself, without an `AggregateError` around it.
  removeSecond();
  expect(() => events.emit("change", 1)).toThrow(new Error("first"));

  const onListenerError = vi.fn();
  const guarded = new Emitter<Events>({ onListenerError });
  guarded.on("change", failWith("first"));
  // The hook takes the error, so this call returns normally.
  guarded.emit("change", 1);
  expect(onListenerError).toHaveBeenCalledWith(new Error("first"), "change");
});
