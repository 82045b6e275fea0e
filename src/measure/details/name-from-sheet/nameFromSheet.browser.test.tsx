/*
 * Runs the name field in a browser against a fake adapter and a drawing of one page. The first
 * part follows one field through typing, Escape, a suggestion and Escape again, watching both the
 * pending edit and what reaches `updateMarkups`. The second part removes the field while the sheet
 * is still being read. The drawing is put in front before the field is rendered, since the pending
 * names are looked up in it.
 */
import "@app/widgets/look";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { markupsAsTyped } from "@app/state/drawing/typing";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { NameFromSheet } from "./NameFromSheet";

test("the nearest room stays after Escape, and what was typed doesn't", async () => {
  const updateMarkups = vi.fn();
  const markupWithEdit = (markup: Annotation, edit: object) => ({ ...markup, ...edit });
  const quad = quadFromRect({ x1: 20, y1: 20, x2: 60, y2: 30 });
  // `end` is exclusive, so 0 to 7 cuts out the whole word. It is in capitals because "Kitchen"
  // wouldn't pass as a room name.
  const text = { text: "KITCHEN", words: [{ start: 0, end: 7, quad, line: 0 }] };
  const get = vi.fn(async () => text);
  const engineHandles = () => ({ text: { get } }) as unknown as EngineHandles;
  setCurrentAdapter(fakeAdapter({ updateMarkups, markupWithEdit, engineHandles }));
  const box = { x1: 0, y1: 0, x2: 90, y2: 90 };
  const room = createAnnotation("square", { id: "a", page: 0, box, rotation: 0, subject: "Area" });
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  drawing.store.add(room);
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  root.render(<NameFromSheet markup={room} />);
  const name = page.getByRole("textbox", { name: "Name" });
  await name.fill("Cellar");
  expect(markupsAsTyped(drawing)[0].subject).toBe("Cellar"); // for saves, and for drafts after a crash
  await userEvent.keyboard("{Escape}");
  await expect.element(name).toHaveValue("Area");
  expect(updateMarkups).not.toHaveBeenCalled();
  await page.getByRole("button", { name: "Nearest room" }).click();
  await expect.element(name).toHaveValue("KITCHEN");
  await userEvent.keyboard("{Escape}");
  // Exactly one call: the blur that follows Escape must not store the name a second time, and
  // "Cellar" must not turn up.
  expect(updateMarkups.mock.calls).toEqual([[["a"], { subject: "KITCHEN" }]]);
  await expect.element(name).not.toHaveFocus(); // the next key is a tool's

  let finishReading = () => {};
  // This one read hangs until `finishReading` is called, which puts the unmount between the click
  // and the arrival of the words.
  get.mockReturnValueOnce(new Promise((resolve) => (finishReading = () => resolve(text))));
  await page.getByRole("button", { name: "Nearest room" }).click();
  root.unmount();
  finishReading();
  // Lets the promises behind the click settle first; checked at once, the size would be 0 even if
  // a late suggestion were about to start typing.
  await new Promise((resolve) => setTimeout(resolve));
  expect(drawing.typing.size).toBe(0); // saves would go on writing a name that nobody sees
  await inTurn((turn) => setFrontDrawing(null, turn));
  host.remove();
});
