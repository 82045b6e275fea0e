/*
 * Checks the repairs that add to the end of a file. withRightIndex is tried on files whose
 * cross-reference data is missing or misleading, withClearObjects on objects that are ambiguous in
 * themselves, and hasClearPages has to tell whether the pages can be read in just one way. `plan`
 * lays out a small document and `sound` adds a table from the recorded offsets, so a case can
 * damage the text or an offset before the table is written.
 */
import { expect, test } from "vitest";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { refValue } from "../objects/syntax/pdfValue";
import { TestFile } from "../objects/testFiles";
import { faultsOf } from "../testFaults";
import { hasClearPages, withClearObjects, withRightIndex } from "./rightIndex";

const CATALOG = "<< /Type /Catalog /Pages 2 0 R >>";
const PAGES = "<< /Type /Pages /Kids [3 0 R] /Count 1 >>";
const PAGE = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Annots [5 0 R] >>";

function plan(page = PAGE, pages = PAGES, catalog = CATALOG): TestFile {
  return new TestFile().object(1, catalog).object(2, pages).object(3, page).object(5, "<< /Subtype /Link >>");
}

const sound = (file: TestFile) => file.table([1, 2, 3, 5], "/Size 6 /Root 1 0 R").bytes();

test.each<[string, () => Uint8Array]>([
  [
    "a wrong place",
    () => {
      const file = plan();
      // Changed before `sound` writes the table, so the table carries the wrong offset while
      // object 3 itself is intact.
      file.offsets.set(3, 12);
      return sound(file);
    },
  ],
  ["no table", () => plan().write("trailer\n<< /Root 1 0 R >>\nstartxref\n9\n%%EOF").bytes()],
  [
    "packed objects",
    () =>
      new TestFile()
        .object(1, CATALOG)
        .objectStream(4, { 2: PAGES, 3: PAGE, 5: "<< /Subtype /Link >>" })
        .write("trailer\n<< /Root 1 0 R >>\n")
        .end(9)
        .bytes(),
  ],
  [
    "data that leads to other object streams",
    () => {
      const packed = new TestFile()
        .object(1, CATALOG)
        .objectStream(4, { 2: PAGES, 3: PAGE, 5: "<< /Subtype /Link >>" });
      const start = packed.text.length;
      // Each row is of type 2, an object inside an object stream, and names stream 7, while the
      // objects are really packed in stream 4.
      const rows = [2, 3, 5].map((num, index) => [num, 2, 7, index] as const);
      return packed
        .crossReferences(6, [[1, 1, packed.offsets.get(1)!, 0], ...rows], "/Size 7 /Root 1 0 R")
        .end(start)
        .bytes();
    },
  ],
  ["something before its header", () => Buffer.concat([Buffer.from("HTTP/1.1 200 OK\n\n"), sound(plan())])],
])("a file with %s gets a right table behind its bytes", async (_, make) => {
  const damaged = make();
  // Makes sure that the damage is noticed to begin with; otherwise the checks below could pass on
  // a sound file.
  expect(PdfObjects.open(damaged).isIndexRight).toBe(false);
  const mended = withRightIndex(damaged, PdfObjects.open(damaged));
  // What stands before `%PDF` is dropped, as in the case with the HTTP header. From there on, the
  // stored bytes have to stay as they are.
  const stored = damaged.subarray(Buffer.from(damaged).indexOf("%PDF"));
  expect(Buffer.compare(mended.subarray(0, stored.length), stored)).toBe(0);
  const objects = PdfObjects.open(mended);
  expect([objects.isIndexRight, await hasClearPages(objects)]).toEqual([true, true]);
  expect(objects.dict(refValue(3))?.entries.get("Annots")).toEqual([refValue(5)]);
  expect(faultsOf(mended)).toBe("");
});

test("a sound file stays as it is", async () => {
  const bytes = sound(plan());
  expect(withRightIndex(bytes, PdfObjects.open(bytes))).toBe(bytes);
  expect(await hasClearPages(PdfObjects.open(bytes))).toBe(true);
});

test.each([
  ["a list that isn't there", plan(PAGE.replace("[5 0 R]", "9 0 R"))],
  ["an annotation that isn't there", plan(PAGE.replace("5 0 R", "5 0 R 9 0 R"))],
  ["two lists", plan(PAGE.replace(">>", "/Annots [] >>"))],
  ["a stray byte", plan(PAGE.replace("/Annots", "x /Annots"))],
  ["another generation", plan(PAGE, PAGES, CATALOG.replace("2 0 R", "2 7 R"))],
  ["another generation of their resources", plan(PAGE.replace(">>", "/Resources 5 3 R >>"))],
  ["another generation of anything in the catalogue", plan(PAGE, PAGES, CATALOG.replace(">>", "/Names 5 3 R >>"))],
  ["an annotation that breaks off", plan(PAGE).object(5, "<< /Subtype /Link /Rect [0 0")],
])("pages with %s can be read in more ways than one", async (_, file) => {
  // The table is added after the change to the text, so it is the objects that have to give the
  // false, not their offsets.
  expect(await hasClearPages(PdfObjects.open(sound(file)))).toBe(false);
});

test.each([
  ["a stray byte", plan(PAGE.replace("/Annots", "x /Annots"))],
  ["another generation", plan(PAGE, PAGES.replace("3 0 R", "3 1 R"))],
])("objects with %s are written behind the file as we read them", async (_, file) => {
  const damaged = sound(file);
  const mended = withClearObjects(damaged, PdfObjects.open(damaged));
  expect(Buffer.compare(mended.subarray(0, damaged.length), damaged)).toBe(0);
  const objects = PdfObjects.open(mended);
  expect(await hasClearPages(objects)).toBe(true);
  expect(objects.dict(refValue(3))?.entries.get("Annots")).toEqual([refValue(5)]);
});

// In the second case object 5 starts at 8 + 2 = 10 and object 6 at 8, so the header runs against
// the order of the data. In the third, object 6 starts at 9 + 21 = 30 with a string that is never
// closed, though the table doesn't list it.
test.each([
  ["says to hold more than is true", "/N 2 /First 4", "5 0 << /Subtype /Link >>"],
  ["lists its objects in another order than is true", "/N 2 /First 8", "5 2 6 0 7 << /Subtype /Link >>"],
  ["holds a former object that breaks off", "/N 2 /First 9", "5 0 6 21 << /Subtype /Link >> (x"],
])("an object stream that %s can be read in more ways than one", async (_, entries, data) => {
  const file = new TestFile().object(1, CATALOG).object(2, PAGES).object(3, PAGE);
  file.stream(4, `/Type /ObjStm ${entries}`, data);
  const start = file.text.length;
  const plain = [1, 2, 3, 4].map((num) => [num, 1, file.offsets.get(num)!, 0] as const);
  // Object 5 is entry 0 of stream 4, and 9 is the cross-reference stream itself, found at `start`.
  file.crossReferences(9, [...plain, [5, 2, 4, 0], [9, 1, start, 0]], "/Size 10 /Root 1 0 R").end(start);
  const objects = PdfObjects.open(file.bytes());
  // Object 5 can be read all the same, so hasClearPages has to notice more than a missing object.
  expect(objects.dict(refValue(5))).toBeDefined();
  expect(await hasClearPages(objects)).toBe(false);
});
