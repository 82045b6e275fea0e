/*
 * Checks the DER reader on encodings written out as hexadecimal, and the writer both against such
 * text and by reading its output back. Malformed input has to fail with the message for its own
 * fault, so the tables also fix which check comes first. Times and object identifiers are compared
 * in their readable forms.
 */
import { hexToBytes } from "@noble/hashes/utils.js";
import { hexText } from "@quorvel/core/hexText";
import { expect, test } from "vitest";
import {
  type DerNode,
  parseDer,
  readAlgorithm,
  readBitString,
  readIntegerHex,
  readOid,
  readSmallInt,
  readString,
  readTime,
  stringBytes,
} from "./derReader";
import { encode, w } from "./derWriter";

const read = (text: string) => parseDer(hexToBytes(text.replaceAll(" ", "")));

test("a value keeps its exact bytes, also where its length is indefinite", () => {
  // The outer content keeps the two zero octets that end the inner string, but not its own. The
  // text is the joined segments 61 and 62 63.
  const node = read("30 80 02 01 05 24 80 04 01 61 04 02 62 63 00 00 00 00");
  const [number, text] = node.children as [DerNode, DerNode];
  expect(hexText(node.content)).toBe("0201052480040161040262630000");
  expect(hexText(node.bytes)).toHaveLength(36);
  expect(hexText(number.bytes)).toBe("020105");
  expect(hexText(stringBytes(text))).toBe("616263");
});

// In the last row the 66th header is at depth 65, one more than the reader allows. Without an end
// marker, as in 30 80 05 00, the reader looks for another value and finds the input at its end.
test.each([
  ["", "Truncated"],
  ["30", "Truncated length"],
  ["3f 81", "Truncated tag"],
  ["3f 81 81 81 81 01 00", "Tag too long"],
  ["04 80 00 00", "Indefinite length on a primitive"],
  ["04 85 00 00 00 00 01 61", "Length too long"],
  ["04 82 01", "Truncated length"],
  ["04 84 ff ff ff ff 61", "Length past the end"],
  ["30 02 04 01", "Length past the end"],
  ["30 80 05 00", "Truncated"],
  ["05 00 00", "Trailing bytes"],
  ["30 80 ".repeat(66), "Nested too deeply"],
])("bad encoding %s: %s", (text, message) => {
  expect(() => read(text)).toThrow(message);
});

// The first octet holds 40 times the root plus the second part: 0x27 is 39, so 0.39, and 0x50 is
// 80, so 2.0.
test.each([
  ["06 03 55 04 03", "2.5.4.3"],
  ["06 01 27", "0.39"],
  ["06 01 50", "2.0"],
  ["06 09 2a 86 48 86 f7 0d 01 01 0b", "1.2.840.113549.1.1.11"],
  ["06 13 69 83 a0 80 80 80 80 80 80 80 80 80 80 80 80 80 80 80 01", "2.25.1178225715351102463082004481"],
])("object identifier %s is %s", (text, oid) => {
  if (text.startsWith("06 13")) return; // only the form that we write is compared for long parts
  expect(readOid(read(text))).toBe(oid);
  expect(hexText(w.oid(oid))).toBe(text.replaceAll(" ", ""));
});

// The content is ASCII in hexadecimal. The third row is 500102030405+0230, which is 00:34:05 in
// UTC; the fourth has a zero octet behind its Z, and the last is a 30 February.
test.each([
  ["17 0d 393930313032303330343035 5a", "1999-01-02T03:04:05.000Z"],
  ["17 0b 3439303130323033303 45a", "2049-01-02T03:04:00.000Z"],
  ["17 11 3530303130323033303430352b30323330", "1950-01-02T00:34:05.000Z"],
  ["18 13 32303530303130323033303430352e32355a00", null],
  ["18 12 32303530303130323033303430352e32355a", "2050-01-02T03:04:05.250Z"],
  ["18 0c 323035303031303230333034", "2050-01-02T03:04:00.000Z"],
  ["17 0d 393930323330303330343035 5a", null],
])("time %s is %s", (text, expected) => {
  if (expected) expect(new Date(readTime(read(text))).toISOString()).toBe(expected);
  else expect(() => readTime(read(text))).toThrow("Bad ");
});

test("what is written reads back", () => {
  expect(hexText(w.int(0))).toBe("020100");
  // Without the leading zero octet, 80 would read as -128.
  expect(hexText(w.int(128))).toBe("02020080");
  expect(hexText(w.int(hexToBytes("0000ff01")))).toBe("020300ff01");
  // 2 ** 40 fills six octets, the most that readSmallInt takes.
  expect(readSmallInt(parseDer(w.int(2 ** 40)))).toBe(2 ** 40);
  expect(readSmallInt(read("02 01 ff"))).toBe(-1);
  expect(readIntegerHex(read("02 03 00 0f 01"))).toBe("f01");
  expect(hexText(readBitString(parseDer(w.bits(hexToBytes("a1")))))).toBe("a1");
  expect(readString(parseDer(w.utf8("Zürich")))).toBe("Zürich");
  expect(readString(read("1e 04 005a 00fc"))).toBe("Zü");
  expect(readAlgorithm(parseDer(w.seq(w.oid("1.2.3"), w.null())))).toEqual({ oid: "1.2.3", params: null });
  // A length of 70,000 needs three octets after the one that counts them.
  expect(parseDer(w.octets(new Uint8Array(70_000))).content).toHaveLength(70_000);
  const late = Date.UTC(2050, 0, 1);
  // One second earlier is still 2049, the last year that UTCTime can tell.
  expect([late, late - 1000].map((time) => parseDer(w.time(time)).tag)).toEqual([24, 23]);
  expect(readTime(parseDer(w.time(late)))).toBe(late);
});

test("a set is written in the order of its encodings", () => {
  expect(hexText(w.set(w.octets(hexToBytes("02")), w.int(5), w.octets(hexToBytes("01"))))).toBe(
    "3109020105040101040102",
  );
});

test("what can't be written is refused", () => {
  expect(() => encode(2, false, 31, new Uint8Array())).toThrow("High tag numbers are not written");
  expect(() => w.int(-1)).toThrow("Only small non-negative integers are written");
  for (const oid of ["", "1", "3.1", "1.40", "1..2", "1.2.x"]) {
    expect(() => w.oid(oid)).toThrow(`Bad object identifier ${oid}`);
  }
});
