/*
 * Follows recognised words from pixel boxes to invisible text on a page, and on to its correction
 * or replacement. The first tests check the geometry alone, with a mapping that just flips y. The
 * others build small PDFs, write layers into them and look at the content streams or the listed
 * text objects. Corrections are worked out first and reach the page when they are applied.
 */
import { listPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import { decodedStreamBytes } from "@quorvel/editing/pages/content/streams/storedStreams";
import { contentText } from "@quorvel/editing/pages/content/streams/streamTokens";
import { savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { contentEntries } from "@quorvel/editing/pages/output/pageDrawing";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { loadPdfAsIs, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import {
  correctOcrLayers,
  type OcrWord,
  ocrLayerFont,
  ocrWordFromBox,
  ocrWordsFromBlocks,
  wordsToAdd,
  writeOcrTextLayer,
} from "./textLayer";

/** A picture 100 pixels high, with a pixel for each point. */
const toPage = ({ x, y }: { x: number; y: number }) => ({ x, y: 100 - y });

// Without a descender the box is 0.718 of the size high: 14.36 / 0.718 = 20. With one, and a comma
// counts, it is 0.925: 18.5 / 0.925 = 20, and the baseline stands 20 * 0.207 = 4.14 higher.
test.each([
  ["HOUSE", 14.36, 20, 0],
  ["type", 18.5, 20, 4.14],
  ["a,", 18.5, 20, 4.14],
])("%s in a box of %d pixels has size %d and stands %d above its lower edge", (text, height, size, above) => {
  const word = ocrWordFromBox(text, { x0: 10, y0: 50 - height, x1: 40, y1: 50 }, toPage)!;
  expect([word.size, word.y - 50, word.width, word.dx, word.dy]).toEqual(
    [size, above, 30, 1, 0].map((n) => expect.closeTo(n, 5)),
  );
});

test("a word's box ends at its line, whatever lies below, and unsure words are left out", () => {
  const word = (text: string, confidence: number, y1 = 30) => ({
    text,
    confidence,
    bbox: { x0: 0, y0: 10, x1: 20, y1 },
  });
  // Door has no descender, so its lower edge moves from 30 up to the line at 20, which is 80 on
  // the page. The y in "by" keeps its box as it is. The dropped x still counts as a follower when
  // spaces are set.
  const line = {
    baseline: { x0: 0, y0: 20, x1: 100, y1: 20 },
    words: [word("Door", 90), word("x", 12), word(" by ", 80, 24)],
  };
  const words = ocrWordsFromBlocks([{ paragraphs: [{ lines: [line] }] }], toPage);
  expect(words.map(({ text, space, conf }) => [text, space, conf])).toEqual([
    ["Door", true, 90],
    ["by", undefined, 80],
  ]);
  expect(words[0]!.y).toBe(80);
});

// The box is 30 pixels long and 10 across in both cases. Text that runs down begins at its upper
// end, pixel 10 or 90 on the page; text that runs up begins at pixel 40, or 60 on the page.
test.each([
  ["down", { y0: 10, y1: 90 }, { x0: 50, x1: 60 }, { y: 90, dy: -1 }],
  ["up", { y0: 90, y1: 10 }, { x0: 40, x1: 50 }, { y: 60, dy: 1 }],
])("words of a line that runs %s the picture stand along it", (_, ends, sides, place) => {
  const bbox = { ...sides, y0: 10, y1: 40 };
  const line = { baseline: { x0: 50, x1: 50, ...ends }, words: [{ text: "HALL", confidence: 95, bbox }] };
  const [word] = ocrWordsFromBlocks([{ paragraphs: [{ lines: [line] }] }], toPage);
  expect(word).toMatchObject({ x: 50, dx: 0, width: 30, size: expect.closeTo(10 / 0.718, 5), ...place });
});

const PAGE = { 3: testPage("/Contents 4 0 R"), 4: testStream("0 0 9 9 re f") };
const wordAt = (text: string, y: number, more: Partial<OcrWord> = {}): OcrWord => {
  return { text, x: 10, y, dx: 1, dy: 0, width: 40, size: 12, conf: 90, ...more };
};

/**
 * Saves and loads the document again, so that the streams are checked as a file would hold them,
 * one text for each content entry.
 */
async function layerOf(document: Awaited<ReturnType<typeof loadPdfAsIs>>): Promise<string[]> {
  const saved = await loadPdfAsIs(await savePdf(document));
  return contentEntries(saved.getPage(0).node).map((entry) =>
    contentText(decodedStreamBytes(saved.context.lookup(entry) as PDFStream, 1e6)!),
  );
}

test("words are written invisibly over the page, and corrected where they stand", async () => {
  const document = await loadPdfAsIs(testPdf(PAGE));
  const words = [
    wordAt("teh,", 90, { space: true }),
    wordAt("teh,", 70),
    wordAt("日本", 50),
    wordAt("5 € 日", 30, { dx: 0, dy: 1 }),
  ];
  // A word of which the font can draw nothing but question marks is skipped. The first call
  // therefore writes no layer, and the second leaves out one word of four.
  expect([writeOcrTextLayer(document, 0, [wordAt("日", 9)]), writeOcrTextLayer(document, 0, words)]).toEqual([0, 3]);
  const [before, page, after, layer] = await layerOf(document);
  expect([before, page, after]).toEqual(["q\n", "0 0 9 9 re f", "\nQ\n"]);
  // Rendering mode 3 shows nothing but keeps the text selectable. The final 20 in the string is
  // the space asked for by `space`.
  expect(layer).toMatch(/^q\nBT\n3 Tr\n\/QwOcr 12 Tf\n[\d.]+ Tz\n1 0 0 1 10 90 Tm\n<7465682C20> Tj\n/);
  expect(layer).toContain("0 1 -1 0 10 30 Tm\n<352080203F> Tj"); // what the font lacks is a question mark

  const font = ocrLayerFont(document);
  // Places count from 0, so this means the second "teh,"; the first has to stay as it is.
  const second = correctOcrLayers(
    document,
    0,
    [
      { from: "teh,", to: "the,", place: 1 },
      { from: "other", to: "o" },
    ],
    font,
  );
  expect([second.changed, second.missed]).toEqual([1, 1]);
  second.apply();
  const corrected = (await layerOf(document)).at(-1)!;
  expect(corrected.match(/<.*> Tj/g)!.slice(0, 2)).toEqual(["<7465682C20> Tj", "<7468652C> Tj"]);
  const widths = [...corrected.matchAll(/(\S+) Tz/g)].map(([, scaling]) => Number(scaling));
  // Tz is a percentage of the natural width, so the two multiplied must give the 40 units that the
  // word was written with.
  expect((widths[1]! / 100) * font.width("the,", 12)).toBeCloseTo(40, 2);
});

test("a second reading takes the place of the first, and only where it was", async () => {
  const document = await loadPdfAsIs(testPdf(PAGE));
  writeOcrTextLayer(document, 0, [wordAt("fi1st", 90, { space: true }), wordAt("other", 20)]);
  // The new words span y from 70 to 103. The middle of "fi1st", at 96, lies within and goes; that
  // of "other", at 26, lies outside and stays.
  writeOcrTextLayer(document, 0, [wordAt("first", 91), wordAt("line", 70)]);
  const texts = listPageObjects(document, 0).map((object) => object.kind === "text" && object.text);
  expect(texts).toEqual(["other", "first", "line"]);
});

test("only words that a page lacks as text are added to it", async () => {
  const font = "/Resources << /Font << /F 5 0 R >> >>";
  const shown = "BT /F 12 Tf 10 60 Td (Contract pr) Tj (ice) Tj ET BT 0 12 -12 0 150 10 Tm /F 1 Tf (Notice) Tj ET";
  const document = await loadPdfAsIs(
    testPdf({
      3: testPage(`/Contents 4 0 R ${font}`),
      4: testStream(shown),
      5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    }),
  );
  writeOcrTextLayer(document, 0, [wordAt("sca1e", 20)]);
  // "Price:" has its middle at x 73, over the separately shown "ice", and matches because a text
  // may hold just a part of the word. "NOTICE" matches since case is ignored.
  const said = [wordAt("Contract", 60), wordAt("Price:", 60, { x: 59, width: 28 })];
  const turned = wordAt("NOTICE", 10, { x: 150, dx: 0, dy: 1, width: 34 });
  // The same word at another height, another word at the same place, and a word over an earlier
  // layer, whose text doesn't count as the page's own.
  const lacking = [wordAt("Contract", 90), wordAt("Sum", 60), wordAt("scale", 20)];
  expect(wordsToAdd(document, 0, [...said, turned, ...lacking])).toEqual(lacking);
});

test("text that isn't a layer of ours is never corrected", async () => {
  // The font name is there, but not at the start of its line as the layer writer puts it, so the
  // matching word after it is left alone.
  const text = "BT 3 Tr /QwOcr 9 Tf\n<746568> Tj\nET";
  const document = await loadPdfAsIs(testPdf({ ...PAGE, 4: testStream(text) }));
  const { changed, missed } = correctOcrLayers(document, 0, [{ from: "teh", to: "the" }], ocrLayerFont(document));
  expect([changed, missed]).toEqual([0, 1]);
});
