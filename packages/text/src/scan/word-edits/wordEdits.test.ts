/*
 * Changes words of an OCR layer on small PDFs built in memory, either with pictures of the new
 * words or with words set anew as visible text. `scan` writes the layer, `blockOf` reads a block
 * back from the page, and `pictureFor` ties a tiny picture to one of its runs. Changes go straight
 * into the document, so a block is looked up again after each, in some tests only once the file
 * was saved and reloaded.
 */
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { moveRect, rectWidth } from "@quorvel/core/geometry/rect";
import { savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { loadPdfAsIs, type PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { listTextBlocks } from "../../editing/text-blocks/listTextBlocks";
import type { TextBlock } from "../../editing/text-blocks/textBlock";
import { correctOcrLayers, type OcrWord, ocrLayerFont, writeOcrTextLayer } from "../../ocr/textLayer";
import { levelText } from "./levelText";
import { placeWordPictures, type WordPicture } from "./placeWordPictures";
import { replaceScanWords } from "./replaceScanWords";
import { guessScanFace } from "./scanFace";
import { diffScanWords, isScanTextBlock, scanWordsInLines } from "./scanWords";

// Positions count old words and `to` is exclusive: a word added behind three has `from` and `to`
// both 3. When 2001 words shrink to one, a single replacement of the whole text is expected,
// though the first word stays the same.
test.each([
  ["A B C", "A X C", [{ from: 1, to: 2, words: ["X"] }]],
  ["A B C", "A B C D", [{ from: 3, to: 3, words: ["D"] }]],
  ["A B C D", "A D", [{ from: 1, to: 3, words: [] }]],
  ["A B", "A B", []],
  ["x ".repeat(2001), "x ".repeat(2001), []],
  ["x ".repeat(2001), "x", [{ from: 0, to: 2001, words: ["x"] }]],
])("%.20s becomes %.20s", (before, after, changes) => {
  expect(diffScanWords(before.trim().split(" "), after.trim().split(" "))).toEqual(changes);
});

/** Two lines that rise by more than half of their height, as on a scan that lies askew. */
const LINES = ["The floor of the whole kitchen", "is laid in grey tiles"];

/**
 * Letters are 6 wide and words 3 apart, so "kitchen" starts at x = 143 and y = 150 + 0.03 * 143 =
 * 154.29, though each word by itself is level. Turning sends (x, y) to (200 - y, x) and points the
 * words upwards.
 */
async function scan(lines = LINES, isTurned = false): Promise<PDFDocument> {
  const sheet = isTurned ? "0 0 200 400" : "0 0 400 200";
  const document = await loadPdfAsIs(testPdf({ 3: testPage("/Contents 4 0 R", sheet), 4: testStream("0 0 9 9 re f") }));
  const words = lines.flatMap((line, index) => {
    let x = 20;
    return line.split(" ").map((text): OcrWord => {
      const word = { text, x, y: 150 - 14 * index + 0.03 * x, dx: 1, dy: 0, width: 6 * text.length, size: 10 };
      x += word.width + 3;
      const turned = isTurned && { x: 200 - word.y, y: word.x, dx: 0, dy: 1 };
      return { ...word, ...turned, space: true, conf: 95 };
    });
  });
  writeOcrTextLayer(document, 0, words);
  return document;
}

function blockOf(document: PDFDocument, text: string): TextBlock {
  return listTextBlocks(document, 0).find(
    (object): object is TextBlock => object.kind === "text" && object.text.includes(text),
  )!;
}

test("words are told line by line, also where the lines lie askew", async () => {
  const block = blockOf(await scan(), "kitchen");
  expect(scanWordsInLines(block).map(({ text, line }) => `${line} ${text}`)).toEqual(
    LINES.flatMap((words, line) => words.split(" ").map((word) => `${line} ${word}`)),
  );
  // A width of 6 per letter at size 10 is the 0.6 em advance of Courier, hence that guess.
  expect([isScanTextBlock(block), guessScanFace(block)]).toEqual([true, "Courier"]);
});

function pictureFor(block: TextBlock, old: string, text: string): WordPicture {
  const run = levelText(block).runs.find((candidate) => candidate.text.trim() === old)!;
  return { id: run.id, text, width: 2, height: 1, rgb: new Uint8Array(6), rect: rectFromQuad(run.quad) };
}

test("a new word is read where the old one was, and can be changed again", async () => {
  const document = await scan();
  const change = (old: string, text: string, length?: number) => {
    const block = blockOf(document, "kitchen");
    return placeWordPictures(document, block, [{ ...pictureFor(block, old, text), length }]);
  };
  // "whole" was 5 * 6 = 30 wide and is given 32; the later changes name no length, yet the last
  // word must still be 32 wide. An empty text takes "tiles" away.
  expect([change("whole", "entire", 32), change("entire", "old"), change("tiles", "")]).toEqual([1, 1, 1]);
  const correction = correctOcrLayers(document, 0, [{ from: "old", to: "new" }], ocrLayerFont(document));
  correction.apply();
  const saved = await loadPdfAsIs(await savePdf(document));
  const objects = listTextBlocks(saved, 0);
  expect(objects.every(({ kind }) => kind === "text")).toBe(true); // the pictures are no objects of their own
  const block = blockOf(saved, "kitchen");
  expect(block.text).toBe("The floor of the new kitchen is laid in grey");
  const word = block.runs.find(({ text }) => text.trim() === "new")!;
  expect([isScanTextBlock(block), Math.round(rectWidth(rectFromQuad(word.quad)))]).toEqual([true, 32]);
});

test("turned words are changed where they are", async () => {
  const document = await scan(["Ground floor plan"], true);
  const before = blockOf(document, "Ground");
  placeWordPictures(document, before, [pictureFor(before, "floor", "level")]);
  // "level" is already on the page by now, so only "Ground" differs here: the saved page mixes a
  // word set anew, one with a picture and an untouched one, and all three must keep their old
  // origins.
  replaceScanWords(document, blockOf(document, "Ground"), "Upper level plan");
  const saved = await loadPdfAsIs(await savePdf(document));
  const words = ["Upper", "level", "plan"].map((word) => blockOf(saved, word));
  expect(words.map(({ angle }) => angle)).toEqual([90, 90, 90]);
  const places = words.map((block, index) => {
    const { origin } = block.runs.find(({ text }) => text.trim() === ["Upper", "level", "plan"][index])!;
    return [Math.round(origin.x), Math.round(origin.y)];
  });
  expect(places).toEqual(before.runs.map(({ origin }) => [Math.round(origin.x), Math.round(origin.y)]));
});

// Each case spoils a valid list in one respect. A word may be given only once, and 1001 * 1000
// pixels are refused for their number although the six colour bytes don't fit them either. The
// block's text must be the same after each error.
test.each<[string, (picture: WordPicture) => WordPicture[]]>([
  ["No words to replace.", () => []],
  ["A replaced word is not in the block.", (picture) => [picture, picture]],
  ["A word picture has no box.", (picture) => [{ ...picture, rect: { ...picture.rect, x2: Number.NaN } }]],
  [
    "A word picture reaches past its word.",
    (picture) => [{ ...picture, rect: moveRect(picture.rect, 9, 0), reach: 2 }],
  ],
  ["A word picture is too large.", (picture) => [{ ...picture, width: 1001, height: 1000 }]],
  ["A word picture has the wrong size.", (picture) => [{ ...picture, width: 3 }]],
  ["A word picture's mask has the wrong size.", (picture) => [{ ...picture, alpha: new Uint8Array(3) }]],
  ["A word is too long.", (picture) => [{ ...picture, text: "x".repeat(201) }]],
])("%s", async (message, change) => {
  const document = await scan();
  const block = blockOf(document, "kitchen");
  expect(() => placeWordPictures(document, block, change(pictureFor(block, "whole", "entire")))).toThrow(message);
  expect(blockOf(document, "kitchen").text).toBe(LINES.join(" "));
});

test("words set anew are text, and never lie over other text", async () => {
  const document = await scan(["Ground floor"]);
  const { drawn, removed, tz } = replaceScanWords(document, blockOf(document, "Ground"), "Upper floor");
  expect([drawn, removed, tz]).toEqual([1, 1, 100]);
  expect(blockOf(document, "Upper").runs[0]).toMatchObject({ invisible: false, text: "Upper" });
  expect(blockOf(document, "floor").runs[0]!.invisible).toBe(true);

  const cropped = await scan(["Ground floor"]);
  // The visible page now ends at y = 140. At size 16 both words no longer fit the old width of 69,
  // and a second line, at least 16 below the first at about 150.6, would fall under that edge.
  cropped.getPage(0).setCropBox(0, 140, 400, 60);
  expect(() => replaceScanWords(cropped, blockOf(cropped, "Ground"), "Ground floor", {}, { size: 16 })).toThrow(
    "not enough room",
  );

  const lines = await scan();
  const [first] = listTextBlocks(lines, 0) as TextBlock[];
  // Only the six words of the first line are passed on, so the second line counts as other text,
  // which the larger words would run into when they wrap.
  const title = { ...first!, runs: first!.runs.slice(0, 6) };
  expect(() => replaceScanWords(lines, title, LINES[0]!, {}, { size: 16 })).toThrow("not enough room");
  // Only the letters that the font lacks are named: "ó" and "d" can be set.
  expect(() => replaceScanWords(lines, title, "Łódź")).toThrow('no letters for "Łź"');
  expect(blockOf(lines, "kitchen").text).toBe(LINES.join(" "));
  // `3 Tr` hides this text as in an OCR layer, but one run holds two words, and that alone must be
  // refused.
  const visible = await loadPdfAsIs(
    testPdf({
      3: testPage("/Contents 4 0 R /Resources << /Font << /F 5 0 R >> >>"),
      4: testStream("BT 3 Tr /F 10 Tf 10 50 Td (two words) Tj ET"),
      5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    }),
  );
  expect(() => replaceScanWords(visible, blockOf(visible, "two"), "one")).toThrow("OCR runs of one word each");
});
