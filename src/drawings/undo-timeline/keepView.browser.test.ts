/*
 * Checks in a laid-out view that scrollBackTo keeps a whole sheet within the window. Each case has
 * its own TestScreen, whose adapter must be the current one before a drawing is opened and
 * scrolled. The edges of the narrow first sheet are then measured against the host element.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { scrollBackTo } from "./keepView";

/** A small sheet, and a wide one that leaves room to scroll to the side. */
function file(): Uint8Array {
  const made = new TestFile();
  made.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  made.object(2, "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>");
  made.object(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 400 300] >>");
  made.object(4, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 2400 300] >>");
  return made.table([...made.offsets.keys()], "/Size 5 /Root 1 0 R").bytes();
}

let screen: TestScreen;
beforeEach(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
});
afterEach(() => screen.end());

test.each([0, 200, 400])("a sheet that was seen whole isn't cut by the window afterwards: %s", async (x) => {
  const drawing = await screen.open(file());
  screen.adapter.setZoom(1);
  // scrollBackTo returns without scrolling while pdfToClient gives null, so the page must have its
  // place first.
  await vi.waitFor(() => expect(screen.adapter.pdfToClient(0, 0, 0)).not.toBeNull());
  // For x = 0, centring alone would put the sheet's left edge in the middle of the window; isWhole
  // brings in the limits of heldIn.
  scrollBackTo(drawing, { pageId: drawing.pageIds[0], x, y: 150, isWhole: true });
  const [left, right] = [0, 400].map((side) => screen.adapter.pdfToClient(0, side, 0)!.x);
  const view = screen.host.getBoundingClientRect();
  expect(left).toBeGreaterThanOrEqual(view.left);
  expect(right).toBeLessThanOrEqual(view.right);
});
