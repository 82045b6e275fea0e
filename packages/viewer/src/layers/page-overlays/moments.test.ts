/*
 * Checks that hiding the page settles both a wait already under way and one begun afterwards.
 */
import { afterEach, expect, test, vi } from "vitest";
import { afterPaint, whileInSight } from "./moments";

class FakeDocument extends EventTarget {
  visibilityState = "visible";

  hide(): void {
    this.visibilityState = "hidden";
    this.dispatchEvent(new Event("visibilitychange"));
  }
}

afterEach(() => vi.unstubAllGlobals());

test("a page that goes out of sight waits for no frame and no turn any more", async () => {
  const page = new FakeDocument();
  vi.stubGlobal("document", page);
  // Frames never come here, so only hiding the page or the 250 ms timeout can end the first wait.
  vi.stubGlobal("requestAnimationFrame", () => {});
  const steps: string[] = [];
  const work = (async () => {
    await afterPaint();
    steps.push("painted");
    // This never calls `done`; it settles because the page is already hidden.
    await whileInSight(() => {});
    steps.push("done");
  })();
  await Promise.resolve();
  expect(steps).toEqual([]);
  page.hide();
  await work;
  expect(steps).toEqual(["painted", "done"]);
});
