/*
 * Checks that applying a redaction takes a word out of both places it could be found in: the
 * engine's own search, and the text kept from scanned pages.
 */
import { applyRedactionMarks } from "@app/commands/content/redaction-marks/applying";
import { markTextForRedaction } from "@app/commands/content/redaction-marks/marks";
import { openForCommands } from "@app/commands/pages/testCommands";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { scannedTexts } from "./readScannedPages";

const choices = { caseSensitive: false, wholeWord: false, wildcard: false, tag: false };

test("no search finds a redacted word, also when the page was read before", async () => {
  const page = "BT /F1 20 Tf 100 200 Td (Sommerfeld) Tj ET";
  const { adapter, drawing, end } = await openForCommands(testDrawing([page, page], { width: 400, height: 300 }));
  for (const id of drawing.pageIds) scannedTexts.set(id, "Sommerfeld");
  const pagesWith = async (word: string) => {
    const hits = [...(await adapter.search(word, choices)), ...scannedTexts.search(word, choices, drawing.pageIds)];
    return hits.map(({ page: number }) => number);
  };
  // Hits of the engine come first, those of the scanned text after, so each page turns up twice.
  expect(await pagesWith("Sommerfeld")).toEqual([1, 2, 1, 2]);
  markTextForRedaction(0, [quadFromRect({ x1: 95, y1: 195, x2: 250, y2: 220 })], "Sommerfeld");
  await applyRedactionMarks(null);
  // The mark lay on index 0, which is page 1; page 2 holds the same word and must keep both hits.
  expect(await pagesWith("Sommerfeld")).toEqual([2, 2]);
  await end();
});
