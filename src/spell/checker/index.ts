export {
  addSpellWord,
  checkSpelling,
  ignoreSpellWord,
  onSpellingChange,
  setSpellLanguage,
  spellSuggestions,
} from "./checker";
export { type SpellLanguage, spellLanguage } from "./stored";
export { distinctSpellWords, findSpellWords, isSpellCheckable, type SpellWord } from "./words";
