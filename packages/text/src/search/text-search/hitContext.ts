/*
 * Cuts a snippet round a match, moving both limits inwards to blanks before the three parts are
 * tidied for display.
 */
import { withoutPresentationForms } from "../../page-text/presentationForms";
import type { SearchHit } from "../searchHit";

const BLANK = /\s/;

/** The words around a hit; a word that the limits would cut is left out. */
export function hitContext(text: string, start: number, end: number, before = 30, after = 60): SearchHit["context"] {
  let from = Math.max(0, start - before);
  // For "grey tiles" with `start` 5 and `before` 3, `from` is 2, inside "grey"; it moves on to the
  // blank at 4, and nothing is shown before the match.
  if (isInsideWord(text, from)) while (from < start && !BLANK.test(text[from])) from++;
  let to = Math.min(text.length, end + after);
  if (isInsideWord(text, to)) while (to > end && !BLANK.test(text[to - 1])) to--;
  return {
    before: asSnippet(text.slice(from, start)).trimStart(),
    match: asSnippet(text.slice(start, end)),
    after: asSnippet(text.slice(end, to)).trimEnd(),
  };
}

function isInsideWord(text: string, index: number): boolean {
  return index > 0 && index < text.length && !BLANK.test(text[index - 1]) && !BLANK.test(text[index]);
}

function asSnippet(text: string): string {
  return withoutPresentationForms(text).replace(/\s+/g, " ");
}
