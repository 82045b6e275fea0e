/*
 * Checks the vertical forms of glyphs, the search for CJK fonts that a PDF names without
 * embedding, and the loading of faces for them. Small fonts and PDF files are built in memory and
 * go through the real readers, while a hand-driven loader takes the place of the page's fonts; the
 * last test reads the face files themselves. Results of loading outlast a test, because
 * fallbackFaces keeps them by address in module-wide maps, so each loading test uses a folder of
 * its own.
 */
import { readFileSync } from "node:fs";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { describe, expect, test } from "vitest";
import { cssFont } from "../../measuring/text-width/cssFont";
import { joinBytes, makeSfnt, words } from "../../programs/truetype/testFonts";
import { readCmapTable } from "../cmaps/cmapTable";
import { gsubTable, shiftGlyphs, swapGlyphs, type TestLookup } from "../testGsub";
import { BoundedReader } from "./boundedReader";
import { familyFromFontName } from "./cjkRegions";
import { CJK_FACE_FILES, cjkFaceFolder, type FaceLoader, loadCjkFallbackFaces } from "./fallbackFaces";
import { verticalOrientation } from "./orientation";
import { annotationCjkFonts, cjkFontTraits, pageCjkFonts } from "./pageCjkFonts";
import { readVerticalForms, verticalGlyph } from "./verticalForms";

test.each([
  ["A", "R"],
  ["あ", "U"],
  ["ぁ", "Tu"],
  ["ー", "Tr"],
  ["\u{10fffd}", "U"],
  ["\u{10fffe}", "R"],
])("%s stands %s", (character, orientation) => {
  // The last two rows lie outside the basic plane, so `codePointAt` is needed to join their
  // surrogate pairs.
  expect(verticalOrientation(character.codePointAt(0)!)).toBe(orientation);
});

describe("vertical forms", () => {
  const read = (...table: Parameters<typeof gsubTable>) => readVerticalForms(makeSfnt({ GSUB: gsubTable(...table) }));
  // Puts the lookups under "vert" alone. `order` is the sequence in which the feature names them,
  // not the one in which they stand in the font.
  const formsOf = (lookups: readonly TestLookup[], order = lookups.map((_, i) => i)) =>
    Object.fromEntries(read([["vert", order]], lookups).forms);
  const lookup = (subtable: Uint8Array, type = 1) => ({ type, subtable });

  test("pass through all lookups in the order of the font", () => {
    // The feature names lookup 1 first, yet lookup 0 must run first: 10 becomes 11 and then 12.
    // Glyph 20 becomes 21 and then 20 again, so it has no entry. In the feature's order 10 would
    // end as 11.
    const lookups = [lookup(swapGlyphs([10, 11], [20, 21])), lookup(swapGlyphs([11, 12], [21, 20]))];
    expect(formsOf(lookups, [1, 0])).toEqual({ 10: 12, 11: 12, 21: 20 });
  });

  // The extension header takes eight bytes, so its offset of 8 leads to the subtable right behind
  // it. Its second word is the type of the wrapped lookup: 1 is followed, 4 is passed over.
  test.each([
    ["ranges", lookup(shiftGlyphs(5, 6, -3)), { 5: 2, 6: 3 }],
    ["extensions", lookup(joinBytes(words(1, 1, 0, 8), swapGlyphs([1, 2])), 7), { 1: 2 }],
    ["no extensions of other kinds", lookup(joinBytes(words(1, 4, 0, 8), swapGlyphs([1, 2])), 7), {}],
    ["no ligatures", lookup(swapGlyphs([1, 2]), 4), {}],
  ])("know %s", (_, single, forms) => expect(formsOf([single])).toEqual(forms));

  test("come from vrt2 alone where a font has it, and then serve rotated characters too", () => {
    // Both lookups replace glyph 1, by 2 for "vert" and by 3 for "vrt2", so the result tells which
    // feature was used.
    const lookups = [lookup(swapGlyphs([1, 2])), lookup(swapGlyphs([1, 3]))];
    const [vert, vrt2] = [
      [["vert", [0]]] as const,
      [
        ["vert", [0]],
        ["vrt2", [1]],
      ] as const,
    ].map((f) => read(f, lookups));
    // Both characters start from glyph 1. Under "vert" the rotated "A" keeps it and only the comma
    // changes; under "vrt2" both change.
    const glyphs = [vert, vrt2].map((forms) => ["A", "、"].map((c) => verticalGlyph(c.codePointAt(0)!, 1, forms)));
    expect(glyphs).toEqual([
      [1, 2],
      [3, 3],
    ]);
  });

  test("are given up when a font is cut or takes too long", () => {
    const font = makeSfnt({ GSUB: gsubTable([["vert", [0]]], [lookup(swapGlyphs([1, 2]))]) });
    // Tries each shorter length from zero up, so that a cut in any header, offset or array has to
    // end in no forms, not in an error.
    for (let length = 0; length < font.length; length++) {
      expect(readVerticalForms(font.slice(0, length)).feature).toBeNull();
    }
    // Each lookup covers 65,536 glyphs at one step or more apiece. Six take about 393,000 steps,
    // under the limit of 400,000; the seventh passes it, and the forms already read are dropped as
    // well.
    const endless = Array.from({ length: 7 }, () => lookup(shiftGlyphs(0, 65_535, 1)));
    expect(formsOf(endless)).toEqual({});
  });
});

