export interface SearchOptions {
  /** Compares equipment tags: blanks, hyphens and the punctuation within tags don't count. */
  readonly tag?: boolean;
  /** The query is a regular expression. */
  readonly regex?: boolean;
  readonly caseSensitive?: boolean;
  /** `*` stands for any letters and digits, `?` for one; doubled they stand for themselves. */
  readonly wildcard?: boolean;
  readonly wholeWord?: boolean;
  /** How many characters around a hit its context shows. */
  readonly context?: { readonly before?: number; readonly after?: number };
}
