/*
 * Pins down how PDF syntax is read from bytes, well formed or broken. Most cases go through
 * `parse`, which turns a Latin-1 text into bytes, reads one value under a work budget and gives it
 * back in a short form together with the budget's lossy flag. The others drive the lexer, the
 * parser or the text and search helpers directly, where a position, a single token or the rest of
 * the budget matters.
 */
import { expect, test } from "vitest";
import { lastIndexOf } from "./byteSearch";
import { Lexer } from "./lexer";
import { Parser } from "./parser";
import type { PdfValue, WorkBudget } from "./pdfValue";
import { decodeTextString, latin1Bytes, latin1Text } from "./text";

function parse(text: string): { readonly value: unknown; readonly lossy: boolean } {
  // The lexer gets this very object, so the flag has to be read after `value()` has run.
  const work: WorkBudget = { left: 1_000_000, lossy: false };
  const bytes = latin1Bytes(text);
  const value = new Parser(new Lexer(bytes, 0, bytes.length, work)).value();
  return { value: plain(value), lossy: work.lossy };
}

/** Values in a short form: "/name", "(string)", "1 0 R", a record for a dictionary. */
function plain(value: PdfValue | undefined): unknown {
  // Lets undefined through as it is, so that a missing value stays distinct from null.
  if (value === null || typeof value !== "object") return value;
  if (Array.isArray(value)) return value.map(plain);
  if (value.kind === "name") return `/${value.name}`;
  if (value.kind === "string") return `(${latin1Text(value.bytes)})`;
  if (value.kind === "ref") return `${value.num} ${value.gen} R`;
  return Object.fromEntries([...value.entries].map(([key, member]) => [key, plain(member)]));
}

// In the string case, `\053` is octal for "+" and the 3 behind it is plain text, while `\777` is
// 511, of which the low 8 bits (0xff) stay. 10000001 is one above `MAX_OBJECT_NUMBER`, so that
// reference reads as null.
test.each<[string, unknown]>([
  ["12 0 R", "12 0 R"],
  ["10000001 0 R", null],
  ["[1 2 3 0 R 4]", [1, 2, "3 0 R", 4]],
  ["[+5 4. .5 -1.25 0000000017 1234567890123456]", [5, 4, 0.5, -1.25, 17, 1234567890123456]],
  ["% note\r\n[true false null]", [true, false, null]],
  ["(a\\(b\\)(c)\\0533\\9\\\r\n\\n\\7777)", "(a(b)(c)+39\n\xff7)"],
  ["(cut off \\", "(cut off )"],
  ["[< 4 1 ><4><><4x2>]", ["(A)", "(@)", "()", "(B)"]],
  ["[/A#20B/A#2G/ /#", ["/A B", "/A#2G", "/", "/#"]],
  ["/\xc3\xa9", "/é"],
  ["/\xe9", "/é"],
  ["<< /K 1 /K 2 7 (junk) [9 /L] /M [3 >> 4] ] /N >>", { K: 2, M: [3, 4] }],
  ["<< /A << x [Q 7 /B 1 >> /C 2 >>", { A: { B: 1 }, C: 2 }],
  ["<< /A << /B 1 > /C 2 >>", { A: { B: 1 }, C: 2 }],
  ["{ ) } 5", 5],
  ["[-1.5endobj", [-1.5]],
  ["]", undefined],
  ["", undefined],
])("reads %j without loss", (text, value) => expect(parse(text)).toEqual({ value, lossy: false }));

// The sizes lie just past what is kept: a name is cut to 4096 bytes, an array to 65,536 members.
// The two keys differ as bytes but both read as "é", so the later one wins.
test.each<[string, string, unknown]>([
  ["a keyword in place of a value", "[1e5 6]", [null, 6]],
  ["two keys of one text", "<< /\xc3\xa9 1 /\xe9 2 >>", { é: 2 }],
  ["a word of 256 bytes", `[${"x".repeat(256)} 1]`, [null, 1]],
  ["a name of 4097 bytes", `/${"n".repeat(4097)}`, `/${"n".repeat(4096)}`],
  ["more than 65536 members", `[${"1 ".repeat(65_537)}]`, Array(65_536).fill(1)],
])("marks %s as lossy", (_, text, value) => expect(parse(text)).toEqual({ value, lossy: true }));

