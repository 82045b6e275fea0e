/*
 * Tests how page content is read and replaced, how streams are decoded and how resource names are
 * added, on small PDFs built for each test. The keys given to `testPdf` are the object numbers
 * that references such as "4 0 R" point to. Changes are read back from the same loaded document,
 * without saving it.
 */
import { PDFArray, PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { expect, test } from "vitest";
import { readStreamBytes } from "../../pages/content/streams/streamBytes";
import { loadPdf } from "../../pages/frame/loadAndSavePdf";
import { lookupEntry, resolveStream } from "../../pages/frame/resolvedValues";
import { testPage, testPdf, testStream } from "../../pages/testPdfs";
import {
  editablePageResources,
  freeResourceName,
  isContentWhole,
  ownSubDictionary,
  pageByIndex,
  pageContentBytes,
  setPageContents,
} from "./pageContents";

const bytes = (text: string) => new TextEncoder().encode(text);

/**
 * Stores the data as given, so `entries` can name filters that were never applied to it.
 */
function streamOf({ context }: PDFDocument, data: Uint8Array, entries = {}) {
  return context.stream(data, entries);
}

test("a page's content is all its streams, and is replaced as a whole", async () => {
  // The 9 is no stream and leaves no trace in the result, not even a line feed.
  const contents = testPage("/Contents [4 0 R 9 5 0 R]");
  const document = await loadPdf(testPdf({ 3: contents, 4: testStream("q"), 5: testStream("Q") }));
  const page = pageByIndex(document, 0);
  expect(latin1Text(pageContentBytes(page))).toBe("q\nQ\n");
  setPageContents(page, bytes("n"));
  // The line feed comes from reading: only "n" was stored.
  expect(latin1Text(pageContentBytes(page))).toBe("n\n");
  expect(() => pageByIndex(document, 1)).toThrow(new RangeError("page 1 does not exist"));
});

test("content that can't be read whole is never replaced", async () => {
  const damaged = testStream("no deflate data", "/Filter /FlateDecode");
  const document = await loadPdf(testPdf({ 3: testPage("/Contents [4 0 R 5 0 R]"), 4: testStream("q"), 5: damaged }));
  const page = pageByIndex(document, 0);
  // The damaged stream counts as empty but keeps its line feed, hence two in a row.
  expect(latin1Text(pageContentBytes(page))).toBe("q\n\n");
  expect(isContentWhole(page)).toBe(false);
  expect(() => setPageContents(page, bytes("q"))).toThrow("could not be read whole, so it was not changed");
  // A replacement would have put a single stream here, so the array shows that the refusal came
  // before any change.
  expect(page.lookup(PDFName.of("Contents"))).toBeInstanceOf(PDFArray);
});

test("streams are decoded within a budget, pictures not at all", async () => {
  const document = await loadPdf(testPdf({ 3: testPage() }));
  const { context } = document;
  const flate = context.flateStream(new Uint8Array(1000));
  // The budget counts decoded bytes, not the few that are stored: 1000 just fit, and one less
  // gives null.
  expect(readStreamBytes(flate, 1000)).toHaveLength(1000);
  expect(readStreamBytes(flate, 999)).toBeNull();
  expect(readStreamBytes(flate, Number.NaN)).toHaveLength(1000);
  expect(readStreamBytes(streamOf(document, bytes("x"), { Filter: ["FlateDecode", "DCTDecode"] }))).toBeNull();
  // Each row starts with its filter type, where 2 adds the row above: 1 2 3 stays, then 1 1 1
  // becomes 2 3 4. The last 9 9 is a row cut short and is dropped.
  const rows = context.flateStream(Uint8Array.of(2, 1, 2, 3, 2, 1, 1, 1, 9, 9), {
    DecodeParms: [{ Predictor: 12, Columns: 3 }],
  });
  expect(readStreamBytes(rows)).toEqual(Uint8Array.of(1, 2, 3, 2, 3, 4));
  // Samples of two bytes are added as whole numbers, so the carry counts: 255 + 1 gives 256, bytes
  // 1 0. The second row starts afresh: 256, then 257.
  const samples = context.flateStream(Uint8Array.of(0, 255, 0, 1, 1, 0, 0, 1), {
    DecodeParms: { Predictor: 2, Columns: 2, BitsPerComponent: 16 },
  });
  expect(readStreamBytes(samples)).toEqual(Uint8Array.of(0, 255, 1, 0, 1, 0, 1, 1));
});

test("names are added to one page alone", async () => {
  // Both pages share these resources. The fonts stand behind a reference and the pictures directly
  // inside, so both ways of sharing are covered.
  const shared = "<< /Font 6 0 R /XObject << /QwImg1 7 0 R /QwImg3 7 0 R >> >>";
  const page = testPage("/Resources 5 0 R");
  const document = await loadPdf(testPdf({ 3: page, 4: page, 5: shared, 6: "<< >>", 7: testStream("") }));
  const resources = editablePageResources(pageByIndex(document, 0));
  const pictures = ownSubDictionary(resources, "XObject");
  // The first gap is taken, though "QwImg3" is in use.
  expect(freeResourceName(pictures, "QwImg")).toBe("QwImg2");
  pictures.set(PDFName.of("QwImg2"), pictures.get(PDFName.of("QwImg1"))!);
  ownSubDictionary(resources, "Font").set(PDFName.of("F"), document.context.obj({}));
  // The shared resources have no patterns, so this dictionary is made new, and the other page must
  // not get one.
  ownSubDictionary(resources, "Pattern").set(PDFName.of("P"), document.context.obj({}));
  expect(resolveStream(document, lookupEntry(pictures, "QwImg2"))).toBeDefined();
  const other = pageByIndex(document, 1).Resources()!;
  expect(other.get(PDFName.of("Pattern"))).toBeUndefined();
  for (const category of ["Font", "XObject"]) {
    const entries = other.lookup(PDFName.of(category), PDFDict);
    // Neither "F" nor "QwImg2" may show up on the other page.
    expect(entries.keys().map(String)).toEqual(category === "Font" ? [] : ["/QwImg1", "/QwImg3"]);
  }
});
