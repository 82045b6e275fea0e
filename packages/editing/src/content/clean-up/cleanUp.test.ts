/*
 * Exercises what takes content out of a page or makes it lighter: cropping and snipping, removing
 * what is hidden, joining and dropping vector operations, and drawing small detail as a picture.
 * Most tests build a tiny PDF from content stream text, run one operation and compare the
 * resulting operators, counts or image bytes. Several run the operation twice, since a second run
 * has to find nothing left to do. The expected strings depend on the exact order and spacing that
 * `serializeContent` gives.
 */
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { PDFName, PDFNumber, PDFRawStream, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { decodeJpeg, encodeJpeg } from "../../pages/content/pictures/jpeg";
import { readStreamBytes } from "../../pages/content/streams/streamBytes";
import { contentBytes, contentText } from "../../pages/content/streams/streamTokens";
import { isSignedFile, loadPdf } from "../../pages/frame/loadAndSavePdf";
import { lookupEntry } from "../../pages/frame/resolvedValues";
import { pageInfoOf } from "../../pages/sequence/pageGeometry";
import { readLabelRanges, writeLabelRanges } from "../../pages/sequence/pageLabels";
import { testPage, testPdf, testStream } from "../../pages/testPdfs";
import { parseContentStream } from "../stream/operations/parseContentStream";
import { serializeContent } from "../stream/operations/serializeContent";
import { pageByIndex, pageContentBytes, pageResources } from "../stream/pageContents";
import { cropPage, snipToNewPage } from "./crop-and-unused/cropAndSnip";
import { pruneXObjectNames } from "./crop-and-unused/drawnNames";
import { pageObjectRefs } from "./crop-and-unused/unreachableObjects";
import { hiddenContentRemover } from "./croppedPages";
import { flattenDenseDetail } from "./dense-detail/flattenDenseDetail";
import { splitSmallDetail } from "./dense-detail/splitSmallDetail";
import { removeHiddenContent, removeHiddenContentOnPages } from "./hiddenContent";
import { lightenOps } from "./vector-optimisation/lightenOps";
import { lightenVectorContent } from "./vector-optimisation/lightenVectorContent";

const parsed = (content: string) => parseContentStream(contentBytes(content));
/**
 * Puts the operators on one line, so that expected content can be written as a plain string.
 */
const written = (ops: Parameters<typeof serializeContent>[0]) =>
  contentText(serializeContent(ops)).trim().replaceAll("\n", " ");

/**
 * Builds a document of one page: object 3 is the page, 4 its content and 5 the font /F. Further
 * objects go in `others` from 6 up, and `resources` is the place to name them.
 */
async function pageWith(content: string, resources = "", others: Record<number, string> = {}) {
  const page = testPage(`/Rotate 90 /Contents 4 0 R /Resources << /Font << /F 5 0 R >> ${resources} >>`);
  const font = "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>";
  return loadPdf(testPdf({ 3: page, 4: testStream(content), 5: font, ...others }));
}

test("crops within the page, and snips a part onto a page of its size", async () => {
  // The second rectangle starts at x 150, beyond the part that is snipped below, so it must not
  // reach the new page.
  const document = await pageWith("0 0 50 50 re f 150 0 5 5 re f");
  pageByIndex(document, 0).set(PDFName.of("UserUnit"), PDFNumber.of(2));
  // The corners come in the wrong order and one lies left of the page. The result is put in order,
  // and -10 becomes 0.
  expect(cropPage(document, 0, { x1: 150, y1: 90, x2: -10, y2: 10 })).toEqual(rectFromCoords(0, 10, 150, 90));
  // This area lies wholly to the right of the page, so nothing is left of it after clamping.
  expect(() => cropPage(document, 0, rectFromCoords(300, 0, 400, 50))).toThrow("the crop area is empty");
  expect(await snipToNewPage(document, 0, rectFromCoords(20, 30, 120, 80))).toBe(1);
  // The new box starts at 0 and measures 120 - 20 by 80 - 30. Rotation and user unit have to come
  // along, or the part would show turned or at another size.
  expect(pageInfoOf(document)[1]).toMatchObject({ mediaBox: rectFromCoords(0, 0, 100, 50), rotation: 90, userUnit: 2 });
  // Looks through the objects of the whole document, so a form that still held the second
  // rectangle would be found even if no page drew it.
  const forms = document.context
    .enumerateIndirectObjects()
    .flatMap(([, object]) =>
      object instanceof PDFStream && nameEntry(object.dict, "Subtype") === "Form"
        ? [contentText(readStreamBytes(object)!)]
        : [],
    );
  expect(forms).toEqual(["0 0 50 50 re\nf\n"]);
});

test("a page made of a part holds nothing of a photo or a line of text beyond it, which their own page keeps", async () => {
  // One row of eight grey pixels with the values 10, 20 and so on to 80. Drawn 200 wide, each
  // covers 25 units of the page.
  const photo = testStream(
    "\x0a\x14\x1e\x28\x32\x3c\x46\x50",
    "/Subtype /Image /Width 8 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray",
  );
  const content = "q 200 0 0 100 0 0 cm /Photo Do Q BT /F 10 Tf 120 10 Td (Crack, ours) Tj ET";
  const document = await pageWith(content, "/XObject << /Photo 6 0 R >>", { 6: photo });
  // In Courier at size 10 a letter is 6 wide, so the "k" runs from 144 to 150 and the edge at 145
  // cuts it. A letter that is partly inside stays.
  await snipToNewPage(document, 0, rectFromCoords(50, 0, 145, 100)); // through the "k" and a pixel
  // Reads the streams among the page's objects instead of what it shows, because content that is
  // merely clipped away would still be in the file.
  const drawnOn = (index: number) => {
    const objects = pageObjectRefs(document, pageByIndex(document, index)).map((ref) => document.context.lookup(ref));
    const streams = objects.filter((object) => object instanceof PDFStream);
    const isPhoto = ({ dict }: PDFStream) => nameEntry(dict, "Subtype") === "Image";
    const texts = streams.filter((stream) => !isPhoto(stream)).map((stream) => contentText(readStreamBytes(stream)!));
    return {
      photos: streams.filter(isPhoto).map((stream) => [...readStreamBytes(stream)!]),
      words: texts.join().match(/Crack|ours/g),
    };
  };
  expect(drawnOn(0)).toEqual({ photos: [[10, 20, 30, 40, 50, 60, 70, 80]], words: ["Crack", "ours"] });
  // Pixels 2 to 5 lie in the part from 50 to 145. One neighbour on either side keeps its value,
  // and those further out, 0 and 7, turn white.
  expect(drawnOn(1)).toEqual({ photos: [[255, 20, 30, 40, 50, 60, 70, 255]], words: ["Crack"] });

  // Whoever crops the page itself is rid of the rest when they remove hidden information.
  const clean = hiddenContentRemover(null);
  const wishes = { outside: true, covered: false, collects: true } as const;
  // Before the crop nothing reaches outside the page, so the same call changes nothing.
  expect(await clean(document, 0, wishes)).toEqual({ outsideBox: 0, covered: 0 });
  cropPage(document, 0, rectFromCoords(100, 0, 145, 100));
  // Both the photo and the line of text reach beyond the new box, hence 2.
  expect(await clean(document, 0, wishes)).toEqual({ outsideBox: 2, covered: 0 });
  // From 100 to 145 only pixels 4 and 5 are inside; with their neighbours 3 and 6 they stay, and
  // the rest is white.
  expect(drawnOn(0)).toEqual({ photos: [[255, 255, 255, 40, 50, 60, 70, 255]], words: ["Crack"] });
});

test("a photo on a page made of a part takes no more room than a photo", async () => {
  const [width, height] = [64, 8];
  // A JPEG of one even grey, so that any pixel with another value must have been changed by the
  // snip.
  const jpeg = encodeJpeg({ data: new Uint8Array(width * height * 3).fill(99), width, height, comps: 3 }, 90);
  const entries = "/Subtype /Image /Width 64 /Height 8 /BitsPerComponent 8 /ColorSpace /DeviceRGB /Filter /DCTDecode";
  const photo = testStream(String.fromCharCode(...jpeg), entries);
  const document = await pageWith("200 0 0 100 0 0 cm /Photo Do", "/XObject << /Photo 6 0 R >>", { 6: photo });
  // The decoder handed in gives null, and the part outside still has to be blanked.
  await snipToNewPage(document, 0, rectFromCoords(100, 0, 200, 100), 1, { decodeJpeg: async () => null });
  const objects = pageObjectRefs(document, pageByIndex(document, 1)).map((ref) => document.context.lookup(ref));
  const isPhoto = (object: unknown) => object instanceof PDFRawStream && nameEntry(object.dict, "Subtype") === "Image";
  const [photoThere] = objects.filter(isPhoto) as PDFRawStream[];
  // Decoding the stream's own bytes as JPEG shows that the photo was compressed again and not
  // stored as raw pixels.
  const { data } = decodeJpeg(photoThere.contents)!;
  // The part is the right half of the photo: the first pixel is white and the last still 99.
  expect([data[0], data.at(-1)]).toEqual([255, 99]);
});

test("a page made of a part moves the labels of the pages behind it", async () => {
  const document = await pageWith("0 0 50 50 re f");
  document.addPage();
  const named = (start: number, prefix: string) => ({ start, prefix, style: "none" as const, first: 1 });
  writeLabelRanges(document, [named(0, "A-101"), named(1, "A-201")]);
  await snipToNewPage(document, 0, rectFromCoords(20, 30, 120, 80));
  const unnamed = { start: 1, prefix: "", style: "decimal", first: 2 };
  // The new page comes in at index 1, so the range that began there moves to 2. Without a range of
  // its own the new page would carry on "A-101"; it gets a plain decimal number instead.
  expect(readLabelRanges(document)).toEqual([named(0, "A-101"), unnamed, named(2, "A-201")]);
});

test("names stay as long as a form without resources of its own draws them", async () => {
  const form = (content: string, entries = "") => testStream(content, `/Subtype /Form /BBox [0 0 9 9] ${entries}`);
  const names = "/XObject << /Outer 6 0 R /Inner 7 0 R /Unused 8 0 R >>";
  const document = await pageWith("/Outer Do", names, { 6: form("/Inner Do"), 7: form(""), 8: form("") });
  const page = pageByIndex(document, 0);
  // /Outer has no resources, so the /Inner it draws is looked up among the page's names and has to
  // stay. "Missing" was never there and isn't counted, which leaves 1 for "Unused".
  expect(pruneXObjectNames(document, page, ["Outer", "Inner", "Unused", "Missing"])).toBe(1);
  expect(String(lookupEntry(pageResources(page), "XObject"))).not.toContain("Unused");
});

const TEXT = "BT /F 10 Tf 10 10 Td (A) Tj ET";
/**
 * A white square from 0 to 50, large enough to hide the letter at 10, 10 when it is painted later.
 */
const COVER = "1 g 0 0 50 50 re f";

// The numbers are what is outside the page and what is covered. A cover counts only if it is
// painted after the text and surely hides it: a clip, half opacity, an unknown graphics state, a
// layer that may be switched off or text used as a clip each rule that out. In the last row the
// line at 205 is 20 wide and reaches back to 195, so only the one at 300 goes.
test.each([
  [`${TEXT} ${COVER}`, 0, 1],
  [`${COVER} ${TEXT}`, 0, 0],
  [`${TEXT} 0 0 99 99 re W n ${COVER}`, 0, 0],
  [`${TEXT} /See gs ${COVER}`, 0, 0],
  [`${TEXT} /Missing gs ${COVER}`, 0, 0],
  [`${TEXT} /OC /Layer BDC ${COVER} EMC`, 0, 0],
  [`7 Tr ${TEXT} ${COVER}`, 0, 0],
  ["BT /F 10 Tf 200 10 Td (A) Tj ET", 1, 0],
  ["20 w 205 0 m 205 50 l S 300 0 m 300 50 l S", 1, 0],
])("what nobody sees in %s", async (content, outsideBox, covered) => {
  const document = await pageWith(content, "/ExtGState << /See << /ca 0.5 >> >>");
  expect(removeHiddenContent(document, 0)).toEqual({ outsideBox, covered });
  // A second run finds nothing, so the first one really took out what it counted.
  expect(removeHiddenContent(document, 0)).toEqual({ outsideBox: 0, covered: 0 });
});

test("judges a very large page up to a cut, and keeps what is behind it", async () => {
  const far = "300 0 5 5 re f\n";
  const document = await pageWith(far.repeat(9));
  const result = removeHiddenContentOnPages(document, [0], { bounded: { items: 5, windowItems: 4 } });
  // All nine rectangles are outside the page, but only the first four are judged. The five behind
  // the cut stay, and `bounded` tells that the answer is partial.
  expect(result.pages).toEqual([{ outsideBox: 4, covered: 0, judged: 4, left: 5, bounded: true }]);
  expect(contentText(pageContentBytes(pageByIndex(document, 0))).match(/re f|re\nf/g)).toHaveLength(5);
});

/**
 * Three upright lines, each a path with a stroke of its own.
 */
const LINES = [0, 1, 2].map((x) => `${x} 0 m ${x} 9 l S`).join(" ");

// Paths are joined only where the picture stays the same: a change of line width starts a new
// group, rectangles that share an edge stay apart, and nothing is joined after an unknown graphics
// state. A repeat is dropped only directly behind its twin, so the third of the same rectangle
// stays after another one. A clip that nothing is drawn in and a path that is never painted count
// as two `noOps`.
test.each([
  [LINES, "0 0 m 0 9 l 1 0 m 1 9 l 2 0 m 2 9 l S", { pathsJoined: 2 }],
  [
    `${LINES} 2 w ${LINES}`,
    "0 0 m 0 9 l 1 0 m 1 9 l 2 0 m 2 9 l S 2 w 0 0 m 0 9 l 1 0 m 1 9 l 2 0 m 2 9 l S",
    { pathsJoined: 4 },
  ],
  ["0 0 1 1 re f 1 0 1 1 re f", "0 0 1 1 re f 1 0 1 1 re f", {}],
  ["0 0 .000001 1 re B 0 0 .000002 1 re B", "0 0 .000001 1 re B 0 0 .000002 1 re B", {}],
  ["0 0 1 1 re f 2 0 1 1 re f", "0 0 1 1 re 2 0 1 1 re f", { pathsJoined: 1 }],
  ["0 0 20 1 re f 0 5 20 1 re f 50 0 1 1 re f", "0 0 20 1 re f 0 5 20 1 re f 50 0 1 1 re f", {}],
  ["0 0 1 1 re B 0 0 1 1 re B 5 0 1 1 re B 0 0 1 1 re B", "0 0 1 1 re B 5 0 1 1 re B 0 0 1 1 re B", { duplicates: 1 }],
  [`/G gs ${LINES}`, `/G gs ${LINES}`, {}],
  ["q 0 0 1 1 re W n Q 0 0 1 1 re n 1 g", "1 g", { noOps: 2 }],
])("lightens %s", (content, light, counts) => {
  const result = lightenOps(parsed(content));
  expect(written(result.ops)).toBe(light);
  // Counts that a row doesn't name must be 0, so an unexpected change fails too.
  expect(result).toMatchObject({ pathsJoined: 0, duplicates: 0, noOps: 0, skipped: false, ...counts });
});

test("forms are lightened only where nothing shines through", async () => {
  const form = testStream(LINES.repeat(99), "/Subtype /Form /BBox [0 0 9 9] /Resources << >>");
  const resources = "/XObject << /Free 6 0 R /Bound 7 0 R >>";
  // /Bound is drawn once before and once after `/G gs`. One use under an unknown state is enough
  // to leave the form alone, though its content equals that of /Free.
  const document = await pageWith("/Free Do /Bound Do /G gs /Bound Do", resources, { 6: form, 7: form });
  const bytes = await document.save({ useObjectStreams: false });
  const { report } = await lightenVectorContent(bytes);
  expect(report).toMatchObject({ formsLightened: 1, kept: false });
  // Lightening a file that is already light has to hand it back as kept, not write it again.
  const again = await lightenVectorContent((await lightenVectorContent(bytes)).bytes);
  expect(again.report).toMatchObject({ kept: true, formsLightened: 0 });
});

test("a copy that is written anew is not signed, and the same file still is", async () => {
  const signedWith = (content: string) =>
    testPdf({
      3: testPage("/Contents 4 0 R /Annots [5 0 R]"),
      4: testStream(content),
      5: "<< /Type /Annot /Subtype /Widget /Rect [90 90 91 91] /FT /Sig /T (s) /V 6 0 R >>",
      6: "<< /Type /Sig /ByteRange [0 1 2 3] >>",
    });
  // The lines are cut to a length of 1, so that they count as small detail at a `maxSize` of 2.
  const lines = signedWith(LINES.replaceAll("9 l", "1 l").repeat(99));
  const flat = await flattenDenseDetail(lines, { maxSize: 2, dpi: 72, render: async () => PNG });
  // The second file has no content to lighten, so its bytes are kept and its signature still
  // counts. The other results are written anew and must not pass as signed.
  const copies = [lines, signedWith("")].map((bytes) => lightenVectorContent(bytes));
  const isSigned = [flat, ...(await Promise.all(copies))].map(({ bytes }) => isSignedFile(bytes));
  expect(await Promise.all(isSigned)).toEqual([false, false, true]);
});

// Detail may go first only if that can't change the picture. A small square painted over the large
// one can't move below it, and a form of unknown extent or a clip stops everything behind it. Size
// is measured after the matrix: 1 by 1 under a scale of 9 is 9 by 9, over the limit.
test.each([
  ["0 0 1 1 re f 5 5 50 50 re f 6 6 1 1 re f 70 70 1 1 re f", 2],
  ["/X Do 0 0 1 1 re f", 0],
  ["0 0 50 50 re W f 1 1 1 1 re f", 0],
  ["0 0 m 9 9 l S q 1 1 1 rg 1 1 1 1 re f 0 0 0 0 k 3 3 1 1 re B Q 5 5 1 1 re f", 1],
  ["/P BMC 0 0 1 1 re f EMC 5 0 1 1 re f", 1],
  ["9 0 0 9 0 0 cm 0 0 1 1 re f", 0],
  ["91 91 1 1 re f 88 88 1 1 re f", 1],
])("finds the small detail of %s that can be drawn first", (content, count) => {
  // One view at the page's own scale. In the last row above, the square ending at 92, 92 touches
  // this kept-out area and stays; the one at 88 is free.
  const views = [{ ctm: [1, 0, 0, 1, 0, 0], keepOut: [rectFromCoords(92, 92, 99, 99)] }] as const;
  const split = splitSmallDetail(parsed(content), { maxSize: 2, views });
  expect(split?.count).toBe(count);
  // With 65 nested `q` it gives up, which is null and not a count of 0.
  expect(splitSmallDetail(parsed("q ".repeat(65)), { maxSize: 2, views })).toBeNull();
});

/** A single white pixel. */
const PNG = Uint8Array.from(
  atob("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII="),
  (character) => character.charCodeAt(0),
);

test("draws small detail as a picture under the rest", async () => {
  // Three short lines, a square of 1.5 and a large one. At the user unit of 2 set below, the small
  // square measures 3 a side, and it is expected to stay as vectors.
  const document = await pageWith(`${LINES.replaceAll("9 l", "1 l")} 0 0 1.5 1.5 re f 0 0 90 90 re f`);
  pageByIndex(document, 0).set(PDFName.of("UserUnit"), PDFNumber.of(2));
  const requests: string[] = [];
  const { bytes, report } = await flattenDenseDetail(await document.save(), {
    maxSize: 3,
    dpi: 72,
    // Stands in for a real renderer: it notes the size and content it is asked to draw and answers
    // with one pixel.
    render: async ({ pdf, widthPx, heightPx }) => {
      const [page] = (await loadPdf(pdf)).getPages();
      requests.push(`${widthPx}x${heightPx} ${contentText(pageContentBytes(page.node)).replaceAll("\n", " ").trim()}`);
      return PNG;
    },
  });
  expect(report).toMatchObject({ pagesFlattened: 1, itemsFlattened: 3, skippedPages: 0 });
  // The page of 200 by 100 units is twice that in points, and 72 dpi makes one pixel of each
  // point. The file to draw holds the three lines and nothing else.
  expect(requests).toEqual(["400x200 0 0 m 0 1 l S 1 0 m 1 1 l S 2 0 m 2 1 l S"]);
  const [page] = (await loadPdf(bytes)).getPages();
  // The picture comes first and fills the page, so what stays as vectors is painted over it as
  // before. `q` and `Q` keep its matrix from reaching the rest.
  expect(contentText(pageContentBytes(page.node)).replaceAll("\n", " ").trim()).toBe(
    "q 200 0 0 100 0 0 cm /QFlat1 Do Q 0 0 1.5 1.5 re f 0 0 90 90 re f",
  );
});
