/*
 * Tests the time limit with fake timers, and that a rejected first paint ends the wait without an
 * error.
 */
import { expect, test, vi } from "vitest";
import { awaitFirstPaint } from "./awaitFirstPaint";

test("nobody waits longer for the first paint than the limit", async () => {
  vi.useFakeTimers();
  const isOver = vi.fn();
  void awaitFirstPaint({ whenFirstPainted: new Promise(() => {}) }).then(isOver);
  // One millisecond short of the default limit.
  await vi.advanceTimersByTimeAsync(1999);
  expect(isOver).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(isOver).toHaveBeenCalled();
  vi.useRealTimers();
  await awaitFirstPaint({ whenFirstPainted: Promise.reject(new Error("closed")) });
});
