/*
 * Puts another drawing in front while a form is being looked through, and checks that the form's
 * side comes back as it was, without the other drawing's answers.
 */
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { expect, test, vi } from "vitest";
import { type ComparedSide, withSeenContent } from "./comparedSide";

test("the fields of another drawing that came to the front meanwhile are not compared", async () => {
  const show = async (name: string) => {
    const drawing = makeDrawing({ name, bytes: new Uint8Array([1]), pageIds: newPageIds(1) });
    await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  };
  const readDocumentBytes = vi.fn(async () => new Uint8Array([2]));
  setCurrentAdapter(fakeAdapter({ readDocumentBytes }));
  await show("form.pdf");
  const backend = {
    optionalContentConfig: Promise.resolve([]),
    // The change happens during this wait, after the front drawing was noted. Page 0 is reported
    // to have fields, so the side would have to be opened anew.
    async fieldPages() {
      await show("other.pdf");
      return [0];
    },
  };
  const side = { backend, content: new Uint8Array([1]), current: true, name: "form.pdf" } as unknown as ComparedSide;
  const quiet = vi.spyOn(console, "warn").mockImplementation(() => {});
  // The failure is caught inside: the very same side is returned, and the expected warning is
  // muted above.
  expect(await withSeenContent(side)).toBe(side);
  expect(readDocumentBytes).not.toHaveBeenCalled();
  quiet.mockRestore();
});
