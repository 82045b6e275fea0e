import type { PageText } from "../../page-text/building";
import { withoutPresentationForms } from "../../page-text/presentationForms";
import { rangeQuads } from "../../page-text/textSelection";
import type { SearchHit } from "../searchHit";
import type { CompiledSearch } from "./compileSearch";
import { hitContext } from "./hitContext";
import { type SearchableText, searchableText } from "./searchableText";
import type { SearchOptions } from "./searchOptions";

const WORD_CHARACTER = /[\p{L}\p{N}]/u;

/** Kept for as long as the page's text is. */
const searchableTexts = new WeakMap<PageText, Map<string, SearchableText>>();

/** The hits on one page in text order. */
export function searchPage(pageText: PageText, { regex, options }: CompiledSearch): SearchHit[] {
  if (!regex || pageText.text === "") return [];
  const searchable = searchableTextOf(pageText, options);
  const pattern = new RegExp(regex);
  const hits: SearchHit[] = [];
  for (let match = pattern.exec(searchable.text); match; match = pattern.exec(searchable.text)) {
    const length = match[0].length;
    const range = length > 0 ? pageRange(pageText.text, searchable, match.index, match.index + length) : null;
    if (range && (!options.wholeWord || isWholeWord(pageText.text, range.start, range.end))) {
      hits.push(hitAt(pageText, range.start, range.end, options));
    } else {
      pattern.lastIndex = nextCharacter(searchable.text, match.index);
    }
  }
  return hits;
}

function searchableTextOf(pageText: PageText, options: SearchOptions): SearchableText {
  const key = formKey(options);
  const forms = searchableTexts.get(pageText) ?? new Map<string, SearchableText>();
  searchableTexts.set(pageText, forms);
  const form = forms.get(key) ?? searchableText(pageText.text, options);
  forms.set(key, form);
  return form;
}

function formKey({ tag, regex, caseSensitive }: SearchOptions): string {
  if (tag) return "tag";
  if (regex) return "regex";
  return caseSensitive ? "case" : "fold";
}

/** A Unicode pattern that starts in the middle of a surrogate pair steps back to the pair, and would never get on. */
function nextCharacter(text: string, index: number): number {
  return index + ((text.codePointAt(index) ?? 0) > 0xffff ? 2 : 1);
}

function pageRange(text: string, { map }: SearchableText, from: number, to: number): { start: number; end: number } {
  const lastUnit = map[to - 1];
  return { start: map[from], end: nextCharacter(text, lastUnit) };
}

function isWholeWord(text: string, start: number, end: number): boolean {
  return isWordEdge(text, start) && isWordEdge(text, end);
}

function isWordEdge(text: string, index: number): boolean {
  if (index === 0 || index === text.length) return true;
  return !WORD_CHARACTER.test(text[index - 1]) || !WORD_CHARACTER.test(text[index]);
}

function hitAt(pageText: PageText, start: number, end: number, { context }: SearchOptions): SearchHit {
  const range = { page: pageText.page, start, end };
  return {
    page: pageText.page,
    range,
    text: withoutPresentationForms(pageText.text.slice(start, end)),
    quads: rangeQuads(pageText, range),
    context: hitContext(pageText.text, start, end, context?.before, context?.after),
  };
}
