import type { EmbeddedFace, GlyphPart } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { type MarkMoves, markMoves } from "@quorvel/fonts/embedding/markPlacement";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import { kerningOf, kerningPair } from "@quorvel/fonts/measuring/text-width/kerning";
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width/standardWidth";
import { drawnLetters, isSharedGlyph, standardCode, standardText } from "./drawnLetters";
import type { MarkupFaceRun } from "./faceRuns";
import { operator, pdfNumber } from "./operators";

/** The inside of a PDF string in round brackets. */
function escaped(text: string): string {
  return text.replace(/[\\()]/g, "\\$&").replace(/[\u0100-\uffff]/g, standardCode);
}

/** One code of a shown string; the measures are thousandths of an em. */
interface ShownGlyph {
  /** The hex digits of a face's glyph, the character of a standard font. */
  readonly code: string;
  /** What it draws; empty for a glyph that is only there to be copied. */
  readonly drawn: string;
  /** How far the pen goes back after it, as in a TJ array. */
  readonly back: number;
  /** Its height above the baseline. */
  readonly rise: number;
}

/** What shows a letter and its marks. */
type ShownLetter = readonly ShownGlyph[];

function faceLetters(face: EmbeddedFace, { text, typed }: MarkupFaceRun, wordSpacing: number): ShownLetter[] {
  const letters = drawnLetters(text);
  return letters.map((letter, index) => {
    const typedLetter = typed?.[index] ?? letter;
    if (letter.length > 1 || typedLetter.length > 1) return markedLetter(face, letter, typedLetter);
    const kerning = index + 1 < letters.length ? kerningPair(face.kerningFace, letter, letters[index + 1]) : 0;
    const back = -kerning - (letter === " " ? wordSpacing : 0);
    return [{ code: face.encode(letter), drawn: letter, back, rise: 0 }];
  });
}

/** Readers copy marks that stand apart somewhere beside their letter: where the face allows that, one glyph draws both. */
function markedLetter(face: EmbeddedFace, letter: string, typed: string): ShownLetter {
  const chars = [...letter];
  const marks = markMoves(face, chars);
  const shown = chars.map((char, index) => marks?.draw.get(index) ?? char);
  const codes = isSharedGlyph(letter, typed) && face.encodeShared(letter, typed, placedParts(face, shown, marks));
  if (codes) return codes.map((code, index) => ({ code, drawn: index === 0 ? letter : "", back: 0, rise: 0 }));
  return shown.map((char, index) => ({
    code: face.encode(char),
    drawn: char,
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
function standardLetters(text: string, font: FontSpec): ShownLetter[] {
  const shown = standardText(text);
  const kerning = kerningOf(shown, font);
  return Array.from(shown, (char, index) => [{ code: char, drawn: char, back: -kerning[index], rise: 0 }]);
}

function shownLetters(run: MarkupFaceRun, standardFont: FontSpec, wordSpacing: number): ShownLetter[] {
  return run.face ? faceLetters(run.face, run, wordSpacing) : standardLetters(run.text, standardFont);
}

function shownString({ face }: MarkupFaceRun, codes: string): string {
  return face ? `<${codes}>` : `(${escaped(codes)})`;
}

/** A glyph that is placed by itself, in thousandths of an em from where its text begins on the left. */
interface MarkupGlyph {
  readonly run: MarkupFaceRun;
  /** The string that shows it. */
  readonly shown: string;
  readonly x: number;
  readonly y: number;
  /** Whether it is only there to be copied. */
  readonly isSilent: boolean;
}

/** How much further left each silent glyph stands: readers order glyphs by their places, and drop those that share one. */
const SILENT_STEP = 10;

/** The glyphs of text that runs from right to left, in the order in which it was typed. */
export function typedGlyphs(
  runs: readonly MarkupFaceRun[],
  standardFont: FontSpec,
  wordSpacing: number,
): MarkupGlyph[] {
  const emFont = { ...standardFont, size: 1000 };
  let pen = 0;
  const letters = runs.flatMap((run) =>
    shownLetters(run, standardFont, wordSpacing).map((letter) => {
      const start = pen;
      return letter.map(({ code, drawn, back, rise }, index) => {
        const isSilent = drawn === "";
        const x = isSilent ? start - index * SILENT_STEP : pen;
        if (!isSilent) pen += (run.face?.advance(drawn) ?? standardTextWidth(drawn, emFont)) - back;
        return { run, shown: shownString(run, code), x, y: rise, isSilent };
      });
    }),
  );
  return letters.reverse().flat();
}

/**
 * The operators that show a run, in the font and at the place that are set. `wordSpacing` is what each blank is widened
 * by in thousandths of an em, `size` the font's, in which marks are raised.
 */
export function showTextOperators(run: MarkupFaceRun, standardFont: FontSpec, wordSpacing = 0, size = 0): string {
  const glyphs = shownLetters(run, standardFont, wordSpacing).flat();
  const operators: string[] = [];
  let elements: string[] = [];
  let pending = "";

  const endString = () => {
    if (pending !== "") elements.push(shownString(run, pending));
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
  return operators.length > 0 ? operators.join("\n") : operator("Tj", shownString(run, ""));
}