describe("fonts that a page needs faces for", () => {
  const open = (text: string) => PdfObjects.open(new TestFile().write(text).write("trailer << /Root 1 0 R >>").bytes());
  // Flattens the traits into one list: region, families and, for vertical fonts, a last word. Null
  // stays null.
  const traitsOf = (font: string, descendant = "") => {
    const objects = open(`1 0 obj << /Subtype /Type0 ${font} /DescendantFonts [<< ${descendant} >>] >> endobj\n`);
    const traits = cjkFontTraits(objects, objects.dict(objects.get(1))!);
    return traits && [traits.region, ...traits.families, ...(traits.vertical ? ["vertical"] : [])];
  };

  // The first row shows that the ordering outweighs the name, as "SimSun" alone would give "sc".
  // In the second, only the CMap tells the region. The row with FontFile2 points to an object that
  // doesn't exist: the mere entry counts as embedding.
  test.each([
    ["/BaseFont /SimSun", "/CIDSystemInfo << /Ordering (Japan1) >>", ["jp", "SimSun"]],
    ["/BaseFont /Song,Bold /Encoding /UniGB-UCS2-V", "", ["sc", "Song", "vertical"]],
    ["/BaseFont /NanumGothic", "", ["kr", "NanumGothic"]],
    ["/BaseFont /MS#20PGothic", "", ["jp", "MSPGothic"]],
    ["/BaseFont /ABCDEF+MS-Mincho", "", ["jp", "ABCDEF MS Mincho", "MS Mincho"]],
    ["/BaseFont /MingLiU", "/BaseFont /PMingLiU", ["tc", "MingLiU", "PMingLiU"]],
    ["/BaseFont /MingLiU", "/FontDescriptor << /FontFile2 9 0 R >>", null],
    ["/BaseFont /Century", "", null],
  ])("%s %s", (font, descendant, traits) => expect(traitsOf(font, descendant)).toEqual(traits));

  test("family names lose their styles", () => {
    expect(["KozMinPr6N-Regular", "SimSun,Bold", "A_B  C-Italic"].map(familyFromFontName)).toEqual([
      "KozMinPr6N",
      "SimSun",
      "A BC",
    ]);
  });

  test("are found above the page, in its forms and in its annotations", async () => {
    // The descendant has neither ordering nor descriptor, so the region comes from the font's name
    // alone.
    const font = (name: string) =>
      `/Font << /F << /Subtype /Type0 /BaseFont /${name} /DescendantFonts [<< /A 1 >>] >> >>`;
    const form = (num: number, resources: string) =>
      `${num} 0 obj << /Subtype /Form /Resources << ${resources} >> /Length 0 >>\nstream\n\nendstream endobj\n`;
    // Page 2 has no resources and takes those of its parent. Form 3 lists itself besides form 4,
    // so the walk must end in spite of the loop. The look of annotation 5 is a stream; that of
    // widget 6 is a dictionary of states, whose values are the streams.
    const objects = open(
      `1 0 obj << /Resources << ${font("SimSun")} /XObject << /X 3 0 R >> >> >> endobj\n` +
        "2 0 obj << /Parent 1 0 R /Annots [5 0 R 6 0 R] >> endobj\n" +
        form(3, "/XObject << /X 3 0 R /Y 4 0 R >>") +
        form(4, font("Batang")) +
        "5 0 obj << /Subtype /FreeText /AP << /N 7 0 R >> >> endobj\n" +
        "6 0 obj << /Subtype /Widget /AP << /N << /On 8 0 R >> >> >> endobj\n" +
        form(7, font("Ryumin")) +
        form(8, font("MingLiU")),
    );
    const page = objects.dict(objects.get(2))!;
    const found = [pageCjkFonts(objects, page), await annotationCjkFonts(objects, page)];
    expect(found.map((fonts) => fonts.map(({ region }) => region))).toEqual([
      ["sc", "kr"],
      ["jp", "tc"],
    ]);
  });
});

