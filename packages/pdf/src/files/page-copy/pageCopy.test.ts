import { expect, test } from "vitest";
import { PdfObjects } from "../../objects/reader/pdfObjects";
import { dictFromRecord, type dictValue, nameValue, type PdfValue, refValue } from "../../objects/syntax/pdfValue";
import { latin1Text } from "../../objects/syntax/text";
import { TestFile } from "../../objects/testFiles";
import { protectWithPasswords } from "../../security/password-protection/protectWithPasswords";
import { bytesAsBlob } from "../byte-ranges/blobs";
import { parseLoneValue } from "../page-extract/minimalPdf";
import { AppendWriter } from "./appendWriter";
import { copyPages, type PageCopyResult } from "./copyPages";
import { readNamedDests } from "./destinations";
import { openMemorySource, openRangedSource, type PageCopySource } from "./pageCopySource";
import { copiedPageLabels, type PageLabelRange, readPageLabels } from "./pageLabels";
import { pageTreeLeaves } from "./pageTree";
import { pdfStringText, pdfTextString } from "./textStrings";

const stream = (entries: string, data: string, length: number | string = data.length) =>
  `<< /Length ${length} ${entries} >>\nstream\n${data}\nendstream`;

function fileOf(objects: Readonly<Record<number, string>>): Uint8Array {
  const file = new TestFile();
  for (const [num, body] of Object.entries(objects)) file.object(Number(num), body);
  return file.table(Object.keys(objects).map(Number), "/Size 99 /Root 1 0 R").bytes();
}

const SOURCE = fileOf({
  1: "<< /Pages 2 0 R /AcroForm << /Fields [20 0 R 23 0 R] /DA (/F 9 Tf) /NeedAppearances true /DR << /Font << /B 10 0 R >> >> >> >>",
  2: "<< /Kids [3 0 R 4 0 R] /MediaBox [0 0 9 9] /Rotate 90 /Resources 5 0 R >>",
  3: "<< /Type /Page /Rotate 0 /Contents 6 0 R /Annots 7 0 R /StructParents 1 /B [9 0 R] /Parent 2 0 R >>",
  4: "<< /Type /Page >>",
  5: "<< /Font 8 0 R /XObject << /Thumb 10 0 R >> /B 1 >>",
  6: stream("", `${" ".repeat(70_000)}BT ET`, "11 0 R"),
  7: "[12 0 R 13 0 R 14 0 R 21 0 R 22 0 R 23 0 R]",
  8: "<< /B 10 0 R /PZ 10 0 R /Stra#C3#9Fe 10 0 R >>",
  10: "<< /Type /Font /B 1 >>",
  11: "70005",
  12: "<< /Subtype /Link /Dest [4 0 R /Fit] >>",
  13: "<< /Subtype /Link /A << /S /GoTo /D (by name) >> /Catalog 1 0 R /Other 4 0 R /Own 3 0 R >>",
  14: `<< /Subtype /FreeText /Contents (see >> stream\nhere) /AP 15 0 R >>`,
  15: "<< /N << /B 16 0 R >> /D 16 0 R >>",
  16: stream("/Thumb 10 0 R /Subtype /Form /B 16", "wrong length", 3),
  20: "<< /T (size) /FT /Btn /Kids [21 0 R 22 0 R] >>",
  21: "<< /Subtype /Widget /Parent 20 0 R /AP << /N << /B 16 0 R /Off 16 0 R >> >> >>",
  22: "<< /Subtype /Widget /Parent 20 0 R >>",
  23: "<< /Subtype /Widget /T (note) /FT /Tx >>",
});

/** A file of the copy alone, as its reader sees it. */
function written(copy: PageCopyResult): { bytes: Uint8Array; pdf: PdfObjects } {
  const writer = new AppendWriter(100);
  writer.text("%PDF-1.7\n");
  writer.object({ num: 1, text: "1 0 obj\n<< /Type /Catalog /Pages 2 0 R >>\nendobj\n" });
  const kids = copy.leafNums.map((num) => `${num} 0 R`);
  writer.object({ num: 2, text: `2 0 obj\n<< /Type /Pages /Count ${kids.length} /Kids [${kids}] >>\nendobj\n` });
  for (const object of copy.objects) writer.object(object);
  const start = writer.pos;
  writer.text("xref\n0 1\n0000000000 65535 f \n");
  for (const [num, offset] of writer.offsets) {
    writer.text(`${num} 1\n${String(offset).padStart(10, "0")} 00000 n \n`);
  }
  writer.text(`trailer\n<< /Size ${copy.next} /Root 1 0 R >>\nstartxref\n${start}\n%%EOF\n`);
  const bytes = Buffer.concat(writer.finish() as Uint8Array[]);
  return { bytes, pdf: PdfObjects.open(bytes) };
}

