/*
 * Checks stream decoding from the bits up to whole PDF files. Node's zlib supplies well-formed
 * data to compare against, while hand-written bit strings reach errors that a real compressor
 * wouldn't produce. The later tests cover the predictors alone, then filters as a reader applies
 * them, and last the budget that several streams share.
 */
import { constants, deflateRawSync, deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { PdfObjects } from "../reader/pdfObjects";
import { dictValue, nameValue } from "../syntax/pdfValue";
import { TestFile } from "../testFiles";
import { decodeFlateStream } from "./decode";
import { inflate, inflateBroken } from "./inflate";
import { undoPredictor } from "./predictor";

const TEXT = Buffer.from(Array.from({ length: 3000 }, (_, i) => `${i % 7} ${(i * i) % 251} l\n`).join(""));

test.each([
  ["stored", { level: 0 }],
  ["fixed codes", { strategy: constants.Z_FIXED }],
  ["dynamic codes", { level: 9 }],
  ["codes without matches", { strategy: constants.Z_HUFFMAN_ONLY }],
])("inflates %s, with a zlib header and without", (_, options) => {
  // Filled in by the call: the end must exclude the four bytes of "rest" that follow the raw data.
  const done = { complete: false, end: 0 };
  const raw = deflateRawSync(TEXT, options);
  expect(Buffer.from(inflate(Buffer.concat([raw, Buffer.from("rest")]), TEXT.length, done))).toEqual(TEXT);
  expect(done).toEqual({ complete: true, end: raw.length });
  const whole = deflateSync(TEXT, options);
  expect(Buffer.from(inflate(whole))).toEqual(TEXT);
  // The limit is inclusive: exactly TEXT.length passed above, one byte less throws.
  expect(() => inflate(whole, TEXT.length - 1)).toThrow("inflated data too large");

  // Input that stops halfway isn't an error: it gives a correct beginning and leaves the data
  // marked incomplete.
  const cut = { complete: false, end: 0 };
  const start = inflate(whole.subarray(0, whole.length / 2), undefined, cut);
  expect(start.length).toBeGreaterThan(0);
  expect(Buffer.from(start)).toEqual(TEXT.subarray(0, start.length));
  expect(cut.complete).toBe(false);
});

/** Deflate data from its bits in reading order. */
function fromBits(bits: string): Uint8Array {
  const bytes = new Uint8Array(Math.ceil(bits.replaceAll(" ", "").length / 8));
  [...bits.replaceAll(" ", "")].forEach((bit, i) => {
    // Deflate fills each byte from its lowest bit, so "1 11" becomes 7, with zeros as padding.
    bytes[i >> 3] |= Number(bit) << (i & 7);
  });
  return bytes;
}

// Each string starts with the final-block bit and two type bits, low bit first: "01" means dynamic
// codes, "10" fixed ones. "bad table" asks for 31 + 257 = 288 literal and length codes where the
// format allows 286. "distance too far" goes back 1 byte before there is any output. "bad length"
// and "bad code" use the fixed codes for 286 and 30, which have no meaning.
test.each([
  ["bad block type", "1 11"],
  ["bad table", "1 01 11111 00000 0000"],
  // Only code lengths 16 and 17 have codes (0 and 1), and the first length is to repeat another.
  ["bad repeat", `1 01 00000 00000 0000 100 100 000 000 0 00 ${"0".repeat(16)}`],
  ["distance too far", `1 10 0000001 00000 ${"0".repeat(16)}`],
  ["bad length", `1 10 11000110 ${"0".repeat(16)}`],
  ["bad code", `1 10 0000001 11110 ${"0".repeat(16)}`],
])("refuses deflate data with a %s", (message, bits) => {
  expect(() => inflate(fromBits(bits))).toThrow(message);
});

test("broken data gives what can be decoded, and zeros where it repeats what isn't there", () => {
  // The repetition copies 3 bytes from 4 back. Only one byte has been written by then, so all
  // three come from before the start and become zeros. The block after the end code has a bad
  // type, which must not cost the text already decoded.
  const [literalA, repetition, end] = ["10010001", "0000001 00011", "0000000"];
  expect(
    String.fromCharCode(...inflateBroken(fromBits(`0 10 ${literalA} ${repetition} ${literalA} ${end} 1 11`))),
  ).toBe("a\0\0\0a");
});

test("undoes predictors", () => {
  // Five bytes a row, the first being the filter: 1 to 4, then the unknown 7, whose row stays as
  // stored. The final 9 begins a row that never completes and is dropped.
  const rows = [1, 1, 1, 1, 1, 2, 1, 1, 1, 1, 3, 2, 2, 2, 2, 4, 1, 0, 0, 1, 0, 7, 7, 7, 7, 9];
  expect([...undoPredictor(Uint8Array.from(rows), 12, 1, 8, 4)]).toEqual([
    ...[1, 2, 3, 4],
    ...[2, 3, 4, 5],
    ...[3, 5, 6, 7],
    ...[4, 5, 6, 8],
    ...[7, 7, 7, 7],
  ]);
  // Two pixels of three bytes make a row, so 255 and 9 are left over and stay unchanged.
  const pixels = Uint8Array.from([1, 2, 3, 1, 1, 1, 255, 9]);
  expect([...undoPredictor(pixels, 2, 3, 8, 2)]).toEqual([1, 2, 3, 2, 3, 4, 255, 9]);
  expect(undoPredictor(pixels, 2, 3, 16, 2)).toBe(pixels);
  // A row would take 128 * 1,048,575 bytes, far above the limit, so the very same array comes
  // back.
  expect(undoPredictor(pixels, 12, 32, 32, 1_048_575)).toBe(pixels);
});

// In the predictor case, both rows use filter 2: "AB" is added to zeros, then 1 and 1 are added to
// "AB", giving "BC". The broken byte 7 is a final block of the invalid type 3.
test.each([
  ["no filter", "", "plain", "plain"],
  ["one filter", "/Filter /FlateDecode", deflateSync("text"), "text"],
  ["an abbreviated filter in a list", "/Filter [/Fl]", deflateSync("text"), "text"],
  [
    "a predictor",
    "/Filter /Fl /DecodeParms [<< /Predictor 12 /Columns 2 >>]",
    deflateSync("\x02AB\x02\x01\x01"),
    "ABBC",
  ],
  ["two filters", "/Filter [/FlateDecode /ASCII85Decode]", deflateSync("text"), null],
  ["another filter", "/Filter /LZWDecode", "text", null],
  ["broken data", "/Filter /FlateDecode", "\x07", null],
  ["more data than asked for", "", "x".repeat(101), null],
  ["more inflated data than asked for", "/Filter /FlateDecode", deflateSync("x".repeat(101)), null],
])("gives the data of a stream with %s", (_, dict, data, text) => {
  const file = new TestFile().stream(1, dict, data).table([1], "/Root 1 0 R").bytes();
  const reader = PdfObjects.open(file);
  // The limit of 100 applies with and without a filter, hence the two cases of 101 bytes.
  const decoded = reader.streamData(reader.get(1), 100);
  expect(decoded && Buffer.from(decoded).toString("latin1")).toBe(text);
});

test("a stream that swells beyond the budget uses it up", () => {
  const bytes = deflateSync(Buffer.alloc(5000));
  const source = { bytes, crypt: null, encryptNum: null, encryptMetadata: true };
  const { entries } = dictValue(new Map([["Filter", nameValue("FlateDecode")]]));
  const dict = { ...dictValue(entries), stream: { start: 0, end: bytes.length, num: 1, gen: 0 } };
  // The first stream takes 5000, which leaves too little for a second. That failed attempt must
  // still be charged, or repeated oversized streams would cost work without ever using up the
  // budget.
  const budget = { left: 9000 };
  const lengths = [1, 2, 3].map(() => decodeFlateStream(source, (value) => value, dict, budget)?.length);
  expect(lengths).toEqual([5000, undefined, undefined]);
  expect(budget.left).toBeLessThan(300);
});
