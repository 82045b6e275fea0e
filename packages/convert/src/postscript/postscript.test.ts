/*
 * Checks pages written as PostScript, some by the reason for a refusal or the text of the program,
 * others by the pixels that Ghostscript makes of it. `pageOf` builds a small page with the
 * resources a test needs, and `writeVectorPage` turns it into a program. `drawn` goes on from
 * there: it wraps the program in a file, renders it and gives back a function that reads single
 * pixels. Tests that need Ghostscript are skipped where it isn't installed.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { readFontProgram } from "@quorvel/fonts/programs/glyph-programs/fontFiles";
import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { findProgram } from "../../../../scripts/programs.mjs";
import { writeRasterPostScript } from "../pictures/rasterPostScript";
import { loadVectorCjkFaces } from "./cjk/cjkFaces";
import { loadVectorCMaps } from "./cjk/documentCMaps";
import type { VectorFaces } from "./fonts/vectorFaces";
import { needsNewerLevel } from "./images";
import { writeVectorPage } from "./vector-page/vectorPage";

/**
 * Relative to the folder in which the tests are started, like the faces read further down.
 */
const RENDERER = "node_modules/pdfjs-dist";
const sans = readFontProgram(readFileSync(`${RENDERER}/standard_fonts/LiberationSans-Regular.ttf`));
/**
 * The same Latin face stands in for whatever font is asked for. The empty map means that no Asian
 * face is loaded.
 */
const FACES: VectorFaces = { standIn: () => sans, cjk: new Map() };
const SIZE = { width: 40, height: 20 };

/**
 * Functions, because streams and references can be made only with the document they belong to.
 */
type Resources = Readonly<Record<string, (document: PDFDocument) => object>>;

/** A page of 40 by 20 points; its resources may have more than a font. */
async function pageOf(content: string, more: Resources = {}): Promise<PDFDocument> {
  const document = await loadPdf(testDrawing([content], SIZE));
  const resources = document.getPage(0).node.Resources()!;
  for (const [category, make] of Object.entries(more)) {
    // Replaces the whole category: a test that gives `Font` has none but its own fonts.
    resources.set(PDFName.of(category), document.context.obj(make(document) as never));
  }
  return document;
}

/**
 * Two pixels of RGB, so 6 bytes of samples at the default of 8 bits. The entries come last and can
 * replace any of the others.
 */
const picture = (entries: object, data: Uint8Array) => (document: PDFDocument) => ({
  X: document.context.stream(data, { Subtype: "Image", Width: 2, Height: 1, ColorSpace: "DeviceRGB", ...entries }),
});
const state = (entries: object) => ({ ExtGState: () => ({ S: entries }) });

// Content, resources and the reason expected, or null where the page must be drawn. The picture
// with 5 bytes is one short of its 6. `constructor` is a name that plain objects inherit, so a
// bare lookup in the writer's tables would find something for it.
test.each([
  ["/Sh1 sh", {}, "a shading"],
  ["/OC /Walls BDC 0 0 9 9 re f EMC", {}, "layer (optional content) marked content"],
  ["/Pattern cs /P1 scn 0 0 9 9 re f", {}, "colour space Pattern"],
  ["w", {}, "operator w with too few operands"],
  ["(x) w", {}, "operator w with a non-number"],
  ["1 zz", {}, "operator zz"],
  ["1 constructor", {}, "operator constructor"],
  ["0 0 0 0 5 5 cm", {}, "a matrix that leaves no area"],
  ["BT (A) Tj ET", {}, "text with no font set"],
  ["BT /F9 9 Tf ET", {}, "an unknown font F9"],
  ["/S gs", state({ CA: 1, ca: 1, BM: "Normal", SMask: "None", SM: 0.02 }), null],
  ["/S gs", state({ ca: 0.5 }), "a graphics state with transparency or a mask"],
  ["/S gs", state({ LW: 2 }), "a graphics state with transparency or a mask"],
  ["/X Do", {}, "an unknown XObject"],
  ["/X Do", { XObject: picture({ Filter: "JPXDecode" }, new Uint8Array(6)) }, "an image in the JPXDecode format"],
  ["/X Do", { XObject: picture({}, new Uint8Array(5)) }, "an image with too little data"],
  ["/X Do", { XObject: picture({ Width: 70_000 }, new Uint8Array(6)) }, "an image of an unreasonable size"],
])("%j is drawn as lines, or says why not", async (content, more, reason) => {
  const page = writeVectorPage(await pageOf(content, more), 0, FACES);
  expect(page.ok ? null : page.reason).toBe(reason);
});

