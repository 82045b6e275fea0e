/*
 * Exercises RangedPdfReader through its public methods on PDF files built in memory. TestFile
 * writes the objects and cross-reference sections, a blob reader serves the bytes by range, and
 * `textOf` reduces a stored object to its bare body for comparison. The cases cover opening, the
 * order in which sections decide, limits, broken reads, prefetching and what is read from forms.
 */
import { expect, test } from "vitest";
import { latin1Text } from "../../objects/syntax/text";
import { TestFile } from "../../objects/testFiles";
import { protectWithPasswords } from "../../security/password-protection/protectWithPasswords";
import { blobByteReader, bytesAsBlob } from "../byte-ranges/blobs";
import { RangedPdfReader } from "./rangedPdfReader";
import type { RangedReaderLimits } from "./rangedReaderLimits";

const MiB = 1_048_576;
const ref = (num: number) => ({ kind: "ref", num, gen: 0 }) as const;

function open(bytes: Uint8Array, limits?: Partial<RangedReaderLimits>, password?: string) {
  return RangedPdfReader.open(blobByteReader(bytesAsBlob(bytes)), limits, { password });
}

async function textOf(reader: RangedPdfReader | null, num: number): Promise<string | null> {
  // Gives null for a missing reader or object, so that a failed open shows up as a failed
  // comparison.
  const span = await reader?.span(num, MiB);
  return span
    ? latin1Text(span.bytes)
        .replace(/^\d+ \d+ obj\s+|\s+endobj\s+$/g, "")
        .trim()
    : null;
}

/** A file of the objects given, each in PDF syntax. */
function fileOf(objects: Readonly<Record<number, string>>): TestFile {
  const file = new TestFile();
  for (const [num, body] of Object.entries(objects)) file.object(Number(num), body);
  return file.table(Object.keys(objects).map(Number), `/Size 99 /Root 1 0 R`);
}

// Each file fails at a different step: one byte below the minimum of 17, a startxref pushed away
// from the end by 4096 spaces, and a startxref with no section where it points.
test.each([
  ["a file of 16 bytes", new Uint8Array(16)],
  ["one without startxref near its end", fileOf({ 1: "<< >>" }).write(" ".repeat(4096)).bytes()],
  ["one whose cross-reference data is missing", new TestFile().end(3).bytes()],
])("doesn't open %s", async (_, bytes) => expect(await open(bytes)).toBeNull());

test("the newest section that names an object decides, also when it frees it", async () => {
  const file = fileOf({ 1: "<< >>", 2: "(old)", 3: "(freed)", 4: "(kept)" });
  // Finds where the newest table so far begins, for the next one's Prev.
  const first = file.text.lastIndexOf("xref\n0 1");
  // The second table lists object 2 anew and marks 3 as free; 1 and 4 are left to the first table.
  file.object(2, "(new)").table([2], `/Size 99 /Root 1 0 R /Prev ${first}`, [3]);
  const reader = await open(file.bytes());
  expect(await textOf(reader, 2)).toBe("(new)");
  expect(reader?.locate(3)).toBeNull();
  expect(await textOf(reader, 3)).toBeNull();
  // The old body of object 2 stands behind object 1, and is no part of it.
  expect(await textOf(reader, 1)).toBe("<< >>");
});

test("the stream that a table names fills only the numbers which the table marks free", async () => {
  const file = new TestFile().object(1, "<< >>").object(2, "(table)").objectStream(5, { 2: "(stream)", 3: "(hidden)" });
  const hybrid = file.text.length;
  // Number, type 2 for a packed object, the object stream's number, and the index in it: object 3
  // gives [3, 2, 5, 1].
  const rows = [2, 3].map((num): [number, number, number, number] => [num, 2, 5, num - 2]);
  file.crossReferences(6, rows, "/Size 9");
  // The table uses 1, 2 and 5 and frees 3 and 4, while the stream names 2 and 3. So 2 stays the
  // table's, 3 comes from the stream, and 4 stays free.
  file.table([1, 2, 5], `/Size 9 /Root 1 0 R /XRefStm ${hybrid}`, [3, 4]);
  const reader = await open(file.bytes());
  expect([await textOf(reader, 2), await textOf(reader, 3)]).toEqual(["(table)", "(hidden)"]);
  expect([reader?.locate(3), reader?.locate(4)]).toEqual([{ kind: "objstm" }, null]);
});

test("tells how many pages a file has that keeps its page tree compressed", async () => {
  const file = new TestFile().objectStream(5, { 1: "<< /Pages 2 0 R >>", 2: "<< /Type /Pages /Count 7 >>" });
  const start = file.text.length;
  const packed = [1, 2].map((num): [number, number, number, number] => [num, 2, 5, num - 1]);
  // Object stream 5 needs a row of type 1 with its offset, or the packed catalog and page tree
  // couldn't be reached.
  file.crossReferences(6, [...packed, [5, 1, file.offsets.get(5)!, 0]], "/Size 9 /Root 1 0 R");
  const reader = await open(file.end(start).bytes());
  expect(await reader?.pageCount()).toBe(7);
});

