declare module "nspell" {
  /** Judges words by an affix file and a word list in the format of Hunspell. */
  export default class Speller {
    constructor(affixes: string, words: string);
    correct(word: string): boolean;
    /** Best first. */
    suggest(word: string): string[];
    add(word: string): this;
  }
}
