import { encodeForStandardFace } from "@quorvel/editing/content/fonts/standardFaces";
import { standardSubstituteFont } from "@quorvel/editing/content/objects/text-runs/substituteFont";
import { latinFaceFor, scriptFaceOf } from "@quorvel/editing/content/objects/text-runs/textFaces";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import {
  hasArabicLetters,
  hasArabicMarks,
  hasEastAsian,
  hasHebrew,
  hasHebrewOrArabic,
  hasLatinLetters,
  isForGreekFace,
  isLatinBesideRightToLeft,
  onOneLine,
  withoutBlanks,
} from "./characterSets";
import { canWrite, listDocumentFonts, openDocumentFont } from "./documentFonts";
import type { DocumentUse, EmbeddedUse, FaceUse } from "./faceUse";

/** What of a style decides its face. */
export interface FaceStyle extends Pick<TextStyle, "family" | "bold" | "italic"> {
  /** The font that drew the text before. Of a family's fonts it comes first: light ones count as plain, too. */
  readonly baseFont?: string;
}

export interface ChosenFace {
  readonly use: FaceUse;
  /** Whether a standard font takes the place of a family of the document. */
  readonly substituted: boolean;
}

const STANDARD_FACES: Readonly<Record<string, readonly [plain: string, bold: string, italic: string, both: string]>> = {
  Helvetica: ["Helvetica", "Helvetica-Bold", "Helvetica-Oblique", "Helvetica-BoldOblique"],
  Times: ["Times-Roman", "Times-Bold", "Times-Italic", "Times-BoldItalic"],
  Courier: ["Courier", "Courier-Bold", "Courier-Oblique", "Courier-BoldOblique"],
  Symbol: ["Symbol", "Symbol", "Symbol", "Symbol"],
  ZapfDingbats: ["ZapfDingbats", "ZapfDingbats", "ZapfDingbats", "ZapfDingbats"],
};

export const STANDARD_FAMILIES = Object.keys(STANDARD_FACES);

export function standardFontName(family: string, bold: boolean, italic: boolean): string {
  const faces = Object.hasOwn(STANDARD_FACES, family) ? STANDARD_FACES[family] : STANDARD_FACES.Helvetica;
  return faces[(bold ? 1 : 0) + (italic ? 2 : 0)];
}

export function standardCanShow(font: string, text: string): boolean {
  return encodeForStandardFace(font, withoutBlanks(text)).missing.length === 0;
}

/** The family of a style's own font in the document; null for a standard one. */
export function documentFamilyOf({ family }: FaceStyle): string | null {
  return family.startsWith("doc:") ? family.slice(4) : null;
}

/** The standard font of a style, or the one nearest to its family of the document. */
export function standardFaceForStyle(style: FaceStyle): string {
  const family = documentFamilyOf(style);
  if (family !== null) return standardSubstituteFont(family, style.bold, style.italic);
  return standardFontName(style.family.replace(/^std:/, ""), style.bold, style.italic);
}

export function documentFaceFor(document: PDFDocument, style: FaceStyle, text: string): DocumentUse | null {
  const family = documentFamilyOf(style);
  if (family === null) return null;
  const fonts = listDocumentFonts(document);
  const before = fonts.filter(({ name }) => name === style.baseFont);
  for (const candidate of [...before, ...fonts]) {
    const { ref, bold, italic } = candidate;
    if (candidate.family !== family || bold !== style.bold || italic !== style.italic) continue;
    const font = openDocumentFont(document, candidate);
    if (canWrite(font, text)) return { kind: "document", ref, font };
  }
  return null;
}

/** The face that draws a text in a style. What a standard font lacks is drawn as a question mark. */
export function chooseFace(document: PDFDocument, style: FaceStyle, text: string): ChosenFace {
  const shown = onOneLine(text);
  const standard = standardFaceForStyle(style);
  const own = (use: FaceUse | null): ChosenFace | null => use && { use, substituted: false };
  const script = () => own(scriptFaceFor(document, style, shown));
  const other = () => own(greekFaceFor(document, standard, shown) ?? latinFaceFor(document, standard, shown));
  const marked = hasArabicMarks(shown) ? script() : null;
  if (marked) return marked;
  if (documentFamilyOf(style) !== null) {
    const found = own(documentFaceFor(document, style, shown)) ?? script() ?? other();
    return found ?? { use: { kind: "standard", face: standard }, substituted: true };
  }
  const found = standardCanShow(standard, shown) ? null : (script() ?? other());
  return found ?? { use: { kind: "standard", face: standard }, substituted: false };
}

/** A face for Greek, Cyrillic and arrows, with another for the accented letters that may stand among them. */
function greekFaceFor(document: PDFDocument, standard: string, text: string): EmbeddedUse | null {
  const program = scriptFaceOf(document, "greek");
  const letters = withoutBlanks(text);
  if (!program || !isForGreekFace(letters) || hasEastAsian(letters) || hasHebrewOrArabic(letters)) return null;
  const face = new EmbeddedFace(program, "QwGreek");
  if (!face.hasAll(letters)) return null;
  const use: EmbeddedUse = { kind: "face", face, written: { ref: null } };
  const accented = new Set(Array.from(letters).filter((letter) => isUnknownLatin(standard, letter)));
  const latin = accented.size > 0 ? latinFaceFor(document, standard, [...accented].join("")) : null;
  return latin ? { ...use, latin: { use: latin, takes: (character) => accented.has(character) } } : use;
}

export function isUnknownLatin(standard: string, letter: string): boolean {
  return hasLatinLetters(letter) && !standardCanShow(standard, letter);
}

/** The Arabic or the Hebrew face, with one of the style's own for the digits and Latin letters that it lacks. */
function scriptFaceFor(document: PDFDocument, style: FaceStyle, text: string): EmbeddedUse | null {
  const script = hasArabicLetters(text) ? "arabic" : hasHebrew(text) ? "hebrew" : null;
  const program = script && scriptFaceOf(document, script);
  if (!program) return null;
  const face = new EmbeddedFace(program, script === "arabic" ? "QwArabic" : "QwHebrew");
  const use: EmbeddedUse = { kind: "face", face, written: { ref: null } };
  if (face.hasAll(text)) return use;
  const lacks = (character: string) => !face.has(character.codePointAt(0)!);
  const missing = Array.from(text).filter(lacks).join("");
  if (!isLatinBesideRightToLeft(missing)) return null;
  const latin = latinCompanion(document, style, missing);
  return latin && { ...use, latin: { use: latin, takes: lacks } };
}

function latinCompanion(document: PDFDocument, style: FaceStyle, text: string): FaceUse | null {
  if (documentFamilyOf(style) !== null) return documentFaceFor(document, style, text);
  const face = standardFaceForStyle(style);
  return standardCanShow(face, text) ? { kind: "standard", face } : null;
}
