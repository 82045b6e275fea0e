/** What the browser keeps of a person's spelling: the language, and words that no dictionary has. */
import { keptText } from "@app/model/keptSetting";
import { parseJson } from "@quorvel/core/parseJson";
import { ownWord } from "./spellWords";

export type SpellLanguage = "en-GB" | "en-US";

const MOST_WORDS = 2000;
const LONGEST_LIST = 104_000;

/** Where American spelling is taught: the United States, their territories, and the Philippines. */
const AMERICAN = /^en-(?:us|ph|pr|um|vi|as|gu|mp)\b/i;

/** Holds where the browser keeps nothing. */
let chosen: SpellLanguage | null = null;
const keptLanguage = keptText("quorvel.spell.lang", (text) => text);
const keptWords = keptText("quorvel.spell.words", readWords, JSON.stringify);

export function spellLanguage(): SpellLanguage {
  const stored = keptLanguage.get();
  if (stored === "en-GB" || stored === "en-US") return stored;
  return chosen ?? (AMERICAN.test(globalThis.navigator?.language ?? "") ? "en-US" : "en-GB");
}

export function storeLanguage(language: SpellLanguage): void {
  chosen = language;
  keptLanguage.set(language);
}

export const ownWords = keptWords.get;

function readWords(stored: string | null): readonly string[] {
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
  keptWords.set([...others, word].slice(-MOST_WORDS));
}