test("a JPEG file in several passes needs the newer level", async () => {
  // The two files differ in the marker of the frame alone, so nothing else can account for the
  // result.
  for (const [frame, isNewer] of [
    [0xc0, false],
    [0xc2, true],
  ] as const) {
    const file = Uint8Array.of(
      0xff,
      0xd8,
      0xff,
      frame,
      0,
      17,
      8,
      0,
      1,
      0,
      2,
      3,
      1,
      17,
      0,
      2,
      17,
      0,
      3,
      17,
      0,
      0xff,
      0xd9,
    );
    const page = writeVectorPage(await pageOf("/X Do", { XObject: picture({ Filter: "DCTDecode" }, file) }), 0, FACES);
    expect(page.ok && needsNewerLevel(page.program)).toBe(isNewer);
    // A refused page gives false above as well and would pass for one of the older level.
    expect(page.ok).toBe(true);
  }
});

// The null in the second row shows that a line with no point to start from is dropped, not
// refused. The number in the fourth is above the limit of 1e9, and the last row repeats a curve
// until the glyph is too large.
test.each([
  ["9 0 d0 0 0 5 5 re f", null],
  ["9 0 d0 5 5 l h 0 0 5 5 re f", null],
  ["9 0 d0 0 0 5 re f", "a glyph that cannot be read"],
  ["9 0 d0 9999999999 0 m 5 5 l f", "a number out of range"],
  ["9 0 d0 1 0 0 rg 0 0 5 5 re f", "a Type 3 glyph with more than a filled outline"],
  [`9 0 d0 0 0 m ${"1 1 2 2 3 3 c ".repeat(9999)}f`, "a glyph too large"],
])("a drawn glyph never stops a printer: case %#", async (glyph, reason) => {
  const font = ({ context }: PDFDocument) => {
    const names = { Encoding: { Differences: [65, "A"] }, FirstChar: 65, LastChar: 65, Widths: [9] };
    const CharProcs = { A: context.register(context.stream(glyph)) };
    return { F1: { Type: "Font", Subtype: "Type3", FontMatrix: [0.1, 0, 0, 0.1, 0, 0], CharProcs, ...names } };
  };
  const page = writeVectorPage(await pageOf("BT /F1 10 Tf (A) Tj ET", { Font: font }), 0, FACES);
  expect(page.ok ? null : page.reason).toBe(reason);
  // The square is 5 units wide and the font matrix scales by 0.1, which makes half the text size,
  // or 500 thousandths. Starting at 0 0 also shows that the stray line left nothing behind.
  if (page.ok) expect(page.program).toContain("{ 0 0 moveto 500 0 lineto");
});

const ghostscript = findProgram("gs");

/** Red, green and blue of the pixel at a point of the paper, which has a pixel for each point. */
async function drawn(document: PDFDocument, faces = FACES) {
  // A refusal becomes an error, so that a failing test shows its reason.
  const page = writeVectorPage(document, 0, faces);
  if (!page.ok) throw new Error(page.reason);
  const { width, height, program: vector } = page;
  // The fields for pixels stay empty, as this page comes as a program.
  const file = await writeRasterPostScript([{ width, height, px: 0, py: 0, rgb: new Uint8Array(), vector }], {
    level: 3,
    title: "",
  });
  // At 72 dots per inch a pixel is one point. The program goes in and the picture comes out
  // through the standard streams, so `-q` must keep messages out of it.
  const options = ["-q", "-dBATCH", "-dNOPAUSE", "-dSAFER", "-sDEVICE=ppmraw", "-r72", "-sOutputFile=-", "-"];
  const output = execFileSync(ghostscript!, options, { input: file });
  // The header of a PPM file ends with the highest value on a line of its own; the pixels begin 5
  // bytes on, behind both line breaks.
  const pixels = output.subarray(output.indexOf("\n255\n") + 5);
  // Fails if a second page or a message got into the output.
  expect(pixels).toHaveLength(width * height * 3);
  return {
    vector,
    // The file's rows start at the top, while y counts from the bottom: on a page 20 high, y = 5
    // is row 14.
    at: (x: number, y: number) => [...pixels.subarray(((height - 1 - y) * width + x) * 3).subarray(0, 3)],
  };
}

