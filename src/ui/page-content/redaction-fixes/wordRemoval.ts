import { type CharacterRange, wholeWords } from "@app/commands/content/redaction-check/searchTerms";

/** Takes whole words out of texts, whatever their case. */

/** Where the terms stand, the longest first; those inside another are left out. */
export function termRanges(text: string, terms: readonly string[]): CharacterRange[] {
  const lower = text.toLowerCase();
  const sources = lower.length === text.length ? null : sourcesOfLowerCase(text);
  const ranges: CharacterRange[] = [];
  for (const term of terms.toSorted((a, b) => b.length - a.length)) {
    for (const { start: first, end: behind } of wholeWords(lower, term.toLowerCase())) {
      const found = sources
        ? { start: sources[first].start, end: sources[behind - 1].end }
        : { start: first, end: behind };
      if (ranges.every(({ start, end }) => found.end <= start || found.start >= end)) ranges.push(found);
    }
  }
  return ranges.sort((a, b) => a.start - b.start);
}

/** A few letters are longer in lower case. For each character there, where it comes from. */
function sourcesOfLowerCase(text: string): CharacterRange[] {
  let end = 0;
  return Array.from(text).flatMap((character) => {
    const source = { start: end, end: end + character.length };
    end = source.end;
    return new Array<CharacterRange>(character.toLowerCase().length).fill(source);
  });
}

function withRanges(text: string, terms: readonly string[], replace: (word: string) => string): string {
  let end = 0;
  const parts: string[] = [];
  for (const range of termRanges(text, terms)) {
    parts.push(text.slice(end, range.start), replace(text.slice(range.start, range.end)));
    end = range.end;
  }
  return parts.length === 0 ? text : parts.join("") + text.slice(end);
}

/** The very text when none of the terms is in it. */
export function removeWholeWords(text: string, terms: readonly string[]): string {
  const left = withRanges(text, terms, () => "");
  if (left === text) return text;
  return left
    .replace(/[ \t]{2,}/g, " ")
    .replace(/[ \t]+([,.;:])/g, "$1")
    .trim();
}

/** Everything else keeps its place. */
export function blankWholeWords(text: string, terms: readonly string[]): string {
  return withRanges(text, terms, (word) => " ".repeat(word.length));
}
