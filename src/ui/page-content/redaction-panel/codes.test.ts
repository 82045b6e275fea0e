import { fakeStorage } from "@app/model/testStorage";
import { expect, test } from "vitest";
import { cleanRedactionCodes, DEFAULT_REDACTION_CODES, loadRedactionCodes, saveRedactionCodes } from "./codes";

test.each([
  [["Personal data", "  personal \n DATA "], ["Personal data"]],
  [["x".repeat(50), 7, null, " "], ["x".repeat(40)]],
  ["Exempt", []],
  [
    Array.from({ length: 30 }, (_, index) => `code ${index}`),
    Array.from({ length: 24 }, (_, index) => `code ${index}`),
  ],
])("codes are clean, and each is there once: %j", (given, codes) => {
  expect(cleanRedactionCodes(given)).toEqual(codes);
});

test("an emptied list stays empty, and a broken one gives the usual codes", () => {
  const stored = fakeStorage();
  expect(loadRedactionCodes()).toBe(DEFAULT_REDACTION_CODES);
  saveRedactionCodes([]);
  expect(loadRedactionCodes()).toEqual([]);
  stored.set("quorvel.redactionCodes", "[");
  expect(loadRedactionCodes()).toBe(DEFAULT_REDACTION_CODES);
});
