import { characterEnd } from "../../page-text/text-selection/charactersOnPage";
import type { CompiledSearch } from "./compileSearch";
import { type SearchableText, searchableText } from "./searchableText";

/** A stretch of a page's text. */
export interface TextMatch {
  readonly start: number;
  /** Exclusive, as everywhere. */
  readonly end: number;
}

/** A letter or digit right behind another, which may have marks of its own. */
const INSIDE_WORD = /(?<=[\p{L}\p{N}]\p{M}{0,30})[\p{L}\p{N}]/uy;

/** The accents and vowel marks of the letter before. */
const MARKS = /\p{M}{0,30}/uy;

/** What a search matches in a text, in text order. The searchable form of the text may be known already. */
export function findMatches(
  text: string,
  { regex, options }: CompiledSearch,
  searchable: SearchableText = searchableText(text, options),
): TextMatch[] {
  if (!regex) return [];
  const pattern = new RegExp(regex);
  const matches: TextMatch[] = [];
  for (let match = pattern.exec(searchable.text); match; match = pattern.exec(searchable.text)) {
    const found = match[0] === "" ? null : matchInText(text, searchable, match.index, match.index + match[0].length);
    if (found && (!options.wholeWord || isWholeWord(text, found))) {
      matches.push(found);
    } else {
      // A Unicode pattern that starts in the middle of a surrogate pair steps back to the pair, and would never get on.
      pattern.lastIndex = characterEnd(searchable.text, match.index);
    }
  }
  return matches;
}

function matchInText(text: string, { map }: SearchableText, from: number, to: number): TextMatch {
  MARKS.lastIndex = characterEnd(text, map[to - 1]);
  MARKS.test(text);
  return { start: map[from], end: MARKS.lastIndex };
}

function isWholeWord(text: string, { start, end }: TextMatch): boolean {
  return isWordEdge(text, start) && isWordEdge(text, end);
}

function isWordEdge(text: string, index: number): boolean {
  INSIDE_WORD.lastIndex = index;
  return !INSIDE_WORD.test(text);
}
