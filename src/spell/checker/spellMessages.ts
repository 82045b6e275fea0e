/** What the page asks the worker that holds the dictionary. Every reply carries the id of its request. */

export interface SpellAnswers {
  readonly load: { readonly ok: true /** How long it took. */; readonly ms: number };
  /** Those that are wrong, in the order of the request. */
  readonly check: { readonly misses: readonly string[] };
  readonly suggest: { readonly suggestions: readonly string[] };
  readonly add: { readonly ok: true };
}

export type SpellQuestion =
  /** Addresses of the affix file and the word list, and the user's own words. */
  | { readonly op: "load"; readonly aff: string; readonly dic: string; readonly user: readonly string[] }
  | { readonly op: "check"; readonly words: readonly string[] }
  | { readonly op: "suggest"; readonly word: string }
  | { readonly op: "add"; readonly word: string };

export type SpellRequest = SpellQuestion & { readonly id: number };

export type SpellReply = { readonly id: number } & (SpellAnswers[keyof SpellAnswers] | { readonly error: string });
