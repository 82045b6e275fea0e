/*
 * Checks how free text annotations get the fonts of their appearances, from the choice of font
 * files to the text that other programs read back. The first groups look at single lines, and at
 * the faces and files that come out of AppearanceFonts.for with a loader that the test passes in.
 * The next write whole one-page files through pageOf and hand them to pdftotext and mutool, and
 * the last two tests look at pictures and an unused face directly. Programs that loadFontProgram
 * has read stay known by file name between tests, so the order of the tests and the files they
 * name matter.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { bytesToBase64 } from "@quorvel/core/bytes";
import { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { readTrueType } from "@quorvel/fonts/programs/truetype/readTrueType";
import { cmapFormat4, cmapTable, makeTrueType, simpleGlyph } from "@quorvel/fonts/programs/truetype/testFonts";
import { PDFDict, PDFDocument, PDFName, type PDFRef, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { describe, expect, test, vi } from "vitest";
import { PAGE_ASSETS } from "../../../../scripts/pageAssets.mjs";
import type { AppearanceFaces } from "../drawing/appearance-stream/appearance";
import { appearanceStream } from "../drawing/appearance-stream/appearanceStream";
import { markupDrawingList } from "../drawing/drawing-lists/markupDrawingList";
import type { Annotation } from "../model/markupRecord";
import { createAnnotation, type NewMarkup } from "../model/operations/createAndUpdate";
import { AppearanceFonts } from "./appearance-fonts/appearanceFonts";
import { appearanceResources } from "./appearance-fonts/appearanceResources";
import { drawnLine } from "./appearance-fonts/drawnLine";
import { type FontFileLoader, fontEvents } from "./appearance-fonts/fontFiles";
import { writeFaceObjects } from "./faceObjects";

const BLACK = { r: 0, g: 0, b: 0, a: 1 };

/**
 * Fits the standard fonts, so a text with this font needs a file only for characters that those
 * lack.
 */
const PLAIN = { family: "Helvetica", size: 12, colour: BLACK };

/**
 * The fields are spread last, so a table row can replace any default, the font included. The box
 * is 380 wide and 60 high.
 */
const freeText = (contents: string, fields: Partial<NewMarkup<"freetext">> = {}) =>
  createAnnotation("freetext", {
    page: 0,
    kind: "plain",
    box: { x1: 20, y1: 20, x2: 400, y2: 80 },
    rotation: 0,
    callout: null,
    font: PLAIN,
    align: "left",
    verticalAlign: "top",
    autoSize: "none",
    contents,
    ...fields,
  });

/**
 * Gives a set of fields for freeText, not a font. It replaces the whole default font there, which
 * is why size and colour are repeated. The argument may change the family too: inter({ family:
 * "Roboto" }) is a Roboto font.
 */
const inter = (fields = {}) => ({ font: { family: "Inter", size: 12, colour: BLACK, ...fields } });

/** Draws every character of a range as a box. */
const boxFont = (first: number, last: number) => {
  // One outline serves all glyphs, since the tests look at which characters a font covers and not
  // at their shapes.
  const box = simpleGlyph([
    [50, 0, true],
    [50, 700, true],
    [450, 700, true],
  ]);
  // Glyph 0 is the one for missing characters, so there is one glyph more than there are
  // characters. The last number of the cmap segment is added to a character to get its glyph: for
  // a range from 0x3000, that character gives 0x3000 + 1 - 0x3000 = 1, and the next one 2.
  return makeTrueType({
    glyphs: Array.from({ length: last - first + 2 }, () => box),
    cmap: cmapTable([3, 1, cmapFormat4([first, last, 1 - first])]),
  });
};

/** The real ones take seconds to read. */
const EAST_ASIAN_FONTS: Record<string, readonly [number, number]> = {
  NotoSansJP: [0x3000, 0x8fff],
  NotoSansKR: [0xac00, 0xd7a3],
  NotoSansSC: [0x4e00, 0x9fff],
};

/**
 * Stands in for the fetching loader. A name that is in neither place makes readFileSync throw,
 * which readFontFile turns into null like any failed file.
 */
const loadFile: FontFileLoader = async (file) => {
  // Only the part before the hyphen counts, so NotoSansJP-400.ttf and NotoSansJP-700.ttf get the
  // same range.
  const range = EAST_ASIAN_FONTS[file.split("-")[0]];
  return range ? boxFont(...range) : readFileSync(PAGE_ASSETS.get(`fonts/pdf/${file}`) ?? `public/fonts/pdf/${file}`);
};

