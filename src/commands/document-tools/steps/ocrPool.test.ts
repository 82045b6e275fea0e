/*
 * Checks that the page count told by the pool follows the pages that are done, not those begun.
 * The document and the text check are faked, so the test decides when each page finishes.
 */
import { expect, test, vi } from "vitest";
import { PageOcrPool } from "./ocrPool";

/**
 * Hoisted because vi.mock is lifted above the imports and its factory needs this list.
 */
const reading = vi.hoisted(() => [] as (() => void)[]);
vi.mock("@quorvel/viewer/document/opening/plainDocument", () => {
  const document = { numPages: 4, getPage: async () => ({ cleanup() {} }) };
  return { openPlainDocument: async () => ({ document, close: async () => {} }) };
});
vi.mock("@quorvel/text/ocr/engine", () => ({
  pageHasText: () => new Promise((done) => reading.push(() => done(true))),
  ocrReadPage: vi.fn(),
}));

test("pages that are read side by side count as they are done", async () => {
  const told: string[] = [];
  const onPage = (page: number, pages: number) => void told.push(`${page} of ${pages}`);
  const file = new PageOcrPool(3).readFile(new Uint8Array(), { isCancelled: () => false, onPage });
  await vi.waitFor(() => expect(reading).toHaveLength(3));
  expect(told).toEqual(["1 of 4"]);
  // The third page finishes first: one done and one makes "2 of 4", and the freed slot takes page
  // 4.
  reading[2]!();
  await vi.waitFor(() => expect(reading).toHaveLength(4));
  expect(told).toEqual(["1 of 4", "2 of 4"]);
  // Finishing a page a second time does nothing, as a promise settles once.
  for (const finish of reading) finish();
  expect((await file).hadText).toBe(4);
  expect(told.at(-1)).toBe("4 of 4");
});
