/*
 * Matches a compiled search against one page and turns the matches into hits. Matching uses a
 * levelled form of the page's text, which is kept per page so that later searches with like
 * options share it. The starts and ends of the matches then cut text, quads and context out of the
 * page's own text.
 */
import type { PageText } from "../../page-text/building/pageText";
import { withoutPresentationForms } from "../../page-text/presentationForms";
import { rangeQuads } from "../../page-text/text-selection/rangeQuads";
import type { SearchHit } from "../searchHit";
import type { CompiledSearch } from "./compileSearch";
import { findMatches, type TextMatch } from "./findMatches";
import { hitContext } from "./hitContext";
import { type SearchableText, searchableText } from "./searchableText";
import type { SearchOptions } from "./searchOptions";

/** Kept for as long as the page's text is. */
const searchableTexts = new WeakMap<PageText, Map<string, SearchableText>>();

/** The hits on one page in text order. */
export function searchPage(pageText: PageText, search: CompiledSearch): SearchHit[] {
  return matchesOnPage(pageText, search).map((match) => hitAt(pageText, match, search.options));
}

function matchesOnPage(pageText: PageText, search: CompiledSearch): TextMatch[] {
  // Without an expression nothing can match, so the levelled form isn't even built.
  return search.regex ? findMatches(pageText.text, search, searchableTextOf(pageText, search.options)) : [];
}

function searchableTextOf(pageText: PageText, options: SearchOptions): SearchableText {
  const key = formKey(options);
  const forms = searchableTexts.get(pageText) ?? new Map<string, SearchableText>();
  searchableTexts.set(pageText, forms);
  const form = forms.get(key) ?? searchableText(pageText.text, options);
  forms.set(key, form);
  return form;
}

/**
 * Must tell apart the options that change what searchableText returns, or one search would get
 * another's form. A tag overrides regex there, so it is asked first. Case makes no difference to a
 * pattern's form, which is never folded.
 */
function formKey({ tag, regex, caseSensitive, wildcard }: SearchOptions): string {
  if (tag) return wildcard ? "tag with blanks" : "tag";
  if (regex) return "regex";
  return caseSensitive ? "case" : "fold";
}

export function hitAt(pageText: PageText, { start, end }: TextMatch, { context }: SearchOptions): SearchHit {
  const range = { page: pageText.page, start, end };
  return {
    page: pageText.page,
    range,
    text: withoutPresentationForms(pageText.text.slice(start, end)),
    quads: rangeQuads(pageText, range),
    context: hitContext(pageText.text, start, end, context?.before, context?.after),
  };
}
