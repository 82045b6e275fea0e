import { execFileSync, spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { EmbeddedFace } from "@quorvel/fonts/embedding/faces";
import { readTrueType } from "@quorvel/fonts/programs/truetype";
import { cmapFormat4, cmapTable, makeTrueType, simpleGlyph } from "@quorvel/fonts/programs/truetype/testFonts";
import { PDFDocument, PDFName, type PDFRef, savePdf } from "@quorvel/pdf/library/pdfLibrary";
import { describe, expect, test, vi } from "vitest";
import { PAGE_ASSETS } from "../../../../scripts/pageAssets.mjs";
import { appearanceStream, type AppearanceFonts as FontHost } from "../drawing/appearance-stream";
import type { Annotation } from "../model/markupRecord";
import { createAnnotation, type NewMarkup } from "../model/operations";
import { AppearanceFonts, appearanceResources, drawnLine, type FontFileLoader } from "./appearanceFonts";
import { writeFaceObjects } from "./faceObjects";

const BLACK = { r: 0, g: 0, b: 0, a: 1 };

const freeText = (contents: string, fields: Partial<NewMarkup<"freetext">> = {}) =>
  createAnnotation("freetext", {
    page: 0,
    kind: "plain",
    box: { x1: 20, y1: 20, x2: 400, y2: 80 },
    rotation: 0,
    callout: null,
    font: { family: "Helvetica", size: 12, colour: BLACK },
    align: "left",
    verticalAlign: "top",
    autoSize: "none",
    contents,
    ...fields,
  });

const inter = (fields = {}) => ({ font: { family: "Inter", size: 12, colour: BLACK, ...fields } });

/** Draws every character from U+3000 to U+9FFF as a box. */
const japaneseFont = () => {
  const box = simpleGlyph([
    [50, 0, true],
    [50, 700, true],
    [450, 700, true],
  ]);
  return makeTrueType({
    glyphs: Array.from({ length: 0x7001 }, () => box),
    cmap: cmapTable([3, 1, cmapFormat4([0x3000, 0x9fff, 1 - 0x3000])]),
  });
};

const loadFile: FontFileLoader = async (file) => {
  if (file.startsWith("NotoSansJP")) return japaneseFont();
  return readFileSync(PAGE_ASSETS.get(`fonts/pdf/${file}`) ?? `public/fonts/pdf/${file}`);
};

describe("lines in drawing order", () => {
  test.each([
    ["a plain line", "Door 12 (a)", "Door 12 (a)"],
    ["Hebrew with a number and brackets", "\u05d0\u05d1 (12)", "(12) \u05d1\u05d0"],
    ["a mark after its letter", "\u05d0\u05b0\u05bc\u05d1", "\u05d1\u05d0\u05b0\u05bc"],
    ["joined Arabic letters", "\u0628\u0628\u0628", "\ufe90\ufe92\ufe91"],
    ["a word of letters that only private codes join", "\u0620\u0620", "\ue800\ue801"],
    ["a typed private character", "\ue801 \u{f0801}", "\u{f0801} \uffff"],
    ["a forced direction", "\u202eab\u202c", "\u202eba\u202c"],
  ])("%s", (_, text, drawn) => expect(drawnLine(text)).toBe(drawn));
});

describe("the fonts of written markups", () => {
  const namesOf = (faces: readonly EmbeddedFace[] = []) => faces.map(({ resourceName }) => resourceName);

  test("are none where the standard fonts do", async () => {
    const load = vi.fn(loadFile);
    expect(await AppearanceFonts.for([freeText("caf\u00e9\u00ad")], load)).toBeNull();
    expect(await AppearanceFonts.for([freeText("\u2192")], null)).toBeNull();
    expect(load).not.toHaveBeenCalled();
  });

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
    expect(fonts?.face({ family: "Arial", size: 9 })).toBeNull();
  });

  test("have as many one-byte faces as their characters need", async () => {
    const many = String.fromCodePoint(...Array.from({ length: 300 }, (_, i) => 0x4e00 + i));
    const fonts = await AppearanceFonts.for([freeText(many)], loadFile);
    expect(namesOf(fonts?.fallbacks)).toEqual(["JpanR", "JpanRT2", "JpanR0"]);
  });

  test("lean by themselves only where a family has italics", async () => {
    const markups = ["Roboto", "Inter"].map((family) => freeText("x", inter({ family, italic: true })));
    const fonts = await AppearanceFonts.for(markups, loadFile);
    const angles = markups.map(({ font }) => fonts?.face(font)?.program.italicAngle);
    expect(angles).toEqual([-12, 0]);
  });

  test("are tried again after a file failed", async () => {
    const markups = [freeText("x", inter({ family: "Caladea" }))];
    expect(await AppearanceFonts.for(markups, async () => null)).toBeNull();
    expect(await AppearanceFonts.for(markups, async () => new Uint8Array(4))).toBeNull();
    expect(await AppearanceFonts.for(markups, loadFile)).not.toBeNull();
  });
});

/** A file with one page that shows the markups' appearances. */
async function pageOf(markups: readonly Annotation[], host?: FontHost): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const { context } = document;
  const page = document.addPage([420, 100]);
  const fonts = host ?? (await AppearanceFonts.for(markups, loadFile));
  const faces = new Map<EmbeddedFace, PDFRef>();
  const faceRef = (face: EmbeddedFace) => {
    const ref = faces.get(face) ?? context.nextRef();
    faces.set(face, ref);
    return ref;
  };
  for (const [index, markup] of markups.entries()) {
    const { bbox, content, resources } = appearanceStream(markup, { fonts });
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
  for (const [face, ref] of faces) writeFaceObjects(context, face.parts(), ref);
  return savePdf(document);
}

const hasPdftotext = !spawnSync("pdftotext", ["-v"]).error;

describe.runIf(hasPdftotext)("text that another program copies out", () => {
  const copiedFrom = (file: Uint8Array) => {
    const copied = execFileSync("pdftotext", ["-", "-"], { input: file }).toString();
    return copied.replace(/[\u200f\u202a-\u202e]/g, "").trim();
  };

  test("from a composite face", async () => {
    const program = readTrueType((await loadFile("Caladea-400.ttf")) as Uint8Array);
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
    ["Japanese", "\u65e5\u672c\u8a9e\u306e\u6ce8\u91c8\u3002 No.5", {}],
  ])("%s", async (_, text, fields) => {
    expect(copiedFrom(await pageOf([freeText(text, fields)]))).toBe(text);
  });
});

test("a picture that can't be read is left out, and an unused face is no loss", async () => {
  const document = await PDFDocument.create();
  const picture = { mimeType: "image/png", dataBase64: "AAAA", pixelWidth: 1, pixelHeight: 1 } as const;
  const resources = { extGStates: new Map(), fonts: new Map(), embeddedFonts: new Map() };
  const images = new Map([["Im0", picture]]);
  expect(await appearanceResources(document, { ...resources, images }, () => document.context.nextRef())).toBeNull();

  const fonts = await AppearanceFonts.for([freeText("x", inter())], loadFile);
  const [unused] = fonts?.fallbacksFor(inter().font) ?? [];
  const ref = document.context.nextRef();
  writeFaceObjects(document.context, unused.parts(), ref);
  expect(String(document.context.lookup(ref))).toContain("/BaseFont /Helvetica");
});
