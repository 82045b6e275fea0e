import { entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { NamedGlyph } from "@quorvel/fonts/programs/cff/glyphNames";
import { type BaseEncoding, namesOfCode, standardGlyphName } from "@quorvel/fonts/programs/glyph-programs/encodings";
import { PDFDict, type PDFDocument, PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, nameObject } from "../../frame/dictionaryEntries";
import { glyphNameText } from "../font-metrics/glyphNames";
import { forEachDictionary } from "../streams/dictionaryWalk";
import { encodingOf } from "./embeddedLetters";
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
  // Some programs leave out that it is a font, and every reader takes it for one.
  const isFont = [null, "Font"].includes(nameEntry(font, "Type"));
  const isSimple = ["Type1", "TrueType"].includes(nameEntry(font, "Subtype") ?? "");
  if (!isFont || !isSimple || isFontEmbedded(font)) return null;
  const style = STYLES.get(nameEntry(font, "BaseFont"));
  return style && ownLetters(font) ? style : null;
}

/** The codes that mean another letter in a font than they do to Windows; null where nobody can tell. */
function ownLetters(font: PDFDict): ReadonlyMap<number, NamedGlyph> | null {
  const encoding = entryOf(font, "Encoding");
  const stated = encoding instanceof PDFDict ? nameEntry(encoding, "BaseEncoding") : nameEntry(font, "Encoding");
  const { base, differences } = encodingOf(font);
  // Without a base a TrueType font goes by its own file, which nobody has.
  if (stated !== base || (base === null && nameEntry(font, "Subtype") === "TrueType")) return null;
  const letters = new Map<number, NamedGlyph>();
  for (let code = 0; code <= LAST_CODE; code++) {
    if (base === "WinAnsiEncoding" && !differences.has(code)) continue;
    const name = differences.get(code) ?? nameIn(base, code);
    // A code without a letter shows nothing.
    const isBlank = name === undefined || name === ".notdef";
    const cp = isBlank ? BLANK.cp : glyphNameText(name)?.codePointAt(0);
    if (cp === undefined) return null;
    if (cp !== characterOfCode(code) && !(isBlank && code < FIRST_CODE))
      letters.set(code, isBlank ? BLANK : { name, cp });
  }
  return letters;
}

const BLANK: NamedGlyph = { name: "space", cp: 32 };

function nameIn(base: BaseEncoding | null, code: number): string | undefined {
  if (base === null || base === "StandardEncoding") return standardGlyphName(code) ?? undefined;
  return namesOfCode(code, base)[0];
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
  const letters = ownLetters(font)!;
  const firstCode = Math.min(FIRST_CODE, ...letters.keys());
  const widths = Array.from({ length: LAST_CODE - firstCode + 1 }, (_, index) => {
    const letter = letters.get(firstCode + index);
    return letter ? reader.widthOf(letter.cp) : (metrics.widths[firstCode + index - FIRST_CODE] ?? 0);
  });
  // Letters stay where the file has them: only standard fonts may leave their widths to the reader.
  const hasWidths = nameEntry(font, "Subtype") === "TrueType" && arrayEntry(font, "Widths") !== null;
  const entries = {
    Type: PDFName.of("Font"),
    Subtype: PDFName.of("TrueType"),
    BaseFont: PDFName.of(EMBEDDED_NAMES[style]),
    Encoding:
      letters.size > 0
        ? context.obj({ Type: "Encoding", BaseEncoding: "WinAnsiEncoding", Differences: writtenDifferences(letters) })
        : PDFName.of("WinAnsiEncoding"),
    ...(!hasWidths && {
      FirstChar: context.obj(firstCode),
      LastChar: context.obj(LAST_CODE),
      Widths: context.obj(widths),
    }),
    FontDescriptor: context.register(descriptor),
  };
  for (const [key, value] of Object.entries(entries)) font.set(PDFName.of(key), value);
}

/** Each code with the names of the letters from there on. */
function writtenDifferences(letters: ReadonlyMap<number, NamedGlyph>): (number | PDFName)[] {
  const inOrder = [...letters].sort(([a], [b]) => a - b);
  return inOrder.flatMap(([code, { name }]) => (letters.has(code - 1) ? [nameObject(name)] : [code, nameObject(name)]));
}
