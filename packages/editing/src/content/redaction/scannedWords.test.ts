/*
 * Checks how far the boxes of words grow over invisible text that a page draws through a form, and
 * that they stay as they are over visible text.
 */
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { loadPdf } from "../../pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../pages/testPdfs";
import { coverOfScannedWords } from "./scannedWords";

test("boxes of recognised words reach further along their line, also of words in a form and of short ones", async () => {
  const layer = "BT /F 10 Tf 3 Tr 20 50 Td (I) Tj ET BT 0 1 -1 0 80 50 Tm /F 10 Tf 3 Tr (I) Tj ET";
  const document = await loadPdf(
    testPdf({
      3: testPage("/Contents 6 0 R /Resources << /XObject << /Words 5 0 R >> >>"),
      5: testStream(`${layer} BT /F 10 Tf 0 Tr 20 20 Td (I) Tj ET`, "/Subtype /Form"),
      6: testStream("/Words Do"),
    }),
  );
  const cover = coverOfScannedWords(document, 0);
  // The word is 10 high: 0.2 of that gives 2 along the line, 0.05 gives 0.5 across it.
  expect(cover(rectFromCoords(20, 48, 23, 58))).toEqual(rectFromCoords(18, 47.5, 25, 58.5));
  // This line runs upwards, so the box's width of 10 counts as height and the larger room goes
  // into y.
  expect(cover(rectFromCoords(72, 50, 82, 53))).toEqual(rectFromCoords(71.5, 48, 82.5, 55));
  const shown = rectFromCoords(20, 18, 23, 28);
  expect(cover(shown)).toBe(shown);
});
