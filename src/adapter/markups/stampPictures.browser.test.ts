/*
 * Opens small hand-built PDFs in a test screen and checks that a stamp whose look stands only in
 * its file carries that look along as a picture. `plan` builds the drawing, `coloursOf` decodes a
 * markup's picture and samples two pixels, and both tests compare these with `LOGO`. Pictures
 * arrive asynchronously, so each test waits for background work or for the import before it reads
 * one.
 */
import type { Annotation, StampMarkup } from "@quorvel/annotations/model/markupRecord";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test } from "vitest";
import { TestScreen } from "../engine/testScreen";

/** A page with the stamp of a company: a green plate with a white field in its left half. */
function plan(annots = "[10 0 R]"): Uint8Array {
  // With "[]" the stamp's objects are still written, but the page doesn't list them, so the
  // drawing opens without a markup.
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 400 300] >>");
  file.object(3, `<< /Type /Page /Parent 2 0 R /Annots ${annots} >>`);
  file.object(
    10,
    "<< /Type /Annot /Subtype /Stamp /Name /Logo /Rect [10 10 90 50] /NM (logo) /F 4 /AP << /N 20 0 R >> >>",
  );
  // The white field spans x 0 to 40 and y 10 to 30 of the 80 by 40 box, so halfway up, x 20 is
  // white and x 60 is green.
  file.stream(20, "/Type /XObject /Subtype /Form /BBox [0 0 80 40]", "0 1 0 rg 0 0 80 40 re f 1 g 0 10 40 20 re f");
  // Size is one more than the highest object number, 20.
  return file.table([...file.offsets.keys()], "/Size 21 /Root 1 0 R").bytes();
}

let screen: TestScreen;
beforeEach(async () => {
  screen = await TestScreen.start();
});
afterEach(() => screen.end());

/** The colours in the middle of the left half and of the right one. */
async function coloursOf({ image }: StampMarkup): Promise<string[]> {
  const picture = new Image();
  picture.src = `data:${image?.mimeType};base64,${image?.dataBase64}`;
  await picture.decode();
  const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
  context.drawImage(picture, 0, 0);
  return [0.25, 0.75].map((part) => context.getImageData(part * picture.width, picture.height / 2, 1, 1).data.join());
}
const LOGO = ["255,255,255,255", "0,255,0,255"];
const pictured = (markup: Annotation | undefined) => markup as StampMarkup;

test("a copied stamp has its picture, here and in another drawing, and after undo and redo", async () => {
  const { adapter } = screen;
  const drawing = await screen.open(plan());
  adapter.select(["logo"]);
  adapter.copySelected();
  adapter.duplicateSelected();
  // The picture is put on the copy only after its creation, so the store is read once that work is
  // done.
  await adapter.settleBackgroundWork();
  expect(adapter.withoutDataKeys("logo", [])).toContain("<imagedata>data:image/png"); // as a tool to be placed again
  const [, copy] = drawing.store.all();
  expect(await coloursOf(pictured(copy))).toEqual(LOGO);
  // Redo has to bring the copy back with its picture, though the picture came later than the step
  // that made the copy.
  adapter.undo();
  adapter.redo();
  expect(pictured(drawing.store.get(copy.id)).image).not.toBeNull();

  const other = await screen.open(plan("[]"), "other.pdf");
  adapter.paste();
  await adapter.settleBackgroundWork();
  expect(await coloursOf(pictured(other.store.all()[0]))).toEqual(LOGO);
});

test("XFDF has the picture of a stamp as other programs read and write it", async () => {
  const { adapter } = screen;
  await screen.open(plan());
  const text = await adapter.xfdfForOthers(adapter.exportXfdf());
  expect(text).toMatch(/<stamp [^>]*>.*<appearance>[\w+/=]+<\/appearance><\/stamp>/s);

  const other = await screen.open(plan("[]"), "other.pdf");
  // Without this program's own data, the picture can only come from the appearance element.
  await adapter.importXfdf(text.replace(/<quorvel-data>.*?<\/quorvel-data>/gs, ""));
  expect(await coloursOf(pictured(other.store.get("logo")))).toEqual(LOGO);
});
