const NUMERALS: readonly (readonly [worth: number, numeral: string])[] = [
  [1000, "M"],
  [900, "CM"],
  [500, "D"],
  [400, "CD"],
  [100, "C"],
  [90, "XC"],
  [50, "L"],
  [40, "XL"],
  [10, "X"],
  [9, "IX"],
  [5, "V"],
  [4, "IV"],
  [1, "I"],
];

/** A whole number from 1 on in capitals. From 4000 on it grows by an M for each thousand. */
export function romanNumber(number: number): string {
  let rest = number;
  let text = "";
  for (const [worth, numeral] of NUMERALS) {
    text += numeral.repeat(Math.floor(rest / worth));
    rest %= worth;
  }
  return text;
}
