/*
 * Checks the reading of PDF functions, the way from samples to colours and the search for a JPEG's
 * frame. The first two are tables whose rows hold PDF source: objectOf puts it into a small
 * document, loads that and hands back the parsed object. The colour rows pass through
 * decodePicture and then pictureToRgba, so a failure there can come from either. The JPEG test
 * needs no document and works on bytes put together by hand.
 */
import { PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { readPdfFunction } from "../../../pages/content/functions/pdfFunctions";
import { loadPdf } from "../../../pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../../pages/testPdfs";
import { decodePicture, jpegFrameOf } from "./decodedPicture";
import { pictureToRgba } from "./pictureToRgba";

async function objectOf(source: string) {
  const document = await loadPdf(testPdf({ 3: testPage(), 10: source }));
  return { document, object: document.context.lookup(PDFRef.of(10)) };
}

const calculator = (program: string) => testStream(program, "/FunctionType 4 /Domain [-9 9 -9 9] /Range [-99 99]");
/**
 * Rises in a straight line from the given number to one more, so half(5) gives 5 at 0 and 6 at 1.
 */
const half = (from: number) => `<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [${from}] /C1 [${from + 1}] >>`;

// Null stands for a function that can't be read. In the first row 0.5 squared is 0.25, which leads
// to 0.25 and 1 - 0.25 = 0.75. In the second, an input equal to the bound belongs to the upper
// part, where it is encoded as 0 and half(5) gives 5.
test.each<[string, number[], number[] | null]>([
  ["<< /FunctionType 2 /Domain [0 1] /N 2 /C0 [0 1] /C1 [1 0] >>", [0.5], [0.25, 0.75]],
  [
    `<< /FunctionType 3 /Domain [0 1] /Bounds [0.5] /Encode [0 1 0 1] /Functions [${half(0)} ${half(5)}] >>`,
    [0.5],
    [5],
  ],
  // Two by two samples of 8 bits: 0 and 255 in the first row, 255 and 255 in the second.
  [
    testStream("\x00\xff\xff\xff", "/FunctionType 0 /Domain [0 1 0 1] /Range [0 1] /Size [2 2] /BitsPerSample 8"),
    [0.5, 0],
    [0.5],
  ],
  [calculator("{ 2 copy lt { exch } if pop } % the larger"), [3, 7], [7]],
  [calculator("{ pop 0 div }"), [1, 0], [0]],
  [calculator("{ 1 2 3 3 1 roll pop pop }"), [4, 5], [3]],
  [calculator("{ dup { } if add"), [1, 1], null],
  [calculator("{ 1e3 }"), [1, 1], null],
  [calculator("{ pop pop pop }"), [1, 1], [0]],
  [half(0).replace("/Domain [0 1]", ""), [0], null],
])("reads the function %s", async (source, inputs, outputs) => {
  const { document, object } = await objectOf(source);
  const run = readPdfFunction(document, object);
  expect(run?.(inputs) ?? null).toEqual(outputs);
});

// A text as the third value is part of the expected refusal. \x40 is 01000000 in bits, so its two
// pixels are black and white. \xc8 is sample 200, but the palette holds only two entries, so the
// last one is taken.
test.each<[string, string, number[] | string]>([
  ["\x40", "/Width 2 /BitsPerComponent 1 /ColorSpace /DeviceGray", [0, 0, 0, 255, 255, 255, 255, 255]],
  ["\xff\x00\x00\x00", "/Width 1 /BitsPerComponent 8 /ColorSpace /DeviceCMYK", [0, 255, 255, 255]],
  ["\xc8", "/Width 1 /BitsPerComponent 8 /ColorSpace [/Indexed /DeviceRGB 255 <000000010203>]", [1, 2, 3, 255]],
  [
    "\xff",
    `/Width 1 /ColorSpace [/Separation /Spot /DeviceRGB ${half(0).replace("[1]", "[1 0 0]").replace("[0]", "[1 1 1]")}]`,
    [255, 0, 0, 255],
  ],
  ["\xff", `/Width 1 /ColorSpace [/Separation /Spot [/Lab << >>] ${half(0)}]`, "Separation or DeviceN colour"],
  ["\xff", "/Width 2 /ColorSpace /DeviceGray", "shorter than its size says"],
  ["\xff", "/Width 1 /ImageMask true", "A stencil mask has no colours"],
])("turns the samples %j with %s into colours", async (data, entries, colours) => {
  const { document, object } = await objectOf(testStream(data, `/Height 1 ${entries}`));
  // No row names a filter, so the samples are read without a codec.
  const picture = object instanceof PDFStream ? await decodePicture(document, object, null) : null;
  const pixels = pictureToRgba(document, object as PDFStream, picture!);
  if (typeof colours === "string") expect(pixels).toContain(colours);
  else expect(Array.from(pixels as Uint8Array)).toEqual(colours);
});

test("finds the frame of a JPEG, and an Adobe segment only before it", () => {
  const start = [0xff, 0xd8];
  // The length of 7 counts its own two bytes and the five letters.
  const adobe = [0xff, 0xee, 0, 7, ...Array.from("Adobe", (letter) => letter.charCodeAt(0))];
  // Its length of 11 covers itself, 8 bits a sample, a height and width of 1, the 4 components and
  // three bytes more.
  const frame = [0xff, 0xc2, 0, 11, 8, 0, 1, 0, 1, 4, 0, 0, 0];
  expect(jpegFrameOf(Uint8Array.from([...start, ...adobe, ...frame]))).toEqual({ components: 4, adobe: true });
  expect(jpegFrameOf(Uint8Array.from([...start, ...frame, ...adobe]))).toEqual({ components: 4, adobe: false });
  // A scan ends the search, even with a frame after it.
  expect(jpegFrameOf(Uint8Array.from([...start, 0xff, 0xda, 0, 2, ...frame]))).toBeNull();
});
