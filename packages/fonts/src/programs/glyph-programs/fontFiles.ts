import { readCffFont } from "./cff";
import { FONT_LIMITS, type GlyphProgram } from "./glyphProgram";
import { readTrueTypeGlyphs, type TrueTypeGlyphs } from "./trueType";
import { readType1Font } from "./type1";

export type FontFile =
  | { readonly kind: "ttf"; readonly program: TrueTypeGlyphs }
  | { readonly kind: "glyphs"; readonly program: GlyphProgram };

/** Reads a font of any kind, told by its first bytes. Throws, saying why, for a file that it can't use. */
export function readFontProgram(bytes: Uint8Array, limits = FONT_LIMITS): FontFile {
  if (bytes.length > limits.bytes) throw new Error("font too large");
  const start = String.fromCharCode(...bytes.subarray(0, 4));
  if (start === "\0\x01\0\0" || start === "true") return { kind: "ttf", program: readTrueTypeGlyphs(bytes) };
  const isCff = start.startsWith("\x01\0") || start === "OTTO";
  return { kind: "glyphs", program: isCff ? readCffFont(bytes, limits) : readType1Font(bytes) };
}
