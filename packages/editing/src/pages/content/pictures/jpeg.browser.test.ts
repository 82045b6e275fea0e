/*
 * Encodes and decodes a plain grey picture where `Buffer` doesn't exist, and checks that none is
 * left behind.
 */
import { expect, test } from "vitest";
import { decodeJpeg, encodeJpeg } from "./jpeg";

test("pictures are encoded and decoded without what Node offers", () => {
  const grey = { data: new Uint8Array(16 * 16 * 3).fill(100), width: 16, height: 16, comps: 3 };
  expect("Buffer" in globalThis).toBe(false);
  expect(decodeJpeg(encodeJpeg(grey, 90))).toEqual(grey);
  expect("Buffer" in globalThis).toBe(false);
});
