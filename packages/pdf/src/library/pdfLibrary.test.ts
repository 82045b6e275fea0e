/*
 * Builds small PDF files as text, many of them damaged on purpose, opens them with `loadPdfAsIs`
 * and checks what the document then holds. Several cases go on to save the document and read the
 * bytes back, since an object can look right in memory and still be lost or revived by the save.
 * No case shares a document with another. Offsets are taken while a file is being written, so
 * later damage swaps characters one for one wherever the table still has to fit.
 */
import { deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { latin1Bytes, latin1Text } from "../objects/syntax/text";
import { TestFile } from "../objects/testFiles";
import { plainFile } from "../security/testFiles";
import {
  loadPdfAsIs,
  type PDFDict,
  PDFDocument,
  PDFName,
  type PDFRawStream,
  PDFRef,
  savePackedPdf,
  savePdfAsIs,
} from "./pdfLibrary";

const PAGE = "<< /MediaBox [0 0 200 100] >>";
/**
 * Objects that are passed in replace the default ones of the same number. The defaults carry no
 * Type, so the types of the catalog, the tree and the pages have to come from `typePages`.
 */
const open = (objects: Readonly<Record<number, string>>) =>
  loadPdfAsIs(
    plainFile({ 1: "<< /Pages 2 0 R >>", 2: "<< /Kids [3 0 R 4 0 R] >>", 3: PAGE, 4: PAGE, ...objects }, "/Root 1 0 R"),
  );

test("pages are found without their types", async () => {
  const document = await open({ 4: "<< /Kids [5 0 R 6 0 R] >>", 5: "<< /Type /Page >>", 6: PAGE });
  expect(document.getPages().map(({ ref }) => ref.objectNumber)).toEqual([3, 5, 6]);
});

// The library makes a page leaf of node 2 here. `typePages` still follows its Kids because it is
// the node that the catalog's Pages entry names; further down, a node typed as a page stays one.
test("the page tree is one also where it calls itself a page", async () => {
  const document = await open({ 2: "<< /Type /Page /Kids [3 0 R 4 0 R] >>" });
  expect(document.getPages().map(({ ref }) => ref.objectNumber)).toEqual([3, 4]);
});

// Up to 15 digits are read in one go: `-.002` becomes -(2 / 1000), and 123456789012.125 has just
// 15. The 18 digits of 0.12345678901234567, the leading plus and the sign within `5-3` are left to
// the library's own parser.
test.each([
  ["[-0.50 +3 .5 4. -.002 007 12 0 R 1 2 3]", "[ -0.5 3 0.5 4 -0.002 7 12 0 R 1 2 3 ]"],
  ["[0.12345678901234567 123456789012.125]", "[ 0.12345678901234566 123456789012.125 ]"],
  ["[/A#20B /A#2342 /A/B %c\n true null\f/ /x]", "[ /A#20B /AB /A /B true null / /x ]"],
  ["[5-3 1]", "[ PDFInvalidObject(3 bytes) 1 ]"],
])("%j is read as what it says, the second time too", async (written, read) => {
  // Both objects have the same text, so names that were stored while 5 was read are found by their
  // hash in 6.
  const { context } = await open({ 5: written, 6: written });
  expect([5, 6].map((num) => `${context.lookup(PDFRef.of(num))}`)).toEqual([read, read]);
});

test("a stream ends where its Length says, also when that is an object of its own", async () => {
  // Both words stand in the data, so a search for either would end the stream in the wrong place.
  const text = "BT (downstream, endstream) Tj ET";
  const document = await open({
    5: `<< /Length 6 0 R >>\nstream\n${text}\nendstream`,
    6: `${text.length}`,
    7: "(behind it)",
  });
  // Objects 1 to 4 come from `open`, which leaves 5, 6 and 7. The last would be missing if the
  // stream had run on over it.
  const [content, , behind] = document.context.enumerateIndirectObjects().slice(4);
  expect(Buffer.from((content[1] as PDFRawStream).getContents()).toString()).toBe(text);
  expect(String(behind)).toBe("7 0 R,(behind it)");
});

test("what a later revision deleted or replaced stays gone, also in the saved file", async () => {
  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Kids [3 0 R] >>");
  file.object(3, "<< /Type /Page /MediaBox [0 0 9 9] /Annots [4 0 R 5 1 R] >>").object(4, "(deleted)");
  file.object(5, "(replaced)").table([1, 2, 3, 4, 5], "/Size 6 /Root 1 0 R");
  const previous = /startxref\n(\d+)/.exec(file.text)![1];
  // This section covers two objects from number 4: 4 is free, and 5 is in use with generation 1.
  // The offset is padded to ten digits because table rows have a fixed width.
  file
    .object(5, "(new)", 1)
    .write(`xref\n4 2\n0000000000 00001 f \n${String(file.offsets.get(5)).padStart(10, "0")} 00001 n \n`);
  file.write(`trailer\n<< /Size 6 /Root 1 0 R /Prev ${previous} >>\n`).end(file.text.indexOf("xref\n4 2"));
  const saved = Buffer.from(await savePdfAsIs(await loadPdfAsIs(file.bytes()))).toString("latin1");
  // The page still lists 4 in its Annots, but a reference alone doesn't keep a freed object; only
  // nodes of the page tree are spared.
  expect(saved.match(/\((deleted|replaced|new)\)/g)).toEqual(["(new)"]);
});

test("an object with a number that no reader takes doesn't spoil the saved file", async () => {
  const document = await open({ 2147483647: "(far out)" });
  // Once the far object is dropped, numbering goes on from the highest one kept, 4.
  expect(document.context.nextRef().objectNumber).toBe(5);
  for (const save of [savePdfAsIs, savePackedPdf]) {
    expect((await loadPdfAsIs(await save(document))).getPageCount()).toBe(2);
  }
});

// PDF/A-1 allows no object streams, PDF/A-2 does. `savePackedPdf` sets no `useObjectStreams`
// itself, so the two runs differ only in the part that the metadata names.
test("objects are packed into streams unless the file's own standard forbids it", async () => {
  const metadata = (part: number) =>
    `<x xmlns:pdfaid="http://www.aiim.org/pdfa/ns/id/" pdfaid:part="${part}" pdfaid:conformance="B"/>`;
  for (const part of [1, 2]) {
    const xmp = `<< /Type /Metadata /Subtype /XML /Length ${metadata(part).length} >>\nstream\n${metadata(part)}\nendstream`;
    const document = await open({ 1: "<< /Pages 2 0 R /Metadata 5 0 R >>", 5: xmp, 6: "(packed)" });
    const saved = Buffer.from(await savePackedPdf(document)).toString("latin1");
    expect(saved.includes("/ObjStm")).toBe(part === 2);
  }
});

test("a new object doesn't take the place of one that a page lists but that was never written", async () => {
  const { context } = await open({ 3: "<< /Type /Page /Annots [9 0 R 9999999 0 R] >>" });
  // The highest object written is 4, but the reference to 9 reserves that number. The one to
  // 9999999 doesn't count, or numbering would go on from there.
  expect(context.nextRef().objectNumber).toBe(10);
});

test("pictures that are embedded only with the save take no numbers from each other", async () => {
  const halfClear = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP4z8DQAAAEgQGALFXOsAAAAABJRU5ErkJggg==";
  const document = await PDFDocument.create();
  for (let picture = 0; picture < 2; picture++) await document.embedPng(halfClear);
  const saved = Buffer.from(await savePdfAsIs(document)).toString("latin1");
  // A picture with transparency is written as an image and a mask, both with this Subtype: 2 × 2 =
  // 4. If the highest number were worked out before the flush, numbers already promised could be
  // given out twice, and one object would overwrite another.
  expect(saved.match(/\/Subtype \/Image/g)).toHaveLength(4);
});

// In the first case the data of 4 must end where object 3 begins, not at the `endstream` of object
// 5. In the second the table calls 3 free, and it is kept because the page tree leads to it.
test.each([
  ["the end of a stream before it", "stream\n(no end)", [3, 4, 5], []],
  ["its entry in the table", "stream\nendstream", [4, 5], [3]],
])("a page outlives damage to %s", async (_, content, used, free) => {
  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Kids [3 0 R] >>");
  // The page is written behind the damaged stream, where a stream without an end would swallow it.
  file.object(4, `<< /Length 9 >>\n${content}`).object(3, PAGE).stream(5, "", "data");
  const document = await loadPdfAsIs(file.table([1, 2, ...used], "/Size 6 /Root 1 0 R", free).bytes());
  expect((await loadPdfAsIs(await savePdfAsIs(document))).getPageCount()).toBe(1);
});

test("damage that the library can't get past doesn't keep a drawing from being opened", async () => {
  const text = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Kids [3 0 R] >>").object(3, PAGE).text;
  // Without the header line the library gives up, and with no offset behind `startxref` the
  // objects must be found by searching.
  const headless = `${text.slice("%PDF-1.7\n".length)}trailer\n<< /Root 1 0 R >>\nstartxref\n`;
  expect((await loadPdfAsIs(Buffer.from(headless, "latin1"))).getPageCount()).toBe(1);
});

test("one bad byte costs no more than the object that it is in", async () => {
  const packed = new TestFile().objectStream(4, {
    1: "<< /Pages 2 0 R >>",
    2: "<< /Kids [3 0 R] >>",
    3: PAGE,
    5: "x << /A 1 >>",
  });
  const start = packed.text.length;
  // Type 2 rows give the object stream, 4, and the index within it. The rows for 4 and 6 are of
  // type 1 and give offsets.
  const rows = [1, 2, 3, 5].map((num, index) => [num, 2, 4, index] as const);
  packed.crossReferences(6, [...rows, [4, 1, packed.offsets.get(4)!, 0], [6, 1, start, 0]], "/Size 7 /Root 1 0 R");
  const bytes = packed.end(start).bytes();
  expect((await loadPdfAsIs(bytes)).getPageCount()).toBe(1);

  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Kids [3 0 R] >>").object(3, PAGE);
  const text = file.object(4, "<< /A [1 x 2] y /B 3 >>").table([1, 2, 3, 4], "/Size 5 x /Root 1 0 R").text;
  const document = await loadPdfAsIs(latin1Bytes(text.replace("%PDF-1.7", "%PDF-x.7")));
  expect(document.getPageCount()).toBe(1);
  // Only who changes the object changes its text, and then writes what every program reads.
  const stored = "4 0 obj\n<< /A [1 x 2] y /B 3 >>";
  expect(latin1Text(await savePdfAsIs(document))).toContain(stored);
  (document.context.lookup(PDFRef.of(4)) as PDFDict).set(PDFName.of("B"), document.context.obj(4));
  // The stray `x` in the array becomes null, and the `y` between the entries is kept as its byte,
  // 0x79, under a key of its own.
  expect(latin1Text(await savePdfAsIs(document)).replace(/\s+/g, " ")).toContain(
    "<< /A [ 1 null 2 ] /B 4 /QuorvelUnread [ <79> ] >>",
  );
});

test("a file that would take all time or memory is refused", async () => {
  // Node 2 leads to 4 and 4 back to 2, which `typePages` has already visited.
  await expect(open({ 4: "<< /Type /Pages /Kids [2 0 R] >>" })).rejects.toThrow("leads back into itself");
  // 70 million zero bytes shrink to a small fraction of that, so the file's own size gives no hint
  // of what unpacking would take.
  const data = deflateSync(Buffer.alloc(70_000_000)).toString("latin1");
  const entries = `/Type /ObjStm /N 1 /First 4 /Filter /FlateDecode /Length ${data.length}`;
  await expect(open({ 5: `<< ${entries} >>\nstream\n${data}\nendstream` })).rejects.toThrow("too large");
});

test("an update of a file that broke off behind its table counts", async () => {
  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Kids [3 0 R] >>").object(3, PAGE);
  file.write("trailer\n<< /Root 1 0 R >>\nstartxref\n").object(1, "<< /Pages 2 0 R /Lang (en) >>");
  const { catalog } = await loadPdfAsIs(file.table([1, 2, 3], "/Size 4 /Root 1 0 R").bytes());
  expect(catalog.has(PDFName.of("Lang"))).toBe(true);
});

test("of two generations of an object the one that the file leads to counts", async () => {
  const file = new TestFile().object(1, "<< /Type /Catalog /Pages 2 0 R >>").object(3, PAGE);
  // Generation 9 has no pages, so taking the higher generation would give a count of 0.
  const bytes = file
    .object(2, "<< /Type /Pages /Kids [] /Count 0 >>", 9)
    .object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
    .table([1, 2, 3], "/Size 4 /Root 1 0 R")
    .bytes();
  expect((await loadPdfAsIs(bytes)).getPageCount()).toBe(1);
});

test("an object whose number was damaged takes no other's place", async () => {
  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Kids [3 0 R] >>").object(3, PAGE);
  const text = file.object(13, "<< /A 1 >>").table([1, 2, 3, 13], "/Size 14 /Root 1 0 R").text;
  // The object now reads as `3 0 obj`, one byte behind the offset listed for 13 and away from the
  // one for 3. It is therefore read as a stray, and the page is put back in its place.
  const { context } = await loadPdfAsIs(latin1Bytes(text.replace("13 0 obj", "x3 0 obj")));
  expect(context.lookup(PDFRef.of(3))?.toString()).toContain("/MediaBox");
});

test("a damaged object that was written anew stays as it is now", async () => {
  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Kids [3 0 R] >>").object(3, PAGE);
  const bytes = file
    .object(4, "<< /A y /B 3 >>")
    .object(4, "(mended)")
    .table([1, 2, 3, 4], "/Size 5 /Root 1 0 R")
    .bytes();
  // Stored text of damaged objects is written back on saving, which must not bring back the first
  // object 4 over the second.
  const saved = latin1Text(await savePdfAsIs(await loadPdfAsIs(bytes)));
  expect(saved).toMatch(/4 0 obj\n\(mended\)/);
});
