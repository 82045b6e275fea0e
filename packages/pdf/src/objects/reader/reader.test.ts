/*
 * Builds small PDF files in memory, opens them with PdfObjects and checks what can be read of
 * them. TestFile appends objects, tables and streams to a text and keeps each object's offset, so
 * a test has to note the text's length before it writes the part that startxref, Prev or XRefStm
 * will point to. Damage is mostly made afterwards by replacing text, or by listing a wrong offset
 * or index. The expected values tell whether the reader went by the cross-reference data or fell
 * back on the object headers in the file.
 */
import { deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { protectWithPasswords } from "../../security/password-protection/protectWithPasswords";
import { StandardDecryptor } from "../../security/standard-handler/standardDecryptor";
import { isDictValue } from "../syntax/pdfValue";
import { latin1Bytes, latin1Text } from "../syntax/text";
import { TestFile } from "../testFiles";
import { decodeRequestedStream, dictOf, getObject } from "./lookup";
import { PdfObjects } from "./pdfObjects";
import { newReaderState } from "./readerState";

/**
 * Many tests leave out object 2. That doesn't make the reader rebuild the file, since opening it
 * only checks that Root leads to a dictionary.
 */
const CATALOG = "<< /Type /Catalog /Pages 2 0 R >>";
const PAGES = "<< /Type /Pages /Kids [3 0 R] /Count 1 >>";

/**
 * The numbers come sorted and without 0, so the tests can compare whole lists.
 */
function numbersOf(reader: PdfObjects): number[] {
  return reader.objectNumbers().map(({ num }) => num);
}

/**
 * Gives an empty text when the stream is missing or the file is locked, so a failed read shows up
 * as a wrong value and not as an exception.
 */
function dataOf(reader: PdfObjects, num: number): string {
  return latin1Text(reader.rawStreamData(reader.get(num)) ?? new Uint8Array());
}

test("an update frees an object and replaces another, and the older bodies stay hidden", () => {
  const file = new TestFile().object(1, CATALOG).object(5, "(old)").object(6, "(old)").table([1, 5, 6], "/Root 1 0 R");
  // Must be taken before the second table is written, as lastIndexOf would then find the newer one
  // and Prev would lead back to it.
  const previous = file.text.lastIndexOf("xref\n0 1");
  file.object(6, "(new)").table([6], `/Root 1 0 R /Prev ${previous}`, [5]);
  const reader = PdfObjects.open(file.bytes());
  expect(reader.get(5)).toBeUndefined();
  expect(reader.text(reader.get(6))).toBe("new");
  expect(numbersOf(reader)).toEqual([1, 6]);
  // With repair the table that frees object 5 isn't read, so its header, which still stands in the
  // file, is enough to bring it back.
  expect(PdfObjects.open(file.bytes(), { repair: true }).get(5)).toBeDefined();
});

test("a hybrid file's stream fills the numbers that its table marks free, and no others", () => {
  const file = new TestFile().object(1, CATALOG).object(4, "(listed twice)").object(7, "(revived)");
  const older = file.text.length;
  file.table([1, 4, 7], "/Root 1 0 R").objectStream(5, { 4: "(in the stream)", 6: "(hidden)" });
  const hybrid = file.text.length;
  const rows = [
    [4, 2, 5, 0],
    [5, 1, file.offsets.get(5)!, 0],
    [6, 2, 5, 1],
  ] as const;
  // Three sources compete here. The newest table lists 4 itself, so the stream's row for 4 loses.
  // It marks 6 free, and the stream's row fills that in. It also marks 7 free, the stream says
  // nothing of 7, and the older table behind Prev mustn't revive it.
  file.crossReferences(8, rows, "/Size 9").table([1, 4], `/Root 1 0 R /XRefStm ${hybrid} /Prev ${older}`, [5, 6, 7]);
  const reader = PdfObjects.open(file.bytes());
  expect([4, 6, 7].map((num) => reader.text(reader.get(num)))).toEqual(["listed twice", "hidden", null]);
});

/** Everything but the catalogue stands in an object stream, listed by a cross-reference stream. */
function compressedFile(): TestFile {
  // The row for object 3 gives index 9 in a stream of two members, so even the sound file is
  // readable only if a member is also looked up by its number.
  const file = new TestFile().object(1, CATALOG).objectStream(4, { 2: PAGES, 3: "<< /Type /Page /Parent 2 0 R >>" });
  const start = file.text.length;
  const rows = [
    [1, 1, file.offsets.get(1)!, 0],
    [2, 2, 4, 0],
    [3, 2, 4, 9],
    [4, 1, file.offsets.get(4)!, 0],
  ] as const;
  return file.crossReferences(5, rows, "/Size 6 /Root 1 0 R").end(start);
}

// Each case damages the finished text, in which one character is one byte. The HTTP lines put 19
// bytes in front, so every stored offset is 19 too low. The Prev case changes the length of the
// text, but only behind the header of object 5, the last one, so no object's offset moves.
test.each<[string, (text: string) => string]>([
  ["sound", (text) => text],
  ["behind a wrong startxref", (text) => text.replace(/startxref\n\d+/, "startxref\n12")],
  [
    "whose startxref leads to another stream",
    (text) => text.replace(/startxref\n\d+/, `startxref\n${text.indexOf("4 0 obj")}`),
  ],
  ["behind bytes that don't belong to it", (text) => `HTTP/1.1 200 OK\r\n\r\n${text}`],
  ["without its last lines", (text) => text.slice(0, text.indexOf("startxref"))],
  ["with a chain that leads back to itself", (text) => text.replace("/Size 6", `/Prev ${text.indexOf("5 0 obj")}`)],
])("finds the pages of a compressed file %s", (_, damage) => {
  const reader = PdfObjects.open(latin1Bytes(damage(compressedFile().text)));
  const pages = reader.dict(reader.dict(reader.trailer?.entries.get("Root"))?.entries.get("Pages"));
  // The single kid is object 3, and its two entries are Type and Parent, so both packed objects
  // were found.
  expect(reader.array(pages?.entries.get("Kids"))?.map((kid) => reader.dict(kid)?.entries.size)).toEqual([2]);
  // Object 5, the cross-reference stream, has no row of its own. Scanned headers are added only
  // when the chain isn't whole, so the exact list may differ between the cases.
  expect(numbersOf(reader)).toEqual(expect.arrayContaining([1, 2, 3, 4]));
  expect(reader.complete).toBe(true);
});

test("a rebuilt file's Size lies past every object, so that an update overwrites none", () => {
  // The trailer claims 3 while the highest object is 9, so the repaired Size has to be 9 + 1 = 10.
  const file = new TestFile().object(1, CATALOG).object(9, "7").write("trailer << /Root 1 0 R /Size 3 >>");
  expect(PdfObjects.open(file.bytes()).trailer?.entries.get("Size")).toBe(10);
});

test("a table that doesn't lead to the catalogue isn't trusted", () => {
  const file = new TestFile().object(1, CATALOG).object(2, PAGES).table([], "/Root 1 0 R");
  // Root names object 1, which the empty table doesn't list. The chain then no longer counts as
  // whole, and objectNumbers adds what the header scan finds.
  expect(numbersOf(PdfObjects.open(file.bytes()))).toEqual([1, 2]);
});

test("decodes streams for as long as it is kept open", () => {
  const data = deflateSync("0 0 m 9 9 l S\n".repeat(99));
  const state = newReaderState(new TestFile().stream(1, "/Filter /FlateDecode", data).bytes());
  // The budget is spent before the first request, yet the whole stream must come out: 99 lines of
  // 14 bytes are 1386. The file has no table either, so object 1 is found by its header.
  state.requestedDecoding.left = 0;
  expect(decodeRequestedStream(state, dictOf(state, getObject(state, 1))!)).toHaveLength(1386);
});

test("reads on behind a table entry that doesn't parse", () => {
  const file = new TestFile()
    .object(1, CATALOG)
    .object(2, "(two)")
    .object(3, "(three)")
    .table([1, 2, 3], "/Root 1 0 R");
  // The section for object 2 now announces three entries but holds one, so the next section's
  // header is met where an entry should be. The replacement is as long as the original, which
  // keeps all offsets right.
  const reader = PdfObjects.open(latin1Bytes(file.text.replace("\n2 1\n", "\n2 3\n")));
  expect([2, 3].map((num) => reader.text(reader.get(num)))).toEqual(["two", "three"]);
});

test("reads a file whose table counts from 1 in place of 0", () => {
  const file = new TestFile().object(1, "(one)").object(2, "(two)");
  const entries = [...file.offsets.values()].map((offset) => `${String(offset).padStart(10, "0")} 00000 n \n`);
  const start = file.text.length;
  // Taken literally, the header would make number 1 free and list the two objects as 2 and 3. The
  // free entry with generation 65535 belongs to number 0, so all numbers have to move down by one.
  file.write(`xref\n1 3\n0000000000 65535 f \n${entries.join("")}trailer << /Root 1 0 R >>\n`).end(start);
  const reader = PdfObjects.open(file.bytes());
  expect(reader.objectNumbers().map(({ num }) => reader.text(reader.get(num)))).toEqual(["one", "two"]);
});

test("finds an object whose entry points at another one, and ignores one that no sound table lists", () => {
  const file = new TestFile().object(1, CATALOG).object(2, "(two)").object(3, "(three)").object(4, "(unlisted)");
  file.offsets.set(2, file.offsets.get(3)!);
  const reader = PdfObjects.open(file.table([1, 2, 3], "/Root 1 0 R").bytes());
  // Object 2 is listed, so its header is searched for when the entry proves wrong. Object 4 is in
  // no table, and while the chain is whole that means it doesn't exist.
  expect([2, 3, 4].map((num) => reader.text(reader.get(num)))).toEqual(["two", "three", null]);
});

test.each([
  ["a right Length over a false end", "/Length 16", "data endstream X", "data endstream X"],
  ["a Length that is too short", "/Length 2", "data", "data\n"],
  ["a Length that is too long", "/Length 99999", "data", "data\n"],
  ["a Length in an object stream", "/Length 7 0 R", "data endstream X", "data endstream X"],
  ["a Length that refers to its own stream", "/Length 2 0 R", "data", "data\n"],
  ["no Length", "", "data", "data\n"],
])("ends a stream with %s", (_, length, stored, data) => {
  // "data endstream X" is 16 bytes long, so only a usable Length of 16 gets past the false end. In
  // the other cases the end is found by the keyword, and the line break before it stays in the
  // data, as nothing tells that it isn't part of it.
  const file = new TestFile().object(1, CATALOG).object(2, `<< ${length} >>\nstream\r\n${stored}\nendstream`);
  file.objectStream(6, { 7: "16" });
  const start = file.text.length;
  const rows = [
    [1, 1, file.offsets.get(1)!, 0],
    [2, 1, file.offsets.get(2)!, 0],
    [6, 1, file.offsets.get(6)!, 0],
    [7, 2, 6, 0],
  ] as const;
  const reader = PdfObjects.open(file.crossReferences(8, rows, "/Size 9 /Root 1 0 R").end(start).bytes());
  expect(dataOf(reader, 2)).toBe(data);
});

test("follows 16 references and no more; an empty object is null without loss", () => {
  const file = new TestFile();
  const numbers = Array.from({ length: 18 }, (_, index) => index + 1);
  // Objects 1 to 16 each refer to the next one and 17 holds the text. From a reference to 2 it
  // takes 16 references to get there, from a reference to 1 it takes 17, which is one too many.
  for (const num of numbers) file.object(num, num === 18 ? "" : num === 17 ? "(end)" : `${num + 1} 0 R`);
  const reader = PdfObjects.open(file.table(numbers, "/Root 1 0 R").bytes());
  const reference = (num: number) => ({ kind: "ref", num, gen: 0 }) as const;
  expect(reader.text(reference(2))).toBe("end");
  expect(reader.resolve(reference(1))).toBeUndefined();
  expect(reader.get(18)).toBeNull();
  expect(reader.complete).toBe(true);
});

test("opens a protected file with its passwords and leaves it locked without them", () => {
  const plain = new TestFile().object(1, "<< /Type /Catalog /Note (north) >>").stream(2, "", "data");
  const file = protectWithPasswords(plain.table([1, 2], "/Root 1 0 R").bytes(), {
    openPassword: "site",
    permissionsPassword: "owner",
  });
  const read = (password?: string) => {
    const reader = PdfObjects.open(file, { password });
    const root = reader.dict(reader.trailer?.entries.get("Root"));
    // Found by its content, so that the test doesn't depend on how the protected file numbers its
    // objects: "data" has four bytes once decrypted. In a locked file rawStreamData gives null for
    // every object.
    const stream = reader.objectNumbers().find(({ num }) => reader.rawStreamData(reader.get(num))?.length === 4);
    return [
      reader.passwordRole,
      reader.text(root?.entries.get("Note")),
      stream !== undefined,
      reader.security() !== null,
    ];
  };
  expect(read("site")).toEqual(["user", "north", true, true]);
  expect(read("owner")).toEqual(["owner", "north", true, true]);
  expect(read("wrong")).toEqual([null, null, false, false]);
  // The encryption dictionary is kept before the password is tried, so a locked file can still say
  // how it is protected.
  expect(PdfObjects.open(file).securityHandler).toEqual({ filter: "Standard", v: 5 });
});

test("decrypts only what is stored encrypted", () => {
  const handler = StandardDecryptor.fromPublicKey(new Uint8Array(16).fill(7), -1, "rc4");
  // The object's number goes into the encryption, so a string has to be encrypted for the object
  // that will hold it.
  const secret = (num: number, text: string) => {
    const bytes = handler.encryptString(num, 0, latin1Bytes(text));
    return `<${Buffer.from(bytes).toString("hex")}>`;
  };
  // Objects 2 and 3 both have Filter, ByteRange and Contents, but only the Contents of 2 is stored
  // plain; the annotation's is encrypted like any string. Object 4 is plain because object 6, the
  // encryption dictionary, sets EncryptMetadata to false. Its V of 2 is below 4, so no crypt
  // filters are looked up.
  const file = new TestFile()
    .object(1, CATALOG)
    .object(2, `<< /Filter /Any /ByteRange [0 1] /Contents (stored) /Reason ${secret(2, "approved")} >>`)
    .object(3, `<< /Subtype /Text /Filter /Any /ByteRange [] /Contents ${secret(3, "a note")} >>`)
    .stream(4, "/Type /Metadata", "<xml>")
    .stream(5, "", handler.encryptStream(5, 0, latin1Bytes("content")))
    .object(6, "<< /Filter /Other /V 2 /EncryptMetadata false /O (plain) >>")
    .object(7, "(plain already)");
  const start = file.text.length;
  const rows = [1, 2, 3, 4, 5, 6, 7].map((num) => [num, 1, file.offsets.get(num)!, 0] as const);
  const listed = [...rows, [8, 1, start, 0] as const];
  file.crossReferences(8, listed, "/Size 9 /Root 1 0 R /Encrypt 6 0 R /ID [(first) (second)]").end(start);
  const reader = PdfObjects.open(file.bytes(), { handler, plain: new Set([7]) });
  const textIn = (num: number, key: string) => reader.text(reader.dict(reader.get(num))?.entries.get(key));
  expect([textIn(2, "Contents"), textIn(2, "Reason"), textIn(3, "Contents")]).toEqual(["stored", "approved", "a note"]);
  expect([dataOf(reader, 4), dataOf(reader, 5), textIn(6, "O"), reader.text(reader.get(7))]).toEqual([
    "<xml>",
    "content",
    "plain",
    "plain already",
  ]);
  // Object 8 is the cross-reference stream itself, whose strings are stored plain.
  expect(reader.array(reader.dict(reader.get(8))?.entries.get("ID"))?.map((id) => reader.text(id))).toEqual([
    "first",
    "second",
  ]);

  const locked = PdfObjects.open(file.bytes());
  expect([locked.encrypted, locked.decrypted, isDictValue(locked.get(1))]).toEqual([true, false, true]);
  // A locked file gives out no text at all, not even that of object 7, which is stored plain.
  expect([locked.text(locked.get(7)), locked.streamData(locked.get(5))]).toEqual([null, null]);
});

test("reads something or nothing of a damaged file, and never fails", () => {
  const sound = compressedFile().bytes();
  const readAll = (bytes: Uint8Array) => {
    for (const repair of [false, true]) {
      const reader = PdfObjects.open(bytes, { repair });
      for (const { num } of reader.objectNumbers()) reader.streamData(reader.get(num));
    }
  };
  // Cuts the file at every length and then puts the digit 9 in place of each byte in turn. There
  // is nothing to compare: an exception alone fails the test. The method with() copies, so the
  // sound bytes stay as they are for the next round.
  for (let at = 0; at < sound.length; at++) {
    readAll(sound.subarray(0, at));
    readAll(sound.with(at, 0x39));
  }
  expect(PdfObjects.open(new Uint8Array())).toMatchObject({ trailer: null, encrypted: false });
});

test("an object stream may hold a number twice, and objects that other readers find elsewhere are told", () => {
  const file = new TestFile().object(1, CATALOG).object(9, "(plain)");
  // The pairs take 13 bytes, which is First, and the offsets count from there: 0, 8 and 17. Number
  // 4 occurs twice, and its row's index 1 picks the second.
  const data = "4 0 4 8 6 17 (first) (second) (other) ";
  file.stream(5, "/Type /ObjStm /N 3 /First 13", data);
  const start = file.text.length;
  const rows = [
    [1, 1, file.offsets.get(1)!, 0],
    [4, 2, 5, 1],
    [5, 1, file.offsets.get(5)!, 0],
    [6, 2, 5, 0],
    [9, 1, file.offsets.get(9)! + 2, 0],
  ] as const;
  file.crossReferences(8, rows, "/Size 10 /Root 1 0 R").end(start);
  const reader = PdfObjects.open(file.bytes());
  expect([4, 6, 9].map((num) => reader.text(reader.get(num)))).toEqual(["second", "other", "plain"]);
  // The row for 6 gives index 0, where a 4 stands, and the row for 9 points two bytes too far.
  // Both are still found, but another reader may not find them. Number 0 is absent because the
  // chain is whole.
  expect([...reader.disputed.keys()]).toEqual([6, 9]);
});

test("an object stream is read that doesn't say how many objects it holds", () => {
  const file = new TestFile().object(1, CATALOG);
  // N isn't a number here, but First still tells that the pairs end after 8 bytes.
  file.stream(5, "/Type /ObjStm /N 2x /First 8", "4 0 6 8 (first) (other) ");
  const start = file.text.length;
  const [catalog, stream] = [1, 5].map((num) => [num, 1, file.offsets.get(num)!, 0] as const);
  const rows = [catalog, [4, 2, 5, 0], stream, [6, 2, 5, 1]] as const;
  file.crossReferences(7, rows, "/Size 8 /Root 1 0 R").end(start);
  const reader = PdfObjects.open(file.bytes());
  expect([4, 6].map((num) => reader.text(reader.get(num)))).toEqual(["first", "other"]);
});

test("what stands before the break of a damaged object stream is read", () => {
  const readable = latin1Bytes("3 0 5 8 (first) ");
  const unknownBlock = 7;
  // A zlib header, then a stored block with its length of 16 and the complement of that, then a
  // block of the reserved type 3, at which decoding stops. Object 5 would start at 8 + 8 = 16,
  // just where the readable bytes end.
  const packed = Uint8Array.of(0x78, 0x01, 0, readable.length, 0, ~readable.length, 255, ...readable, unknownBlock, 0);
  const file = new TestFile().object(1, CATALOG);
  file.stream(6, "/Type /ObjStm /N 2 /First 8 /Filter /FlateDecode", packed);
  const start = file.text.length;
  const rows = [
    [1, 1, file.offsets.get(1)!, 0],
    [3, 2, 6, 0],
    [5, 2, 6, 1],
    [6, 1, file.offsets.get(6)!, 0],
  ] as const;
  file.crossReferences(7, rows, "/Size 8 /Root 1 0 R").end(start);
  const reader = PdfObjects.open(file.bytes());
  expect(reader.text(reader.get(3))).toBe("first");
  expect(reader.get(5)).toBeUndefined();
  expect(reader.complete).toBe(false);
});

test("an object stream is one whatever it is called", () => {
  // No table lists object 4, so it can only come from looking into the stream, which is recognised
  // in spite of its Type.
  const file = new TestFile().object(1, CATALOG).stream(5, "/Type /Font /N 1 /First 4", "4 0 (packed)");
  const reader = PdfObjects.open(file.write("trailer\n<< /Root 1 0 R >>\nstartxref\n9\n%%EOF").bytes());
  expect(reader.text(reader.get(4))).toBe("packed");
});

test("a table with an entry that says neither used nor free isn't right", () => {
  const text = new TestFile().object(1, CATALOG).table([1], "/Size 3 /Root 1 0 R", [2]).text;
  // One byte takes the place of one, so object 1 still stands where its entry says. Only the entry
  // of object 2 can change the answer.
  const damaged = text.replace("00001 f ", "00001 f\xd4");
  expect([text, damaged].map((one) => PdfObjects.open(latin1Bytes(one)).isIndexRight)).toEqual([true, false]);
});
