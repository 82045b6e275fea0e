/*
 * Joins the parts from `encodeParts` into one block and checks that `decode` restores or rejects
 * it.
 */
import { expect, test } from "vitest";
import { decode, encodeParts } from "./encoding";

const encode = (value: unknown) => new Uint8Array(Buffer.concat(encodeParts(value)));

test("values and the byte arrays in them come back as they were", () => {
  const value = {
    channel: "desktop:save",
    args: ["tokén", new Uint8Array([1, 2, 3]), [{ name: "a", bytes: new Uint8Array() }], null, 0.5, true],
  };
  expect(decode(encode(value))).toEqual(value);
});

test("a message that is cut short or names sizes beyond its end is refused", () => {
  const whole = encode([new Uint8Array(10)]);
  // 0 and 3 cut into the four length bytes, 10 into the JSON; the last leaves the array a byte
  // short.
  for (const end of [0, 3, 10, whole.length - 1]) expect(() => decode(whole.subarray(0, end))).toThrow();
});
