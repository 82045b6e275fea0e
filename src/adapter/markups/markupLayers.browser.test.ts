/*
 * Checks in a browser that hidden layers and hidden markups stay out of sight in the list, on the
 * sheet, in thumbnails and in selectable text. Tests drive a whole TestScreen over small PDF files
 * written in memory and read the outcome mostly from the shared appStore. Each starts its own
 * screen and ends it. Layers of the PDF and the app's own markup layers are different things here,
 * switched through different calls.
 */
import { appStore } from "@app/state/app-store/appStore";
import { inTurn } from "@app/state/drawing/turns";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { layeredPlan, TestFile } from "@quorvel/pdf/objects/testFiles";
import { expect, test, vi } from "vitest";
import { TestScreen } from "../engine/testScreen";

/** A markup lies on the first layer, which also fills the sheet black above y = 100. */
const plan = layeredPlan("/Annots [10 0 R] /Contents 4 0 R /Resources 5 0 R", (file) => {
  file.stream(4, "", "/OC /Walls BDC 0 100 400 200 re f EMC");
  // Ties the name /Walls in the content stream to object 20, the layer that the markup below
  // refers to directly.
  file.object(5, "<< /Properties << /Walls 20 0 R >> >>");
  // The /NM entry gives the markup the id "a" that the tests select by. Its middle is (35, 25),
  // where the drag in the first test takes hold.
  file.object(10, "<< /Type /Annot /Subtype /Square /Rect [10 10 60 40] /NM (a) /F 4 /OC 20 0 R >>");
});

test("a layer that is switched off hides its markups and their copies, also after a change of drawings", async () => {
  const screen = await TestScreen.start();
  const { adapter } = screen;
  // Opens a copy of the bytes, because the tests share plan.
  const drawing = await screen.open(plan.slice());
  const { pdfLayers } = appStore.get();
  adapter.select(["a"]);
  adapter.duplicateSelected();
  // Duplicating has moved the selection to the copy, so the original is selected again before it
  // is dragged.
  adapter.select(["a"]);
  screen.choose("select");
  // With Alt held, dragging leaves the original and makes a second copy.
  screen.held = { altKey: true };
  screen.drag([35, 25], [100, 150], [200, 200]);
  screen.held = {};
  await adapter.setPdfLayerVisible(pdfLayers[0].id, false);
  const shown = () => ({
    layers: appStore.get().pdfLayers.map(({ visible }) => visible),
    hidden: appStore.get().markups.map(({ hiddenByLayer }) => hiddenByLayer),
  });
  // Three entries: the original, its duplicate and the copy made by dragging. Both copies must
  // have taken over the layer "Walls".
  const expected = { layers: [false, true], hidden: ["Walls", "Walls", "Walls"] };
  expect(shown()).toEqual(expected);

  // The same plan under another name starts with its layers on and its one markup in sight: the
  // switch belongs to the first drawing.
  await screen.open(plan.slice(), "other.pdf");
  expect(shown()).toEqual({ layers: [true, true], hidden: [undefined] });
  await inTurn((turn) => adapter.showDrawing(drawing, turn));
  await vi.waitFor(() => expect(shown()).toEqual(expected));

  // Once the switches are forgotten, showing the same drawing again brings back the state of the
  // file, with both layers on.
  adapter.forgetSwitchedLayers();
  await inTurn((turn) => adapter.showDrawing(drawing, turn));
  await vi.waitFor(() => expect(shown().layers).toEqual([true, true]));
  await screen.end();
});

test("a thumbnail shows no layer that is switched off", async () => {
  const screen = await TestScreen.start();
  const { adapter } = screen;
  await screen.open(plan.slice());
  const canvas = document.createElement("canvas");
  const greyAfter = async (isVisible: boolean) => {
    await adapter.setPdfLayerVisible(appStore.get().pdfLayers[0].id, isVisible);
    await adapter.renderThumbnail(1, canvas, 100, { markups: true, reusePage: true });
    // Reads the red value of a pixel in the middle near the top edge, inside the area that the
    // layer fills: 0 is the black filling, 255 the white paper.
    return canvas.getContext("2d")!.getImageData(canvas.width / 2, 5, 1, 1).data[0];
  };
  // The calls run one after the other. The third switches the layer on again, which shows that
  // reusing the page doesn't bring back an outdated picture.
  expect([await greyAfter(true), await greyAfter(false), await greyAfter(true)]).toEqual([0, 255, 0]);
  await screen.end();
});

