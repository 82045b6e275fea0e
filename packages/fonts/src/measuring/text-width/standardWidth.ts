import { arabicAdvance } from "../../arabic/shaping/advances";
import { hasArabic } from "../../arabic/shaping/joining";
import { shapeArabic } from "../../arabic/shaping/shapeArabic";
import { FURTHER_CHARACTERS } from "../metrics/widths.generated";
import { metricsFamily, table } from "./families";
import { type FontSpec, fontWeight } from "./fontSpec";
import { kerningOf, SOFT_HYPHEN } from "./kerning";

const COURIER_EM = 0.6;
const BOLD_GUESS = 1.1;
/** How much wider a family without metrics may run than Helvetica. */
const UNKNOWN_FAMILY_MARGIN = 1.18;

const FIRST_FURTHER = 191;
const furtherIndices = new Map(
  FURTHER_CHARACTERS.flatMap((alike, index) => Array.from(alike, (char) => [char, FIRST_FURTHER + index])),
);

/** Where a width table holds the code point, or -1. Accented letters without an entry are as wide as plain ones. */
function tableIndex(codePoint: number): number {
  if (codePoint >= 32 && codePoint <= 126) return codePoint - 32;
  if (codePoint >= 160 && codePoint <= 255) return codePoint - 65;
  const char = String.fromCodePoint(codePoint);
  const index = furtherIndices.get(char);
  if (index !== undefined) return index;
  const plain = char.normalize("NFD").codePointAt(0) as number;
  return plain === codePoint ? -1 : tableIndex(plain);
}

/** A guess in em; the first group that holds the character decides. */
const GUESSES: readonly (readonly [characters: RegExp, em: number])[] = [
  [/[ .,:;'|!iIlj]/, 0.3],
  [/[ft()[\]r\-/"]/, 0.38],
  [/[mwMW@%]/, 0.9],
  [/[A-Z]/, 0.7],
  [/[0-9]/, 0.58],
];

function charEm(char: string): number {
  return GUESSES.find(([characters]) => characters.test(char))?.[1] ?? 0.56;
}

/** In em, whatever the font: what has no width of its own, Korean syllables, half and full squares of East Asian text. */
const FIXED_WIDTHS: readonly (readonly [characters: RegExp, em: number])[] = [
  [/[\p{Mn}\p{Cf}]/u, 0],
  [/\p{Script=Hangul}/u, 0.92],
  [/[\uff61-\uff9f]/, 0.5],
  [/[\u2e80-\u9fff\uf900-\ufaff\ufe30-\ufe4f\uff00-\uffef\u{20000}-\u{3ffff}]/u, 1],
];

/** In em; null where it depends on the font. */
function fixedEm(char: string, bold: boolean): number | null {
  const arabic = arabicAdvance(char.codePointAt(0) as number, bold);
  if (arabic !== null) return arabic / 1000;
  return FIXED_WIDTHS.find(([characters]) => characters.test(char))?.[1] ?? null;
}

/** The width in points by the built-in metrics alone: the same wherever it is asked. */
export function standardTextWidth(text: string, font: FontSpec, { kern = true }: { kern?: boolean } = {}): number {
  const family = metricsFamily(font.family);
  const bold = font.bold ?? false;
  const widths = table(family, bold, font.italic ?? false, fontWeight(font));
  let own = 0;
  let fixed = 0;
  for (const char of hasArabic(text) ? shapeArabic(text) : text) {
    if (char === SOFT_HYPHEN) continue;
    const index = tableIndex(char.codePointAt(0) as number);
    const em = index < 0 ? fixedEm(char, bold) : null;
    if (em !== null) fixed += em;
    else if (!widths) own += COURIER_EM;
    else if (index >= 0) own += widths[index] / 1000;
    else own += charEm(char) * (bold ? BOLD_GUESS : 1) * UNKNOWN_FAMILY_MARGIN;
  }
  if (kern) for (const adjustment of kerningOf(text, font)) own += adjustment / 1000;
  return (own * (family === "other" ? UNKNOWN_FAMILY_MARGIN : 1) + fixed) * font.size;
}
