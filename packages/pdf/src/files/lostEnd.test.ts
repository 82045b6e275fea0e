/*
 * Checks how files that end too early, or whose page tree leads to something other than pages, are
 * given a readable state again. Each test builds the bytes of a file and runs them through
 * withLostEnd, withoutLostPages or newestWholeState. Changes are written behind the old bytes as
 * an update, so a test opens the result again and looks objects up by number to see their newest
 * values.
 */
import { expect, test } from "vitest";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { refValue } from "../objects/syntax/pdfValue";
import { latin1Bytes } from "../objects/syntax/text";
import { TestFile } from "../objects/testFiles";
import { blobByteReader, bytesAsBlob } from "./byte-ranges/blobs";
import { newestWholeState, withLostEnd, withoutLostPages } from "./lostEnd";
import { RangedPdfReader } from "./ranged-reader/rangedPdfReader";

test("a file that breaks off keeps the pages behind a lost one", () => {
  // The tree promises 5 pages: 3 in branch 3 and 2 in branch 4. Objects 97, 98 and 99 don't exist,
  // and object 2 also lists itself, which mustn't end in an endless walk.
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    "<< /Type /Pages /Count 5 /Kids [3 0 R 4 0 R 2 0 R] >>",
    "<< /Type /Pages /Parent 2 0 R /Count 3 /Kids [5 0 R 99 0 R 6 0 R] >>",
    "<< /Type /Pages /Parent 2 0 R /Count 2 /Kids [97 0 R 98 0 R] >>",
    "<< /Type /Page /Parent 3 0 R >>",
    "<< /Type /Page /Parent 3 0 R >>",
  ];
  const text = objects.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`).join("");
  // Object 7 stops after 3 of the 9 bytes of its stream. There must be no startxref, since
  // withLostEnd returns a file that has one as it is.
  const bytes = new TextEncoder().encode(`%PDF-1.7\n${text}7 0 obj\n<< /Length 9 >>\nstream\n0 0`);
  const mended = PdfObjects.open(withLostEnd(bytes, PdfObjects.open(bytes)));
  const branch = (num: number) => {
    const entries = mended.dict(mended.get(num))?.entries;
    return [entries?.get("Count"), entries?.get("Kids")];
  };
  // Branch 3 keeps 2 pages, branch 4 has none and drops out, and object 2 within itself counts 0,
  // so the total is 2.
  expect(branch(2)).toEqual([2, [refValue(3)]]);
  expect(branch(3)).toEqual([2, [refValue(5), refValue(6)]]);
});

// While the file isn't read whole, a branch is written again only if its count is unreadable and
// no kid was dropped. So 2x becomes 2 with both kids there, stays unreadable with 99 among them,
// and a readable 1 stays although two pages are found.
test.each([
  ["2x", "[3 0 R 4 0 R]", 2],
  ["2x", "[3 0 R 99 0 R]", null], // the page may only be too much to be read
  ["1", "[3 0 R 4 0 R]", 1],
])("a page tree that isn't read whole, with %s for the number of its pages %s, tells %s", (count, kids, told) => {
  // The bare x behind /Lang is what keeps the file from counting as completely read, even in the
  // row whose count and kids are in order.
  const bytes = new TestFile()
    .object(1, "<< /Type /Catalog /Pages 2 0 R /Lang x >>")
    .object(2, `<< /Type /Pages /Count ${count} /Kids ${kids} >>`)
    .object(3, "<< /Type /Page /Parent 2 0 R >>")
    .object(4, "<< /Type /Page /Parent 2 0 R >>")
    .table([1, 2, 3, 4], "/Size 5 /Root 1 0 R")
    .bytes();
  const mended = PdfObjects.open(withoutLostPages(bytes, PdfObjects.open(bytes)));
  expect(mended.dict(mended.get(2))?.entries.get("Count")).toBe(told);
});

test("a page takes its place again where the page tree leads to a font instead", () => {
  // Page 3 names object 2 as its parent but isn't listed, and 6 is a stream, which can't be a
  // page. One stray page for one missing kid is an exact match; with unequal numbers the list
  // would stay as it is.
  const file = new TestFile()
    .object(1, "<< /Type /Catalog /Pages 2 0 R >>")
    .object(2, "<< /Type /Pages /Kids [6 0 R 4 0 R] /Count 2 >>")
    .object(3, "<< /Type /Page /Parent 2 0 R >>")
    .object(4, "<< /Type /Page /Parent 2 0 R >>")
    .stream(6, "/Subtype /Type1C", "font");
  const bytes = file.table([1, 2, 3, 4, 6], "/Size 7 /Root 1 0 R").bytes();
  const mended = PdfObjects.open(withoutLostPages(bytes, PdfObjects.open(bytes)));
  expect(mended.dict(mended.get(2))?.entries.get("Kids")).toEqual([refValue(3), refValue(4)]);
});

test("a page that stands in place of the page tree gets one above it", () => {
  // The table ends at object 3, yet the page refers to 7. A new object with that number would
  // suddenly be the page's annotation, so the new trunk has to go above the highest reference,
  // too.
  const bytes = new TestFile()
    .object(1, "<< /Type /Catalog /Pages 3 0 R >>")
    .object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /Rotate 90 >>")
    .object(3, "<< /Type /Page /Parent 2 0 R /Annots [7 0 R] >>")
    .table([1, 2, 3], "/Size 4 /Root 1 0 R")
    .bytes();
  const mended = PdfObjects.open(withoutLostPages(bytes, PdfObjects.open(bytes)));
  const entry = (num: number, key: string) => mended.dict(mended.get(num))?.entries.get(key);
  const trunk = refValue(8); // 7 is somebody's already
  expect([entry(1, "Pages"), entry(3, "Parent")]).toEqual([trunk, trunk]);
  // The rotation comes from object 2, the page's former parent. Without the copy the page would
  // lose it when its Parent changes.
  expect([entry(8, "Kids"), entry(8, "Count"), entry(8, "Rotate")]).toEqual([[refValue(3)], 1, 90]);
});

test("a file with more pages than can be shown is refused", async () => {
  // One page listed 100,001 times is enough: a repeated page counts each time, while a repeated
  // branch doesn't.
  const kids = "3 0 R ".repeat(100_001);
  const bytes = new TestFile()
    .object(1, "<< /Type /Catalog /Pages 2 0 R >>")
    .object(2, `<< /Type /Pages /Count 100001 /Kids [${kids}] >>`)
    .object(3, "<< /Type /Page /Parent 2 0 R >>")
    .table([1, 2, 3], "/Size 4 /Root 1 0 R")
    .bytes();
  expect(() => withoutLostPages(bytes, PdfObjects.open(bytes))).toThrow("more than 100,000 pages");
  // The limit belongs to the mending. The ranged reader still tells the number of pages.
  const reader = await RangedPdfReader.open(blobByteReader(bytesAsBlob(bytes)));
  expect(await reader!.pageCount()).toBe(100_001);
});

// Line ends right behind %%EOF stay with the file. Up to 512 bytes of mere whitespace, zero bytes
// among them, are left alone, but 5000 are cut. A rest that has its own startxref is kept, and so
// is any rest behind a startxref of 0.
test.each([
  ["startxref\n9\n%%EOF\r\n", "12 0 obj\n<< /Type", true],
  ["startxref\n9\n%%EOF\n", "12 0 o", true],
  ["startxref\n9\n%%EOF", "\0\0\0obj", true],
  ["startxref\n9\n%%EOF\n", "\0\r\n\0", false],
  ["startxref\n9\n%%EOF\r\n", "\0".repeat(5000), true],
  ["startxref\n9\n%%EOF", "\r\n", false],
  ["startxref\n9\n%%EOF", "\n12 0 obj\n1\nendobj\nxref startxref\n40\n%%E", false], // only its last letters are missing
  ["startxref\n0\n%%EOF", "\n12 0 obj\n<<", false], // the first part of a file made for the web
])("what broke off behind %j is cut off: %j", (file, rest, isCut) => {
  const bytes = new TextEncoder().encode(file + rest);
  expect(new TextDecoder().decode(newestWholeState(bytes))).toBe(isCut ? file : file + rest);
});

test.each(["table", "stream"])("an update that broke off within its %s is whole", (kind) => {
  const file = new TestFile()
    .object(1, "<< /Pages 2 0 R >>")
    .object(2, "<< /Kids [3 0 R] /Count 1 >>")
    .object(3, "<< >>");
  if (kind === "table") file.table([1, 2, 3], "/Size 4 /Root 1 0 R");
  else {
    // Taken before the cross-reference stream is added, as end() needs the place where that
    // section starts.
    const start = file.text.length;
    const rows = [1, 2, 3].map((num) => [num, 1, file.offsets.get(num)!, 0] as const);
    file.crossReferences(4, rows, "/Size 5 /Root 1 0 R").end(start);
  }
  // The 12 bytes of stream 9 look like the header of an object 7, which must not be taken for one.
  const added =
    "\n9 0 obj\n<< /Length 12 >>\nstream\n7 0 obj (no)\nendstream\nendobj\n3 0 obj\n<< /New 9 0 R >>\nendobj\n";
  // Either beginning shows that the objects before it are all there, so the update only needs a
  // new end.
  const end = kind === "table" ? "xref\n3 1\n00000" : "10 0 obj\n<< /Type /XRef /W [1";
  const stateOf = (text: string) => {
    const objects = PdfObjects.open(newestWholeState(latin1Bytes(file.text + text)));
    return [objects.dict(objects.get(3))?.entries.has("New"), objects.get(9) !== undefined, objects.get(7)];
  };
  expect(stateOf(added + end)).toEqual([true, true, undefined]);
  // Without the start of a table or stream, more objects could have followed, so the whole update
  // goes, object 9 included. The second cut also takes the last > of object 3.
  for (const cut of [added, added.slice(0, -9)]) expect(stateOf(cut)).toEqual([false, false, undefined]);
});
