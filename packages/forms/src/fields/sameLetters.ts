const RIGHT_TO_LEFT = /[\u0590-\u08ff]/;

/** Whether two texts have the same letters, however they are broken into lines. */
export function haveSameLetters(one: string, other: string): boolean {
  return lettersOf(one) === lettersOf(other);
}

/** Whether the other text is a part of this one. */
export function hasLettersOf(text: string, part: string): boolean {
  return lettersOf(text).includes(lettersOf(part));
}

/** Pictures have words that run to the left in the order in which they are drawn. */
function lettersOf(text: string): string {
  const letters = text.normalize("NFKC").replace(/[\s\p{Cc}\p{Cf}]/gu, "");
  return RIGHT_TO_LEFT.test(letters) ? [...letters].sort().join("") : letters;
}