test("stops at a chain of sections that loops or is too long", async () => {
  const file = fileOf({ 1: "<< >>", 2: "(first)" });
  // Forty saves on top of the first table make 41 sections. Object 1 is found in the newest, but
  // object 2 stands only in the oldest, beyond the default limit.
  for (let save = 0; save < 40; save++) {
    const previous = file.text.lastIndexOf("xref\n0 1");
    file.object(1, `<< /Save ${save} >>`).table([1], `/Size 99 /Root 1 0 R /Prev ${previous}`);
  }
  const bytes = file.bytes();
  expect(await textOf(await open(bytes), 1)).toBe("<< /Save 39 >>");
  expect((await open(bytes))?.locate(2)).toBeNull();
  expect(await textOf(await open(bytes, { maxSections: 41 }), 2)).toBe("(first)");

  const loop = new TestFile().object(1, "(once)");
  // The table starts at the present end of the text, so its Prev points at itself.
  loop.table([1], `/Size 2 /Prev ${loop.text.length}`);
  expect(await textOf(await open(loop.bytes()), 1)).toBe("(once)");
});

test("an object too long for one budget is still read with a larger one", async () => {
  const reader = await open(fileOf({ 1: `(${"a".repeat(500)})` }).bytes());
  // The refusal mustn't be remembered, since the same reader has to give the object when the
  // budget allows it.
  expect(await reader?.span(1, 100)).toBeNull();
  expect((await reader?.span(1, 1000))?.bytes.length).toBeGreaterThan(500);
});

test("takes no part of an object for the whole when its source breaks off", async () => {
  const bytes = fileOf({ 1: "(whole)" }).bytes();
  const source = blobByteReader(bytesAsBlob(bytes));
  let isCut = false;
  // While cut, the source gives nine bytes fewer than asked for without throwing. The reader has
  // to notice the short result, and must not keep it, as the last check shows.
  const read = async (start: number, end: number) => source.read(start, isCut ? end - 9 : end);
  const reader = await RangedPdfReader.open({ length: bytes.length, read });
  isCut = true;
  expect(await textOf(reader, 1)).toBeNull();
  isCut = false;
  expect(await textOf(reader, 1)).toBe("(whole)");
});

test.each([
  [16_384, 1],
  [16_385, 0],
])("reads objects %i bytes apart in %i read together", async (gap, reads) => {
  const file = new TestFile().object(1, "(a)");
  // Object 2 fills the gap exactly: its frame takes 18 bytes, so a gap of 16384 leaves 16366
  // letters.
  file.object(2, `(${"b".repeat(gap - "2 0 obj\n()\nendobj\n".length)})`).object(3, "(c)");
  const reader = await open(file.table([1, 2, 3], "/Size 4").bytes());
  const before = reader!.reads;
  // A joint read covers the gap too, so more bytes than the gap are fetched. One byte further
  // apart, nothing is prefetched, and object 3 is still read on its own afterwards.
  expect((await reader!.prefetch([3, 1, 1], MiB)) > gap).toBe(reads === 1);
  expect(reader!.reads - before).toBe(reads);
  expect(await textOf(reader, 3)).toBe("(c)");
});

test.each([
  ["permissions by signature", "/Perms << >>", true],
  ["the signatures flag", "/AcroForm << /SigFlags 1 >>", true],
  ["a signed field below another", "/AcroForm << /Fields [2 0 R] >>", true],
  ["an unsigned field", "/AcroForm << /Fields [4 0 R] >>", false],
  ["a field that can't be read", "/AcroForm << /Fields [4 0 R 9 0 R] >>", null],
  ["no form", "", false],
])("tells from %s whether a file is signed", async (_, entries, isSigned) => {
  // Object 3 has V but no FT, which it inherits from 2. Object 4 is a signature field without V,
  // so it is unsigned. Object 9 doesn't exist, which turns the "no" into null.
  const reader = await open(
    fileOf({
      1: `<< /Type /Catalog ${entries} >>`,
      2: "<< /FT /Sig /Kids [3 0 R] >>",
      3: "<< /Parent 2 0 R /V << /Type /Sig >> >>",
      4: "<< /FT /Sig /T (open) >>",
    }).bytes(),
  );
  expect(await reader?.signedByForm()).toBe(isSigned);
});

test("gives widgets with what they need, and the order of calculation, of a protected file too", async () => {
  const plain = fileOf({
    1: "<< /Type /Catalog /AcroForm 2 0 R >>",
    2: "<< /Fields [3 0 R] /CO [5 0 R 3 0 R 5 0 R] /DR << /Font << /F 6 0 R >> >> >>",
    3: "<< /T (form) /Kids [5 0 R] >>",
    5: "<< /Subtype /Widget /T (total) /Parent 3 0 R /MK << /CA (Sum) /I 7 0 R >> /P 8 0 R >>",
    6: "<< /Type /Font >>",
    7: "<< /Length 4 >>\nstream\nicon\nendstream",
    8: "<< /Type /Page >>",
  }).bytes();
  // Opening without the password has to give null; with it, the protected copy must pass the same
  // checks as the plain file.
  const locked = protectWithPasswords(plain, { openPassword: "open" });
  expect(await open(locked)).toBeNull();
  for (const reader of [await open(plain), await open(locked, {}, "open")]) {
    // CO names 5, 3 and 5 again: the repeat is dropped, and the order isn't that of the field
    // tree.
    expect(await reader!.calculationOrder()).toEqual(["form.total", "form"]);
    const objects = (await reader!.pageObjects([ref(5)]))!;
    expect(objects.text(objects.dict(objects.dict(ref(5))?.entries.get("MK"))?.entries.get("CA"))).toBe("Sum");
    // The parent, the form's font and the icon come along with the widget, but the page it names
    // under P doesn't.
    expect([3, 6, 7, 8].map((num) => objects.get(num) !== undefined)).toEqual([true, true, true, false]);
  }
});
