/**
 * What stands in for Times, Courier and the fonts of symbols where a file lacks them: compact programs (CFF), which name
 * their glyphs.
 */
import { readCffIndex } from "@quorvel/fonts/programs/cff/cffStructure";
import { namesOfCode } from "@quorvel/fonts/programs/glyph-programs/encodings";
import { type PDFDict, type PDFDocument, PDFName, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { arrayEntry } from "../../frame/dictionaryEntries";
import { glyphNamesOf, standardMetrics } from "../font-metrics/glyphNames";
import { differencesOf, keepTexts } from "./mendLetters";

const STYLES = {
  Times: ["Times-Roman", "Times-Bold", "Times-Italic", "Times-BoldItalic"],
  Courier: ["Courier", "Courier-Bold", "Courier-Oblique", "Courier-BoldOblique"],
} as const;
const SYMBOLS = ["Symbol", "ZapfDingbats"] as const;

export type CompactFace = (typeof STYLES)["Times" | "Courier"][number] | (typeof SYMBOLS)[number];

const NAME =
  /^(Times|Courier)(?:NewRoman|New|Std)?(?:PS)?(?:MT)?(?:[-,](?:Roman|Regular|(Bold)?(Italic|Oblique)?)(?:MT)?)?$/;

/** The face that a font asks for by its name; null for any other. */
export function compactFaceOf(baseFont: string): CompactFace | null {
  const symbols = SYMBOLS.find((name) => name === baseFont);
  if (symbols) return symbols;
  const [, family, bold, italic] = NAME.exec(baseFont.replaceAll(" ", "")) ?? [];
  return family ? STYLES[family as keyof typeof STYLES][(bold ? 1 : 0) + (italic ? 2 : 0)] : null;
}

export const isOfSymbols = (face: CompactFace) => SYMBOLS.some((name) => name === face);

const [FIXED_PITCH, SERIF, SYMBOLIC, NONSYMBOLIC, ITALIC] = [1, 2, 4, 32, 64];
const CODES = 256;

export interface CompactFile {
  readonly name: string;
  readonly ref: PDFRef;
}

/** Throws for a file that can't be used. */
export function embedCompactFile({ context }: PDFDocument, bytes: Uint8Array): CompactFile {
  const name = readCffIndex(bytes, bytes[2]).item(0);
  if (!name) throw new Error("no font in the file");
  return { name: latin1Text(name), ref: context.register(context.flateStream(bytes, { Subtype: "Type1C" })) };
}

/** Gives a font the program of its face. `encoding` says which letters its codes mean; those of symbols are found here. */
export function describeCompactFont(
  document: PDFDocument,
  font: PDFDict,
  face: CompactFace,
  { name, ref }: CompactFile,
  encoding: PDFName | PDFDict,
): void {
  const { context } = document;
  const { font: metrics } = standardMetrics(face);
  const ofSymbols = isOfSymbols(face);
  const names = glyphNamesOf(document, font, face);
  if (ofSymbols) keepTexts(document, font);
  const isItalic = /Italic|Oblique/.test(face);
  const isCourier = face.startsWith("Courier");
  const { Ascender, Descender, CapHeight, FontBBox } = metrics;
  const descriptor = context.obj({
    Type: "FontDescriptor",
    FontName: name,
    Flags: (ofSymbols ? SYMBOLIC : NONSYMBOLIC | SERIF) | (isCourier ? FIXED_PITCH : 0) | (isItalic ? ITALIC : 0),
    FontBBox: [...FontBBox],
    ItalicAngle: metrics.ItalicAngle,
    Ascent: Ascender || FontBBox[3],
    Descent: Descender || FontBBox[1],
    CapHeight: CapHeight || FontBBox[3],
    StemV: metrics.StdVW,
    FontFile3: ref,
  });
  const codes = Array.from({ length: CODES }, (_, code) => code);
  const nameOf = (code: number) => names.get(code) ?? (ofSymbols ? undefined : namesOfCode(code, "WinAnsiEncoding")[0]);
  const widths = codes.map((code) => metrics.getWidthOfGlyph(nameOf(code) ?? "") ?? 0);
  // Letters stay where the file has them: only standard fonts may leave their widths to the reader.
  const hasWidths = arrayEntry(font, "Widths") !== null;
  const entries = {
    Type: PDFName.of("Font"),
    Subtype: PDFName.of("Type1"),
    BaseFont: PDFName.of(name),
    Encoding: ofSymbols ? context.obj({ Type: "Encoding", Differences: differencesOf(names) }) : encoding,
    ...(!hasWidths && { FirstChar: context.obj(0), LastChar: context.obj(CODES - 1), Widths: context.obj(widths) }),
    FontDescriptor: context.register(descriptor),
  };
  for (const [key, value] of Object.entries(entries)) font.set(PDFName.of(key), value);
}
