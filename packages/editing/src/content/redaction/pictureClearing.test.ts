/*
 * Runs redactions on small PDFs built in memory and compares the stored samples and the counts
 * with values worked out by hand. Most tests go through clearedPicture, which draws one picture of
 * four pixels, redacts half of it and finds what is left in the document. The last test calls
 * fillSampleValues directly, without a document.
 */
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { type PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { readStreamBytes } from "../../pages/content/streams/streamBytes";
import { loadPdf } from "../../pages/frame/loadAndSavePdf";
import { lookupEntry } from "../../pages/frame/resolvedValues";
import { testPage, testPdf, testStream } from "../../pages/testPdfs";
import type { RedactionOptions } from "./page-redaction/redactionRecords";
import { fillSampleValues } from "./pictureClearing";
import { redactPage } from "./testRedaction";

const RED = { r: 255, g: 0, b: 0, a: 1 };
/** A grey JPEG as far as its frame. */
const JPEG = String.fromCharCode(0xff, 0xd8, 0xff, 0xc0, 0, 11, 8, 0, 1, 0, 4, 1, 1, 17, 0);

/** Draws a picture of 4 by 1 over 40 by 10, and redacts its right half. */
async function clearedPicture(
  data: string,
  entries: string,
  others: Record<number, string> = {},
  options: RedactionOptions = {},
) {
  const picture = testStream(data, `/Subtype /Image /Width 4 /Height 1 ${entries}`);
  const page = testPage("/Contents 4 0 R /Resources << /XObject << /X 5 0 R >> >>");
  const document = await loadPdf(testPdf({ 3: page, 4: testStream("40 0 0 10 0 0 cm /X Do"), 5: picture, ...others }));
  // The pixels are 10 wide, with their middles at x 5, 15, 25 and 35. An area from 20 to 60
  // therefore holds the last two, and its height takes in the single row at y 5.
  const counts = await redactPage(document, 0, [{ rects: [rectFromCoords(20, -5, 60, 15)], fill: RED }], options);
  // Masks in these tests that need to be told apart carry IsMask, so the search passes over them.
  // It gives undefined once the picture is gone from the document.
  return { counts, picture: picturesOf(document).find(({ dict }) => !lookupEntry(dict, "IsMask")) };
}

function picturesOf(document: PDFDocument): PDFStream[] {
  const objects = document.context.enumerateIndirectObjects().map(([, object]) => object);
  return objects.filter(
    (object) => object instanceof PDFStream && nameEntry(object.dict, "Subtype") === "Image",
  ) as PDFStream[];
}

const samplesOf = (stream: unknown) => (stream instanceof PDFStream ? Array.from(readStreamBytes(stream) ?? []) : null);

// The last two of four pixels change. Red has a luminance of about 0.299, which rounds to 0 in one
// bit, so 0x0f stays as it is; with an inverted Decode the bit written is 1, and 0x3f stays too.
// The low four bits are padding and must not change. A stencil gets 1, which paints nothing: bits
// 5 and 4 make 0x30. In 16 bits red is 19595, stored as 76 and 139. A palette gets its entry 0.
test.each([
  [
    "colours",
    "abcdefghijkl",
    "/BitsPerComponent 8 /ColorSpace /DeviceRGB",
    [97, 98, 99, 100, 101, 102, 255, 0, 0, 255, 0, 0],
  ],
  ["single bits", "\x0f", "/BitsPerComponent 1 /ColorSpace /DeviceGray", [0x0f]],
  ["single bits, stored inverted", "\x3f", "/BitsPerComponent 1 /ColorSpace /DeviceGray /Decode [1 0]", [0x3f]],
  ["a stencil", "\x00", "/ImageMask true", [0x30]],
  ["16 bits", "aabbccdd", "/BitsPerComponent 16 /ColorSpace /DeviceGray", [97, 97, 98, 98, 76, 139, 76, 139]],
  [
    "a palette",
    "\x01\x01\x01\x01",
    "/BitsPerComponent 8 /ColorSpace [/Indexed /DeviceRGB 1 <000000FFFFFF>]",
    [1, 1, 0, 0],
  ],
])("overwrites the covered pixels of %s", async (_, data, entries, samples) => {
  const { counts, picture } = await clearedPicture(data, entries);
  // Covered pixels are counted even where the new value equals the old one, as in both cases of
  // single bits.
  expect(counts).toMatchObject({ imagesCleared: 1, pixelsCleared: 2, imagesRemoved: 0 });
  expect(samplesOf(picture)).toEqual(samples);
});

test("tells of a picture that another page shows as it was, be it a copy", async () => {
  const grey = ["abcd".repeat(250), "/BitsPerComponent 8 /ColorSpace /DeviceGray"] as const;
  const other = (picture: number) => testPage(`/Contents 4 0 R /Resources << /XObject << /X ${picture} 0 R >> >>`);
  const copy = testStream(grey[0], `/Subtype /Image /Width 4 /Height 1 ${grey[1]}`);
  // The picture is used on one page only, then shared as object 5 by a second page, then repeated
  // there as object 9 with the same bytes and entries.
  const documents: Record<number, string>[] = [{}, { 8: other(5) }, { 8: other(9), 9: copy }];
  const elsewhere: number[] = [];
  for (const others of documents) {
    elsewhere.push((await clearedPicture(...grey, others)).counts.picturesElsewhere);
  }
  expect(elsewhere).toEqual([0, 1, 1]);
});

test("a picture that is redacted again at the same place isn't shown elsewhere", async () => {
  // Taken from a sine, the noise is the same on each run, with bytes from 33 to 122.
  const noise = Array.from({ length: 4096 }, (_, at) => String.fromCharCode(33 + (Math.abs(Math.sin(at) * 1e4) % 90)));
  const scan = `/Subtype /Image /Width 64 /Height 64 /BitsPerComponent 8 /ColorSpace /DeviceGray`;
  const page = testPage("/Contents 4 0 R /Resources << /XObject << /X 5 0 R >> >>");
  const drawn = testStream("40 0 0 10 0 0 cm /X Do");
  const document = await loadPdf(testPdf({ 3: page, 4: drawn, 5: testStream(noise.join(""), scan) }));
  const again = () => redactPage(document, 0, [{ rects: [rectFromCoords(20, -5, 60, 15)], fill: RED }]);
  const first = await again();
  // Of 64 columns, those from 32 on have their middle beyond x 20, and 32 columns by 64 rows are
  // 2048 pixels. The second call works on the result of the first.
  expect([first.pixelsCleared, first.picturesElsewhere, (await again()).picturesElsewhere]).toEqual([2048, 0, 0]);
});

test("clears masks, drops other versions, and keeps how a JPEG is read", async () => {
  const mask = (data: string, entries: string) =>
    testStream(data, `/Subtype /Image /IsMask true /Width 4 /Height 1 ${entries}`);
  const entries =
    "/BitsPerComponent 8 /ColorSpace /DeviceGray /Filter /DCTDecode /Decode [1 0] /Alternates [] /Mask 6 0 R /SMask 7 0 R";
  const masks = { 6: mask("\x00", "/ImageMask true"), 7: mask("abcd", "/BitsPerComponent 8 /ColorSpace /DeviceGray") };
  const codec = {
    // Stands in for a real decoder, so the JPEG needs no image data. It gives three equal
    // components for each pixel, 10 to 13, though the picture is grey.
    decodeJpeg: async () => ({
      width: 4,
      height: 1,
      components: 3,
      data: new Uint8Array(12).map((_, at) => 10 + Math.floor(at / 3)),
    }),
  };
  const { picture } = await clearedPicture(JPEG, entries, masks, { codec });
  // One component per pixel is stored. Red is 76 in grey, and the inverted Decode makes it 255 -
  // 76 = 179.
  expect(samplesOf(picture)).toEqual([10, 11, 179, 179]);
  // Decode may stay only because the samples still fit the old colour space; without it the
  // picture would show as a negative.
  expect(String(lookupEntry(picture?.dict, "Decode"))).toBe("[ 1 0 ]");
  expect(lookupEntry(picture?.dict, "Alternates")).toBeUndefined();
  expect(samplesOf(lookupEntry(picture?.dict, "Mask"))).toEqual([0x30]);
  // A soft mask hides where it is 0, while the stencil above hides where its bits are 1.
  expect(samplesOf(lookupEntry(picture?.dict, "SMask"))).toEqual([97, 98, 0, 0]);
});

test("a picture that can't be read goes as a whole, and so does one with such a mask", async () => {
  const gray = "/BitsPerComponent 8 /ColorSpace /DeviceGray";
  const mask = { 6: testStream("x", "/Subtype /Image /Width 4 /Height 1 /Filter /JPXDecode") };
  // The first picture has no decoder for its JPEG data. The second can be read itself, but its
  // soft mask can't, which is enough to give up the copy.
  for (const [entries, others] of [
    [`${gray} /Filter /DCTDecode`, {}],
    [`${gray} /SMask 6 0 R`, mask],
  ] as const) {
    const { counts, picture } = await clearedPicture("abcd", entries, others);
    expect(counts).toMatchObject({ imagesRemoved: 1, imagesCleared: 0 });
    expect(picture).toBeUndefined();
    // With leavesUncut the same picture stays, as the area covers only a part of it; one that is
    // covered fully would still go.
    const whole = await clearedPicture("abcd", entries, others, { leavesUncut: true });
    expect(whole.counts).toMatchObject({ imagesRemoved: 0, imagesLeft: 1 });
    expect(samplesOf(whole.picture)).not.toBeNull();
  }
});

test("writes a colour in the samples of a picture", () => {
  const colour = { r: 255, g: 128, b: 0, a: 1 };
  const values = (colourSpace: "DeviceGray" | "DeviceCMYK" | "keep", components: number) =>
    fillSampleValues({ colourSpace, components, bpc: 8 }, colour);
  expect(values("DeviceGray", 1)).toEqual([151]);
  // The largest channel is 255, so there is no black, and magenta is 255 - 128 = 127.
  expect(values("DeviceCMYK", 4)).toEqual([0, 127, 255, 0]);
  expect(values("keep", 2)).toEqual([0, 0]);
  // No colour means black, which is put in the black ink alone; the division by 1 - black must not
  // become one by zero here.
  expect(fillSampleValues({ colourSpace: "DeviceCMYK", components: 4, bpc: 8 }, null)).toEqual([0, 0, 0, 255]);
});
