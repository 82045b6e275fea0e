import { expect, test } from "vitest";
import { looksSigned } from "./looksSigned";

test.each([
  ["/ByteRange [0 1 2 3]", true],
  ["R/ByteRange\r\n\t\u00a0 [", true],
  ["/ByteRange 5 0 R /ByteRange[", true],
  ["/ByteRange", false],
  ["/ByteRange (text)", false],
  ["ByteRange [", false],
  ["RRR", false],
])("%j: %s", (text, expected) => {
  expect(looksSigned(Buffer.from(text, "latin1"))).toBe(expected);
});
