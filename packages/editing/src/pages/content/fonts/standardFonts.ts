import { entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type NamedGlyph, STANDARD } from "@quorvel/fonts/programs/cff/glyphNames";
import { type PDFDict, type PDFDocument, PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { forEachDictionary } from "../streams/dictionaryWalk";
import { isFontEmbedded } from "./fontPrograms";
import { characterOfCode, FIRST_CODE, LAST_CODE, MetricsReader, type TrueTypeMetrics } from "./trueTypeFiles";

export type FontStyle = "regular" | "bold" | "italic" | "boldItalic";

/** The font files that stand in for the standard fonts, by style. */
export type StandardFontFiles = Partial<Readonly<Record<FontStyle, Uint8Array>>>;

const STYLES: ReadonlyMap<string | null, FontStyle> = new Map([
  ...["Helvetica", "Arial", "ArialMT"].map((name) => [name, "regular"] as const),
  ...["Helvetica-Bold", "Arial,Bold", "Arial-BoldMT"].map((name) => [name, "bold"] as const),
  ...["Helvetica-Oblique", "Arial,Italic", "Arial-ItalicMT"].map((name) => [name, "italic"] as const),
  ...["Helvetica-BoldOblique", "Arial,BoldItalic", "Arial-BoldItalicMT"].map((name) => [name, "boldItalic"] as const),
]);

const EMBEDDED_NAMES: Readonly<Record<FontStyle, string>> = {
  regular: "LiberationSans",
  bold: "LiberationSans-Bold",
  italic: "LiberationSans-Italic",
  boldItalic: "LiberationSans-BoldItalic",
};

const NONSYMBOLIC = 32;
const ITALIC = 64;

interface EmbeddedFile {
  readonly ref: PDFRef;
  readonly reader: MetricsReader;
  readonly metrics: TrueTypeMetrics;
}

/** Puts font files into a document for its Helvetica and Arial fonts that have none. Gives the fonts that were changed. */
export function embedStandardFonts(document: PDFDocument, files: StandardFontFiles | undefined): PDFDict[] {
  if (!files) return [];
  const fonts: [PDFDict, FontStyle][] = [];
  forEachDictionary(document, (dict) => {
    const style = standInStyle(dict);
    if (style && files[style]) fonts.push([dict, style]);
  });
  const embedded = new Map<FontStyle, EmbeddedFile | null>();
  const changed: PDFDict[] = [];
  for (const [font, style] of fonts) {
    const file = embedded.has(style) ? embedded.get(style) : embedFile(document, files[style]!);
    embedded.set(style, file ?? null);
    if (!file) continue;
    describeFont(document, font, style, file);
    changed.push(font);
  }
  return changed;
}

/** The face that can stand in for a font that isn't in the file; null where none can. */
export function standInStyle(font: PDFDict): FontStyle | null {
  if (nameEntry(font, "Type") !== "Font" || nameEntry(font, "Subtype") !== "Type1") return null;
  const encoding = entryOf(font, "Encoding");
  if (encoding !== undefined && encoding !== PDFName.of("WinAnsiEncoding")) return null;
  return isFontEmbedded(font) ? null : (STYLES.get(nameEntry(font, "BaseFont")) ?? null);
}

/** Null for a file that can't be used: its fonts stay as they are. */
function embedFile({ context }: PDFDocument, bytes: Uint8Array): EmbeddedFile | null {
  try {
    const reader = new MetricsReader(bytes);
    const metrics = reader.metrics();
    return { ref: context.register(context.flateStream(bytes, { Length1: bytes.length })), reader, metrics };
  } catch {
    return null; // the reader throws, saying what is missing
  }
}

function describeFont({ context }: PDFDocument, font: PDFDict, style: FontStyle, file: EmbeddedFile): void {
  const { reader, metrics } = file;
  const isItalic = style === "italic" || style === "boldItalic";
  const isBold = style === "bold" || style === "boldItalic";
  const descriptor = context.obj({
    Type: "FontDescriptor",
    FontName: EMBEDDED_NAMES[style],
    Flags: NONSYMBOLIC + (isItalic ? ITALIC : 0),
    FontBBox: [...metrics.bbox],
    ItalicAngle: isItalic ? -12 : 0,
    Ascent: metrics.ascent,
    Descent: metrics.descent,
    CapHeight: metrics.capHeight,
    StemV: isBold ? 120 : 80,
    FontFile2: file.ref,
  });
  const widths = [...metrics.widths];
  const isStandard = entryOf(font, "Encoding") === undefined;
  if (isStandard) for (const [code, { cp }] of STANDARD_DIFFERENCES) widths[code - FIRST_CODE] = reader.widthOf(cp);
  const entries = {
    Subtype: PDFName.of("TrueType"),
    BaseFont: PDFName.of(EMBEDDED_NAMES[style]),
    Encoding: isStandard
      ? context.obj({ Type: "Encoding", BaseEncoding: "WinAnsiEncoding", Differences: writtenDifferences() })
      : PDFName.of("WinAnsiEncoding"),
    FirstChar: context.obj(FIRST_CODE),
    LastChar: context.obj(LAST_CODE),
    Widths: context.obj(widths),
    FontDescriptor: context.register(descriptor),
  };
  for (const [key, value] of Object.entries(entries)) font.set(PDFName.of(key), value);
}

/** The encoding that standard fonts have by themselves, as runs of codes, each with the number of its first letter among the standard strings. */
const STANDARD_RUNS = [
  [32, 126, 1],
  [161, 175, 96],
  [177, 180, 111],
  [182, 189, 115],
  [191, 191, 123],
  [193, 200, 124],
  [202, 203, 132],
  [205, 208, 134],
  [225, 225, 138],
  [227, 227, 139],
  [232, 235, 140],
  [241, 241, 144],
  [245, 245, 145],
  [248, 251, 146],
];

/** The codes that mean another letter in a font without an encoding of its own than they do to Windows. */
const STANDARD_DIFFERENCES: ReadonlyMap<number, NamedGlyph> = standardDifferences();

function standardDifferences(): Map<number, NamedGlyph> {
  const blank = STANDARD.get(1)!;
  const letters = new Map<number, NamedGlyph>();
  for (const [first, last, letter] of STANDARD_RUNS) {
    for (let code = first; code <= last; code++) letters.set(code, STANDARD.get(letter + code - first)!);
  }
  const differences = new Map<number, NamedGlyph>();
  for (let code = FIRST_CODE; code <= LAST_CODE; code++) {
    // A code without a letter shows nothing.
    const letter = letters.get(code) ?? blank;
    if (letter.cp !== characterOfCode(code)) differences.set(code, letter);
  }
  return differences;
}

/** Each code with the names of the letters from there on. */
function writtenDifferences(): (number | string)[] {
  return [...STANDARD_DIFFERENCES].flatMap(([code, { name }]) => {
    return STANDARD_DIFFERENCES.has(code - 1) ? [name] : [code, name];
  });
}