test("keeps 64 levels and drops what is below", () => {
  expect(parse(`${"[".repeat(64)}7${"]".repeat(64)}`).lossy).toBe(false);
  // One more bracket makes 65 levels. The innermost array is dropped, yet the 9 behind it must
  // still land in the outermost one, which gives two members.
  const deeper = parse(`[${"[".repeat(64)}7 [8]${"]".repeat(64)} 9]`);
  expect(deeper.lossy).toBe(true);
  expect(deeper.value).toHaveLength(2);
  // Must come back with a result; running out of call stack would throw here.
  expect(parse("[".repeat(200_000)).lossy).toBe(true);
});

test("an unclosed container ends with its object instead of swallowing the next ones", () => {
  const parser = new Parser(new Lexer(latin1Bytes("<< /A [1 << /B 2 endobj 7 0 obj"), 0));
  expect(plain(parser.value())).toEqual({ A: [1, { B: 2 }] });
  // "endobj" closed both open containers and was used up, so reading goes on with the next
  // object's number.
  expect(parser.value()).toBe(7);
});

test("stops when the budget is spent, after the token that spends it", () => {
  const work: WorkBudget = { left: 10, lossy: false };
  const lexer = new Lexer(latin1Bytes("(eighteen letters!) 5"), 0, undefined, work);
  expect(lexer.token()?.kind).toBe("value");
  // The string takes 19 bytes with its parentheses, and 10 - 19 = -9. Overspending alone loses
  // nothing; the flag is set when the next token is refused.
  expect(work).toEqual({ left: -9, lossy: false });
  expect(lexer.token()).toBeUndefined();
  expect(work.lossy).toBe(true);
});

// The UTF-16 case holds a surrogate pair and ends in an odd byte, which is dropped. In the last
// case 0x7f, 0x9f and 0xad have no mapping and stay as they are.
test.each([
  ["UTF-16", "\xfe\xff\0A\xd8\x3d\xde\0\0", "A😀"],
  ["UTF-8", "\xef\xbb\xbf\xc3\xa9", "é"],
  ["PDFDocEncoding", "A\x18\x7f\x80\x9e\x9f\xa0\xad\xe9", "A˘\x7f•ž\x9f€\xadé"],
])("decodes text strings in %s", (_, stored, text) => expect(decodeTextString(latin1Bytes(stored))).toBe(text));

test("searches backwards within its window", () => {
  const bytes = new Uint8Array(10_000);
  bytes.set(latin1Bytes("startxref"), 5000);
  // A window of 4096 begins at 5904, behind the keyword; one of 5000 begins exactly on it.
  expect([lastIndexOf(bytes, "startxref", 4096), lastIndexOf(bytes, "startxref", 5000)]).toEqual([-1, 5000]);
});

test.each<[string, unknown]>([
  [" \n0000000017 00002 n \n", { offset: 17, gen: 2, isUsed: true }],
  ["0000000000 65535 f\r\n", { offset: 0, gen: 65_535, isUsed: false }],
  ["000000001x 00000 n \n", null],
  ["17 0 n \n", null],
  ["0000000017 00000 name", null],
  ["0000000017 00000 n", null],
])("a row of a table is read in one go where it is written as it should be: %j", (text, row) => {
  const lexer = new Lexer(latin1Bytes(text), 0);
  expect(lexer.tableRow()).toEqual(row);
  // A refused row must not move the position, so that the same bytes can still be read token by
  // token.
  if (!row) expect(lexer.pos).toBe(0);
});
