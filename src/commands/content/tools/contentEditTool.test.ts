/*
 * Runs whole gestures through the content editing tool, with the edit commands and the page's
 * content replaced by mocks. It checks where a click ends and a drag begins, that a late command
 * doesn't reach another drawing, and that a line not yet listed is found.
 */
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import type { PathObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { expect, test, vi } from "vitest";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { ContentEditTool } from "./contentEditTool";

/**
 * Vitest lifts vi.mock above the imports, so what the mock factories use has to be hoisted too.
 */
const line = vi.hoisted(() => ({ id: "4", bounds: { x1: 0, y1: 0, x2: 90, y2: 1 }, segments: [], source: "page" }));
const listed = vi.hoisted(() => ({ hasLine: true }));
const moveLines = vi.hoisted(() => vi.fn());
vi.mock("../edit-commands", () => ({ moveLines }));
vi.mock("../contentHandle", () => ({
  pageObjectsFor: () => [],
  pagePathsFor: () => [line as unknown as PathObject],
  pathAt: () => (listed.hasLine ? line : null),
  pathListPartial: () => !listed.hasLine,
  addPathsIn: () => {
    listed.hasLine = true;
  },
}));

function drag(by: number, unitsPerPixel: number): string {
  const tool = new ContentEditTool();
  const view = { zoom: 1 / unitsPerPixel };
  const at = (x: number) => ({ page: 0, pdf: { x, y: 0 }, shift: false, view }) as unknown as ViewerPointer;
  // Clears what an earlier drag chose, so that "moved" really means this one chose no line.
  pageEditStore.set({ selected: null, path: null, busy: null });
  tool.pointerDown(at(10));
  tool.pointerMove(at(10 + by));
  tool.pointerUp();
  return pageEditStore.get().path?.object.id ?? "moved";
}

test("a click that slips chooses a line, at every zoom; only a drag moves it", async () => {
  // At 4 units per pixel the slip is 3 × 4 = 12 units, between 11 and 13. At 0.1 it would be 0.3,
  // so the minimum of 1 unit decides between 0.9 and 1.1.
  expect([drag(11, 4), drag(13, 4), drag(0.9, 0.1), drag(1.1, 0.1)]).toEqual(["4", "moved", "4", "moved"]);
  await expect.poll(() => moveLines).toHaveBeenCalled();
});

test("what was dragged on a drawing that has been left since changes no other one", async () => {
  moveLines.mockClear();
  await inTurn(async (turn) => {
    // The command waits for a dynamic import, so the front drawing changes before it can run.
    drag(13, 4);
    setFrontDrawing({ name: "other.pdf" } as Drawing, turn);
  });
  await expect.poll(() => appStore.get().toast?.kind).toBe("error");
  expect(moveLines).not.toHaveBeenCalled();
});

test("a line of a page that has more than are read at once is found by a click on it", () => {
  listed.hasLine = false;
  expect(drag(0, 1)).toBe("4");
});
