/*
 * Builds small PDF files that ask for far more codes, glyph parts, bytes or operations than
 * `limitParsing` allows, and renders their only page in a browser. Each builder replaces numbered
 * objects of the file that `testDrawing` makes, through its `more` option. The first group of
 * tests measures only that rendering ends, and how soon. The others read a pixel to see what was
 * still drawn, and count the calls of `tell`, which should come once for a page that lost
 * something.
 */
import {
  cmapFormat4,
  cmapTable,
  compositeGlyph,
  makeTrueType,
  simpleGlyph,
} from "@quorvel/fonts/programs/truetype/testFonts";
import type { TestFile } from "@quorvel/pdf/objects/testFiles";
import { zlibSync } from "fflate";
import { expect, test, vi } from "vitest";
import { testDrawing } from "../testDrawings";
import { watchContentSize } from "./contentSize";
import { loadRenderer } from "./loadRenderer";

/** Every character map names as many codes as the renderer allows. */
function hugeMaps(file: TestFile): void {
  // Each range spans 65,536 codes, so 255 of them name 16,711,680. Sixteen are enough to reach
  // `MAX_CODES`, 1,048,576.
  const ranges = Array.from({ length: 255 }, (_, i) => {
    const high = i.toString(16).padStart(2, "0");
    return `1 beginbfrange <${high}0000> <${high}ffff> <0041> endbfrange\n`;
  });
  file.object(3, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /ToUnicode 100 0 R >>");
  file.stream(100, "", `begincmap\n${ranges.join("")}endcmap`);
}

/** The glyph of "A" has 60 parts, each of which has 60, and so on. */
function nestedGlyphs(file: TestFile): void {
  const triangle = simpleGlyph([
    [0, 0, true],
    [500, 0, true],
    [0, 700, true],
  ]);
  // Glyph 1 names glyph 2 sixty times, and so on up to glyph 6, which names the triangle at 7.
  // Drawn in full, that is 60 to the sixth power, or more than 46 thousand million triangles; the
  // limit is 1024 parts.
  const nested = Array.from({ length: 6 }, (_, i) =>
    compositeGlyph(Array.from({ length: 60 }, () => ({ gid: i + 2 }))),
  );
  addFont(file, makeTrueType({ glyphs: [triangle, ...nested, triangle], cmap: LETTER_A }));
}

/** The names of the glyphs stand at the end of the font, which is missing. */
function cutNames(file: TestFile): void {
  const glyph = simpleGlyph([
    [0, 0, true],
    [500, 0, true],
    [0, 700, true],
  ]);
  const post = new Uint8Array(90).fill(7);
  // The head of a `post` table of version 2: the count of glyphs, 2, ends at byte 33, and a name
  // index for each follows. From byte 38 on the sevens are left, which read as names of length 7.
  // The cut below takes 20 bytes off the end of the font, though its tables were laid out for the
  // full length.
  post.set([0, 2, ...new Uint8Array(31), 2, 0, 0, 0, 0]);
  addFont(file, makeTrueType({ glyphs: [glyph, glyph], cmap: LETTER_A, tables: { post } }).slice(0, -20));
}

/** The widths of four thousand million codes. */
function endlessWidths(file: TestFile): void {
  file.object(3, "<< /Type /Font /Subtype /Type0 /BaseFont /Wide /Encoding /Identity-H /DescendantFonts [100 0 R] >>");
  const descriptor = "<< /Type /FontDescriptor /FontName /Wide /Flags 4 >>";
  // `/W` gives one run, from code 0 to 4,000,000,000, the width 500. `withinCodes` brings the end
  // down to 65,535 and leaves the other two numbers alone.
  file.object(
    100,
    `<< /Type /Font /Subtype /CIDFontType2 /BaseFont /Wide /FontDescriptor ${descriptor} /W [0 4000000000 500]
    /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> >>`,
  );
}

/**
 * Code 65 with a delta of -64 leads to glyph 1. The builders above may use this constant because
 * they run only within the tests, after the whole module has been evaluated.
 */
const LETTER_A = cmapTable([3, 1, cmapFormat4([65, 65, -64])]);

function addFont(file: TestFile, font: Uint8Array): void {
  file.object(
    3,
    `<< /Type /Font /Subtype /TrueType /BaseFont /Nested /FirstChar 65 /LastChar 65 /Widths [500]
    /Encoding /WinAnsiEncoding /FontDescriptor << /Type /FontDescriptor /FontName /Nested /Flags 32 /FontFile2 100 0 R >> >>`,
  );
  file.stream(100, `/Length1 ${font.length}`, font);
}

test.each([
  ["character maps", hugeMaps, 40],
  ["nested glyphs", nestedGlyphs, 10],
  ["names of glyphs", cutNames, 10],
  ["widths", endlessWidths, 10],
])("pages with endless %s are parsed in time", { timeout: 40_000 }, async (_, more, seconds) => {
  // Taken before the renderer is loaded, so the seconds allowed include loading it.
  const begin = performance.now();
  const library = await loadRenderer();
  const data = testDrawing(["BT /F1 20 Tf 1 Tr 20 30 Td (A) Tj ET"], { more });
  const task = library.getDocument({ data, standardFontDataUrl: "/standard_fonts/", disableWorkerRendering: true });
  const page = await (await task.promise).getPage(1);
  const canvas = Object.assign(document.createElement("canvas"), { width: 200, height: 100 });
  await page.render({ canvas, viewport: page.getViewport({ scale: 1 }) }).promise;
  expect(performance.now() - begin).toBeLessThan(seconds * 1000);
  await task.destroy();
});

test("content that unpacks to more than memory has room for is left out, and told once", {
  timeout: 40_000,
}, async () => {
  const [width, height] = [200, 100];
  const ink = (canvas: HTMLCanvasElement) => canvas.getContext("2d")!.getImageData(50, 50, 1, 1).data[0];
  const shown = async (megabytes: number) => {
    const content = new Uint8Array(megabytes * 2 ** 20).fill(32);
    content.set(new TextEncoder().encode("0 0 200 100 re f"));
    // Spaces mean nothing between drawing operators, so they add only size. Packing them twice
    // keeps the file small even for 300 MB, and the renderer has to unpack twice as well.
    const packed = zlibSync(zlibSync(content, { level: 1 }));
    const more = (file: TestFile) => {
      file.stream(100, "/Filter [/FlateDecode /FlateDecode]", packed);
      file.object(4, `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${width} ${height}] /Contents 100 0 R >>`);
    };
    const task = (await loadRenderer()).getDocument({
      data: testDrawing([""], { more }),
      disableWorkerRendering: true,
    });
    const drawing = await task.promise;
    const tell = vi.fn();
    watchContentSize(drawing, tell);
    const page = await drawing.getPage(1);
    const canvas = Object.assign(document.createElement("canvas"), { width, height });
    await page.render({ canvas, viewport: page.getViewport({ scale: 1 }) }).promise;
    await task.destroy();
    return [ink(canvas), tell.mock.calls.length];
  };
  expect(await shown(2)).toEqual([0, 0]);
  // Above the 256 MB of `MAX_UNPACKED` the content is left out as a whole: even the rectangle at
  // its very start is missing, and the pixel has the white of the page.
  expect(await shown(300)).toEqual([255, 1]);
});

const pageWith = (content: string, objects: string) =>
  `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 100] /Contents ${content} /Resources << /XObject << ${objects} >> >> >>`;

/** Ten levels of forms, each of which draws the next one ten times. */
function nestedForms(group = ""): (file: TestFile) => void {
  return (file) => {
    // Each form knows the next one as X, so all but the last can share the same content. Nine
    // levels of ten calls make the last form's text appear a thousand million times.
    const resources = (level: number) => (level < 9 ? `/XObject << /X ${101 + level} 0 R >>` : "/Font << /F1 3 0 R >>");
    for (let level = 0; level < 10; level++) {
      const entries = `/Type /XObject /Subtype /Form /BBox [0 0 200 100] ${group} /Resources << ${resources(level)} >>`;
      file.stream(100 + level, entries, level < 9 ? "/X Do ".repeat(10) : "BT /F1 9 Tf (a) Tj ET");
    }
    file.object(4, pageWith("5 0 R", "/X 100 0 R"));
  };
}

function hugePicture(entries: string): (file: TestFile) => void {
  return (file) => {
    const size = "/Width 40000 /Height 40000 /Filter /RunLengthDecode";
    // The data unpacks to a single byte: 0 announces one literal byte, the second 0 is that byte,
    // and 128 ends the data. What counts is the size claimed: 1.6 thousand million pixels, which
    // take 1.6 GB at 8 bits of grey, 200 MB at one bit, and 6.4 GB at four bytes each.
    file.stream(100, `/Type /XObject /Subtype /Image ${size} ${entries}`, Uint8Array.of(0, 0, 128));
    file.object(4, pageWith("5 0 R", "/X 100 0 R"));
  };
}

test.each([
  ["forms that draw one another", nestedForms()],
  ["groups that do so", nestedForms("/Group << /S /Transparency >>")],
  ["a picture of 1.6 gigabytes", hugePicture("/ColorSpace /DeviceGray /BitsPerComponent 8")],
  ["one in colours whose data is missing", hugePicture("/ColorSpace /DeviceRGB /BitsPerComponent 8")],
  ["one in black and white that takes as much", hugePicture("/ColorSpace /DeviceGray /BitsPerComponent 1")],
  ["a stencil that takes 6 gigabytes when it is drawn", hugePicture("/ImageMask true /BitsPerComponent 1")],
])("what a page has besides %s is shown, and the rest told", { timeout: 40_000 }, async (_, more) => {
  const data = testDrawing(["0 0 200 100 re f /X Do"], { more });
  const task = (await loadRenderer()).getDocument({ data, disableWorkerRendering: true });
  const drawing = await task.promise;
  const tell = vi.fn();
  watchContentSize(drawing, tell);
  const page = await drawing.getPage(1);
  const canvas = Object.assign(document.createElement("canvas"), { width: 200, height: 100 });
  await page.render({ canvas, viewport: page.getViewport({ scale: 1 }) }).promise;
  // The page fills itself with black before it draws X, so black shows that what came before the
  // refused part is kept.
  expect(canvas.getContext("2d")!.getImageData(50, 50, 1, 1).data).toEqual(Uint8ClampedArray.of(0, 0, 0, 255));
  expect(tell).toHaveBeenCalledTimes(1);
  // Asked for after the calls were counted, since the texts of a page have a limit of their own,
  // apart from its drawing list.
  expect((await page.getTextContent()).items.length).toBeLessThan(100_000);
  await task.destroy();
});