describe("lines in drawing order", () => {
  // The expected strings run from left to right as drawn. Marks still follow their own letter
  // after the turn, and three times U+0628 becomes its final, middle and initial form, in that
  // order. In the row on shin and sin, the dot merges with its letter into U+FB2A or U+FB2B while
  // the vowel stays a separate mark. A typed U+E801 must not come out unchanged, because the row
  // before shows that this code stands for a joined letter.
  test.each([
    ["a plain line", "Door 12 (a)", "Door 12 (a)"],
    ["Hebrew with a number and brackets", "\u05d0\u05d1 (12)", "(12) \u05d1\u05d0"],
    ["marks after their letter", "\u05d0\u05b0\u05b3\u05d1", "\u05d1\u05d0\u05b0\u05b3"],
    ["the dots of shin and sin", "\u05e9\u05b8\u05c1\u05e9\u05c2\u05b4", "\ufb2b\u05b4\ufb2a\u05b8"],
    ["joined Arabic letters", "\u0628\u0628\u0628", "\ufe90\ufe92\ufe91"],
    ["a word of letters that only private codes join", "\u0620\u0620", "\ue800\ue801"],
    ["a typed private character", "\ue801 \u{f0801}", "\u{f0801} \uffff"],
    ["a forced direction", "\u202eab\u202c", "\u202eba\u202c"],
  ])("%s", (_, text, drawn) => expect(drawnLine(text)).toBe(drawn));
});