const [WHITE, RED, BLUE] = [
  [255, 255, 255],
  [255, 0, 0],
  [0, 0, 255],
];

test.skipIf(!ghostscript)("printers get through what would stop them, and colours end with their state", async () => {
  // A line with no point, a miter limit of 0, dashes of nothing but zeros and one Q too many. The
  // last rectangle starts at 3000000 × 0.00001 = 30, which needs the small scale to keep its
  // digits.
  const content = `1 0 0 rg 5 5 l 0 M [0 0] 0 d [] 0 d q q 0 0 1 rg 0 0 10 10 re f Q 10 0 10 10 re f
    q 20 0 5 20 re W n 20 0 20 20 re f Q 0.00001 0 0 0.00001 0 0 cm 3000000 0 1000000 1000000 re f Q Q`;
  const { at } = await drawn(await pageOf(content));
  // Red at 15 shows that the blue ended with its Q. The points at 22 and 27 lie on either side of
  // the clip's edge at 25.
  expect([at(5, 5), at(15, 5), at(22, 15), at(27, 15), at(35, 5)]).toEqual([BLUE, RED, RED, WHITE, RED]);
});

test.skipIf(!ghostscript)("a turned and cropped page in larger units stands as it is shown", async () => {
  const document = await pageOf("1 0 0 rg 10 0 5 5 re f");
  const { node } = document.getPage(0);
  // The crop leaves 30 by 20 points, the unit doubles them to 60 by 40, and the turn makes that 40
  // by 60. The square at the lower left of the crop moves to the upper left, 10 pixels wide.
  const entries = { Rotate: 90, UserUnit: 2, CropBox: [10, 0, 40, 20] };
  for (const [key, value] of Object.entries(entries)) node.set(PDFName.of(key), document.context.obj(value as never));
  const { at } = await drawn(document); // 40 wide and 60 high
  expect([at(4, 56), at(4, 45), at(14, 56)]).toEqual([RED, WHITE, WHITE]);
});

test.skipIf(!ghostscript)("pictures are cut out, and commands go on behind their data", async () => {
  const samples = Uint8Array.of(255, 0, 0, 0, 255, 0);
  // The blue rectangle and the inline picture's black pixel come behind the first picture's data,
  // so they appear only if the printer finds its way back to the commands.
  const content =
    "q 20 0 0 20 0 0 cm /X Do Q 0 0 1 rg 20 0 10 20 re f q 10 0 0 20 30 0 cm BI /W 1 /H 1 /BPC 8 /CS /G ID \0 EI Q";
  // The ranges fit the second pixel, pure green, so the paper shows there; without them it is
  // painted.
  for (const mask of [{ Mask: [0, 0, 255, 255, 0, 0] }, {}]) {
    const { at, vector } = await drawn(await pageOf(content, { XObject: picture(mask, samples) }));
    expect(needsNewerLevel(vector)).toBe("Mask" in mask);
    expect([at(5, 5), at(15, 5), at(25, 5), at(35, 5)]).toEqual([
      RED,
      "Mask" in mask ? WHITE : [0, 255, 0],
      BLUE,
      [0, 0, 0],
    ]);
  }
});

