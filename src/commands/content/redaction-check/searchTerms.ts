import { CHECK_LIMITS } from "./redactionFindings";

/** How the check looks for the words that were redacted. All texts are compared in lower case. */

const WORD_CHARACTER = /[\p{L}\p{N}]/u;
/** Every file has it somewhere: as the 0 of a script, say. */
const LONE_CHARACTER = /^[^\p{L}\p{N}]*[\da-z][^\p{L}\p{N}]*$/u;

/** A word also begins behind a code, as in "Mr%20Li" and "\nLi". */
const WORD_START = "(?:(?<![\\p{L}\\p{N}])|(?<=%[0-7][\\da-f]|\\\\[nrt]))";
const WORD_END = "(?![\\p{L}\\p{N}])";

const patterns = new Map<string, RegExp>();

function patternOf(term: string): RegExp {
  const known = patterns.get(term);
  if (known) return known;
  const pattern = new RegExp(WORD_START + Array.from(term, spellingsOf).join("") + WORD_END, "gu");
  patterns.set(term, pattern);
  return pattern;
}

/** A character as files write it: by itself, in two parts, or as a code in XML, scripts and addresses. */
function spellingsOf(character: string): string {
  if (character === " ") return "(?:\\s|%20)+";
  if (character === "&") return "&(?:amp;)?";
  if (character < "\x80") return character.replace(/[\\^$.*+?()[\]{}|/]/, "\\$&");
  const code = character.codePointAt(0)!;
  const hex = code.toString(16);
  const inAddress = Array.from(new TextEncoder().encode(character), (byte) => `%${byte.toString(16)}`).join("");
  const spellings = [character, character.normalize("NFD"), `&#${code};`, `&#x0*${hex};`, inAddress];
  return `(?:${spellings.join("|")}|\\\\u${hex.padStart(4, "0")})`;
}

export interface CharacterRange {
  readonly start: number;
  readonly end: number;
}

/** Where a term stands in a text with neither a letter nor a digit beside it. */
export function* wholeWords(text: string, term: string): Generator<CharacterRange> {
  for (const { 0: word, index } of text.matchAll(patternOf(term))) yield { start: index, end: index + word.length };
}

export function occurs(text: string, term: string): boolean {
  return text.search(patternOf(term)) >= 0;
}

export function termsIn(text: string, terms: readonly string[]): string[] {
  const lower = text.toLowerCase();
  return terms.filter((term) => occurs(lower, term));
}

export interface SearchTerms {
  readonly terms: readonly string[];
  /** Those that were filled in as names and the like. They are told also where a page still shows them. */
  readonly filledIn: ReadonlySet<string>;
  /** What keeps the search from being complete. */
  readonly note: string | null;
}

/** The whole text under each area, and its longer words; with what was filled in there. */
export function searchTermsOf(underAreas: readonly string[] | null, filledIn: readonly string[] = []): SearchTerms {
  if (!underAreas) {
    const note = "the redacted text could not be read before the apply, so the file was not searched for it";
    return { terms: [], filledIn: new Set(), note };
  }
  const wholeText = (text: string) => collapsed(text).normalize().toLowerCase().slice(0, CHECK_LIMITS.term);
  const values = filledIn.map(wholeText).filter((value) => LONGER_WORD.test(value));
  const terms = new Set<string>(values);
  const areaTexts = [...underAreas, ...filledIn];
  let note: string | null = null;
  for (const areaText of areaTexts) {
    if (areaText.length >= CHECK_LIMITS.areaText) {
      note = `the text under an area was longer than ${CHECK_LIMITS.areaText} characters, so only its start was searched for`;
    }
    const text = collapsed(areaText).normalize().toLowerCase();
    if (WORD_CHARACTER.test(text) && !LONE_CHARACTER.test(text)) terms.add(text.slice(0, CHECK_LIMITS.term));
    for (const [word] of text.matchAll(new RegExp(LONGER_WORD, "gu"))) terms.add(word.slice(0, CHECK_LIMITS.term));
  }
  for (const [, start, end] of collapsed(areaTexts.join(" ")).toLowerCase().matchAll(BROKEN_WORD)) {
    terms.add((start + end).slice(0, CHECK_LIMITS.term));
  }
  if (terms.size > CHECK_LIMITS.terms) {
    note = `only ${CHECK_LIMITS.terms} of the ${terms.size} redacted words were searched for`;
  }
  return { terms: [...terms].slice(0, CHECK_LIMITS.terms), filledIn: new Set(values), note };
}

/** Shorter ones stand in every file. */
export const LONGER_WORD = /[\p{L}\p{N}]{4,}/u;

/** At the end of a line, with each line under an area of its own at times. */
const BROKEN_WORD = /([\p{L}\p{N}]{2,})[-\u00ad\u2010] ([\p{L}\p{N}]{2,})/gu;

/** Letters that a font draws as one, and the forms that Arabic letters take, as people type them. */
export function plainLetters(text: string): string {
  return /[\ufb00-\ufdff\ufe70-\ufefc]/.test(text) ? text.normalize("NFKC") : text;
}

export function collapsed(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

const MAX_QUOTED = 3;
const MAX_QUOTED_LENGTH = 40;

/** The first few, in double quotes. */
export function quotedTerms(terms: readonly string[]): string {
  const isInside = (term: string, other: string) =>
    other.length > term.length && occurs(other.toLowerCase(), term.toLowerCase());
  const longest = terms.filter((term) => !terms.some((other) => isInside(term, other)));
  const shown = longest.slice(0, MAX_QUOTED).map((term) => `"${term.slice(0, MAX_QUOTED_LENGTH)}"`);
  const rest = longest.length - shown.length;
  return `${shown.join(", ")}${rest > 0 ? ` and ${rest} more` : ""}`;
}

const MAX_OCCURRENCES = 200;

/** The terms as the text writes them, words that follow each other together; in double quotes. */
export function quotedNames(text: string, terms: readonly string[]): string {
  const lower = text.toLowerCase();
  const isSameLength = lower.length === text.length; // a few letters are longer in lower case
  const ranges = terms
    .flatMap((term) => {
      const found: CharacterRange[] = [];
      for (const range of wholeWords(lower, term)) if (found.push(range) === MAX_OCCURRENCES) break;
      return found;
    })
    .sort((a, b) => a.start - b.start || b.end - a.end);
  const merged: { start: number; end: number }[] = [];
  for (const { start, end } of ranges) {
    const last = merged.at(-1);
    if (last && (start <= last.end || /^[ \t]*$/.test(lower.slice(last.end, start))))
      last.end = Math.max(last.end, end);
    else merged.push({ start, end });
  }
  const names = new Map<string, string>();
  for (const { start, end } of merged) {
    const name = collapsed((isSameLength ? text : lower).slice(start, end));
    if (!names.has(name.toLowerCase())) names.set(name.toLowerCase(), name);
  }
  return quotedTerms(names.size > 0 ? [...names.values()] : terms);
}
