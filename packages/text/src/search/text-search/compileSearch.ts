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
  return new RegExp(options.wildcard ? wildcardSource(text) : escaped(text), "gu");
}

/** In a run of equal wildcards each pair stands for the character itself. */
function wildcardSource(text: string): string {
  return text.replace(/\*+|\?+|[^*?]+/g, (part) => {
    if (!/^[*?]/.test(part)) return escaped(part);
    const literals = escaped(part[0].repeat(Math.floor(part.length / 2)));
    if (part.length % 2 === 0) return literals;
    return literals + WORD_CHARACTER + (part[0] === "*" ? "*" : "");
  });
}

function escaped(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);
}
