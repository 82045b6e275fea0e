export { composeTracedWord, type TracedWordMask } from "./composeTracedWord";
export { type HollowLettering, hollowLettering } from "./hollowLettering";
export { misreadLetters } from "./misreadLetters";
export { type BorrowedLetters, type BorrowOptions, borrowSheetLetters, type LetterSource } from "./sheetLetters";
export {
  measureTracedWord,
  type TracedLetter,
  type TracedLetters,
  type TracingLevels,
  type TracingOptions,
  tracedLettersEnabled,
  traceLetters,
  type WordMetrics,
} from "./traceLetters";
