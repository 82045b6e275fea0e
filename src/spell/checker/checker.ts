/** Checks spelling for the whole page. The dictionary is fetched when the first word is checked. */
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { Emitter } from "@quorvel/core/events/emitter";
import { Dictionary } from "./dictionary";
import { isSpellCheckable, ownWord } from "./spellWords";
import { type SpellLanguage, spellLanguage, storeLanguage, storeOwnWord } from "./stored";

const events = new Emitter<{ change: undefined }>({
  onListenerError: (error) => console.error("A listener of the spelling failed:", error),
});
/** By drawing: what is no word in one may be a slip in another. */
const ignoredWords = new Map<string, Set<string>>();
let dictionary: Dictionary | null = null;

onFrontChange(() => events.emit("change"));

/** Tells when other words are right than before. Returns the function that removes the listener. */
export function onSpellingChange(listener: () => void): () => void {
  return events.on("change", listener);
}

export function setSpellLanguage(language: SpellLanguage): void {
  storeLanguage(language);
  dictionary?.end("another dictionary was chosen");
  dictionary = null;
  events.emit("change");
}

/** Gives the misspelt ones. Fails when there is no dictionary. */
export async function checkSpelling(words: readonly string[]): Promise<ReadonlySet<string>> {
  const current = await loadedDictionary();
  const { known } = current;
  const ignored = ignoredInFront();
  const judged = [...new Set(words)].filter((word) => isSpellCheckable(word) && !ignored?.has(word));
  const asked = judged.filter((word) => !known.has(word));
  if (asked.length > 0) {
    const misses = new Set((await current.ask<"check">({ op: "check", words: asked })).misses);
    // A word that was added meanwhile stays right.
    for (const word of asked) if (!known.get(word)) known.set(word, !misses.has(word));
  }
  return new Set(judged.filter((word) => known.get(word) === false));
}

/** At most 5, best first. */
export async function spellSuggestions(word: string): Promise<readonly string[]> {
  const current = await loadedDictionary();
  return (await current.ask<"suggest">({ op: "suggest", word })).suggestions;
}

/** Puts a word into the user's own dictionary. What is no word is left out. */
export function addSpellWord(typed: string): void {
  const word = ownWord(typed);
  if (!word) return;
  storeOwnWord(word);
  if (dictionary) {
    const { known } = dictionary;
    // With the word, its capitalised form is right, too: that has to be asked again.
    for (const other of known.keys()) if (isSameButCase(other, word)) known.delete(other);
    known.set(word, true).set(typed, true);
    // If this fails, the next dictionary still gets the word from the storage.
    dictionary.ask<"add">({ op: "add", word }).catch(() => {});
  }
  events.emit("change");
}

/** Counts a word as right in the drawing in front, until the page is left. */
export function ignoreSpellWord(word: string): void {
  if (!ownWord(word)) return;
  const drawing = idInFront();
  ignoredWords.set(drawing, (ignoredWords.get(drawing) ?? new Set()).add(word));
  events.emit("change");
}

async function loadedDictionary(): Promise<Dictionary> {
  const language = spellLanguage();
  if (dictionary?.language !== language || dictionary.isBroken) {
    dictionary?.end("another dictionary was chosen");
    dictionary = new Dictionary(language);
  }
  const current = dictionary;
  await current.ready;
  return current;
}

const idInFront = () => frontDrawing()?.id ?? "";
const ignoredInFront = () => ignoredWords.get(idInFront());

function isSameButCase(a: string, b: string): boolean {
  return ownWord(a)?.toLowerCase() === b.toLowerCase();
}
