/** Which parts of a text are words whose spelling can be judged. */

export interface SpellWord {
  readonly word: string;
  readonly start: number;
  /** Behind its last character. */
  readonly end: number;
}

const WORD = /\p{L}(?:[\p{L}\p{M}'’]*[\p{L}\p{M}])?/gu;
const ENDS_IN_DIGIT = /\p{Nd}$/u;
const STARTS_WITH_DIGIT = /^\p{Nd}/u;

const MOST_WORDS = 400;

const SHORTEST = 2;
const LONGEST = 48;
/** Up to this length, capitals alone are an abbreviation. */
const LONGEST_ABBREVIATION = 6;

/** The words of a text, without those that touch a digit: "A4" and "2nd" are names and numbers. */
export function findSpellWords(text: string, max = MOST_WORDS): SpellWord[] {
  const words: SpellWord[] = [];
  for (const { 0: word, index: start } of text.matchAll(WORD)) {
    if (words.length >= max) break;
    const end = start + word.length;
    // A digit outside the basic plane takes two places.
    if (ENDS_IN_DIGIT.test(text.slice(Math.max(0, start - 2), start))) continue;
    if (STARTS_WITH_DIGIT.test(text.slice(end, end + 2))) continue;
    words.push({ word, start, end });
  }
  return words;
}

export function isSpellCheckable(word: string): boolean {
  if (word.length < SHORTEST || word.length > LONGEST) return false;
  return word.length > LONGEST_ABBREVIATION || word !== word.toUpperCase();
}

/** The words that can be checked, each once, as they first appear. */
export function distinctSpellWords(texts: readonly string[]): string[] {
  const words = texts.flatMap((text) => findSpellWords(text).map(({ word }) => word));
  return [...new Set(words)].filter(isSpellCheckable);
}

const OWN_WORD = /^[\p{L}\p{M}]+(?:['-][\p{L}\p{M}]+)*$/u;

/** A word as the user's own dictionary holds it; null for what is no word. */
export function ownWord(typed: string): string | null {
  const word = typed.normalize("NFC").replaceAll("’", "'").trim();
  return word.length <= LONGEST && OWN_WORD.test(word) ? word : null;
}
