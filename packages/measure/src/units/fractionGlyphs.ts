const FRACTION_GLYPHS: Readonly<Record<string, string>> = {
  "1/2": "½",
  "1/4": "¼",
  "3/4": "¾",
  "1/8": "⅛",
  "3/8": "⅜",
  "5/8": "⅝",
  "7/8": "⅞",
};
const PLAIN_FRACTIONS = new Map(Object.entries(FRACTION_GLYPHS).map(([plain, glyph]) => [glyph, plain]));

const SUPERSCRIPT = "⁰¹²³⁴⁵⁶⁷⁸⁹";
const SUBSCRIPT = "₀₁₂₃₄₅₆₇₈₉";
const FRACTION_SLASH = "\u2044";

export function fractionGlyph(numerator: string, denominator: string): string {
  const glyph = FRACTION_GLYPHS[`${numerator}/${denominator}`];
  return glyph ?? raised(numerator, SUPERSCRIPT) + FRACTION_SLASH + raised(denominator, SUBSCRIPT);
}

function raised(digits: string, alphabet: string): string {
  return digits.replace(/\d/g, (digit) => alphabet[Number(digit)]);
}

// A digit before the fraction belongs to it. The look-behind keeps long runs of raised digits from being tried anew at each one.
const fractionPattern = (glyphs: string) =>
  new RegExp(`(\\d?)(?:([${glyphs}])|(?<![${SUPERSCRIPT}])([${SUPERSCRIPT}]+)${FRACTION_SLASH}([${SUBSCRIPT}]+))`, "g");
const ANY_FRACTION = fractionPattern("½¼¾⅛⅜⅝⅞");
const FRACTION_BEYOND_LATIN1 = fractionPattern("⅛⅜⅝⅞");

/** Spells out fraction glyphs ("3½" becomes "3 1/2"); `latin1Only` leaves those that Latin-1 has. */
export function plainFractions(text: string, latin1Only = false): string {
  return text.replace(
    latin1Only ? FRACTION_BEYOND_LATIN1 : ANY_FRACTION,
    (_match, digit: string, glyph: string | undefined, numerator = "", denominator = "") => {
      const fraction = glyph
        ? PLAIN_FRACTIONS.get(glyph)
        : `${lowered(numerator, SUPERSCRIPT)}/${lowered(denominator, SUBSCRIPT)}`;
      return digit ? `${digit} ${fraction}` : `${fraction}`;
    },
  );
}

function lowered(digits: string, alphabet: string): string {
  return Array.from(digits, (digit) => alphabet.indexOf(digit)).join("");
}