describe("the fonts of written markups", () => {
  // The default lets a test pass the result of an optional chain: where there are no fonts, the
  // list is empty and the comparison fails with a readable difference.
  const namesOf = (faces: readonly EmbeddedFace[] = []) => faces.map(({ resourceName }) => resourceName);

  test("are none where the standard fonts do", async () => {
    const load = vi.fn(loadFile);
    expect(await AppearanceFonts.for([freeText("caf\u00e9\u00ad \u201c5 \u20ac\u201d")], load)).toBeNull();
    // The arrow is beyond the standard fonts, but without a loader there is nothing to get it
    // from, so the answer is null here as well.
    expect(await AppearanceFonts.for([freeText("\u2192")], null)).toBeNull();
    expect(load).not.toHaveBeenCalled();
  });

  // The bold word exists only in the rich contents of the second markup, so Roboto-700.ttf proves
  // that styled runs are looked at. As the list is compared without removing duplicates, it also
  // proves that each file was asked for once.
  test("are those of the texts and their styled runs", async () => {
    const files: string[] = [];
    const load: FontFileLoader = (file) => {
      files.push(file);
      return loadFile(file);
    };
    const bold = inter({ bold: true });
    const markups = [
      freeText("\u0633\u0644\u0627\u0645", bold),
      freeText("a b", { ...inter({ family: "Roboto" }), richContents: "<body><p>a <b>b</b></p></body>" }),
    ];
    const fonts = await AppearanceFonts.for(markups, load);
    expect(files.sort()).toEqual(["Inter-700.ttf", "NotoSansArabic-700.ttf", "Roboto-400.ttf", "Roboto-700.ttf"]);
    expect(fonts?.face(bold.font)?.resourceName).toBe("InterB");
    expect(namesOf(fonts?.fallbacksFor(bold.font))).toEqual(["InterB0", "ArabB", "ArabB0"]);
    // No markup here uses Arial, and the answer for such a font is null and not some other face.
    expect(fonts?.face({ family: "Arial", size: 9 })).toBeNull();
  });

  // The decomposed inputs must be composed before files are chosen. U+1112 U+1161 U+11AB make
  // U+D55C, which the Korean box font has, though its range from 0xAC00 holds none of the three
  // parts. Likewise e with U+0301 is U+00E9, which needs no file at all. In the Chinese row U+4E2D
  // lies in the Japanese range, but U+95E8 is past its end at 0x8FFF, so the SC file is needed
  // too.
  test.each([
    ["\ud55c\uae00 \u1112\u1161\u11ab", {}, ["NotoSansKR-400.ttf"]],
    ["\u65e5\u672c", {}, ["NotoSansJP-400.ttf"]],
    ["\u4e2d\u95e8 \ud55c", { bold: true }, ["NotoSansJP-700.ttf", "NotoSansKR-700.ttf", "NotoSansSC-700.ttf"]],
    ["e\u0301", {}, []],
    ["\u0141\u03a9", { italic: true }, ["LiberationSans-400i.ttf"]],
    ["\u0141\u03a9", { family: "Times", bold: true }, ["Caladea-700.ttf", "LiberationSans-700.ttf"]],
    ["\u0141\u03a9", { family: "Courier" }, ["RobotoMono-400.ttf"]],
  ])("are loaded only as far as %s needs them in %o", async (text, style, needed) => {
    // The expected files differ from row to row and from those of the test above. A file that
    // loadFontProgram already holds would not be asked of this new loader, so a new row should
    // name files that nothing before it has read.
    const load = vi.fn(loadFile);
    await AppearanceFonts.for([freeText(text, { font: { ...PLAIN, ...style } })], load);
    expect([...new Set(load.mock.calls.map(([file]) => file))].sort()).toEqual(needed);
  });

  // One byte tells 256 codes apart, so 300 characters can't share one such face and a second one,
  // JpanRT2, joins JpanR. All of them, U+4E00 to U+4F2B, lie in the range of the Japanese box
  // font.
  test("have as many one-byte faces as their characters need", async () => {
    const many = String.fromCodePoint(...Array.from({ length: 300 }, (_, i) => 0x4e00 + i));
    const fonts = await AppearanceFonts.for([freeText(many)], loadFile);
    expect(namesOf(fonts?.fallbacks)).toEqual(["JpanR", "JpanRT2", "JpanR0"]);
  });

  test("lean by themselves only where a family has italics", async () => {
    const markups = ["Roboto", "Inter"].map((family) => freeText("x", inter({ family, italic: true })));
    const fonts = await AppearanceFonts.for(markups, loadFile);
    // The angle is read from the font program itself: -12 means that the file has slanted letters,
    // 0 that its letters are upright although the markup asks for italics.
    const angles = markups.map(({ font }) => fonts?.face(font)?.program.italicAngle);
    expect(angles).toEqual([-12, 0]);
  });

  // The two failures take different ways: no bytes at all, and four bytes that are no font. Both
  // end as null in readFontFile, and loadFontProgram then forgets the file, without which the
  // third call would get the old null. Caladea-400.ttf must not have been read by an earlier test,
  // or the first call would already succeed.
  test("are tried again after a file failed", async () => {
    const markups = [freeText("x", inter({ family: "Caladea" }))];
    expect(await AppearanceFonts.for(markups, async () => null)).toBeNull();
    expect(await AppearanceFonts.for(markups, async () => new Uint8Array(4))).toBeNull();
    expect(await AppearanceFonts.for(markups, loadFile)).not.toBeNull();
  });

  test("tell of letters that nothing draws because files failed", async () => {
    const tell = vi.fn();
    const off = fontEvents.on("letters-lost", tell);
    const markups = [freeText("\u0141uk")];
    await AppearanceFonts.for(markups, async () => null);
    expect(tell).toHaveBeenCalledOnce();
    // Only the Liberation files fail this time, so the letters are found in another font and the
    // event must not come again.
    await AppearanceFonts.for(markups, async (file) => (file.startsWith("Liberation") ? null : loadFile(file)));
    await AppearanceFonts.for([freeText("caf\u00e9", inter({ family: "Carlito" }))], async () => null);
    expect(tell).toHaveBeenCalledOnce(); // other files have them, and the standard fonts
    // The emitter is shared by the whole module, so the listener has to be taken off again.
    off();
  });
});

/** A file with one page that shows the markups' appearances. */
async function pageOf(markups: readonly Annotation[], host?: AppearanceFaces): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const { context } = document;
  const page = document.addPage([420, 100]);
  // A test can pass its own faces; otherwise they are chosen and loaded from the texts of the
  // markups.
  const fonts = host ?? (await AppearanceFonts.for(markups, loadFile));
  const faces = new Map<EmbeddedFace, PDFRef>();
  // Reserves a reference at the first use of a face and gives the same one afterwards, so that
  // markups share one font object. The object itself is written at the end.
  const faceRef = (face: EmbeddedFace) => {
    const ref = faces.get(face) ?? context.nextRef();
    faces.set(face, ref);
    return ref;
  };
  for (const [index, markup] of markups.entries()) {
    const { bbox, content, resources } = appearanceStream(markup, { fonts });
    // Each character of the content is one byte. Encoding it as UTF-8 would make two bytes of
    // every code from 128 up and break the strings that show text.
    const form = context.stream(
      Uint8Array.from(content, (char) => char.charCodeAt(0)),
      {
        Type: "XObject",
        Subtype: "Form",
        BBox: [bbox.x1, bbox.y1, bbox.x2, bbox.y2],
      },
    );
    const dictionary = await appearanceResources(document, resources, faceRef);
    if (dictionary) form.dict.set(PDFName.of("Resources"), dictionary);
    page.node.setXObject(PDFName.of(`X${index}`), context.register(form));
  }
  page.node.set(
    PDFName.of("Contents"),
    context.register(context.stream(markups.map((_, index) => `/X${index} Do`).join("\n"))),
  );
  // This has to follow the loop: the parts of a face depend on the characters drawn with it, and
  // any markup may add some.
  for (const [face, ref] of faces) writeFaceObjects(context, face.parts(), ref);
  return savePdfAsIs(document);
}

