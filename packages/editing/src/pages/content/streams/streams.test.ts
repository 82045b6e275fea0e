/*
 * Checks the reading of content streams from the bottom up: cutting text into operations, turning
 * string tokens into bytes, undoing filters and walking the dictionaries of a document. The
 * parsing tests work on plain strings, the others on documents made in memory. Broken input is
 * tested beside valid input, since the readers are to go on or give null rather than throw.
 */
import { deflateSync } from "node:zlib";
import { PDFDocument, PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { contentOps } from "./contentOps";
import { forEachDictionary } from "./dictionaryWalk";
import { decodedStreamBytes, pageContentStreams } from "./storedStreams";
import { contentText, stringTokens, tokenBytes } from "./streamTokens";

/** Each operation as its operands and its operator, separated by "|". */
const ops = (text: string) => [...contentOps(text)].map(({ op, operands }) => [...operands, op].join("|"));

// Brackets inside strings close nothing, stray delimiters are skipped, and an unclosed string
// swallows the "Q" behind it, which leaves an operand without an operator to drop.
test.each([
  ["1 0 0 1 10 -.5 cm Q", ["1|0|0|1|10|-.5|cm", "Q"]],
  ["% (Tj\r/F1 12 Tf[(a] \\)b) 120<5D>]TJ", ["/F1|12|Tf", "[(a] \\)b) 120<5D>]|TJ"]],
  ["/Span <</Lang (>>) /E <41>>> BDC(x(y))'", ["/Span|<</Lang (>>) /E <41>>>|BDC", "(x(y))|'"]],
  [") ] } 1 w > --5 true d0", ["1|w", "--5|true|d0"]],
  ["q 1 2", ["q"]],
  ["q (never closed Q", ["q"]],
  ["", []],
])("the operations of %j", (text, expected) => expect(ops(text)).toEqual(expected));

// In the first case the byte 0x90 soon after the first "EI" marks it as picture data, so the
// second one ends the image. If no "EI" passes that check, the first between blanks counts; with
// none at all, the image runs to the end.
test.each([
  ["BI /W 2 ID \x01 EI \x90 EI Q", "BI /W 2 ID \x01 EI \x90 EI"],
  ["BI /ID0 1 ID ab EI\nQ", "BI /ID0 1 ID ab EI"],
  ["BI ID ab EI \x90", "BI ID ab EI"],
  ["BI ID ab", "BI ID ab"],
])("an inline image takes its data with it: %j", (text, image) => {
  const [{ op, start, end }] = [...contentOps(text)];
  expect([op, text.slice(start, end)]).toEqual(["BI", image]);
});

test("many broken inline images take no longer than one", () => {
  // Each round gives two operations, the image and the stray 0x01 behind it. Searches that fail
  // must be remembered, or each image would scan the rest of the text again.
  expect([...contentOps("BI ID EI \x01 ".repeat(100_000))]).toHaveLength(200_000);
  expect([...contentOps("BI ".repeat(300_000))]).toHaveLength(300_000);
});

test("strings are told by their bytes", () => {
  expect(stringTokens("[(a) 120 (b(c)) <41>]")).toEqual(["(a)", "(b(c))", "<41>"]);
  const text = (token: string) => contentText(tokenBytes(token));
  // A backslash before a line break joins the lines, and an odd last hex digit gets a zero: "4 1
  // 4" becomes 41 40.
  expect(["(a\\)b)", "(\\101\\7)", "(a\\\r\nb\\", "<4 1 4>"].map(text)).toEqual(["a)b", "A\x07", "ab", "A@"]);
});

test("a stream is decoded whole or not at all", async () => {
  const document = await PDFDocument.create();
  // 13 bytes a line make 13,000 in all: exactly the default limit below, so 12,999 must fail.
  const data = Buffer.from("0 0 9 9 re f\n".repeat(1000));
  const packed = deflateSync(data);
  const read = (contents: Uint8Array, entries: Parameters<typeof document.context.stream>[1], limit = 13_000) =>
    decodedStreamBytes(document.context.stream(contents, entries), limit);
  const hex = Buffer.from(`${packed.toString("hex")}>`);
  expect(read(packed, { Filter: "FlateDecode" })).toEqual(new Uint8Array(data));
  expect(read(hex, { Filter: ["ASCIIHexDecode", "FlateDecode"] }, 20_000)).toEqual(new Uint8Array(data));
  expect(read(packed, { Filter: "FlateDecode" }, 12_999)).toBeNull();
  expect(read(hex, { Filter: ["ASCIIHexDecode", "FlateDecode"] }, 9000)).toBeNull();
  expect(read(data, { Filter: "DCTDecode" })).toBeNull();
  expect(read(packed.subarray(0, -8), { Filter: "FlateDecode" })?.length).toBeGreaterThan(0);
  // Each row starts with 2, the filter that adds the row above: 1 2 stays, and 1 1 becomes 2 3.
  const rows = deflateSync(Buffer.from([2, 1, 2, 2, 1, 1]));
  const parameters = { Predictor: 12, Columns: 2 };
  expect(read(rows, { Filter: ["FlateDecode"], DecodeParms: [parameters] })).toEqual(Uint8Array.of(1, 2, 2, 3));
});

test("every dictionary is visited, and every stream of a page found", async () => {
  const document = await loadPdf(
    testPdf({ 3: testPage("/Contents [4 0 R null 9 0 R] /A [<< /B << >> >>]"), 4: testStream("q", "/C << >>") }),
  );
  const seen: string[] = [];
  const visit = (_: unknown, ref?: PDFRef, stream?: unknown) => seen.push(`${ref ?? "-"}${stream ? " stream" : ""}`);
  expect(forEachDictionary(document, visit)).toBe(true);
  // A dash is a dictionary inside another object. The list in "A" is walked through but not
  // reported itself.
  expect(seen).toEqual(["1 0 R", "2 0 R", "3 0 R", "-", "-", "4 0 R stream", "-"]);
  expect(forEachDictionary(document, () => {}, 3)).toBe(false);
  const contents = document.getPages()[0].node.get(PDFName.of("Contents"));
  // The null and the reference to an object that doesn't exist are passed over.
  expect(pageContentStreams(document, contents)).toHaveLength(1);
});
