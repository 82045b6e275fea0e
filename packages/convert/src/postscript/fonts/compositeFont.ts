/*
 * Joins the three things that a composite font is drawn with: the CIDs read from its strings, the
 * metrics of its descendant, and the outlines of either its embedded program or a CJK face that
 * stands in. The face comes from the faces handed in, so these must be loaded beforehand. Missing
 * letters are refused when a string is read, before its outlines are asked for.
 */
import { dictsEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { cidHeights, cidWidths } from "@quorvel/editing/pages/content/font-metrics/cidWidths";
import { embeddedLetters } from "@quorvel/editing/pages/content/fonts/embeddedLetters";
import { isFontEmbedded } from "@quorvel/editing/pages/content/fonts/fontPrograms";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { type CjkFace, regionOfFont } from "../cjk/cjkFaces";
import { refuseVector } from "../vectorLimits";
import { cidReading } from "./cidReading";
import { glyphId } from "./simpleFont";
import type { ShownGlyph, VectorFaces, VectorFont } from "./vectorFaces";

/** A font whose codes lead through a character map to the glyphs of another one. */
export function vectorCompositeFont(document: PDFDocument, font: PDFDict, faces: VectorFaces): VectorFont {
  const [descendant] = dictsEntry(font, "DescendantFonts");
  if (!descendant) refuseVector("a composite font with no descendant");
  const { isVertical, read } = cidReading(font);
  const program = isFontEmbedded(font) ? embeddedGlyphs(font) : faceGlyphs(faceOf(font, faces), isVertical);
  const widths = cidWidths(document, descendant);
  const heights = isVertical ? cidHeights(document, descendant) : null;
  // Kept by CID without isSpace, because that depends on the code, and two codes can lead to the
  // same CID.
  const glyphs = new Map<number, Omit<ShownGlyph, "isSpace">>();
  const glyphOf = (cid: number) => {
    const width = widths.own.get(cid) ?? widths.usual;
    // Without an entry of its own a glyph takes the usual vertical metrics, with its origin at
    // half its width: 500 for a width of 1000.
    const vertical = heights && (heights.own.get(cid) ?? { w1: heights.w1, vx: width / 2, vy: heights.vy });
    return { id: program.glyphOf(cid), width, ...(vertical && { vertical }) };
  };
  return {
    isVertical,
    glyphs: (bytes) =>
      read(bytes).map(({ cid, isSpace }) => {
        const glyph = glyphs.get(cid) ?? glyphOf(cid);
        glyphs.set(cid, glyph);
        return { ...glyph, isSpace };
      }),
    outline: program.outline,
  };
}

interface CidGlyphs {
  glyphOf(cid: number): number;
  outline(glyph: number): string;
}

function embeddedGlyphs(font: PDFDict): CidGlyphs {
  const letters = embeddedLetters(font);
  if (!letters) refuseVector("an embedded font that cannot be read");
  // No text is known for a CID here, so a missing glyph passes as blank only if the font's letters
  // say so.
  return { glyphOf: (cid) => glyphId(letters, cid, null), outline: letters.outline };
}

function faceOf(font: PDFDict, faces: VectorFaces): CjkFace {
  const region = regionOfFont(font);
  if (!region) refuseVector("a composite font that is not embedded");
  const face = faces.cjk.get(region);
  return face ?? refuseVector("a composite font that is not embedded, and its CJK face could not be loaded (offline?)");
}

function faceGlyphs(face: CjkFace, isVertical: boolean): CidGlyphs {
  return {
    outline: face.outline,
    glyphOf(cid) {
      const character = face.characterOf(cid);
      const glyph = character === null ? 0 : face.glyphFor(character, isVertical);
      // Glyph 0 would draw nothing, so a letter would vanish silently; it is refused by its
      // character, such as U+4E00, or by its CID when there is no character.
      if (glyph > 0) return glyph;
      const code = character?.toString(16).toUpperCase().padStart(4, "0");
      return refuseVector(`a character the CJK face lacks (${code ? `U+${code}` : `CID ${cid}`})`);
    },
  };
}