/** Slices of the file as bytes, so that copies can be compared. */
async function withBytes(copy: PageCopyResult): Promise<PageCopyResult> {
  const objects = copy.objects.map(async (object) => {
    if (!object.stream) return object;
    const parts = object.stream.parts.map(async (part) =>
      part instanceof Uint8Array ? part : new Uint8Array(await part.arrayBuffer()),
    );
    return { ...object, stream: { ...object.stream, parts: await Promise.all(parts) } };
  });
  return { ...copy, objects: await Promise.all(objects) };
}

const memory = () => openMemorySource(SOURCE)!.source;
const ranged = async () => (await openRangedSource(bytesAsBlob(SOURCE)))!.source;

test.each<[string, () => PageCopySource | Promise<PageCopySource>]>([
  ["in memory", memory],
  ["read by ranges", ranged],
])("copies a page with all it reaches out of a file %s", async (_, source) => {
  const usedNames = new Set(["size", "size_2"]);
  const copy = await withBytes((await copyPages(await source(), 1, [0], 3, 2, { fields: { usedNames } }))!);
  const { bytes, pdf } = written(copy);
  const at = (value: PdfValue | undefined, ...path: (string | number)[]): PdfValue | undefined =>
    path.reduce<PdfValue | undefined>(
      (inner, key) => (typeof key === "number" ? pdf.array(inner)?.[key] : pdf.dict(inner)?.entries.get(key)),
      value,
    );
  const page = refValue(3);
  expect([...pdf.dict(page)!.entries.keys()].sort()).toEqual(
    ["Annots", "Contents", "MediaBox", "Parent", "Resources", "Rotate", "Type"].sort(),
  );
  expect([at(page, "Rotate"), pdf.rawStreamData(at(page, "Contents"))?.length]).toEqual([0, 70_005]);

  // Keys that are free names stay; the same keys of other dictionaries go.
  const keys = (value: PdfValue | undefined) => [...(pdf.dict(value)?.entries.keys() ?? [])];
  expect(keys(at(page, "Resources"))).toEqual(["Font", "XObject"]);
  expect(keys(at(page, "Resources", "Font"))).toEqual(["B", "PZ", "Straße"]);
  expect(latin1Text(bytes)).toContain("/Stra#C3#9Fe "); // as the page's content has it
  expect(keys(at(page, "Resources", "XObject"))).toEqual(["Thumb"]);
  expect(keys(at(page, "Resources", "Font", "B"))).toEqual(["Type"]);
  const [link, text, button] = pdf.array(at(page, "Annots"))!;
  expect(keys(at(text, "AP", "N"))).toEqual(["B"]);
  expect(keys(at(button, "AP", "N"))).toEqual(["B", "Off"]);
  expect(keys(at(text, "AP", "D")).sort()).toEqual(["B", "Length", "Subtype"]);
  expect(latin1Text(pdf.rawStreamData(at(text, "AP", "D"))!).trim()).toBe("wrong length");

  expect(copy.linksDropped).toBe(1);
  expect([at(link, "Catalog"), at(link, "Other"), at(link, "Own")]).toEqual([null, null, page]);

  expect([copy.fieldsRenamed, copy.fieldTops.length, usedNames.has("size_3"), usedNames.has("note")]).toEqual([
    1,
    2,
    true,
    true,
  ]);
  expect(pdf.text(at(button, "Parent", "T"))).toBe("size_3");
  expect(at(button, "Parent", "Kids", 0)).toEqual(button);
  expect([...copy.acro.keys()]).toEqual(["DR", "DA", "NeedAppearances"]);
});

