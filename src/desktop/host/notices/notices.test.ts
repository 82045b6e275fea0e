/*
 * Checks the texts and keys of the update notice as plain functions, without rendering, and then
 * the idle runner on fake time. The runner's work notes when it ran, counted from the start of the
 * test.
 */
import { expect, test, vi } from "vitest";
import { updateNoticeText, versionKey } from "./DesktopNotices";
import { IdleRunner } from "./idleRunner";

test("an update is told of when it is ready", () => {
  const ready = (version: string, canRestart: boolean) => ({ kind: "ready", version, canRestart }) as const;
  expect(updateNoticeText({ kind: "downloading", version: "2.0", percent: 99 })).toBeNull();
  expect(updateNoticeText(ready("2.0", true))).toEqual({
    text: "Update ready: Quorvel PDF 2.0. Restart to install.",
    offersRestart: true,
  });
  expect(updateNoticeText(ready("", false))?.text).toBe(
    "Update ready: A new version of Quorvel PDF. Save your drawings to restart and install. It also installs when you close the app.",
  );
  expect([ready("2.0", true), ready("", true), { kind: "none" } as const].map(versionKey)).toEqual(["2.0", "new", ""]);
});

test("work for idle times waits for the last note, and for the gap after the run before", () => {
  vi.useFakeTimers();
  const runs: number[] = [];
  const begin = Date.now();
  // Built after the timers are faked, since it takes hold of the functions as they are at this
  // moment.
  const clock = { now: Date.now, setTimeout, clearTimeout: (timer: unknown) => clearTimeout(timer as number) };
  const runner = new IdleRunner(
    () => {
      runs.push(Date.now() - begin);
      // A run that fails must neither stop later runs nor shorten the gap.
      throw new Error("ignored");
    },
    { clock },
  );
  runner.note();
  vi.advanceTimersByTime(1000);
  runner.note();
  vi.advanceTimersByTime(1500);
  // The note at 1000 replaced the timer of the first one: 1000 + 1500 = 2500.
  expect(runs).toEqual([2500]);
  runner.note();
  // The look at 4000 finds 6500 of the gap left; this stops at 10499, one millisecond short.
  vi.advanceTimersByTime(7999);
  expect(runs).toEqual([2500]);
  vi.advanceTimersByTime(1);
  expect(runs).toEqual([2500, 10500]);
  runner.note();
  runner.dispose();
  runner.note();
  vi.advanceTimersByTime(60_000);
  expect(runs.length).toBe(2);
  vi.useRealTimers();
});
