import type { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import { kerningPair } from "@quorvel/fonts/measuring/text-width/kerning";
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width/standardWidth";
import { drawnLetters, isSharedGlyph, isStandard, standardText } from "./drawnLetters";

/** Text that one font draws: a face, or the standard font where there is none. */
export interface MarkupFaceRun {
  readonly face: EmbeddedFace | null;
  readonly text: string;
  /** What was typed for each of its letters, where the text doesn't tell. */
  readonly typed?: readonly string[];
}

/** Stands for what no font draws. */
const MISSING = "?";

/**
 * Cuts a text where another font has to draw: each letter goes with its marks to the font's own face (null for a
 * standard font), else to the first fallback that takes it. `typed` tells what was typed for each.
 */
export function splitByFace(
  text: string,
  face: EmbeddedFace | null,
  fallbacks: readonly EmbeddedFace[] = [],
  typed?: readonly string[],
): MarkupFaceRun[] {
  const letters = drawnLetters(text);
  const typedLetters = typed?.length === letters.length ? typed : letters;
  const runs: { face: EmbeddedFace | null; text: string; typed: string[] }[] = [];
  for (const [index, letter] of letters.entries()) {
    for (const part of drawnBy({ text: letter, typed: typedLetters[index] }, face, fallbacks)) {
      const last = runs.at(-1);
      if (last && last.face === part.face) {
        last.text += part.text;
        last.typed.push(part.typed);
      } else {
        runs.push({ ...part, typed: [part.typed] });
      }
    }
  }
  return runs;
}

interface Letter {
  readonly text: string;
  readonly typed: string;
}

interface DrawnLetter extends Letter {
  readonly face: EmbeddedFace | null;
}

/** Marks are drawn by another font than their letter only where no font has both. */
function drawnBy(letter: Letter, face: EmbeddedFace | null, fallbacks: readonly EmbeddedFace[]): DrawnLetter[] {
  if (face ? takesLetter(face, letter) : isStandard(letter.text)) return [{ face, ...letter }];
  const fallback = fallbacks.find((candidate) => takesLetter(candidate, letter));
  if (fallback) return [{ face: fallback, ...letter }];
  const chars = [...letter.text];
  if (chars.length > 1) return chars.flatMap((char) => drawnBy({ text: char, typed: char }, face, fallbacks));
  const shown = face?.take(MISSING.charCodeAt(0)) ? MISSING : letter.text;
  return [{ face, text: shown, typed: shown }];
}

function takesLetter(face: EmbeddedFace, { text, typed }: Letter): boolean {
  const taken: number[] = [];
  for (const char of text) {
    const code = char.codePointAt(0) as number;
    if (!face.take(code)) return giveBack(face, taken);
    taken.push(code);
  }
  return !isSharedGlyph(text, typed) || face.takeShared(text, typed) || giveBack(face, taken);
}

function giveBack(face: EmbeddedFace, taken: readonly number[]): false {
  for (const code of taken) face.release(code);
  return false;
}

/** In thousandths of an em; `standardFont` measures what no face draws. */
export function runWidth({ face, text }: MarkupFaceRun, standardFont: FontSpec): number {
  if (!face) return standardTextWidth(standardText(text), { ...standardFont, size: 1000 });
  const letters = drawnLetters(text);
  let width = 0;
  for (const [index, letter] of letters.entries()) {
    if (index > 0) width += kerningPair(face.kerningFace, letters[index - 1], letter);
    width += face.advance(letter); // marks take no room
  }
  return width;
}