test("a button that resets fields brings none from the pages left behind", async () => {
  const file = fileOf({
    1: "<< /Pages 2 0 R /AcroForm << /Fields [5 0 R 6 0 R 8 0 R 9 0 R] >> >>",
    2: "<< /Kids [3 0 R 4 0 R] >>",
    3: "<< /Type /Page /Annots [5 0 R 7 0 R] >>",
    4: "<< /Type /Page /Annots [8 0 R 10 0 R 11 0 R] >>",
    5: "<< /Subtype /Widget /T (reset) /FT /Btn /A << /S /ResetForm /Fields [6 0 R 8 0 R 9 0 R] >> >>",
    6: "<< /T (size) /FT /Tx /Kids [7 0 R 11 0 R] >>",
    7: "<< /Subtype /Widget /Parent 6 0 R /P 3 0 R >>",
    8: "<< /Subtype /Widget /T (price) /FT /Tx /V (secret) /P 4 0 R >>",
    9: "<< /T (cost) /FT /Tx /V (secret) /Kids [10 0 R] >>",
    10: "<< /Subtype /Widget /Parent 9 0 R /P 4 0 R >>",
    11: "<< /Subtype /Widget /Parent 6 0 R /P 4 0 R >>",
  });
  const usedNames = new Set(["size"]);
  const copy = (await copyPages(openMemorySource(file)!.source, 1, [0], 3, 2, { fields: { usedNames } }))!;
  const { pdf } = written(copy);
  const names = copy.fieldTops.map((num) => pdf.text(pdf.dict(refValue(num))?.entries.get("T")));
  expect(names.sort()).toEqual(["reset", "size_2"]);
  const [button, widget] = pdf.array(pdf.dict(refValue(3))?.entries.get("Annots"))!;
  const reset = pdf.array(pdf.dict(pdf.dict(button)?.entries.get("A"))?.entries.get("Fields"))!;
  expect(reset.map((field) => pdf.resolve(field) ?? null).slice(1)).toEqual([null, null]);
  expect(pdf.array(pdf.dict(reset[0])?.entries.get("Kids"))).toEqual([widget]);
  expect(pdf.dict(widget)?.entries.get("Parent")).toEqual(reset[0]);
});

test("both sources give the same copy, and refuse a protected file", async () => {
  const copies = await Promise.all([memory(), await ranged()].map((source) => copyPages(source, 1, [1, 0, 1], 50, 9)));
  const [first, second] = await Promise.all(copies.map((copy) => withBytes(copy!)));
  expect(Buffer.from(written(second).bytes)).toEqual(Buffer.from(written(first).bytes));
  expect(first.leafNums).toEqual([50, 51, 50]);
  expect(await copyPages(memory(), 1, [2], 50, 9)).toBeNull();

  const locked = protectWithPasswords(SOURCE, { permissionsPassword: "owner" });
  expect([openMemorySource(locked), await openRangedSource(bytesAsBlob(locked))]).toEqual([null, null]);
});

test("a page isn't copied without what can't be read of it", async () => {
  const file = new TestFile()
    .object(1, "<< /Pages 2 0 R >>")
    .object(2, "<< /Kids [3 0 R] >>")
    .object(3, "<< /Type /Page /Contents 4 0 R >>")
    .object(4, stream("", "q Q"));
  file.offsets.set(4, file.offsets.get(3)!);
  const bytes = file.table([1, 2, 3, 4], "/Size 9 /Root 1 0 R").bytes();
  const { source } = (await openRangedSource(bytesAsBlob(bytes)))!;
  await expect(copyPages(source, 1, [0], 3, 2)).rejects.toThrow("object 4 can't be read");
});

test("a stream whose length leads back to itself ends where its data does", async () => {
  const bytes = fileOf({ 1: "<< >>", 2: stream("", "data", "2 0 R") });
  const { source } = (await openRangedSource(bytesAsBlob(bytes)))!;
  expect((await source.get(2))?.stream?.length).toBe("data\n".length);
});

