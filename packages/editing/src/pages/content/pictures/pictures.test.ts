/*
 * Builds small PDFs in memory, runs them through scanImages or optimiseImages and checks both the
 * report and the stream that results. In the helper page the picture is object 5, drawn one inch
 * wide unless a test says otherwise, so its width in pixels is then its resolution. Further tests
 * cover inline pictures and the pixel and JPEG helpers on bytes worked out by hand.
 */
import { deflateSync } from "node:zlib";
import { PDFName, PDFRef, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { describe, expect, test } from "vitest";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { contentOps } from "../streams/contentOps";
import { decodedStreamBytes, pageContentStreams } from "../streams/storedStreams";
import { contentText } from "../streams/streamTokens";
import { countJpegScans, decodeJpeg, encodeJpeg } from "./jpeg";
import { optimiseImages, scanImages } from "./optimiseImages";
import type { DownsampleOptions } from "./pictureReport";
import { downsample, type Pixels, psnr } from "./resizePixels";

/** Soft colours, which pack badly but survive JPEG. */
function photo(width: number, height: number, comps = 3): Pixels {
  const data = new Uint8Array(width * height * comps);
  for (let at = 0; at < data.length; at++) {
    const pixel = Math.floor(at / comps);
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    // Stays between 18 and 242, so no value wraps round in the byte array. The last term adds a
    // fine grain that zlib packs poorly.
    data[at] = 128 + 60 * Math.sin(x / 17 + (at % comps)) + 50 * Math.cos(y / 13) + ((x * 7 + y * 3) % 5);
  }
  return { data, width, height, comps };
}

/**
 * One character per byte, so that binary data survives inside the text of a PDF.
 */
const latin1 = (bytes: Uint8Array) => Buffer.from(bytes).toString("latin1");

function image({ data, width, height, comps }: Pixels, entries = "", bits = 8): string {
  const space = comps === 3 ? "/DeviceRGB" : "/DeviceGray";
  // A colour space among the given entries takes the place of the default, so the dictionary never
  // holds the key twice.
  const colours = entries.includes("/ColorSpace") ? "" : `/ColorSpace ${space}`;
  const size = `/Subtype /Image /Width ${width} /Height ${height} /BitsPerComponent ${bits} ${colours}`;
  return testStream(latin1(deflateSync(data)), `${size} /Filter /FlateDecode ${entries}`);
}

/** A page that draws a picture as wide and high as given, in points. */
const drawn = (picture: string, size = "72 0 0 72", objects: Readonly<Record<number, string>> = {}) =>
  testPdf({
    3: testPage("/Contents 4 0 R /Resources << /XObject << /I 5 0 R /F 6 0 R >> >>"),
    4: testStream(`q ${size} 10 20 cm /I Do Q`),
    5: picture,
    ...objects,
  });

/**
 * Asks for details so that the first picture's fate can be checked, and looks for faults in the
 * saved file whenever something was recompressed. Object 5 is looked up after the run and so gives
 * the new stream if there is one; in tests with inline pictures alone there is no such object.
 */
async function optimised(bytes: Uint8Array, options: DownsampleOptions = {}) {
  const document = await loadPdf(bytes);
  const result = await optimiseImages(document, { details: true, ...options });
  if (result.recompressed > 0) expect(faultsOf(await savePdf(document))).toBe("");
  const stream = document.context.lookup(PDFRef.of(5)) as PDFStream;
  return { ...result, document, stream, detail: result.details![0] };
}

test("a picture finer than anybody sees is made smaller", async () => {
  // 600 pixels over 72 points are 600 dpi, four times the default target of 150, so each side
  // shrinks to a quarter.
  const { detail, stream, downsampled } = await optimised(drawn(image(photo(600, 400)), "72 0 0 48"));
  expect(downsampled).toBe(1);
  expect(detail).toMatchObject({
    id: "5 0",
    status: "changed",
    kind: "JPEG",
    colour: "colour",
    newWidth: 150,
    newHeight: 100,
    at: { page: 1, left: 10, top: 32, width: 72, height: 48 },
  });
  expect(detail.psnr).toBeGreaterThan(35);
  const decoded = decodeJpeg(stream.getContents());
  expect([decoded?.width, decoded?.height]).toEqual([150, 100]);
  expect(stream.dict.lookup(PDFName.of("Width"))?.toString()).toBe("150");
});

// 150 pixels over 36 points are 300 dpi. A unit of 2 doubles the drawn size to 72 points and
// halves that to 150.
test("a sheet with a larger unit shows its pictures larger", async () => {
  const plain = drawn(image(photo(150, 100)), "36 0 0 24");
  const inline = `BI /W 20 /H 20 /BPC 8 /CS /G /F /AHx ID ${"7f".repeat(400)}>\nEI`;
  const bytes = testPdf({
    3: testPage("/UserUnit 2 /Rotate 90 /Contents 4 0 R /Resources << /XObject << /I 5 0 R >> >>"),
    4: testStream(`q 36 0 0 24 10 20 cm /I Do ${inline} Q`),
    5: image(photo(150, 100)),
  });
  expect(scanImages(await loadPdf(plain))).toMatchObject([{ dpi: 300 }]);
  expect(scanImages(await loadPdf(bytes))).toMatchObject([{ dpi: 150 }]);
  // With a threshold of 1 a picture at exactly 150 dpi is still not too fine, so nothing may be
  // made smaller.
  const { details, downsampled } = await optimised(bytes, { inline: true, threshold: 1 });
  expect(downsampled).toBe(0);
  // The unit doubles 36 by 24 to 72 by 48, and the quarter turn swaps the sides. The offsets of 10
  // and 20 are doubled and swapped as well, to 20 from the top and 40 from the left.
  const at = { page: 1, left: 40, top: 20, width: 48, height: 72 };
  expect(details).toMatchObject([{ at }, { inline: true, at }]);
});

test("grey pictures, palettes and 16 bits are packed without loss", async () => {
  const grey = await optimised(drawn(image(photo(300, 300, 1))));
  expect(grey.detail).toMatchObject({ kind: "Flate", newWidth: 150, colour: "grey" });
  // One byte per pixel shows that the grey picture did not turn into colours.
  expect(decodedStreamBytes(grey.stream, 99_999)).toHaveLength(150 * 150);
  // 7919 is odd, so the numbers simply alternate between 0 and 1, the red and the blue entry.
  const numbers = { ...photo(300, 300, 1), data: Uint8Array.from({ length: 90_000 }, (_, at) => (at * 7919) % 2) };
  const palette = await optimised(drawn(image(numbers, "/ColorSpace [/Indexed /DeviceRGB 1 <FF0000 0000FF>]")), {
    lossy: false,
    targetDpi: 36,
  });
  expect(palette.stream.dict.lookup(PDFName.of("ColorSpace"))).toBe(PDFName.of("DeviceRGB"));
  const [red, green, blue] = decodedStreamBytes(palette.stream, 99_999)!;
  // Averaging red with blue shares 255 between the two and leaves green at 0; rounding may cost 1.
  // Averaging the palette numbers instead of the colours would not give this.
  expect([red > 0, green, Math.abs(red + blue - 255) <= 1]).toEqual([true, 0, true]);
  const deep = {
    ...photo(200, 100, 1),
    data: Uint8Array.from({ length: 40_000 }, (_, at) => (at % 2 ? at % 251 : 77)),
  };
  // 200 pixels over 720 points are only 20 dpi, so the picture keeps its size and just its depth
  // changes.
  const flat = await optimised(drawn(image(deep, "", 16), "720 0 0 720"));
  expect(new Set(decodedStreamBytes(flat.stream, 99_999))).toEqual(new Set([77]));
});

// The page draws the 100 pixels 10 points wide, which is 720 dpi. The form draws them 10 * 2 = 20
// points wide, 360 dpi, and the pattern 72 points wide, 100 dpi, which is the lowest and wins.
test("the largest drawing of a picture decides, also within forms and patterns", async () => {
  const form = "/Subtype /Form /BBox [0 0 9 9] /Matrix [10 0 0 10 0 0]";
  const resources = "/Resources << /XObject << /I 5 0 R >> >>";
  const bytes = drawn(image(photo(100, 100)), "1 0 0 1", {
    4: testStream("q 10 0 0 10 0 0 cm /I Do Q /Pattern cs /P scn /F Do"),
    3: testPage("/Contents 4 0 R /Resources << /XObject << /I 5 0 R /F 6 0 R >> /Pattern << /P 7 0 R >> >>"),
    6: testStream("2 0 0 2 0 0 cm /I Do", `${form} ${resources}`),
    7: testStream("72 0 0 36 0 0 cm /I Do", `/PatternType 1 /BBox [0 0 9 9] ${resources}`),
  });
  expect(scanImages(await loadPdf(bytes))).toMatchObject([{ id: "5 0", comps: 3, filter: "Flate", dpi: 100 }]);
});

/**
 * At 40 dpi it is never too fine, so the reasons below come from the entry that each row changes.
 */
const small = image(photo(40, 40));
test.each([
  [image(photo(40, 40), "/Decode [1 0 1 0 1 0]"), "mask or decode array"],
  [small.replace("/Width 40", "/Width 4.5"), "size missing or not valid"],
  [small.replace("/Width 40", "/Width 40000000"), "larger than the pixel limit"],
  [small.replace("/DeviceRGB", "/DeviceCMYK"), "colour space other than RGB or grey"],
  [small.replace("/FlateDecode", "/JPXDecode"), "JPXDecode cannot be recompressed here"],
  [small.replace("/FlateDecode", "[/ASCIIHexDecode /LZWDecode]"), "filter ASCIIHexDecode+LZWDecode"],
  [small.replace("/FlateDecode", "/DCTDecode"), "JPEG not readable here"],
  [small.replace("/Height 40", "/Height 50"), "stream not readable or larger than declared"],
  [image(photo(40, 40), "/DecodeParms << /Predictor 2 >>"), "predictor not supported"],
])("a picture that can't be handled is left alone: %#", async (picture, reason) => {
  const { detail, skipped, stream } = await optimised(drawn(picture));
  expect([detail.status, detail.reason, skipped]).toEqual(["skipped", reason, { [reason]: 1 }]);
  // The stored bytes must still occur in the source text, which shows that the stream was not
  // rewritten.
  expect(picture).toContain(latin1(stream.getContents()));
});

test("limits leave pictures alone", async () => {
  const run = async (options: DownsampleOptions) => (await optimised(drawn(small), options)).detail.reason;
  expect(await run({ minBytes: 99_999 })).toBe("already small");
  // A negative budget is used up before the first picture is reached.
  expect(await run({ budgetMs: -1 })).toBe("time limit reached");
  // The picture needs 40 * 40 * 3 = 4,800 bytes, far more than 9.
  expect(await run({ decodeBudgetBytes: 9 })).toBe("decode budget used up");
  // The content stream is replaced by one without a Do, so there is no drawing from which to tell
  // a resolution.
  const unread = drawn(image(photo(300, 300)), "", { 4: testStream("q", "/Filter /Crypt") });
  expect((await optimised(unread)).detail.reason).toBe("not drawn directly by a page");
});

describe("pictures within the content", () => {
  const inline = (entries: string, data: string) =>
    testPdf({
      3: testPage("/Contents [4 0 R 6 0 R]"),
      4: testStream(`q 24 0 0 24 0 0 cm BI ${entries} ID ${data}\nEI Q`),
      6: testStream("1 w"),
    });
  // Uncompressed colours, 30,000 bytes, shared by the tests below.
  const { data } = photo(100, 100);

  test("are replaced in their place", async () => {
    const bytes = inline("/W 100 /H 100 /BPC 8 /CS /RGB", latin1(data));
    const { detail, document } = await optimised(bytes, { inline: true });
    // 100 pixels over 24 points are 300 dpi, so half the width is enough for 150.
    expect(detail).toMatchObject({ id: "inline", status: "changed", newWidth: 50, at: { width: 24, top: 76 } });
    const contents = document.getPages()[0].node.get(PDFName.of("Contents"));
    const [stream] = pageContentStreams(document, contents);
    const operations = [...contentOps(contentText(decodedStreamBytes(stream, 99_999)!))];
    // The w comes from the second content stream. Finding it in the first one after the run shows
    // that both were joined, with the picture still between cm and Q.
    expect(operations.map(({ op }) => op)).toEqual(["q", "cm", "BI", "Q", "w"]);
  });

  test.each([
    ["/W 100 /H 100 /IM true", "mask or decode array"],
    ["/W 100 /H 99 /BPC 8 /CS /RGB", "uncompressed data not the size the dictionary says"],
    ["/W 100 /H 100 /CS [/I /RGB 1 <00>]", "indexed colours (kept as they are)"],
    ["/W 100 /H 100 /CS /G /F /DCT", "grey JPEG kept"],
  ])("are left alone: %s", async (entries, reason) => {
    // The data is the same in each row, so only the entries can lead to the different reasons.
    expect((await optimised(inline(entries, latin1(data)), { inline: true })).detail.reason).toBe(reason);
  });
});

test("pixels are averaged and compared", () => {
  expect([...downsample(Uint8Array.of(0, 10, 20, 30, 40, 50), 3, 2, 1, 1, 1)]).toEqual([25]);
  // Two pixels of two components: each component is averaged on its own, (0 + 100) / 2 and (1 + 3)
  // / 2.
  expect([...downsample(Uint8Array.of(0, 1, 100, 3), 2, 1, 2, 1, 1)]).toEqual([50, 2]);
  // Nothing to compare gives 0, equal bytes give 99 instead of infinity, and the largest possible
  // difference gives 0 dB.
  expect([psnr(new Uint8Array(), data(1)), psnr(data(7), data(7)), psnr(data(0), data(255))]).toEqual([0, 99, 0]);
  function data(value: number) {
    return Uint8Array.of(value);
  }
});

test("the passes of a JPEG are counted before it is decoded", () => {
  const bytes = encodeJpeg(photo(16, 16), 80);
  expect(countJpegScans(bytes)).toBe(1);
  expect(decodeJpeg(bytes.subarray(0, bytes.length / 2))).toBeNull();
  // A scan with an empty header, then data in which 0xff 0 is an escaped byte and must not be
  // taken for a marker.
  const scan = [0xff, 0xda, 0, 2, 1, 0xff, 0, 2];
  expect(countJpegScans(Uint8Array.from([0xff, 0xd8, ...scan, ...scan, 0xff, 0xd9]))).toBe(2);
  // Counting ends at 65, so a file with very many scans does not have to be read to its end.
  expect(countJpegScans(Uint8Array.from([0xff, 0xd8, ...Array(99).fill(scan).flat()]))).toBe(65);
  expect(countJpegScans(Uint8Array.of(1, 2))).toBe(0);
});
