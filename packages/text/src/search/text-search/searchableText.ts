import type { SearchOptions } from "./searchOptions";

/** Text in the form in which it is compared. */
export interface SearchableText {
  readonly text: string;
  /** For each unit of `text` the index of the unit that it came from. */
  readonly map: Int32Array;
}

interface Blanks {
  readonly start: number;
  readonly hasLineBreak: boolean;
}

/**
 * A letter with its accents and vowel marks, which texts hold in any order, and as one character or apart from it. No
 * script needs more than 30 marks on a letter, and putting very many in order takes for ever.
 */
const MARKED_CHARACTER = /\P{M}\p{M}{0,30}|\p{M}{1,30}/gu;

const BLANK = /[\p{White_Space}\u200b-\u200d\u2060\ufeff]/u;
const LINE_BREAK = /[\n\r\v\f\x85\u2028\u2029]/;
const HYPHEN = /[-\u00ad\u2010-\u2013\u2212\ufe63\uff0d]/;
const TAG_PUNCTUATION = /[_./\\\uff0e\uff0f\u2215]/;
const CLAUSE_END = /[.,:!?]/;

const PLAIN_QUOTES: readonly (readonly [quotes: RegExp, plain: string])[] = [
  [/[\u2018-\u201b\u2032]/, "'"],
  [/[\u201c-\u201e\u2033]/, '"'],
];

/**
 * Levels out what people don't mean to search for: the shapes of quotes and letters, runs of blanks, and, unless a
 * pattern is searched for, hyphens and case.
 */
export function searchableText(text: string, options: SearchOptions = {}): SearchableText {
  const isTag = options.tag === true;
  const isPattern = options.regex === true && !isTag;
  const dropsBlanks = isTag && !options.wildcard;
  const isFolded = isTag || !(options.caseSensitive || isPattern);
  const output = new MappedText();
  let blanks: Blanks | null = null;
  let previous = "";
  let index = 0;
  for (const [character] of text.matchAll(MARKED_CHARACTER)) {
    const start = index;
    index += character.length;
    if (BLANK.test(character)) {
      blanks = withBlank(blanks, character, start);
      continue;
    }
    if (blanks && !dropsBlanks && (isPattern || !isWrap(blanks, previous, character))) output.addSpace(blanks.start);
    blanks = null;
    previous = character;
    if (!isPattern && HYPHEN.test(character)) continue;
    const plain = plainForm(character);
    const compared = isFolded ? plain.toLowerCase() : plain;
    output.add(isTag ? withoutTagPunctuation(compared) : compared, start);
  }
  if (blanks && !dropsBlanks && (isPattern || !isWrap(blanks, previous, ""))) output.addSpace(blanks.start);
  return output.finish();
}

/** The form in which equipment tags are compared: AHU-1, AHU 1 and ahu_1 are one. */
export function tagText(text: string): string {
  return searchableText(text, { tag: true }).text;
}

function withBlank(blanks: Blanks | null, character: string, index: number): Blanks {
  return {
    start: blanks?.start ?? index,
    hasLineBreak: LINE_BREAK.test(character) || blanks?.hasLineBreak === true,
  };
}

/** A line break at a hyphen parts no words. */
function isWrap({ hasLineBreak }: Blanks, before: string, after: string): boolean {
  return hasLineBreak && (HYPHEN.test(before) || (HYPHEN.test(after) && !CLAUSE_END.test(before)));
}

function plainForm(character: string): string {
  const quote = PLAIN_QUOTES.find(([quotes]) => quotes.test(character));
  if (quote) return quote[1];
  return character.length === 1 && character < "\x80" ? character : character.normalize("NFKC");
}

function withoutTagPunctuation(text: string): string {
  return [...text].filter((part) => ![BLANK, HYPHEN, TAG_PUNCTUATION].some((dropped) => dropped.test(part))).join("");
}

class MappedText {
  #text = "";
  #endsBlank = false;
  readonly #map: number[] = [];

  add(text: string, origin: number): void {
    if (text === "") return;
    this.#text += text;
    this.#endsBlank = text.endsWith(" ");
    for (let unit = 0; unit < text.length; unit++) this.#map.push(origin);
  }

  addSpace(origin: number): void {
    if (!this.#endsBlank) this.add(" ", origin);
  }

  finish(): SearchableText {
    return { text: this.#text, map: new Int32Array(this.#map) };
  }
}