test("a page tree gives each page once, and must have bounds", async () => {
  const tree = (objects: Readonly<Record<number, string>>) =>
    pageTreeLeaves(openMemorySource(fileOf({ 1: "<< >>", ...objects }))!.source, refValue(2));
  const looping = await tree({ 2: "<< /Kids [3 0 R 2 0 R 3 0 R 4 0 R] >>", 3: "<< >>", 4: "<< /Kids [3 0 R] >>" });
  expect(looping.leaves.map(({ num }) => num)).toEqual([3]);
  expect([...looping.tree]).toEqual([2, 3, 4]);
  const deep = Array.from({ length: 40 }, (_, level) => [level + 2, `<< /Kids [${level + 3} 0 R] >>`]);
  await expect(tree(Object.fromEntries(deep))).rejects.toThrow("page tree over its bounds");
  await expect(tree({ 2: "<< /Kids [9 0 R] >>" })).rejects.toThrow("not a page node");
});

test("reads page labels and named destinations", async () => {
  const { source } = openMemorySource(
    fileOf({
      1: "<< /PageLabels << /Kids [2 0 R 3 0 R] >> /Dests << /old [9 0 R] >> /Names << /Dests 4 0 R >> >>",
      2: "<< /Nums [4 << /S /D >>] >>",
      3: "<< /Nums [0 5 0 R (no) << >>] >>",
      4: "<< /Kids [<< /Names [(new) 6 0 R (old) [8 0 R]] >>] >>",
      5: "<< /S /r >>",
      6: "[7 0 R]",
    }),
  )!;
  const catalog = (await source.get(1))!.value as ReturnType<typeof dictValue>;
  expect((await readPageLabels(source, catalog))?.map(({ start }) => start)).toEqual([0, 4]);
  const numbered = dictFromRecord({ PageLabels: dictFromRecord({ Nums: [0, dictFromRecord({ S: nameValue("D") })] }) });
  expect(await readPageLabels(source, numbered)).toBeNull();
  expect([...(await readNamedDests(source, catalog))!]).toEqual([
    ["old", [refValue(8)]],
    ["new", [refValue(7)]],
  ]);
});

const ROMAN = { start: 0, dict: new Map<string, PdfValue>([["S", nameValue("r")]]) };
const SHEETS = {
  start: 3,
  dict: new Map<string, PdfValue>([
    ["S", nameValue("D")],
    ["P", pdfTextString("A-")],
    ["St", 10],
  ]),
};

const COVER = [["P", pdfTextString("C")] as const];

test.each<[string, PageLabelRange[], Parameters<typeof copiedPageLabels>[1], string]>([
  ["a stretch of a range", [ROMAN], [2, 3, 4], "0 << /S /r /St 3 >>"],
  ["a new page first", [ROMAN], [null, 0], "0 << /S /D /St 1 >> 1 << /S /r /St 1 >>"],
  ["a new page last", [ROMAN], [0, 1, null], "0 << /S /r /St 1 >>"],
  ["a new page between", [ROMAN], [0, null, 1], "0 << /S /r /St 1 >> 1 << /S /D /St 2 >> 2 << /S /r /St 2 >>"],
  [
    "a new page that brings its own",
    [ROMAN],
    [0, COVER, null],
    "0 << /S /r /St 1 >> 1 << /P <43> >> 2 << /S /D /St 3 >>",
  ],
  [
    "a new range and a jump",
    [ROMAN, SHEETS],
    [2, 3, 5],
    "0 << /S /r /St 3 >> 1 << /S /D /P <412D> /St 10 >> 2 << /S /D /P <412D> /St 12 >>",
  ],
  ["pages without labels", [], [4, 5], "0 << /S /D /St 5 >>"],
])("keeps the labels of %s", (_, ranges, order, labels) => {
  expect(copiedPageLabels(ranges, order)).toBe(`<< /Nums [${labels}] >>`);
});

test.each([
  ["Name (1)", [0x4e, 0x61, 0x6d, 0x65, 0x20, 0x28, 0x31, 0x29]],
  ["é", [0xfe, 0xff, 0x00, 0xe9]],
])("stores the text %s", (text, bytes) => {
  expect([...pdfTextString(text).bytes]).toEqual(bytes);
  expect(pdfStringText(pdfTextString(text))).toBe(text);
});

test("reads texts with an odd last byte or none at all", () => {
  expect(pdfStringText(parseLoneValue(new TextEncoder().encode("<FEFF00E900>")))).toBe("é");
  expect(pdfStringText(nameValue("T"))).toBeNull();
});
