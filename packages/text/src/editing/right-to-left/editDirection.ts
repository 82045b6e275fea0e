import { bidiClassOf } from "@quorvel/core/bidi/text-order/bidiClass";
import type { TextBlock } from "../text-blocks/textBlock";

export type Direction = "ltr" | "rtl";

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/;
/** In UTF-16 units. */
const MAX_SCANNED = 2000;

/** The scripts that run right to left, with their presentation forms. */
export function hasRightToLeftChars(text: string): boolean {
  return RIGHT_TO_LEFT.test(text);
}

function strongDirections(text: string): Direction[] {
  return Array.from(text.slice(0, MAX_SCANNED)).flatMap((character): Direction[] => {
    const name = bidiClassOf(character.codePointAt(0)!);
    if (name === "L") return ["ltr"];
    return name === "R" || name === "AL" ? ["rtl"] : [];
  });
}

/** The direction of the first letter; null for a text without any. */
export function firstStrongDirection(text: string): Direction | null {
  return strongDirections(text)[0] ?? null;
}

/** The direction of most letters. The other text decides where there are none. */
export function editTextDirection(text: string, fallback = ""): Direction {
  const directions = strongDirections(text);
  if (directions.length === 0) return firstStrongDirection(fallback) ?? "ltr";
  const rightToLeft = directions.filter((direction) => direction === "rtl").length;
  return rightToLeft > directions.length / 2 ? "rtl" : "ltr";
}

export function blockDirection({ text }: Pick<TextBlock, "text">): Direction {
  return hasRightToLeftChars(text) ? editTextDirection(text) : "ltr";
}

/** A paragraph keeps its direction when its text changes. */
export function editDirection(oldText: string, newText: string): Direction {
  if (hasRightToLeftChars(oldText)) return editTextDirection(oldText, newText);
  return hasRightToLeftChars(newText) ? editTextDirection(newText) : "ltr";
}
