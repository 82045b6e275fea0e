import { bidiClassOf } from "./bidiClass";

/** 1 for letters and digits that run left to right, -1 for right to left (Arabic digits too), 0 for all else. */
function strongDirectionOf(codePoint: number): 1 | -1 | 0 {
  const name = bidiClassOf(codePoint);
  if (name === "L" || name === "EN") return 1;
  return name === "R" || name === "AL" || name === "AN" ? -1 : 0;
}

/** The direction of most of the text's letters and digits; null when it has none. */
export function textDirection(text: string): "ltr" | "rtl" | null {
  let leftToRight = 0;
  let rightToLeft = 0;
  for (const char of text) {
    const direction = strongDirectionOf(char.codePointAt(0)!);
    if (direction > 0) leftToRight++;
    if (direction < 0) rightToLeft++;
  }
  if (leftToRight + rightToLeft === 0) return null;
  return leftToRight >= rightToLeft ? "ltr" : "rtl";
}

/** Right to left when most letters and digits are. */
export function baseDirectionOf(text: string): "ltr" | "rtl" {
  return textDirection(text) ?? "ltr";
}

/** Hebrew to Arabic Extended-A, their presentation forms, direction controls, and the surrogates of further scripts. */
const RIGHT_TO_LEFT_UNITS =
  /[\u0590-\u08ff\u200f\u202a-\u202e\u2066-\u2069\ufb1d-\ufdff\ufe70-\ufeff\ud802\ud803\ud83a\ud83b]/;

/** A quick test by 16-bit units: text that fails it needs no bidirectional ordering. */
export function hasRtlText(text: string): boolean {
  return RIGHT_TO_LEFT_UNITS.test(text);
}
