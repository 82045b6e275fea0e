import type { EmbeddedFace } from "@quorvel/fonts/embedding/faces";
import { type FontSpec, kerningPair, standardTextWidth } from "@quorvel/fonts/measuring/text-width";
import { latin1Text } from "./showText";

/** Text that one font draws: a face, or the standard font where there is none. */
export interface FaceRun {
  readonly face: EmbeddedFace | null;
  readonly text: string;
}

/** What steers breaking, joining and direction: soft hyphens, joiners, direction controls and the like. */
const UNDRAWN = /[\p{Default_Ignorable_Code_Point}\p{Noncharacter_Code_Point}]/u;
const HIGHEST_LATIN1 = 0xff;
/** Stands for what no font draws. */
const MISSING = "?";

/** Whether a character needs a glyph. */
export function isDrawn(char: string): boolean {
  return !UNDRAWN.test(char);
}

/**
 * Cuts a text where another font has to draw: each character goes to the font's own face (null for a standard font),
 * else to the first fallback that takes it.
 */
export function splitByFace(
  text: string,
  face: EmbeddedFace | null,
  fallbacks: readonly EmbeddedFace[] = [],
): FaceRun[] {
  const runs: { face: EmbeddedFace | null; text: string }[] = [];
  for (const char of text) {
    if (!isDrawn(char)) continue;
    const drawn = drawnBy(char, face, fallbacks);
    const last = runs.at(-1);
    if (last && last.face === drawn.face) last.text += drawn.text;
    else runs.push(drawn);
  }
  return runs;
}

function drawnBy(char: string, face: EmbeddedFace | null, fallbacks: readonly EmbeddedFace[]): FaceRun {
  const code = char.codePointAt(0) as number;
  if (face ? face.take(code) : code <= HIGHEST_LATIN1) return { face, text: char };
  const fallback = fallbacks.find((candidate) => candidate.take(code));
  if (fallback) return { face: fallback, text: char };
  return { face, text: face?.take(MISSING.charCodeAt(0)) ? MISSING : char };
}

/** In thousandths of an em; `standardFont` measures what no face draws. */
export function runWidth({ face, text }: FaceRun, standardFont: FontSpec): number {
  if (!face) return standardTextWidth(latin1Text(text), { ...standardFont, size: 1000 });
  const chars = [...text];
  const kerning = chars.slice(1).reduce((sum, char, i) => sum + kerningPair(face.kerningFace, chars[i], char), 0);
  return face.width(text) + kerning;
}
