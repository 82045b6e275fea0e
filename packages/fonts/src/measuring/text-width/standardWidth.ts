import { arabicAdvance, hasArabic, shapeArabic } from "../../arabic/shaping";
import { metricsFamily, table } from "./families";
import { type FontSpec, fontWeight } from "./fontSpec";
import { kerningOf, SOFT_HYPHEN } from "./kerning";

const COURIER_EM = 0.6;
const BOLD_GUESS = 1.1;
/** How much wider a family without metrics may run than Helvetica. */
const UNKNOWN_FAMILY_MARGIN = 1.18;

/** Where a width table holds the code point, or -1. */
export function tableIndex(codePoint: number): number {
  if (codePoint >= 32 && codePoint <= 126) return codePoint - 32;
  if (codePoint >= 160 && codePoint <= 255) return codePoint - 65;
  return -1;
}

/** A guess in em; the first group that holds the character decides. */
const GUESSES: readonly (readonly [characters: RegExp, em: number])[] = [
  [/[ .,:;'|!iIlj]/, 0.3],
  [/[ft()[\]r\-/"]/, 0.38],
  [/[mwMW@%]/, 0.9],
  [/[A-Z]/, 0.7],
  [/[0-9]/, 0.58],
];

export function charEm(char: string): number {
  return GUESSES.find(([characters]) => characters.test(char))?.[1] ?? 0.56;
}

/** The width in points by the built-in metrics alone: the same wherever it is asked. */
export function standardTextWidth(text: string, font: FontSpec, { kern = true }: { kern?: boolean } = {}): number {
  const family = metricsFamily(font.family);
  const bold = font.bold ?? false;
  const widths = table(family, bold, font.italic ?? false, fontWeight(font));
  if (!widths) return drawnCharacters(text) * COURIER_EM * font.size;

  let latin = 0;
  let arabic = 0;
  for (const char of hasArabic(text) ? shapeArabic(text) : text) {
    if (char === SOFT_HYPHEN) continue;
    const code = char.codePointAt(0) as number;
    const index = tableIndex(code);
    if (index >= 0) {
      latin += widths[index] / 1000;
      continue;
    }
    const advance = arabicAdvance(code, bold);
    if (advance === null) latin += charEm(char) * (bold ? BOLD_GUESS : 1) * UNKNOWN_FAMILY_MARGIN;
    else arabic += advance / 1000;
  }
  if (kern) for (const adjustment of kerningOf(text, font)) latin += adjustment / 1000;
  return (latin * (family === "other" ? UNKNOWN_FAMILY_MARGIN : 1) + arabic) * font.size;
}

function drawnCharacters(text: string): number {
  let count = 0;
  for (const char of text) if (char !== SOFT_HYPHEN) count++;
  return count;
}

/** The width in points from guesses alone. */
export function roughTextWidth(text: string, font: FontSpec): number {
  let em = 0;
  for (const char of text) em += charEm(char);
  return em * font.size * (font.bold ? BOLD_GUESS : 1);
}