describe("fallback faces", () => {
  const font = (region: "jp" | "sc", ...families: string[]) => ({ region, families, vertical: false });

  /** Faces are added when told to. */
  function heldLoader(files: readonly string[] = Object.values(CJK_FACE_FILES)) {
    const added: string[] = [];
    // The resolver at index n settles the n-th call of `addFace`; until it is called, that load
    // stays pending.
    const answers: ((isAdded: boolean) => void)[] = [];
    const loader: FaceLoader = {
      fetchFace: async (address) => (files.includes(address.split("/").at(-1)!) ? Uint8Array.of(1) : null),
      addFace: (family) => {
        added.push(family);
        return new Promise((resolve) => answers.push(resolve));
      },
    };
    return { loader, added, answers };
  }
  // A timer fires after the waiting promise callbacks, so by then the loads have got as far as
  // `addFace`.
  const settled = () => new Promise((resolve) => setTimeout(resolve));

  test("are waited for by every caller, and tried again after a failure", async () => {
    const { loader, added, answers } = heldLoader();
    const load = () => loadCjkFallbackFaces([font("jp", "MS Mincho")], "/shared/", loader);
    // Both calls start before any answer and must share one addition, which is why `added` holds a
    // single name.
    const both = Promise.all([load(), load()]);
    await settled();
    expect(added).toEqual(["MS Mincho"]);
    answers[0](false);
    expect(await both).toEqual([false, false]);

    // The failed addition was forgotten, so this call starts a second one. The next call finds
    // that one finished and adds nothing, which leaves the count at two.
    const again = load();
    await settled();
    answers[1](true);
    expect([await again, await load(), added.length]).toEqual([true, true, 2]);
  });

  test("never take a name that the page's own text uses", async () => {
    const { loader, added } = heldLoader();
    // Takes the names from the style that `cssFont` builds, without the size, the quotes and the
    // last name of the list, so that the page's families are held against what text is really
    // drawn with.
    const standIns = ["Helvetica", "Times", "Courier", "Calibri", "Cambria"].flatMap((family) => {
      const named = cssFont({ family, size: 9 }).replace("9px ", "").split(", ").slice(0, -1);
      return named.map((name) => name.replaceAll('"', ""));
    });
    // A name that is left alone doesn't count as missing, hence true. If one got through, its
    // addition would stay pending, since nothing answers it here.
    expect(await loadCjkFallbackFaces([font("jp", "Inter", "arial", ...standIns)], "/own/", loader)).toBe(true);
    expect(added).toEqual([]);
  });

  test("of one region come without those of another, and only from the page's own folders", async () => {
    const { loader, added, answers } = heldLoader([CJK_FACE_FILES.sc]);
    const fonts = [font("jp", "Mincho"), font("sc", "SimSun")];
    const loading = loadCjkFallbackFaces(fonts, "/partly/", loader);
    await settled();
    // The Japanese file can't be had, so the first addition is that of "SimSun". It succeeds, but
    // the whole still reports false.
    answers[0](true);
    expect([await loading, added]).toEqual([false, ["SimSun"]]);
    expect(await loadCjkFallbackFaces(fonts, "file:///partly/", loader)).toBe(false);
    expect(["/pdf/cmaps/", "/cmaps"].map(cjkFaceFolder)).toEqual(["/pdf/fonts/cjk/", null]);
  });

  test.each(Object.values(CJK_FACE_FILES))("%s has characters, vertical forms and CFF outlines", (file) => {
    // Copied into an array of its own, so that `bytes.buffer` below begins with the file's first
    // byte.
    const bytes = new Uint8Array(readFileSync(new URL(`../../../../../public/fonts/cjk/${file}`, import.meta.url)));
    // Covers the header and up to 20 table records. One character for each byte makes an index in
    // the text a byte offset in the file.
    const directory = latin1Text(bytes.subarray(0, 12 + 16 * 20));
    expect([directory.slice(0, 4), directory.includes("CFF ")]).toEqual(["OTTO", true]);
    const reader = new BoundedReader(bytes);
    const record = directory.indexOf("cmap");
    const cmap = { off: reader.u32(record + 8), len: reader.u32(record + 12) };
    const glyphs = readCmapTable(new DataView(bytes.buffer), cmap);
    // A character without a glyph becomes 0, which the checks below refuse.
    const [day, bracket] = ["日", "（"].map((character) => glyphs.get(character.codePointAt(0)!) ?? 0);
    expect(day).toBeGreaterThan(0);
    expect(readVerticalForms(bytes).forms.get(bracket)).toBeGreaterThan(0);
  });
});
