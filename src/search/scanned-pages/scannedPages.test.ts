/*
 * Tests the order in which pages are read for OCR, the wording of the progress, and the search
 * through the text that was read.
 */
import { expect, test } from "vitest";
import { OcrPageQueue } from "./pageQueue";
import { ocrProgressText } from "./ScannedPages";
import { ScannedTextStore } from "./scannedText";

const nine = [1, 2, 3, 4, 5, 6, 7, 8, 9];

test("pages near the current one are read first", async () => {
  const read: number[] = [];
  const queue = new OcrPageQueue(nine, 5, () => {});
  await queue.start(async (page) => {
    read.push(page);
    if (page === 4) throw new Error("unreadable");
  });
  // At equal distance the later page goes first: 6 before 4, 7 before 3. Page 4 fails, yet the run
  // goes on and counts 8.
  expect(read).toEqual([5, 6, 4, 7, 3, 8, 2, 9, 1]);
  expect(ocrProgressText(queue.progress)).toBe("OCR finished: 8 of 9 pages (1 could not be read)");
});

test("a stopped run says how far it came", async () => {
  const shown: string[] = [];
  const queue = new OcrPageQueue(nine, 1, (progress) => shown.push(ocrProgressText(progress)));
  await queue.start(async (page) => {
    if (page === 3) queue.cancel();
  });
  // Page 3 was being read when the stop came, so it doesn't count.
  expect([shown.at(-2), shown.at(-1)]).toEqual(["OCR 2 of 9 pages", "OCR stopped at 2 of 9 pages"]);
});

test("hits follow their pages, and go with the text", () => {
  const texts = new ScannedTextStore();
  texts.set("b", "Fire door\nAHU 01");
  texts.set("a", "no match");
  const plain = { caseSensitive: false, wholeWord: false, wildcard: false, tag: false };
  const pagesOf = (query: string, ids: string[], choices = plain) =>
    texts.search(query, choices, ids).map(({ page }) => page);
  expect(pagesOf("DOOR", ["a", "b"])).toEqual([2]);
  // The place in the list makes the page number, not the id: "b" is page 2 above and page 1 here.
  // An id without text is passed over.
  expect(pagesOf("door", ["b", "new"])).toEqual([1]);
  expect(pagesOf("ahu-01", ["a", "b"], { ...plain, tag: true })).toEqual([2]);
  expect([pagesOf(" ", ["b"]), pagesOf("door", ["a"])]).toEqual([[], []]);
  texts.clear();
  expect(pagesOf("door", ["b"])).toEqual([]);
});
