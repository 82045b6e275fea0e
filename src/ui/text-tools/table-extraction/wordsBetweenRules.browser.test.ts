/*
 * Runs the word reader and the parting by rules one after the other on a page built from raw text
 * operators, so both work on what the renderer really returns.
 */
import { openPlainDocument } from "@quorvel/viewer/document/opening/plainDocument";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { wordsInBox } from "./tableWords";
import { wordsBetweenRules } from "./wordsBetweenRules";

test("figures on both sides of a line are two words, however close they stand", async () => {
  const figures = "1 0 0 1 83 50 Tm (100) Tj 1 0 0 1 100.5 50 Tm (25) Tj 1 0 0 1 83 20 Tm (Area 7) Tj";
  const { document, close } = await openPlainDocument(testDrawing([`BT /F1 10 Tf ${figures} ET`]));
  const page = await document.getPage(1);
  const { items } = await page.getTextContent();
  const sheet = { x1: 0, y1: 0, x2: 200, y2: 100 };
  const words = wordsInBox(items, sheet);
  // The renderer joins the two figures, as the second starts at 100.5, right behind the first. The
  // column at 100 parts them again.
  expect(words.map(({ text }) => text)).toEqual(["10025", "Area", "7"]);
  const parted = await wordsBetweenRules(page, words, [100], sheet);
  // A word that is written over the line stays one.
  expect(parted.map(({ text }) => text)).toEqual(["100", "25", "Area", "7"]);
  await close();
});