/** Hebrew letters, each with each of ten marks. */
function vowelledLetters(): string {
  // With 27 letters and ten marks, this makes 270 different pairs in ten words, more than the 256
  // codes of a one-byte face.
  const row = (first: number, count: number) => Array.from({ length: count }, (_, i) => String.fromCharCode(first + i));
  const letters = row(0x5d0, 27);
  return row(0x5b0, 10)
    .map((mark) => letters.map((letter) => letter + mark).join(""))
    .join(" ");
}

/**
 * The error is set only when the program could not be started, so its exit code for -v plays no
 * part.
 */
const hasPdftotext = !spawnSync("pdftotext", ["-v"]).error;
const hasMutool = !spawnSync("mutool", ["-v"]).error;

/** The glyphs of a page in the order in which its content shows them. */
function shownOrder(file: Uint8Array): string {
  const folder = mkdtempSync(join(tmpdir(), "shown-"));
  const path = join(folder, "page.pdf");
  try {
    writeFileSync(path, file);
    // A failing run throws, and the folder is still removed by the finally block.
    return execFileSync("mutool", ["draw", "-q", "-F", "txt", path], {
      stdio: ["ignore", "pipe", "ignore"],
    }).toString();
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** Some versions break lines elsewhere, and copy signs that are mirrored as they are drawn. */
function bare(text: string): string {
  // Both sides of a comparison pass through this, so a bracket equals its mirror image: "(1)" and
  // ")1(" both become "|1|".
  return text
    .replace(/[\s\u200e\u200f]/g, "")
    .replace(/[()\u2264\u2265]/g, "|")
    .replace(/[[\]]/g, "/");
}

describe.runIf(hasPdftotext)("text that another program copies out", () => {
  const copiedFrom = (file: Uint8Array, ...options: string[]) => {
    const copied = execFileSync("pdftotext", [...options, "-", "-"], { input: file }).toString();
    // Direction marks are the other program's own addition, and trimming takes off the line and
    // page breaks at the end.
    return copied.replace(/[\u200e\u200f\u202a-\u202e]/g, "").trim();
  };

  test("once, though its white outline lies under it", async () => {
    // Every item of the drawing list gets a halo, so the words would be copied twice if their
    // outline counted as text.
    const displayItems = markupDrawingList(freeText("12.5 m")).map((item) => ({ ...item, halo: 1 }));
    expect(copiedFrom(await pageOf([{ ...freeText(""), displayItems } as Annotation]), "-raw")).toBe("12.5 m");
  });

  test("from a composite face", async () => {
    const program = readTrueType((await loadFile("Caladea-400.ttf")) as Uint8Array);
    // Passing this one face as host goes round AppearanceFonts, which would choose the faces
    // itself.
    const face = new EmbeddedFace(program, "F0");
    expect(copiedFrom(await pageOf([freeText("Caf\u00e9 12")], { face: () => face }))).toBe("Caf\u00e9 12");
  });

  test.each([
    ["a bold word", "One bold word", { richContents: "<body><p>One <b>bold</b> word</p></body>" }],
    ["an embedded family", "Width 3\u215c in \u2013 (approx.)", inter()],
    ["Hebrew", '\u05d3\u05dc\u05ea: 90 \u05e1"\u05de (\u05d7\u05d3\u05e9) [25] ABC-12 \u05e7\u05d9\u05e8.', {}],
    [
      "Arabic",
      "\u0627\u0644\u0628\u0627\u0628 (\u0645\u062e\u0637\u0637) 123 \u0645\u062a\u0631 [\u0661\u0662]",
      inter(),
    ],
    ["Hebrew with vowels", "\u05e9\u05b8\u05c1\u05dc\u05d5\u05b9\u05dd \u05e2\u05b7\u05dc (1)", {}],
    [
      "Arabic with vowels",
      "\u0644\u064e\u0627 \u0645\u064f\u062e\u064e\u0637\u0651\u064e\u0637\u064c \u0644\u0650\u0623\u064e\u0631\u0652\u0636\u064d",
      inter({ bold: true }),
    ],
    ["more vowelled letters than a face has codes", vowelledLetters(), { font: { ...PLAIN, size: 1 } }],
    ["a comparison of numbers", "\u0642\u0637\u0631 12 \u2264 5", {}],
    ["Persian", "\u0645\u06cc\u200c\u062e\u0648\u0627\u0647\u0645", {}],
    ["a Hebrew word in English", "Room \u05d7\u05d3\u05e8 is here", {}],
    ["one in brackets", "Room (\u05d7\u05d3\u05e8) is here", {}],
    ["Korean and Chinese", "\ud55c\uad6d \u4e2d\u95e8 12", {}],
    ["Japanese", "\u65e5\u672c\u8a9e\u306e\u6ce8\u91c8\u3002 No.5", {}],
  ])("%s", async (_, text, fields) => {
    // The text has to come back in reading order, although drawnLine turns right-to-left stretches
    // round for drawing.
    const file = await pageOf([freeText(text, fields)]);
    expect(copiedFrom(file)).toBe(text);
    // Some versions turn Arabic digits around, and lose some of the boxes that stand in for East Asian letters.
    if (hasMutool && !/[\u0660-\u0669\u3000-\ud7ff]/.test(text)) expect(bare(shownOrder(file))).toBe(bare(text));
  });
});

test("a photo that was stored lying stands upright in the file, whatever its type was said to be", async () => {
  const orientation = [0xff, 0xe1, 0, 34, 0x45, 0x78, 0x69, 0x66, 0, 0, 0x4d, 0x4d, 0, 42, 0, 0, 0, 8];
  const entry = [0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0];
  const frame = [0xff, 0xc0, 0, 11, 8, 0, 2, 0, 3, 1, 1, 0x11, 0]; // three pixels wide, two high
  const photo = Uint8Array.of(0xff, 0xd8, ...orientation, ...entry, ...frame, 0xff, 0xd9);
  // The record calls the photo a PNG and gives its upright size, two by three, while the frame in
  // its bytes is three wide and two high.
  const picture = { mimeType: "image/png", dataBase64: bytesToBase64(photo), pixelWidth: 2, pixelHeight: 3 } as const;
  const document = await PDFDocument.create();
  const { resources } = appearanceStream(freeText(""));
  const images = new Map([["Im0", picture]]);
  const written = await appearanceResources(document, { ...resources, images }, () => document.context.nextRef());
  const drawn = written?.lookup(PDFName.of("XObject"), PDFDict).lookup(PDFName.of("Im0"));
  // This matrix takes a point (x, y) of the unit square to (y, 1 - x). The top left corner (0, 1)
  // lands on (1, 1), the top right, so the picture makes a quarter turn clockwise and still fills
  // the same square.
  expect(String(drawn)).toContain("0 -1 1 0 0 1 cm /Picture Do");
});

test("a picture that can't be read is left out, and an unused face is no loss", async () => {
  const document = await PDFDocument.create();
  const picture = { mimeType: "image/png", dataBase64: "AAAA", pixelWidth: 1, pixelHeight: 1 } as const;
  const { resources } = appearanceStream(freeText(""));
  const images = new Map([["Im0", picture]]);
  // The picture was the only resource, so nothing is left to write and the result is null instead
  // of an empty dictionary.
  expect(await appearanceResources(document, { ...resources, images }, () => document.context.nextRef())).toBeNull();

  const fonts = await AppearanceFonts.for([freeText("x", inter())], loadFile);
  const [unused] = fonts?.fallbacksFor(inter().font) ?? [];
  const ref = document.context.nextRef();
  // No character was drawn with this face, so its parts are empty and fontDictionary writes plain
  // Helvetica. A resource dictionary that names the reference still finds a font there.
  writeFaceObjects(document.context, unused.parts(), ref);
  expect(String(document.context.lookup(ref))).toContain("/BaseFont /Helvetica");
});