test("whoever draws on a hidden layer is told", async () => {
  const screen = await TestScreen.start();
  await screen.open(plan.slice());
  const [layer] = appStore.get().layers;
  const layers = [{ ...layer, visible: false }];
  // The store and the adapter are told separately, so the test has to give the layers to both.
  appStore.set({ layers });
  screen.adapter.setLayers(layers);
  screen.choose("rectangle");
  screen.drag([100, 100], [150, 150], [200, 200]);
  expect(appStore.get().toast?.text).toBe('The layer "Markups" is hidden, and what you draw on it, too.');
  await screen.end();
});

test("who hides a markup of the list hides its whole group", async () => {
  const screen = await TestScreen.start();
  const drawing = await screen.open(plan.slice());
  const box = { x1: 90, y1: 10, x2: 99, y2: 40 };
  // With this, b belongs to the group of a. Below, c has the same box and reply type but answers
  // nothing, so it stands outside and must stay visible.
  const member = { page: 0, box, rotation: 0, inReplyTo: "a", replyType: "group" } as const;
  drawing.store.add([
    createAnnotation("square", { ...member, id: "b" }),
    createAnnotation("square", { ...member, id: "c", inReplyTo: null }),
  ]);
  screen.adapter.setHiddenMarkups(new Set(["a"]));
  expect(["a", "b", "c"].map((id) => screen.adapter.drawnOnSheet(id))).toEqual([false, false, true]);
  await screen.end();
});

test("text on a hidden layer can't be selected, and is still found to be redacted", async () => {
  const screen = await TestScreen.start();
  const { adapter } = screen;
  const show = (text: string, x: number, y: number) => `BT /F1 12 Tf ${x} ${y} Td (${text}) Tj ET`;
  const file = new TestFile();
  // The file itself has the first layer, German, switched off from the start.
  const layers = "<< /OCGs [20 0 R 21 0 R] /D << /Order [20 0 R 21 0 R] /OFF [20 0 R] >> >>";
  file.object(1, `<< /Type /Catalog /Pages 2 0 R /OCProperties ${layers} >>`);
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 400 300] >>");
  file.object(3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources 5 0 R >>");
  // Both words stand at the same place, as in a drawing with two languages of which one is shown
  // at a time.
  const marked = `/OC /German BDC ${show("Kueche", 50, 200)} EMC /OC /English BDC ${show("Kitchen", 50, 200)} EMC`;
  file.stream(4, "", `${show("Floor", 50, 250)} ${marked} q 1 0 0 1 50 100 cm /Form Do Q ${show("End", 50, 50)}`);
  const named = "/Properties << /German 20 0 R /English 21 0 R >> /XObject << /Form 6 0 R >>";
  file.object(5, `<< /Font << /F1 7 0 R >> ${named} >>`);
  // This text is hidden by the /OC entry of the form, not by marks in the page's content, so both
  // ways of hiding are covered. The page shifts the form by (50, 100), which puts the word at (60,
  // 110).
  file.stream(6, "/Type /XObject /Subtype /Form /BBox [0 0 300 50] /OC 20 0 R /Resources 5 0 R", show("Preis", 10, 10));
  file.object(7, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  file.object(20, "<< /Type /OCG /Name (German) >>");
  file.object(21, "<< /Type /OCG /Name (English) >>");
  await screen.open(file.table([...file.offsets.keys()], "/Size 22 /Root 1 0 R").bytes());
  const words = async (texts: "text" | "seenText") => (await adapter.engineHandles()![texts]!.get(0)).text.split(/\s+/);
  expect(await words("seenText")).toEqual(["Floor", "Kitchen", "End"]);
  // The full text still holds what is hidden, which redacting depends on.
  expect((await words("text")).join(" ")).toMatch(/Kueche.*Preis/);
  const [german, english] = appStore.get().pdfLayers;
  await adapter.setPdfLayerVisible(english!.id, false);
  // Switching off a layer that the file shows doesn't count; only switching on German, which the
  // file hides, makes the answer true.
  expect(adapter.showsHiddenLayers()).toBe(false);
  await adapter.setPdfLayerVisible(german!.id, true);
  expect(adapter.showsHiddenLayers()).toBe(true);
  // The words have changed places with the layers: Kitchen is gone, and Preis appears along with
  // Kueche because the form lies on the same layer.
  expect(await words("seenText")).toEqual(["Floor", "Kueche", "Preis", "End"]);
  await screen.end();
});
