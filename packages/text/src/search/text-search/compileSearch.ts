import { searchableText } from "./searchableText";
import type { SearchOptions } from "./searchOptions";

export interface CompiledSearch {
  readonly options: SearchOptions;
  /** Runs over searchable text; null when the query can match nothing. */
  readonly regex: RegExp | null;
}

const WORD_CHARACTER = String.raw`[\p{L}\p{N}]`;

/** Throws a SyntaxError for a bad pattern. */
export function compileSearch(query: string, options: SearchOptions = {}): CompiledSearch {
  return { options, regex: options.regex ? patternOf(query, options) : literalOf(query, options) };
}

function patternOf(query: string, { caseSensitive, tag }: SearchOptions): RegExp | null {
  if (query === "") return null;
  return new RegExp(query, caseSensitive && !tag ? "g" : "gi");
}

function literalOf(query: string, options: SearchOptions): RegExp | null {
  const { text } = searchableText(query, options);
  if (text.trim() === "") return null;
  return new RegExp(options.wildcard ? wildcardSource(text, options) : escaped(text), "gu");
}

/**
 * In a run of equal wildcards each pair stands for the character itself. A tag may hold blanks anywhere but where `*`
 * begins: that would take the next word for a part of the tag.
 */
function wildcardSource(text: string, { tag }: SearchOptions): string {
  const gap = tag ? " ?" : "";
  const compared = tag ? text.replaceAll(" ", "") : text;
  const source = compared.replace(/\*+|\?+|[^*?]/gu, (part) => {
    if (!/^[*?]/.test(part)) return gap + escaped(part);
    const literals = (gap + escaped(part[0])).repeat(Math.floor(part.length / 2));
    if (part.length % 2 === 0) return literals;
    return literals + (part[0] === "*" ? `${WORD_CHARACTER}*` : gap + WORD_CHARACTER);
  });
  return source.startsWith(gap) ? source.slice(gap.length) : source;
}

function escaped(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);
}
