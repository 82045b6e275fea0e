/*
 * Checks on a fake clock that marks made close together give one sorted call, and that cancelled
 * pages are never told of.
 */
import { expect, test, vi } from "vitest";
import { PageFlusher } from "./pageFlusher";

test("changed pages are told of once, in order", () => {
  vi.useFakeTimers();
  const flush = vi.fn();
  const flusher = new PageFlusher(flush);
  flusher.mark([3, 1]);
  flusher.mark([3]);
  vi.advanceTimersByTime(350);
  expect(flush.mock.calls).toEqual([[[1, 3]]]);
  flusher.mark([2]);
  flusher.cancel();
  vi.runAllTimers();
  expect(flush).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});
