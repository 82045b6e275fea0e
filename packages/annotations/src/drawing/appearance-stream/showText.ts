import { markMoves } from "@quorvel/fonts/embedding/markPlacement";
import { type FontSpec, kerningOf, kerningPair } from "@quorvel/fonts/measuring/text-width";
import { plainFractions } from "@quorvel/measure/units";
import type { FaceRun } from "./faceRuns";
import { operator, pdfNumber } from "./operators";

/** The text in the characters that a standard font has. */
export function latin1Text(text: string): string {
  return plainFractions(text, true)
    .replace(/\p{Cc}/gu, " ")
    .replace(/[\u{100}-\u{10ffff}]/gu, "?");
}

/** The inside of a PDF string in round brackets. */
export function literalString(text: string): string {
  return latin1Text(text).replace(/[\\()]/g, "\\$&");
}

/** How the characters of a run follow one another; figures are thousandths of an em. */
interface Spacing {
  /** What the pen goes back after each character, as in a TJ array. */
  readonly back: readonly number[];
  readonly rises: readonly number[];
  readonly texts: readonly string[];
}

function faceSpacing(face: NonNullable<FaceRun["face"]>, text: string, wordSpacing: number): Spacing {
  const chars = [...text];
  const marks = markMoves(face, chars);
  return {
    back: chars.map((char, i) => {
      const kerning = i + 1 < chars.length ? kerningPair(face.kerningFace, char, chars[i + 1]) : 0;
      return (marks?.moves[i] ?? 0) - kerning - (char === " " ? wordSpacing : 0);
    }),
    rises: marks?.rises ?? chars.map(() => 0),
    texts: chars.map((char, i) => marks?.draw.get(i) ?? char),
  };
}

/** The operator Tw widens the blanks of a standard font, so that `wordSpacing` has no part in it. */
function standardSpacing(text: string, font: FontSpec): Spacing {
  const chars = latin1Text(text).split("");
  return { back: kerningOf(chars.join(""), font).map((kerning) => -kerning), rises: chars.map(() => 0), texts: chars };
}

/**
 * The operators that show a run, in the font and at the place that are set. `wordSpacing` is what each blank is widened
 * by in thousandths of an em, `size` the font's, in which marks are raised.
 */
export function showTextOperators(run: FaceRun, standardFont: FontSpec, wordSpacing = 0, size = 0): string {
  const { face, text } = run;
  const { back, rises, texts } = face ? faceSpacing(face, text, wordSpacing) : standardSpacing(text, standardFont);
  const stringOf = (part: string) => (face ? `<${face.encode(part)}>` : `(${literalString(part)})`);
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

  texts.forEach((drawn, i) => {
    const rise = (rises[i] * size) / 1000;
    if (rise !== 0) {
      flush();
      operators.push(operator("Ts", rise));
    }
    pending += drawn;
    if (back[i] !== 0) {
      endString();
      elements.push(pdfNumber(back[i]));
    }
    if (rise !== 0) {
      flush();
      operators.push(operator("Ts", 0));
    }
  });
  flush();
  return operators.length > 0 ? operators.join("\n") : operator("Tj", stringOf(""));
}
