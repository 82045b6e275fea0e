/** What the browser keeps of a person's spelling: the language, and words that no dictionary has. */
import { storedText, storeText } from "@app/state/browserStorage";
import { parseJson } from "@quorvel/core/parseJson";
import { ownWord } from "./spellWords";

export type SpellLanguage = "en-GB" | "en-US";

const LANGUAGE_KEY = "quorvel.spell.lang";
const WORDS_KEY = "quorvel.spell.words";

const MOST_WORDS = 2000;
const LONGEST_LIST = 104_000;

/** Where American spelling is taught: the United States, their territories, and the Philippines. */
const AMERICAN = /^en-(?:us|ph|pr|um|vi|as|gu|mp)\b/i;

/** Holds where the browser keeps nothing. */
let chosen: SpellLanguage | null = null;

export function spellLanguage(): SpellLanguage {
  const stored = storedText(LANGUAGE_KEY);
  if (stored === "en-GB" || stored === "en-US") return stored;
  return chosen ?? (AMERICAN.test(globalThis.navigator?.language ?? "") ? "en-US" : "en-GB");
}

export function storeLanguage(language: SpellLanguage): void {
  chosen = language;
  storeText(LANGUAGE_KEY, language);
}

export function ownWords(): string[] {
  const stored = storedText(WORDS_KEY);
  if (!stored || stored.length > LONGEST_LIST) return [];
  const list = parseJson(stored);
  const words = new Set<string>();
  for (const entry of Array.isArray(list) ? list : []) {
    if (words.size === MOST_WORDS) break;
    const word = typeof entry === "string" ? ownWord(entry) : null;
    if (word) words.add(word);
  }
  return [...words];
}

/** The oldest make room for it. */
export function storeOwnWord(word: string): void {
  const others = ownWords().filter((other) => other !== word);
  storeText(WORDS_KEY, JSON.stringify([...others, word].slice(-MOST_WORDS)));
}
