/*
 * Checks that codes come out on one line, cut to length and without repeats, that null gives the
 * usual set and that a bare string gives none.
 */
import { expect, test } from "vitest";
import { cleanRedactionCodes } from "./codes";

test.each([
  [["Personal data", "  personal \n DATA "], ["Personal data"]],
  [["x".repeat(50), 7, null, " "], ["x".repeat(40)]],
  ["Exempt", []],
  [[], []],
  [null, ["Exempt", "Personal data", "Commercial", "Security"]],
  [
    Array.from({ length: 30 }, (_, index) => `code ${index}`),
    Array.from({ length: 24 }, (_, index) => `code ${index}`),
  ],
])("codes are clean, and each is there once: %j", (given, codes) => {
  expect(cleanRedactionCodes(given)).toEqual(codes);
});
