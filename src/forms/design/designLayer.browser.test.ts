/*
 * Tests the form design in a real browser, from the command or pointer event to the model and, in
 * one case, the written file. Each test gets a fresh screen with forms and design installed, opens
 * a small form through the design helper and then works on it. Sheets with different turns and
 * units are compared in one common space, the sheet as people see it, so the same numbers must
 * come out for all of them.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { sheetAsk } from "@app/state/sheetAsk";
import { invertMatrix } from "@quorvel/core/geometry/matrix";
import { transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testForm } from "@quorvel/forms/fields/testForm";
import { designForm } from "@quorvel/forms/fields/writing/designFields";
import { STORED_SHEETS, sheetsFile } from "@quorvel/viewer/document/testSheets";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { formsStore } from "../formsStore";
import { installForms } from "../openForm";
import { addField, duplicateFields } from "./designCommands";
import { selectFields, setCreateKind } from "./designStore";
import { handleDesignKey, installDesign } from "./installDesign";

let screen: TestScreen;
/**
 * What the install functions gave back, to be called after each test.
 */
let ends: readonly (() => void)[];
beforeEach(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  ends = [installForms(() => {}), installDesign(() => {})];
});
afterEach(async () => {
  vi.restoreAllMocks();
  // The design ends first, since that takes its layer off a viewer that must still be there.
  for (const end of ends) end();
  await screen.end();
});

async function design(file: Uint8Array, fieldCount: number): Promise<void> {
  await screen.open(file);
  // The form is read after the drawing opens. A design command that came before the model would be
  // refused.
  await vi.waitFor(() => expect(formsStore.get().model?.fields).toHaveLength(fieldCount));
  // The design layer is shown only with this tool and on the Forms tab.
  screen.choose("select");
  appStore.set({ ribbon: "forms" });
}

/** With a field on each of these sheets, which people see in the same place on all of them. */
async function designOnSheets(pages: readonly PageIndex[]): Promise<void> {
  const file = await designForm(sheetsFile(""), (form) => {
    for (const page of pages) {
      // The matrix leads from the sheet as seen to the page's own coordinates. Its inverse is used
      // below to compare results.
      const rect = transformRect(STORED_SHEETS[page].toPage, { x1: 100, y1: 200, x2: 200, y2: 230 });
      form.add({ kind: "text", name: `Field ${page}`, page, rect });
    }
  });
  await design(file, pages.length);
}

test("a new field is drawn by keyboard, which presses on the viewer and not on what covers its pages", async () => {
  await design(testForm({ room: { entries: "/FT /Tx" } }), 1);
  setCreateKind("signature");
  // Nothing is awaited after the kind is chosen, so the sheet must ask for a box at once.
  expect(sheetAsk.get().wanted).toBe("box");
  screen.drag([100, 100], [180, 140]);
  await vi.waitFor(() => expect(formsStore.get().model?.fields.map(({ type }) => type)).toContain("signature"));
  expect(sheetAsk.get().wanted).toBeNull();
});

test("what stands in a new field is upright for the reader, who may have turned the view", async () => {
  await design(testForm({ room: { entries: "/FT /Tx" } }), 1);
  // The view is turned before the field is added, because addField reads the reader's turn when it
  // is called.
  screen.adapter.rotate(90);
  await addField("text", 0, { x1: 100, y1: 100, x2: 120, y2: 200 });
  // The command picks a free name itself, so the new field is found as the one that isn't "room".
  const added = () => formsStore.get().model!.fields.find(({ name }) => name !== "room")!.widgets[0];
  expect(added().rotation).toBe(90);
  // The model changes at once but the file is written behind it. Without this wait the bytes could
  // still lack the field.
  await screen.adapter.settleBackgroundWork();
  const { node } = (await loadPdf((await screen.adapter.readDocumentBytes())!)).getPages()[0];
  const fields = node
    .Annots()!
    .asArray()
    .map((ref) => String(node.context.lookup(ref)));
  // The new widget is the last annotation of its page, and its R entry holds the turn in degrees.
  expect(fields.at(-1)).toMatch(/\/R 90\b/);
});

test("a copy stands right of and below its field for the reader, who may have turned the view", async () => {
  const pages = [0, 14]; // the second one has another unit
  await designOnSheets(pages);
  screen.adapter.rotate(90);
  selectFields(pages.map((page) => `Field ${page}`));
  await duplicateFields();
  // Copies follow the originals in the model, in the order in which the fields were chosen.
  const copies = formsStore.get().model!.widgets.slice(pages.length);
  expect(copies.map(({ page }) => page)).toEqual(pages);
  for (const { page, rect } of copies) {
    const seen = transformRect(invertMatrix(STORED_SHEETS[page].toPage), rect);
    // Here y grows upwards. In a view turned by 90 degrees the reader's right is the sheet's up
    // and the reader's down is the sheet's right, so a shift of 12 each way takes 100, 200, 200,
    // 230 to 112, 212, 212, 242.
    expect(Object.values(seen).map(Math.round), STORED_SHEETS[page].name).toEqual([112, 212, 212, 242]);
  }
});

test("a field is sized at the corner that people see at its lower right, and moves as the arrow key points", async () => {
  vi.spyOn(Element.prototype, "setPointerCapture").mockImplementation(() => {}); // this mouse isn't a real one
  const pages = [0, 5, 14, 23]; // one of each turn
  await designOnSheets(pages);
  // At this zoom a drag of 20 pixels is expected to change the box by 20 units as seen.
  screen.adapter.setZoom(1);
  for (const page of pages) {
    const name = `Field ${page}`;
    screen.adapter.goTo(page + 1);
    selectFields([name]);
    // The sheet is drawn some time after goTo, and the error makes waitFor try again until the
    // corner is there.
    const corner = await vi.waitFor(() => {
      const found = document.querySelector(`[data-field="${name}"] > i`);
      if (!found) throw new Error("the sheet isn't shown yet");
      return found;
    });
    // The press starts on the corner, but the move and the release go to the cover around it.
    const cover = corner.closest(".qv-form-design")!;
    const { x, y } = corner.getBoundingClientRect();
    const fire = (target: Element, type: string, way: number) =>
      target.dispatchEvent(new PointerEvent(type, { clientX: x + way, clientY: y + way, bubbles: true }));
    const rectNow = () => formsStore.get().model!.field(name)!.widgets[0].rect;
    const before = rectNow();
    fire(corner, "pointerdown", 0);
    fire(cover, "pointermove", 20);
    fire(cover, "pointerup", 20);
    // This compares identity: another rect object shows that the change has reached the model.
    await vi.waitFor(() => expect(rectNow()).not.toBe(before));
    const sized = rectNow();
    // Without Shift the arrow moves the field by 5.
    handleDesignKey(new KeyboardEvent("keydown", { key: "ArrowRight" }));
    await vi.waitFor(() => expect(rectNow()).not.toBe(sized));
    const seen = transformRect(invertMatrix(STORED_SHEETS[page].toPage), rectNow());
    // The drag takes the right edge from 200 to 220 and the lower edge from 200 to 180. The arrow
    // then adds 5 to both x values, which gives 105 and 225.
    expect(Object.values(seen).map(Math.round), STORED_SHEETS[page].name).toEqual([105, 180, 225, 230]);
  }
});
