/*
 * Rewrites and cuts the content of small PDFs built in memory and compares the text that comes
 * out. Two tests hand "rewriteContent" a callback that records the parts it is given, then check
 * which were joined, changed or left unread. The others send one content string through a
 * "TextCutter", operation by operation, and apply the collected cuts at the end.
 */
import { PDFArray, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { contentOps } from "../streams/contentOps";
import { decodedStreamBytes, pageContentStreams } from "../streams/storedStreams";
import { contentText } from "../streams/streamTokens";
import { partLabel } from "./contentParts";
import { applyCuts, type Cut } from "./cuts";
import { rewriteContent, STAMP_MARK } from "./rewriteContent";
import { TextCutter } from "./textCutter";

/**
 * Code 65 is "A", so "A" is 500 wide and "B" 600; a space lies outside the widths and takes the
 * missing width of 100.
 */
const FONT =
  "<< /Type /Font /Subtype /TrueType /BaseFont /A /FirstChar 65 /Widths [500 600] /FontDescriptor << /MissingWidth 100 >> >>";

test("stamps stay streams of their own when the content around them is rewritten", async () => {
  const document = await loadPdf(
    testPdf({
      3: testPage("/Contents [4 0 R 5 0 R 6 0 R 7 0 R]"),
      4: testStream("q", "/QuorvelStamp /Wrap"),
      5: testStream("1 w"),
      6: testStream("2 w"),
      7: testStream("Q", "/QuorvelStamp /Wrap"),
    }),
  );
  const texts: string[] = [];
  const { changed } = rewriteContent(document, (text) => {
    texts.push(text);
    // The pattern spans the line break between streams 5 and 6, so it matches only if both arrive
    // as one text.
    return text.replace("1 w\n2", "3");
  });
  expect(texts).toEqual(["q", "1 w\n2 w", "Q"]);
  expect(changed.map(partLabel)).toEqual(["page 1"]);
  const contents = document.getPages()[0].node.lookup(PDFName.of("Contents"));
  const streams = pageContentStreams(document, contents);
  expect(contents).toBeInstanceOf(PDFArray);
  expect(streams.map((stream) => contentText(decodedStreamBytes(stream, 99)!))).toEqual(["q", "3 w", "Q"]);
  expect(streams.map(({ dict }) => dict.has(STAMP_MARK))).toEqual([true, false, true]);
});

test("every kind of content is read, and what can't be is told", async () => {
  const font = "<< /Type /Font /Subtype /Type3 /CharProcs << /a 6 0 R >> /Resources << /Font << >> >> >>";
  // The page leads to streams 4 and 5 alone: the glyph, the cell and forms 9 and 10 turn up only
  // if the rest of the document is searched too.
  const document = await loadPdf(
    testPdf({
      3: testPage("/Contents 4 0 R /Resources << /XObject << /F 5 0 R >> >>"),
      4: testStream("page"),
      5: testStream("form", "/Subtype /Form"),
      6: testStream("glyph"),
      7: testStream("cell", "/PatternType 1 /Resources << >>"),
      8: font,
      9: testStream("locked", "/Subtype /Form /Filter /Crypt"),
      10: testStream("1234567890", "/Subtype /Form"),
      11: testStream("picture", "/Subtype /Image"),
    }),
  );
  const seen: string[] = [];
  const { unread } = rewriteContent(
    document,
    (text, part) => {
      seen.push(`${text}${part.resources ? "" : " without resources"}`);
      return null;
    },
    8,
  );
  expect(seen).toEqual(["page", "form", "glyph", "cell"]);
  // Ten bytes exceed the limit of 8. The picture has only 7, so it isn't its size that keeps it
  // out of both lists.
  expect(unread.map(({ part, reason }) => `${partLabel(part)} ${reason}`)).toEqual([
    "form 9 0 R unreadable",
    "form 10 0 R too large",
  ]);
});

/** Cuts the texts with an "A" in them. */
async function withoutA(content: string): Promise<string | null> {
  const resources = `/Resources << /Font << /F ${FONT} /G << /Type /Font /Subtype /Type3 >> >> >>`;
  const document = await loadPdf(testPdf({ 3: testPage(resources) }));
  const cutter = new TextCutter(document.getPages()[0].node.Resources()!);
  const cuts: Cut[] = [];
  for (const operation of contentOps(content)) {
    // The cutter must get kept operations too, as they set the font and spacing that measure a
    // later cut.
    if (/^["'T]/.test(operation.op) && operation.operands.at(-1)?.includes("A")) cuts.push(cutter.cut(operation));
    else cutter.keep(operation);
  }
  return cutter.isLost ? null : applyCuts(content, cuts)!.replace(/\s+/g, " ");
}

// Numbers in "TJ" are thousandths of the font size and move back what follows. Cutting "[(A) 200
// (B) -50]" gives 200 - 50 - 500 - 600 = -950. Cutting "(A )" at size 10 gives -600 for the widths
// and -1000 * (2 * 2 + 3) / 10 = -700 for the spacing, so -1300.
test.each([
  // Nothing follows that would move.
  ["BT /F 10 Tf (A) Tj ET", "BT /F 10 Tf ET"],
  ["BT /F 10 Tf (A) Tj 0 9 Td (B) Tj ET", "BT /F 10 Tf 0 9 Td (B) Tj ET"],
  ["BT /F 10 Tf (AA) Tj (B) Tj ET", "BT /F 10 Tf [-1000] TJ (B) Tj ET"],
  ["BT /F 10 Tf [(A) 200 (B) -50] TJ [(A)] TJ (B) Tj ET", "BT /F 10 Tf [-950] TJ [-500] TJ (B) Tj ET"],
  ["BT /F 10 Tf 2 Tc 3 Tw (A ) Tj (B) Tj ET", "BT /F 10 Tf 2 Tc 3 Tw [-1300] TJ (B) Tj ET"],
  ["BT /F 10 Tf q /F 5 Tf 1 Tc Q (A) Tj (B) Tj ET", "BT /F 10 Tf q /F 5 Tf 1 Tc Q [-500] TJ (B) Tj ET"],
  ["BT /F 10 Tf (A) ' 1 2 (A) \" ET", "BT /F 10 Tf T* 1 Tw 2 Tc T* ET"],
  ["BT /G 10 Tf (A) Tj (B) Tj ET", null],
  ["BT /G 10 Tf (A) Tj ET", "BT /G 10 Tf ET"],
])("what follows a text that is cut stays in its place: %s", async (content, expected) => {
  expect(await withoutA(content)).toBe(expected);
});
