/*
 * Checks reading and writing of content streams together, mostly by parsing a text and comparing
 * what is written back. Records passed on as they were parsed show that the source bytes are kept,
 * while copies force the writer to format everything again. Further cases cover where inline
 * images end, heavily damaged input and the format of numbers.
 */
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { describe, expect, it, test } from "vitest";
import { contentBytes } from "../../../pages/content/streams/streamTokens";
import type { ContentOp } from "./contentOp";
import { parseContentStream } from "./parseContentStream";
import { formatOperand, formatPdfNumber, serializeContent } from "./serializeContent";

const parse = (text: string) => parseContentStream(contentBytes(text));
const write = (ops: readonly ContentOp[]) => latin1Text(serializeContent(ops));
/** Operations as new ones, which are written anew. */
const anew = (ops: readonly ContentOp[]) => ops.map((op) => ({ ...op }));

// In the third row "1.5-3" gives 1.5 and "--5" gives 0, while "1.2.3" in the next is no number and
// stays an operator. A stray 3 in a key's place and a last key without a value both vanish from
// the dictionary.
test.each([
  ["", ""],
  ["q Q", "q\nQ\n"],
  ["5 -3. +.25 1.5-3 4- --5 0.-2 v", "5 -3 0.25 1.5 4 0 0 v\n"],
  ["1.2.3 1 w", "1.2.3\n1 w\n"],
  ["% a comment\n1 % another\r0 m", "1 0 m\n"],
  ["/A#20B /A#2 / gs", "/A#20B /A#232 / gs\n"],
  ["(a(b)c) (\\101\\7\\(\\n\\\r\n) Tj", "(a(b)c) (A\\007\\(\\n) Tj\n".replace("(a(b)c)", "(a\\(b\\)c)")],
  ["<41 4> Tj", "<4140> Tj\n"],
  ["[(a) -20 /N true null >> <</K [1 2] 3 /L>>] TJ", "[(a) -20 /N true null <</K [1 2]>>] TJ\n"],
  ["] } ) 1 w (open", "1 w\n"],
])("reads %j", (text, written) => {
  expect(write(anew(parse(text)))).toBe(written);
});

test("what nobody changed is written with its own bytes", () => {
  const ops = parse("0.01417323 0 0 +0.000004 0 0 cm   (a\\\nb)Tj 1 %J. Doe\n2 m BI/W 1.50/H 1 ID xx\nEI Q");
  // The comment is dropped, yet the line break behind it stays between the operands.
  expect(write(ops)).toBe("0.01417323 0 0 +0.000004 0 0 cm\n(a\\\nb)Tj\n1 \n2 m\nBI/W 1.50/H 1 ID xx\nEI\nQ\n");
  // The copy loses its link to the source bytes, so its number is rounded.
  expect(write([{ ...ops[0], args: [0.01417323] }])).toBe("0.01417 cm\n");
});

describe("inline images", () => {
  const zlib = "x\x9c\x4b\x4c\x4c\x4c\x04\x00\x05\xb0\x01\x85";
  // "EI" stands both in a segment and in the scan data, so a plain search would stop too soon.
  const jpeg = "\xff\xd8\xff\xe0\x00\x04EI\xff\xda\x00\x02 EI \xff\x00 EI Q\xff\xd9";
  test.each([
    ["as long as its sides say", "/W 2 /H 2 /BPC 8 /CS /G", " EI ", ""],
    ["with digits", "/F /AHx", "41 EI 42>", ""],
    ["in base 85", "/F [/A85]", "87cURD]i EI Q~>", ""],
    ["run by run", "/F /RL", "\x03 EI \xff\x00\x80", ""],
    ["deflated", "/F /Fl", zlib, ""],
    ["a JPEG", "/F /DCT", jpeg, ""],
    ["in LZW codes", "/F /LZW", "\x80\x0b\x60\x50\x22\x0c\x0c\x85\x01", ""],
    ["with its length", "/F /CCF /L 5", " EI Q", ""],
    ["of an unknown kind", "/F /Odd", "a EI \x01\x02b", ""],
  ])("%s", (_, entries, data) => {
    const ops = parse(`q BI ${entries} ID ${data} EI Q`);
    expect(ops.map(({ op }) => op)).toEqual(["q", "BI", "Q"]);
    expect(latin1Text(ops[1].data!)).toBe(data);
    // Images written anew must parse to the same records.
    expect(parseContentStream(serializeContent(anew(ops)))).toMatchObject(anew(ops));
  });

  it("takes the rest where the end is missing, and is closed when it is written", () => {
    const ops = parse("BI /W 9 ID abc Q");
    // The writer adds the missing "EI"; otherwise the Q that follows would be read as image data.
    expect(write([...ops, ...parse("Q")])).toBe("BI /W 9 ID abc Q\nEI\nQ\n");
    expect(parse("BI")).toMatchObject([{ op: "BI", data: new Uint8Array() }]);
  });
});

test("damaged content is read in reasonable time", () => {
  // Nesting far beyond the lexer's depth limit must not exhaust the call stack.
  expect(parse("[<<".repeat(200_000))).toEqual([]);
  expect(parse("BI /F /Odd ID x EI \x01 ".repeat(50_000))).toHaveLength(100_000);
  // No "~" occurs at all, so each search would run to the end of the content if failed ones
  // weren't limited.
  expect(parse("BI /F /A85 ID x EI \x01 ".repeat(50_000)).length).toBeGreaterThan(50_000);
});

// Numbers are written without an exponent, and a tiny negative one loses its sign.
test.each([
  [Number.NaN, "0"],
  [1 / 3, "0.33333"],
  [-0.000001, "0"],
  [100.000001, "100"],
  [1e21, "1000000000000000000000"],
])("the number %d is written %s", (value, written) => {
  expect(formatPdfNumber(value)).toBe(written);
  expect(formatOperand([value])).toBe(`[${written}]`);
});
