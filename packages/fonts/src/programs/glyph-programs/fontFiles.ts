import { cffGlyphNames, readCffFont } from "./cff";
import { FONT_LIMITS, type GlyphProgram } from "./glyphProgram";
import { readTrueTypeGlyphs, type TrueTypeGlyphs } from "./trueType";
import { readType1Font, type1GlyphNames } from "./type1";

export type FontFile =
  | { readonly kind: "ttf"; readonly program: TrueTypeGlyphs }
  | { readonly kind: "glyphs"; readonly program: GlyphProgram };

/** Reads a font of any kind, told by its first bytes. Throws, saying why, for a file that it can't use. */
export function readFontProgram(bytes: Uint8Array, limits = FONT_LIMITS): FontFile {
  if (bytes.length > limits.bytes) throw new Error("font too large");
  const start = String.fromCharCode(...bytes.subarray(0, 4));
  if (start === "\0\x01\0\0" || start === "true") return { kind: "ttf", program: readTrueTypeGlyphs(bytes) };
  return { kind: "glyphs", program: isCff(start) ? readCffFont(bytes, limits) : readType1Font(bytes) };
}

const isCff = (start: string) => start.startsWith("\x01\0") || start === "OTTO";

/** What the codes of a font that names its glyphs mean where a document doesn't say. Null when nothing else than usual. */
export function ownGlyphNames(bytes: Uint8Array): ReadonlyMap<number, string> | null {
  const start = String.fromCharCode(...bytes.subarray(0, 4));
  try {
    return isCff(start) ? cffGlyphNames(bytes) : type1GlyphNames(bytes);
  } catch {
    return null; // a damaged font tells nothing
  }
}
