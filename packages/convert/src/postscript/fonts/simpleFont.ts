/*
 * Draws fonts with single-byte codes, from their embedded program or, when faces are given, from a
 * bundled face chosen by the font's name and descriptor. Each code is resolved once to a glyph, a
 * width and perhaps a stretch, then kept for later strings. The glyph ids and the outlines come
 * from the same letters, so they must be used together.
 */
import { dictEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { FontInfo } from "@quorvel/editing/pages/content/font-metrics/fontInfo";
import {
  type EmbeddedLetters,
  embeddedLetters,
  embeddedLettersOf,
} from "@quorvel/editing/pages/content/fonts/embeddedLetters";
import { arrayEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import { refuseVector } from "../vectorLimits";
import type { ShownGlyph, VectorFaceStyle, VectorFaces, VectorFont } from "./vectorFaces";

const SPACE = 32;
const ITALIC = 64;

/** A font whose codes are single bytes. With `faces` another one stands in for it. */
export function vectorSimpleFont(font: PDFDict, info: FontInfo, faces: VectorFaces | null): VectorFont {
  const letters = faces ? standInLetters(font, info.baseFont, faces) : embeddedLetters(font);
  if (!letters) refuseVector("an embedded font that cannot be read");
  // Without widths in the file or of a standard font, the program's own advances count.
  const hasWidths = arrayEntry(font, "Widths") !== null || info.standard;
  const glyphs = new Map<number, ShownGlyph>();
  const glyphOf = (code: number): ShownGlyph => {
    const id = glyphId(letters, code, info.unicode(code));
    const own = letters.advance(id);
    const width = hasWidths ? info.width(code) * 1000 : own;
    const isTooWide = faces !== null && own > width && width > 0;
    return { id, width, isSpace: code === SPACE, ...(isTooWide && { stretch: width / own }) };
  };
  return {
    isVertical: false,
    glyphs: (bytes) =>
      Array.from(bytes, (code) => {
        const glyph = glyphs.get(code) ?? glyphOf(code);
        glyphs.set(code, glyph);
        return glyph;
      }),
    outline: letters.outline,
  };
}

/** The glyph of a code or a CID; 0 where nothing is drawn. Readers differ in how they show that a letter is missing. */
export function glyphId(letters: EmbeddedLetters, code: number, text: string | null): number {
  const [glyph] = letters.glyphsOf(code);
  if (glyph !== undefined) return glyph;
  // Text of only spaces, control or format characters may lack a glyph, and so may empty text;
  // unknown text may not.
  const isBlank = letters.isMissingBlank || (text !== null && /^[\s\p{Cc}\p{Cf}]*$/u.test(text));
  return isBlank ? 0 : refuseVector("a character that its font lacks");
}

function standInLetters(font: PDFDict, name: string, faces: VectorFaces): EmbeddedLetters {
  if (/symbol|dingbats/i.test(name)) refuseVector("a symbol font");
  const file = faces.standIn(styleOf(font, name));
  return file
    ? embeddedLettersOf(font, file)
    : refuseVector("a font that is not embedded, with no bundled face to stand in for it");
}

/**
 * The first match wins, so "sans" has to stand before "serif" for a name like "MS Sans Serif".
 */
const FAMILIES = [
  ["sans", /sans|arial|helvet|calibri|verdana|tahoma/i],
  ["mono", /courier|mono|consolas|typewriter/i],
  ["serif", /times|serif|georgia|garamond|palatino|cambria|book|roman/i],
] as const;

function styleOf(font: PDFDict, name: string): VectorFaceStyle {
  const descriptor = dictEntry(font, "FontDescriptor");
  // A missing descriptor or entry counts as 0, which leaves the style to the name. Flags of 98
  // hold the bit 64 and mean italic; 34 does not.
  const numberOf = (key: string) => (descriptor && numberEntry(descriptor, key)) ?? 0;
  return {
    family: FAMILIES.find(([, names]) => names.test(name))?.[0] ?? "sans",
    bold: /bold|black|heavy|demi/i.test(name),
    italic:
      /italic|oblique|[-,]it\b/i.test(name) || numberOf("ItalicAngle") !== 0 || (numberOf("Flags") & ITALIC) !== 0,
  };
}
