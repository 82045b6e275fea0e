import type { EmbeddedFace, GlyphPart } from "@quorvel/fonts/embedding/faces";
import { type MarkMoves, markMoves } from "@quorvel/fonts/embedding/markPlacement";
import { type FontSpec, kerningOf, kerningPair } from "@quorvel/fonts/measuring/text-width";
import { plainFractions } from "@quorvel/measure/units";
import type { FaceRun } from "./faceRuns";
import { isSharedGlyph, lettersOf } from "./letters";
import { operator, pdfNumber } from "./operators";

/** The text in the characters that a standard font has. */
export function latin1Text(text: string): string {
  return plainFractions(text, true)
    .replace(/\p{Cc}/gu, " ")
    .replace(/[\u{100}-\u{10ffff}]/gu, "?");
}

/** The inside of a PDF string in round brackets. */
export function literalString(text: string): string {
  return escaped(latin1Text(text));
}

function escaped(text: string): string {
  return text.replace(/[\\()]/g, "\\$&");
}

/** One code of a shown string; the measures are thousandths of an em. */
interface ShownGlyph {
  /** The hex digits of a face's glyph, the character of a standard font. */
  readonly code: string;
  /** How far the pen goes back after it, as in a TJ array. */
  readonly back: number;
  /** Its height above the baseline. */
  readonly rise: number;
}

function faceGlyphs(face: EmbeddedFace, { text, typed }: FaceRun, wordSpacing: number): ShownGlyph[] {
  const letters = lettersOf(text);
  const glyphs: ShownGlyph[] = [];
  for (const [index, letter] of letters.entries()) {
    const kerning = index + 1 < letters.length ? kerningPair(face.kerningFace, letter, letters[index + 1]) : 0;
    const back = -kerning - (letter === " " ? wordSpacing : 0);
    const typedLetter = typed?.[index] ?? letter;
    if (letter.length === 1 && typedLetter.length === 1) glyphs.push({ code: face.encode(letter), back, rise: 0 });
    else glyphs.push(...letterGlyphs(face, letter, typedLetter));
  }
  return glyphs;
}

/**
 * What was typed as several characters for one letter, such as its marks, is shown as one glyph where the face allows
 * that: readers copy marks that stand apart somewhere beside their letter.
 */
function letterGlyphs(face: EmbeddedFace, letter: string, typed: string): ShownGlyph[] {
  const chars = [...letter];
  const marks = markMoves(face, chars);
  const shown = chars.map((char, index) => marks?.draw.get(index) ?? char);
  const code = isSharedGlyph(letter, typed) && face.encodeShared(letter, typed, placedParts(face, shown, marks));
  if (code) return [{ code, back: 0, rise: 0 }];
  return shown.map((char, index) => ({
    code: face.encode(char),
    back: marks?.moves[index] ?? 0,
    rise: marks?.rises[index] ?? 0,
  }));
}

/** Where the characters of a letter stand, from the letter itself. */
function placedParts(face: EmbeddedFace, shown: readonly string[], marks: MarkMoves | null): GlyphPart[] {
  let pen = 0;
  return shown.flatMap((char, index) => {
    const x = pen;
    pen -= marks?.moves[index] ?? 0;
    if (char === "") return [];
    pen += face.advance(char);
    return [{ char, x, y: marks?.rises[index] ?? 0 }];
  });
}

/** The operator Tw widens the blanks of a standard font. */
function standardGlyphs(text: string, font: FontSpec): ShownGlyph[] {
  const shown = latin1Text(text);
  const kerning = kerningOf(shown, font);
  return Array.from(shown, (char, index) => ({ code: char, back: -kerning[index], rise: 0 }));
}

/**
 * The operators that show a run, in the font and at the place that are set. `wordSpacing` is what each blank is widened
 * by in thousandths of an em, `size` the font's, in which marks are raised.
 */
export function showTextOperators(run: FaceRun, standardFont: FontSpec, wordSpacing = 0, size = 0): string {
  const { face, text } = run;
  const glyphs = face ? faceGlyphs(face, run, wordSpacing) : standardGlyphs(text, standardFont);
  const stringOf = (codes: string) => (face ? `<${codes}>` : `(${escaped(codes)})`);
  const operators: string[] = [];
  let elements: string[] = [];
  let pending = "";

  const endString = () => {
    if (pending !== "") elements.push(stringOf(pending));
    pending = "";
  };
  const flush = () => {
    endString();
    if (elements.length === 1 && /^[<(]/.test(elements[0])) operators.push(operator("Tj", elements[0]));
    else if (elements.length > 0) operators.push(operator("TJ", `[${elements.join(" ")}]`));
    elements = [];
  };

  for (const glyph of glyphs) {
    const rise = (glyph.rise * size) / 1000;
    if (rise !== 0) {
      flush();
      operators.push(operator("Ts", rise));
    }
    pending += glyph.code;
    if (glyph.back !== 0) {
      endString();
      elements.push(pdfNumber(glyph.back));
    }
    if (rise !== 0) {
      flush();
      operators.push(operator("Ts", 0));
    }
  }
  flush();
  return operators.length > 0 ? operators.join("\n") : operator("Tj", stringOf(""));
}
