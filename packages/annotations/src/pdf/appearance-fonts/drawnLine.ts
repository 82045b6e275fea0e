import { type BidiClass, bidiClassOf } from "@quorvel/core/bidi/text-order/bidiClass";
import { bidiLevels } from "@quorvel/core/bidi/text-order/levels";
import { mirrorChar } from "@quorvel/core/bidi/text-order/mirror";
import { visualOrder } from "@quorvel/core/bidi/text-order/order";
import { hasRtlText, textDirection } from "@quorvel/core/bidi/text-order/textDirection";
import {
  baseOfJoinedCode,
  isShapingPrivateCode,
  joinedCodeOf,
  PRIVATE_PLANE_OFFSET,
} from "@quorvel/fonts/arabic/shaping/privateCodes";
import { shapeArabic } from "@quorvel/fonts/arabic/shaping/shapeArabic";

/** The characters for a Hebrew letter together with marks, by the two in canonical order. */
const FORMS: ReadonlyMap<string, string> = new Map(
  Array.from({ length: 0xfb4b - 0xfb2a + 1 }, (_, i) => String.fromCodePoint(0xfb2a + i)).map((form) => [
    form.normalize("NFD"),
    form,
  ]),
);
const MARKED_LETTER = /([\u05d0-\u05ea])([\u0591-\u05c7]+)/g;
/** Those that stand inside a letter, over it, and over one end of it. */
const PLACED_MARKS = /[\u05b7-\u05b9\u05bc\u05bf\u05c1\u05c2]/g;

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

/**
 * Hebrew letters with the marks that fonts can't just centre on them, as one character each: the dot that tells shin from
 * sin stands over one end of the letter.
 */
function composeHebrew(text: string): string {
  return text.replace(MARKED_LETTER, (whole, letter: string, marks: string) => {
    const placed = marks.match(PLACED_MARKS) ?? [];
    const choices = [placed, ...placed.map((mark) => [mark])];
    for (const chosen of choices) {
      const form = FORMS.get((letter + chosen.join("")).normalize("NFD"));
      if (form) return form + [...marks].filter((mark) => !chosen.includes(mark)).join("");
    }
    return whole;
  });
}
