/*
 * Checks how `scanRgbColours` finds RGB colours in a PDF and turns them into CMYK. Given null
 * instead of inks it only reports; given inks it changes the document and tells what it could not
 * convert. `converted` does both on a small file, then saves, reloads and scans again, so that a
 * test can compare what was found, what was blocked and what is left. The tests go through page
 * content, forms, named colour spaces, gradients, pictures and spot colours.
 */
import { PDFArray, PDFDict, PDFName, PDFRef, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { decodedStreamBytes } from "../../content/streams/storedStreams";
import { contentText } from "../../content/streams/streamTokens";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { scanRgbColours } from "./scanRgbColours";

/**
 * Simple inks whose results can be worked out by hand: blue, 0 0 1, becomes 1 1 0 0, and white
 * becomes no ink at all. RGB never gives black ink.
 */
const INKS = {
  rgbToCmyk: (red: number, green: number, blue: number) => [1 - red, 1 - green, 1 - blue, 0],
  labToCmyk: (lightness: number) => [0, 0, 0, 1 - lightness / 100],
};

/**
 * One named space of each sort: calibrated RGB, a pattern space over RGB, a palette of red and
 * green, and calibrated grey. /DefaultRGB points to object 9, an ICC space of three components.
 */
const RESOURCES =
  "/Resources << /ColorSpace << /C [/CalRGB << /WhitePoint [1 1 1] >>] /P [/Pattern /DeviceRGB] /DefaultRGB 9 0 R " +
  "/I [/Indexed /DeviceRGB 1 <FF000000FF00>] /G [/CalGray << /WhitePoint [1 1 1] >>] >> >>";

/**
 * The given objects come last, so a test can replace the empty page content, object 4, or add its
 * own.
 */
async function converted(objects: Readonly<Record<number, string>>) {
  const bytes = testPdf({
    3: testPage(`/Contents 4 0 R ${RESOURCES}`),
    4: testStream(""),
    9: "[/ICCBased 10 0 R]",
    10: testStream("", "/N 3"),
    ...objects,
  });
  const document = await loadPdf(bytes);
  // This must come before the scan with inks, which changes the same document.
  const before = scanRgbColours(document, null);
  const result = scanRgbColours(document, INKS);
  const saved = await savePdf(document);
  expect(faultsOf(saved)).toBe("");
  const textOf = (num: number) => {
    // Read from the converted document in memory; only `left` looks at the reloaded file.
    const stream = document.context.lookup(PDFRef.of(num)) as PDFStream;
    return contentText(decodedStreamBytes(stream, 9999)!);
  };
  const page = document.getPages()[0].node;
  const content = contentText(decodedStreamBytes(page.lookup(PDFName.of("Contents")) as PDFStream, 9999)!);
  const left = scanRgbColours(await loadPdf(saved), null);
  return {
    before,
    result,
    left,
    content,
    textOf,
    document,
    spaces: String(page.Resources()?.lookup(PDFName.of("ColorSpace"))),
  };
}

// Values are held between 0 and 1, so 0.5 2 -1 becomes 0.5 0 1 0. `Q` brings back the space that
// was current at `q`, so the last `sc` of the fourth row is RGB again. With a palette the index
// stays, because its table is what gets converted.
test.each([
  ["0 0 1 rg", "1 1 0 0 k", ["rg"]],
  ["0.5 2 -1 RG 1 w", "0.5 0 1 0 K 1 w", ["RG"]],
  ["/C cs 0 0 1 scn", "/DeviceCMYK cs 1 1 0 0 scn", ["cs", "scn"]],
  ["/C cs q /DeviceGray cs 1 sc Q 0 0 1 sc", "/DeviceCMYK cs q /DeviceGray cs 1 sc Q 1 1 0 0 sc", ["cs", "sc"]],
  ["/P CS 1 0 0 /Cell SCN /Cell SCN", "/P CS 0 1 1 0 /Cell SCN /Cell SCN", ["CS", "SCN"]],
  ["/I cs 1 sc", "/I cs 1 sc", ["cs"]],
  ["0 1 0 0 k 0.5 g", "0 1 0 0 k 0.5 g", []],
])("colours set by %j", async (text, expected, operators) => {
  const { before, result, left, content } = await converted({ 4: testStream(text) });
  expect(content).toBe(expected);
  // The named spaces in the resources are reported too, so only places on the page are compared.
  expect(before.rgb.filter((place) => place.startsWith("page"))).toEqual(operators.map((op) => `page 1 ${op}`));
  expect([before.blocked, result.blocked, left.rgb]).toEqual([[], [], []]);
});

// The form sets no space before its first `sc`, so those three numbers can be read as RGB only
// from the page. After `0.5 g` the space is grey, and the last `sc` stays.
test("a form goes on in the colour space of the page that draws it", async () => {
  const { before, left, textOf } = await converted({
    4: testStream("/DeviceRGB cs /F Do"),
    11: testStream("0 0 1 sc 0.5 g 1 sc", "/Subtype /Form"),
  });
  expect([before.rgb.at(-1), textOf(11), left.rgb]).toEqual(["form 11 0 R sc", "1 1 0 0 sc 0.5 g 1 sc", []]);
});

test("named colour spaces are converted once the content is read", async () => {
  const { before, spaces } = await converted({});
  expect(before.rgb).toEqual(["colour space C", "colour space P", "colour space I"]);
  // Each palette entry grows from three bytes to four: FF0000 becomes 00ffff00 and 00FF00 becomes
  // ff00ff00. /DefaultRGB is gone, and the grey space becomes /DeviceGray.
  expect(spaces.replace(/\s+/g, " ")).toBe(
    "<< /C /DeviceCMYK /P [ /Pattern /DeviceCMYK ] /I [ /Indexed /DeviceCMYK 1 <00ffff00ff00ff00> ] /G /DeviceGray >>",
  );
});

test("forms, pattern cells and gradients are converted, those that share a function too", async () => {
  // Used for objects 11 and 12, which share function 13. It has no /C0, so the start counts as
  // black, which these inks make 1 1 1 0.
  const gradient = "<< /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 1 0] /Function 13 0 R /Background [1 1 1] >>";
  const { before, result, left, textOf, document } = await converted({
    5: testStream("1 0 0 rg", "/Subtype /Form /BBox [0 0 1 1]"),
    6: testStream("1 0 0 rg", "/PatternType 1 /BBox [0 0 1 1]"),
    11: gradient,
    12: gradient,
    13: "<< /FunctionType 2 /Domain [0 1] /N 1 /C1 [1 0 0] >>",
    14: "<< /ShadingType 1 /ColorSpace /DeviceRGB /Function [13 0 R 13 0 R 13 0 R] >>",
  });
  const places = ["form 5 0 R rg", "pattern 6 0 R rg", "shading 11 0 R", "shading 12 0 R", "shading 14 0 R"];
  expect(before.rgb).toEqual(expect.arrayContaining(places));
  expect([textOf(5), textOf(6)]).toEqual(["0 1 1 0 k", "0 1 1 0 k"]);
  for (const num of [11, 12]) {
    const text = String(document.context.lookup(PDFRef.of(num))).replace(/\s+/g, " ");
    // The match is on the shading's own text, so the converted function has to stand inside each
    // one instead of the reference to object 13. Converting a shared function twice would give
    // other numbers.
    expect(text).toMatch(/DeviceCMYK.*\/C1 \[ 0 1 1 0 \].*\/C0 \[ 1 1 1 0 \].*\/Background \[ 0 0 0 0 \]/);
  }
  expect(result.blocked).toEqual(["shading 14 0 R: a shading this version cannot convert"]);
  // What is blocked stays RGB, and the next scan finds it again.
  expect(left.rgb).toEqual(["shading 14 0 R"]);
});

/**
 * Three bytes for one blue pixel, unless a test gives others.
 */
const picture = (entries: string, data = "\x00\x00\xff") =>
  testStream(data, `/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB ${entries}`);

test("pictures are converted pixel by pixel", async () => {
  const { document, before, left } = await converted({
    5: picture("/Intent /Perceptual"),
    6: picture("/ImageMask true"),
  });
  const stream = document.context.lookup(PDFRef.of(5)) as PDFStream;
  // Inks 1 1 0 0 as bytes, four for the pixel instead of three.
  expect([...decodedStreamBytes(stream, 9)!]).toEqual([255, 255, 0, 0]);
  expect(String(stream.dict)).not.toContain("Intent");
  expect(before.rgb).toContain("image 5 0 R");
  // A mask isn't counted as an RGB picture, even with /DeviceRGB among its entries.
  expect([before.rgb.includes("image 6 0 R"), left.rgb]).toEqual([false, []]);
});

test.each([
  [{ 5: picture("/Decode [1 0 1 0 1 0]") }, "image 5 0 R: has a Decode array"],
  [{ 5: picture("/Mask [0 0 0 0 0 0]") }, "image 5 0 R: is masked by its colours"],
  [{ 5: picture("/Filter /LZWDecode") }, "image 5 0 R: filter LZWDecode is not converted"],
  [{ 5: picture("").replace("/BitsPerComponent 8", "/BitsPerComponent 16") }, "image 5 0 R: not 8 bits per colour"],
  [{ 5: picture("", "x") }, "image 5 0 R: could not be decoded"],
  [{ 5: testStream("x", "/Subtype /Form /Filter /Crypt") }, "form 5 0 R: unreadable content"],
  [{ 4: testStream("BI /W 1 /H 1 /CS /C /BPC 8 ID abc\nEI") }, "page 1: an inline RGB image"],
])("what can't be converted is told and kept: %#", async (objects, reason) => {
  const { result, spaces } = await converted(objects);
  expect(result.blocked).toEqual([reason]);
  // The inline picture that was kept still names /C, so that space must stay as it was.
  if (reason.startsWith("page")) expect(spaces).toContain("/CalRGB");
});

// Object 7 has a function for each colour; at 1 they give 1 1 0, yellow, and so the inks 0 0 1 0.
// The spot colour ends in red, which gives 0 1 1 0. The function of object 12 gives 1 when just
// one of its two inputs is over 0.5, and that spot colour is reported as blocked.
test("spot colours fall back on inks, and gradients of any function are sampled", async () => {
  const { before, result, left, document } = await converted({
    5: "<< /ShadingType 2 /ColorSpace [/Separation /Gold /DeviceRGB 6 0 R] /Coords [0 0 1 0] >>",
    6: "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 1 1] /C1 [1 0 0] >>",
    7: "<< /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 1 0] /Function [8 0 R 8 0 R 11 0 R] >>",
    8: "<< /FunctionType 2 /Domain [0 1] /N 1 >>",
    11: "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0] /C1 [0] >>",
    12: "[/DeviceN [/A /B] /DeviceRGB 13 0 R]",
    13: testStream(
      "{ 0.5 gt exch 0.5 gt ne { 1 } { 0 } ifelse dup dup }",
      "/FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1]",
    ),
  });
  expect(before.rgb).toEqual(expect.arrayContaining(["spot colour Gold", "shading 7 0 R", "spot colour A, B"]));
  expect([result.blocked, left.rgb]).toEqual([["spot colour A, B: cannot be converted"], ["spot colour A, B"]]);
  // The last four bytes of a sampled function are the inks at the end of its range. A text key is
  // looked up in the dictionary itself, a number in its colour space array, where 3 is the
  // function of the spot colour.
  const endOf = (dict: PDFDict, key: string | number) => {
    const holder =
      typeof key === "string"
        ? dict.lookup(PDFName.of(key))
        : dict.lookup(PDFName.of("ColorSpace"), PDFArray).lookup(key);
    return [...decodedStreamBytes(holder as PDFStream, 9999)!.subarray(-4)];
  };
  const [spot, gradient] = [5, 7].map((num) => document.context.lookup(PDFRef.of(num), PDFDict));
  expect([endOf(spot, 3), endOf(gradient, "Function")]).toEqual([
    [0, 255, 255, 0],
    [0, 0, 255, 0],
  ]);
});
