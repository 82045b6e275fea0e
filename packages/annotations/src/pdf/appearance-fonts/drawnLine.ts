import {
  type BidiClass,
  bidiClassOf,
  bidiLevels,
  hasRtlText,
  mirrorChar,
  textDirection,
  visualOrder,
} from "@quorvel/core/bidi/text-order";
import {
  baseOfJoinedCode,
  isShapingPrivateCode,
  joinedCodeOf,
  PRIVATE_PLANE_OFFSET,
  shapeArabic,
} from "@quorvel/fonts/arabic/shaping";
import { composeHebrew } from "./hebrewForms";

const PRIVATE_USE = /[\ue000-\uf8ff\u{f0000}-\u{fffff}]/u;
/** A noncharacter, which no font draws. */
const NO_CHARACTER = 0xffff;

/** A line as it is drawn from left to right: Arabic letters joined, brackets mirrored, each mark after its letter. */
export function drawnLine(text: string): string {
  const typed = PRIVATE_USE.test(text) ? keepTypedPrivateCodes(text) : text;
  if (!hasRtlText(text)) return typed;
  const codePoints = Array.from(composeHebrew(shapeArabic(typed)), codePointOf);
  const classes = codePoints.map(drawnClassOf);
  const levels = bidiLevels(classes, textDirection(text) === "rtl" ? 1 : 0, { codePoints });

  const drawn: number[] = [];
  let marks: number[] = [];
  for (const index of visualOrder(levels)) {
    const isRightToLeft = levels[index] % 2 === 1;
    if (isRightToLeft && classes[index] === "NSM") {
      marks.unshift(codePoints[index]);
      continue;
    }
    drawn.push(isRightToLeft ? mirrorChar(codePoints[index]) : codePoints[index], ...marks);
    marks = [];
  }
  return [...drawn, ...marks].map((code) => String.fromCodePoint(code)).join("");
}

function codePointOf(char: string): number {
  return char.codePointAt(0) as number;
}

/** Moves private characters that the user typed out of the way of those that shaping makes. */
function keepTypedPrivateCodes(text: string): string {
  return Array.from(text, (char) => {
    const code = codePointOf(char);
    if (joinedCodeOf(code) !== null) return String.fromCodePoint(NO_CHARACTER);
    return isShapingPrivateCode(code) ? String.fromCodePoint(code + PRIVATE_PLANE_OFFSET) : char;
  }).join("");
}

function drawnClassOf(code: number): BidiClass {
  if (code === NO_CHARACTER || joinedCodeOf(code) !== null) return "L";
  return bidiClassOf(baseOfJoinedCode(code) ?? code);
}
