import { hasLatinFace, hasScriptFace, isLatinText } from "@quorvel/editing/content/objects/text-runs/textFaces";
import { defaultTextStyle, type TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { hasHebrewOrArabic, isForGreekFace, onOneLine, withoutBlanks } from "./characterSets";
import {
  documentFaceFor,
  documentFamilyOf,
  isUnknownLatin,
  STANDARD_FAMILIES,
  standardCanShow,
  standardFaceForStyle,
  standardFontName,
} from "./chooseFace";
import { canWrite, listDocumentFonts, openDocumentFont, type UsedFont } from "./documentFonts";

/** A family that text can be set in. */
export interface FaceOffer {
  /** As the `family` of a text style. */
  readonly id: string;
  readonly label: string;
  readonly source: "standard" | "document";
  /** Whether it has all characters of the sample. */
  readonly canShow: boolean;
  readonly hasBold: boolean;
  readonly hasItalic: boolean;
}

const SIGN_FAMILIES: readonly string[] = ["Symbol", "ZapfDingbats"];

/** Fonts that are the standard families under their own or another name. */
const STANDARD_NAMES: ReadonlySet<string> = new Set([
  ...STANDARD_FAMILIES.flatMap((family) =>
    [0, 1, 2, 3].map((style) => standardFontName(family, style % 2 === 1, style > 1)),
  ),
  ...["Arial", "Arial,Bold", "Arial,Italic", "Arial,BoldItalic", "ArialMT", "Arial-BoldMT"],
  ...["TimesNewRoman", "TimesNewRomanPSMT", "CourierNew", "CourierNewPSMT"],
]);

/** The standard families, then those that the document has embedded or names itself. */
export function listTextFaces(document: PDFDocument, sample: string): FaceOffer[] {
  const standard = STANDARD_FAMILIES.map((family): FaceOffer => {
    const hasStyles = !SIGN_FAMILIES.includes(family);
    const canShow = standardCanShow(standardFontName(family, false, false), sample);
    const label = family === "ZapfDingbats" ? "Zapf Dingbats" : family;
    return { id: `std:${family}`, label, source: "standard", canShow, hasBold: hasStyles, hasItalic: hasStyles };
  });
  const families = new Map<string, UsedFont[]>();
  for (const font of listDocumentFonts(document)) {
    if (!font.embedded && STANDARD_NAMES.has(font.name)) continue;
    families.set(font.family, [...(families.get(font.family) ?? []), font]);
  }
  const text = onOneLine(sample);
  const own = Array.from(families, ([family, fonts]): FaceOffer => {
    return {
      id: `doc:${family}`,
      label: family,
      source: "document",
      canShow: fonts.some((font) => canWrite(openDocumentFont(document, font), text)),
      hasBold: fonts.some(({ bold }) => bold),
      hasItalic: fonts.some(({ italic }) => italic),
    };
  });
  return [...standard, ...own];
}

/** The standard font for which a face with more Latin letters is to be set before the text is written. */
export function latinFaceNeeded(document: PDFDocument, style: Partial<TextStyle>, text: string): string | null {
  const wanted = { ...defaultTextStyle, ...style };
  const shown = onOneLine(text);
  const face = standardFaceForStyle(wanted);
  if (hasHebrewOrArabic(shown) || SIGN_FAMILIES.includes(face) || documentFaceFor(document, wanted, shown)) return null;
  if (documentFamilyOf(wanted) === null && standardCanShow(face, shown)) return null;
  const letters = withoutBlanks(shown);
  if (letters === "" || hasLatinFace(document, face)) return null;
  if (isLatinText(letters)) return face;
  const characters = Array.from(letters);
  const isKnownScript = characters.every((character) => isLatinText(character) || isForGreekFace(character));
  return isKnownScript && characters.some((letter) => isUnknownLatin(face, letter)) ? face : null;
}

/** Whether the face for Greek, Cyrillic and arrows is to be set before the text is written. */
export function greekFaceNeeded(document: PDFDocument, style: Partial<TextStyle>, text: string): boolean {
  const shown = onOneLine(text);
  if (hasScriptFace(document, "greek") || hasHebrewOrArabic(shown) || !isForGreekFace(shown)) return false;
  return documentFaceFor(document, { ...defaultTextStyle, ...style }, shown) === null;
}
