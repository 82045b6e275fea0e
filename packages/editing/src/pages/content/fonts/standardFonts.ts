import { entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { NamedGlyph } from "@quorvel/fonts/programs/cff/glyphNames";
import { type BaseEncoding, namesOfCode, standardGlyphName } from "@quorvel/fonts/programs/glyph-programs/encodings";
import { type PDFContext, PDFDict, type PDFDocument, PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, nameObject } from "../../frame/dictionaryEntries";
import { glyphNameText } from "../font-metrics/glyphNames";
import { forEachDictionary } from "../streams/dictionaryWalk";
import { type CompactFace, compactFaceOf, describeCompactFont, embedCompactFile, isOfSymbols } from "./compactFaces";
import { encodingOf } from "./embeddedLetters";
import { isFontEmbedded } from "./fontPrograms";
import { narrowFontFile } from "./narrowFontFile";
import { characterOfCode, FIRST_CODE, LAST_CODE, MetricsReader, type TrueTypeMetrics } from "./trueTypeFiles";

export type FontStyle = "regular" | "bold" | "italic" | "boldItalic";

/** A face that can stand in for a font: one of Helvetica's, by its style, or another standard font. */
export type StandardFace = FontStyle | CompactFace;

/** The font files that stand in for the standard fonts. */
export type StandardFontFiles = Partial<Readonly<Record<StandardFace, Uint8Array>>>;

const STYLES: ReadonlyMap<string | null, FontStyle> = new Map([
  ...["Helvetica", "Arial", "ArialMT"].map((name) => [name, "regular"] as const),
  ...["Helvetica-Bold", "Arial,Bold", "Arial-Bold", "Arial-BoldMT"].map((name) => [name, "bold"] as const),
  ...["Helvetica-Oblique", "Arial,Italic", "Arial-Italic", "Arial-ItalicMT"].map((name) => [name, "italic"] as const),
  ...["Helvetica-BoldOblique", "Arial,BoldItalic", "Arial-BoldItalic", "Arial-BoldItalicMT"].map(
    (name) => [name, "boldItalic"] as const,
  ),
]);

/** The narrow sisters of these fonts, which drawings are full of, by the name without what makes them narrow. */
const NARROW = /^(Helvetica|Arial)[- ]?Narrow(?=$|[-,])/;
/** How wide their letters are beside the others. */
const NARROW_FACTOR = 0.82;

const EMBEDDED_NAMES: Readonly<Record<FontStyle, string>> = {
  regular: "LiberationSans",
  bold: "LiberationSans-Bold",
  italic: "LiberationSans-Italic",
  boldItalic: "LiberationSans-BoldItalic",
};
/** A changed font must not go by the name of its original. */
const embeddedName = ({ style, isNarrow }: StandIn) =>
  isNarrow ? EMBEDDED_NAMES[style].replace("LiberationSans", "SansNarrow") : EMBEDDED_NAMES[style];

const NONSYMBOLIC = 32;
const ITALIC = 64;

interface StandIn {
  readonly style: FontStyle;
  readonly isNarrow: boolean;
}

interface CompactStandIn {
  readonly compact: CompactFace;
}

interface EmbeddedFile {
  readonly ref: PDFRef;
  readonly reader: MetricsReader;
  readonly metrics: TrueTypeMetrics;
}

/** Puts font files into a document for its standard fonts that have none. Gives the fonts that were changed. */
export function embedStandardFonts(document: PDFDocument, files: StandardFontFiles | undefined): PDFDict[] {
  if (!files) return [];
  const fonts = new Map<string, { readonly standIn: StandIn | CompactStandIn; readonly dicts: PDFDict[] }>();
  forEachDictionary(document, (dict) => {
    const standIn = standInFor(dict);
    if (!standIn || !files[faceOf(standIn)]) return;
    const name = "compact" in standIn ? standIn.compact : embeddedName(standIn);
    const known = fonts.get(name);
    if (known) known.dicts.push(dict);
    else fonts.set(name, { standIn, dicts: [dict] });
  });
  return [...fonts.values()].flatMap(({ standIn, dicts }) => {
    const bytes = files[faceOf(standIn)]!;
    const isDone =
      "compact" in standIn
        ? embedCompact(document, dicts, standIn.compact, bytes)
        : embedTrueType(document, dicts, standIn, bytes);
    return isDone ? dicts : [];
  });
}

const faceOf = (standIn: StandIn | CompactStandIn) => ("compact" in standIn ? standIn.compact : standIn.style);

function embedTrueType(document: PDFDocument, fonts: readonly PDFDict[], standIn: StandIn, bytes: Uint8Array): boolean {
  const file = embedFile(document, bytes, standIn.isNarrow ? fonts : null);
  if (file) for (const font of fonts) describeFont(document, font, standIn, file);
  return file !== null;
}

/** The face that can stand in for a font that isn't in the file; null where none can. */
export function standInFace(font: PDFDict): StandardFace | null {
  const standIn = standInFor(font);
  return standIn && faceOf(standIn);
}

function standInFor(font: PDFDict): StandIn | CompactStandIn | null {
  // Some programs leave out that it is a font, and every reader takes it for one.
  const isFont = [null, "Font"].includes(nameEntry(font, "Type"));
  const isSimple = ["Type1", "TrueType"].includes(nameEntry(font, "Subtype") ?? "");
  if (!isFont || !isSimple || isFontEmbedded(font)) return null;
  const name = nameEntry(font, "BaseFont") ?? "";
  const compact = compactFaceOf(name);
  if (compact) return isOfSymbols(compact) || ownLetters(font) ? { compact } : null;
  const style = STYLES.get(name.replace(NARROW, "$1"));
  return style && ownLetters(font) ? { style, isNarrow: NARROW.test(name) } : null;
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

/** Null for a file that can't be used: its fonts stay as they are. A narrow one is made for the letters of its fonts. */
function embedFile(
  { context }: PDFDocument,
  wide: Uint8Array,
  narrowFonts: readonly PDFDict[] | null,
): EmbeddedFile | null {
  try {
    const bytes = narrowFonts ? narrowFontFile(wide, lettersOf(narrowFonts), NARROW_FACTOR) : wide;
    const reader = new MetricsReader(bytes);
    const metrics = reader.metrics();
    return { ref: context.register(context.flateStream(bytes, { Length1: bytes.length })), reader, metrics };
  } catch {
    return null; // the reader throws, saying what is missing
  }
}

/** False for a file that can't be used: its fonts stay as they are. */
function embedCompact(document: PDFDocument, fonts: readonly PDFDict[], face: CompactFace, bytes: Uint8Array): boolean {
  try {
    const file = embedCompactFile(document, bytes);
    for (const font of fonts) {
      const encoding = writtenEncoding(document.context, isOfSymbols(face) ? new Map() : ownLetters(font)!);
      describeCompactFont(document, font, face, file, encoding);
    }
    return true;
  } catch {
    return false; // the reader throws, saying what is missing
  }
}

function lettersOf(fonts: readonly PDFDict[]): number[] {
  const codes = Array.from({ length: LAST_CODE - FIRST_CODE + 1 }, (_, index) => characterOfCode(FIRST_CODE + index));
  return [...codes, ...fonts.flatMap((font) => Array.from(ownLetters(font)!.values(), ({ cp }) => cp))];
}

function describeFont({ context }: PDFDocument, font: PDFDict, standIn: StandIn, file: EmbeddedFile): void {
  const { style } = standIn;
  const { reader, metrics } = file;
  const isItalic = style === "italic" || style === "boldItalic";
  const isBold = style === "bold" || style === "boldItalic";
  const descriptor = context.obj({
    Type: "FontDescriptor",
    FontName: embeddedName(standIn),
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
    BaseFont: PDFName.of(embeddedName(standIn)),
    Encoding: writtenEncoding(context, letters),
    ...(!hasWidths && {
      FirstChar: context.obj(firstCode),
      LastChar: context.obj(LAST_CODE),
      Widths: context.obj(widths),
    }),
    FontDescriptor: context.register(descriptor),
  };
  for (const [key, value] of Object.entries(entries)) font.set(PDFName.of(key), value);
}

function writtenEncoding(context: PDFContext, letters: ReadonlyMap<number, NamedGlyph>): PDFName | PDFDict {
  return letters.size > 0
    ? context.obj({ Type: "Encoding", BaseEncoding: "WinAnsiEncoding", Differences: writtenDifferences(letters) })
    : PDFName.of("WinAnsiEncoding");
}

/** Each code with the names of the letters from there on. */
function writtenDifferences(letters: ReadonlyMap<number, NamedGlyph>): (number | PDFName)[] {
  const inOrder = [...letters].sort(([a], [b]) => a - b);
  return inOrder.flatMap(([code, { name }]) => (letters.has(code - 1) ? [nameObject(name)] : [code, nameObject(name)]));
}
