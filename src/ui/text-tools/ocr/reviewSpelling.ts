import { ocrStore } from "@app/commands/ocr/ocrStore";
import type { OcrReviewItem } from "@app/commands/ocr/reviewList";
import { checkSpelling, onSpellingChange, spellSuggestions } from "@app/spell/checker/checker";
import { findSpellWords, isSpellCheckable } from "@app/spell/checker/spellWords";
import { useStore } from "@app/state/useStore";
import { useEffect, useState } from "react";
import { OCR_REVIEW_LIMIT } from "./savedText";

/** Words are looked at after the first few only if those can't be judged. */
const WORDS_OF_ITEM = 8;

/** By their ids: the words that the dictionary doesn't know, with what the item would be instead, where it has an idea. */
export type ReviewSpelling = ReadonlyMap<number, string | null>;

const NOTHING_WRONG: ReviewSpelling = new Map();
/** By word; null where the dictionary has no better one. */
const suggested = new Map<string, string | null>();
onSpellingChange(() => suggested.clear());

/** Follows the list and what is typed into it. */
export function useReviewSpelling(): ReviewSpelling {
  const listed = useStore(ocrStore, (state) => state.listed);
  const edits = useStore(ocrStore, (state) => state.edits);
  const [spelling, setSpelling] = useState(NOTHING_WRONG);
  useEffect(() => {
    let isCurrent = true;
    const show = (found: ReviewSpelling) => {
      if (isCurrent) setSpelling(found);
      return isCurrent;
    };
    judge(listed ?? [], edits, show).catch(() => show(NOTHING_WRONG)); // there may be no dictionary
    return () => {
      isCurrent = false;
    };
  }, [listed, edits]);
  return spelling;
}

async function judge(
  items: readonly OcrReviewItem[],
  edits: ReadonlyMap<number, string>,
  show: (found: ReviewSpelling) => boolean,
): Promise<void> {
  const words = items.slice(0, OCR_REVIEW_LIMIT).flatMap(({ id, text }) => {
    const now = edits.get(id) ?? text;
    const first = findSpellWords(now, WORDS_OF_ITEM).find(({ word }) => isSpellCheckable(word));
    return first ? [{ id, now, word: first.word }] : [];
  });
  const misspelt = await checkSpelling(words.map(({ word }) => word));
  const suspects = words.filter(({ word }) => misspelt.has(word));
  const withSuggestions = () =>
    new Map(
      suspects.map(({ id, now, word }) => {
        const better = suggested.get(word);
        return [id, better ? now.replace(word, () => better) : null];
      }),
    );
  if (!show(withSuggestions())) return;
  for (const { word } of suspects) {
    if (suggested.has(word)) continue;
    const [better] = await spellSuggestions(word);
    suggested.set(word, suggestionFor(word, better));
    if (!show(withSuggestions())) return;
  }
}

/** In the case of the word; null when it is no other word. */
export function suggestionFor(word: string, better: string | undefined): string | null {
  if (!better || better.toLowerCase() === word.toLowerCase()) return null;
  if (word.length > 1 && word === word.toUpperCase()) return better.toUpperCase();
  const [first = ""] = word;
  return first === first.toLowerCase() ? better : better.slice(0, 1).toUpperCase() + better.slice(1);
}
