import { strongDirectionOf, textDirection } from "@quorvel/core/bidi/text-order/textDirection";

/** Right to left when most letters and digits are. */
export function baseDirectionOf(text: string): "ltr" | "rtl" {
  return textDirection(text) ?? "ltr";
}

/** A word's own direction; a number has none of its own, and other words none at all. */
type WordKind = "left" | "right" | "number" | "other";

function wordKind(word: string): WordKind {
  const chars = [...word];
  const directions = chars.map((char) => strongDirectionOf(char.codePointAt(0)!));
  if (directions.includes(-1)) return "right";
  if (chars.some((char, index) => directions[index] === 1 && !isDigit(char))) return "left";
  return chars.some(isDigit) ? "number" : "other";
}

function isDigit(char: string): boolean {
  return /\p{Nd}/u.test(char);
}

/** The bidirectional level of each word between the line's blanks. */
export function wordLevels(line: string): number[] {
  const kinds = line.split(" ").filter(Boolean).map(wordKind);
  const baseLevel = baseDirectionOf(line) === "rtl" ? 1 : 0;
  const baseSide = baseLevel === 1 ? "right" : "left";

  // Numbers belong to the letters before them, as single digits do in the character algorithm.
  let before: "left" | "right" = baseSide;
  const sides = kinds.map((kind) => {
    if (kind === "left" || kind === "right") before = kind;
    return before;
  });

  let after: "left" | "right" = baseSide;
  const levels: number[] = kinds.map(() => baseLevel);
  for (let index = kinds.length - 1; index >= 0; index--) {
    const kind = kinds[index];
    if (kind !== "other") after = sides[index];
    if (kind === "number") levels[index] = baseLevel === 1 || after === "right" ? 2 : 0;
    else if (sides[index] === after) levels[index] = after === "right" ? 1 : 2 * baseLevel;
  }
  return levels;
}