test.skipIf(!ghostscript)("masks that show pixels whole or not at all cut pictures out", async () => {
  const samples = Uint8Array.of(255, 0, 0, 0, 255, 0);
  const soft = { Subtype: "Image", Width: 2, Height: 1, ColorSpace: "DeviceGray", BitsPerComponent: 8 };
  // Both hide the right pixel: the soft mask with its 0, the stencil with the second bit of 64,
  // which is set.
  const masks = [
    { SMask: [soft, Uint8Array.of(255, 0)] },
    { Mask: [{ ...soft, BitsPerComponent: 1, ImageMask: true }, Uint8Array.of(64)] },
  ] as const;
  for (const mask of masks) {
    const [[key, [entries, data]]] = Object.entries(mask);
    const cutOut = (document: PDFDocument) => {
      const { context } = document;
      return picture({ [key]: context.register(context.stream(data, entries)) }, samples)(document);
    };
    const { at, vector } = await drawn(
      await pageOf("q 20 0 0 20 0 0 cm /X Do Q 0 0 1 rg 20 0 10 20 re f", { XObject: cutOut }),
    );
    // Either mask becomes an image of type 3, hence the newer level.
    expect([at(5, 5), at(15, 5), at(25, 5), needsNewerLevel(vector)]).toEqual([RED, WHITE, BLUE, true]);
  }
});

test.skipIf(!ghostscript)("text is drawn, also what cuts and what only has edges", async () => {
  // Three letters: one filled, one with edges alone, and one in mode 7 that paints nothing but
  // cuts the red rectangle to its shape.
  const content = `1 0 0 rg BT /F1 20 Tf 2 3 Td (I) Tj ET 0 0 1 RG 1 w BT 1 Tr /F1 20 Tf 12 3 Td (I) Tj ET
    q BT 7 Tr /F1 20 Tf 22 3 Td (I) Tj ET 1 0 0 rg 20 0 20 20 re f Q`;
  const { at } = await drawn(await pageOf(content));
  // Pixels become strings because `includes` would compare arrays by identity.
  const row = (from: number, to: number) => Array.from({ length: to - from }, (_, x) => String(at(from + x, 10)));
  expect(row(0, 10)).toContain(String(RED));
  expect(row(10, 20).some((pixel) => pixel === String(BLUE))).toBe(true);
  // Red shows somewhere within the letter, while the rest of the rectangle stays hidden.
  expect([row(20, 40).includes(String(RED)), at(35, 10)]).toEqual([true, WHITE]);
});

test("fonts of Asian languages that aren't in the file have faces of their own", async () => {
  const font = ({ context }: PDFDocument) => {
    const descendant = { Type: "Font", Subtype: "CIDFontType0", BaseFont: "Mincho" };
    // The encoding is a vertical one, so the text runs downwards.
    const entries = { Type: "Font", Subtype: "Type0", Encoding: "90ms-RKSJ-V", DescendantFonts: [descendant] };
    return { F1: context.register(context.obj(entries)) };
  };
  const document = await pageOf("BT /F1 10 Tf 20 18 Td <93fa8141> Tj ET", { Font: font });
  // Called again after each step of loading. The tables loaded on the way stay in use, so the
  // order of the checks matters.
  const missing = () => writeVectorPage(document, 0, FACES);
  expect(missing()).toEqual({ ok: false, reason: "a predefined CMap whose table is not loaded" });
  const fetchCMap = async (name: string) => new Uint8Array(readFileSync(`${RENDERER}/cmaps/${name}.bcmap`));
  await loadVectorCMaps(document, fetchCMap);
  expect(missing()).toMatchObject({ reason: expect.stringContaining("could not be loaded") });
  // A face that can't be fetched is left out without an error.
  expect((await loadVectorCjkFaces(document, async () => null, fetchCMap)).size).toBe(0);
  const cjk = await loadVectorCjkFaces(
    document,
    async (file) => new Uint8Array(readFileSync(`public/fonts/cjk/${file}`)),
    fetchCMap,
  );
  const page = writeVectorPage(document, 0, { ...FACES, cjk });
  // Below each other, each in the middle of its column.
  const places = page.ok ? [...page.program.matchAll(/gsave \[\S+ 0 0 \S+ (\S+) (\S+)\] concat newpath/g)] : [];
  // Each glyph stands half its width of 10 left of 20, so at 15. The first lies 8.8 below the
  // start, 18 - 8.8 = 9.2, and the second a full size of 10 lower.
  expect(places.map(([, x, y]) => [Number(x), Number(y)])).toEqual([
    [15, 9.2],
    [15, -0.8],
  ]);
});
