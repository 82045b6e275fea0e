/*
 * Builds small damaged files by hand, opens them with readableBytes and saves a square into what
 * comes back. The saved file is then read afresh, so the tests judge what another program would
 * find: the new markup beside the links that were there before. The last test covers the opposite
 * case, a file with nothing left to show, which has to be refused.
 */
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { markupsAsUpdate } from "@quorvel/annotations/pdf/save-update/markupUpdate";
import { pdfWithMarkups } from "@quorvel/annotations/pdf/writing/pdfWithMarkups";
import { joinBytes } from "@quorvel/core/bytes";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { pagesFound } from "@quorvel/viewer/document/foundPages";
import { expect, test } from "vitest";
import { readableBytes } from "./fileBytes";

const CATALOG = "<< /Type /Catalog /Pages 2 0 R >>";
const PAGES = "<< /Type /Pages /Kids [3 0 R] /Count 1 >>";
const PAGE = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 90 90] /Annots [5 0 R 6 0 R] >>";
const LINK = "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] >>";

/**
 * An object given here replaces the standard one of the same number, as it is spread last. The
 * damage is done after the objects are written and before the table is, so a changed offset ends
 * up in the table while the object stays where it was. Number 4 is left out on purpose of the
 * list; the size is the highest number, 6, plus one.
 */
function plan(objects: Readonly<Record<number, string>>, damage: (file: TestFile) => void = () => {}): Uint8Array {
  const file = new TestFile();
  const all = { 1: CATALOG, 2: PAGES, 3: PAGE, 5: LINK, 6: LINK, ...objects };
  for (const [num, body] of Object.entries(all)) file.object(Number(num), body);
  damage(file);
  return file.table([1, 2, 3, 5, 6], "/Size 7 /Root 1 0 R").bytes();
}

// The number in each row is how many links have to survive. The annotation without an end may be
// lost, so that row asks for one of the two; the others ask for both.
test.each([
  ["its table leads elsewhere", plan({}, ({ offsets }) => offsets.set(3, 20)), 2],
  ["one annotation has no end", plan({ 6: "<< /Type /Annot /Subtype /Link /Rect [0 0 9" }), 1],
  ["its catalogue asks for another generation", plan({ 1: CATALOG.replace("2 0 R", "2 7 R") }), 2],
])("a save shows in other programs when %s", async (_, damaged, links) => {
  const opened = await readableBytes(damaged, "plan.pdf");
  // The file was mended, not written anew by the renderer, which could lose layers.
  expect(opened.isRebuilt).toBe(false);
  const saved = await savedWithSquare(opened.bytes, 0);
  const { kinds } = (await pagesFound(saved))![0]!;
  expect(kinds).toContain("Square");
  expect(kinds.filter((kind) => kind === "Link").length).toBeGreaterThanOrEqual(links);
  expect((await readPdfAnnotations(saved)).xfdf).toContain('name="new"');
});

test.each([0, 1])("a save on sheet %i alone shows where the form that all sheets share is damaged", async (page) => {
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R /AcroForm 7 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 90 90] >>");
  // Page object 3 takes its annotations from object 8 and page object 4 from object 9. So sheet 0
  // has the damaged field, and sheet 1 has the link.
  for (const num of [3, 4]) file.object(num, `<< /Type /Page /Parent 2 0 R /Annots ${num + 5} 0 R >>`);
  file.object(5, LINK).object(9, "[5 0 R]");
  file.objectStream(6, { 7: "<< /Fields [10 0 R] >>", 8: "[10 0 R]", 10: "<< /Subtype /Widget /FT /Tx ) >>" });
  const start = file.text.length;
  const plain = [1, 2, 3, 4, 5, 6, 9].map((num) => [num, 1, file.offsets.get(num)!, 0] as const);
  // Type 2 entries give the stream's number, 6, and the place within it. The order 7, 8, 10 has to
  // match that of the stream: object 10 is at index 2.
  const packed = [7, 8, 10].map((num, index) => [num, 2, 6, index] as const);
  file.crossReferences(11, [...plain, ...packed], "/Size 12 /Root 1 0 R").end(start);
  const { bytes } = await readableBytes(file.bytes(), "plan.pdf");
  const pages = await pagesFound(await savedWithSquare(bytes, page));
  expect(pages![page]!.kinds).toContain("Square");
  // The link is on sheet 1 and has to show even when the square was saved on sheet 0.
  expect(pages![1]!.kinds).toContain("Link");
});

async function savedWithSquare(bytes: Uint8Array, page: number): Promise<Uint8Array> {
  const box = { x1: 10, y1: 10, x2: 50, y2: 50 };
  const markups = [createAnnotation("square", { id: "new", page, box, rotation: 0 })];
  const options = { fonts: null, heldIds: new Set(["new"]) };
  const update = await markupsAsUpdate(bytes, markups, options);
  // An update holds only what is to be appended, so it is joined to the bytes it was made for.
  // Without one, the whole file is written again.
  return update ? joinBytes([bytes, update]) : pdfWithMarkups(bytes, markups, options);
}

test("a file whose pages are all lost is refused, though the renderer makes up an empty one", async () => {
  const lost = plan({ 2: "<< /Type /Pages /Kids [1 0 R] /Count 1 >>", 3: "7" });
  // The only kid is the catalogue, and object 3 is a bare number. The renderer still reports one
  // page, with no annotations and no operations, so a count of pages alone wouldn't tell that the
  // file is lost.
  expect(await pagesFound(lost)).toMatchObject([{ kinds: [], operations: 0 }]);
  await expect(readableBytes(lost, "plan.pdf")).rejects.toThrow("plan.pdf could not be opened.");
});
