export { composeTracedWord } from "./composeTracedWord";
export { hollowLettering } from "./hollowLettering";
export { misreadLetters } from "./misreadLetters";
export { borrowSheetLetters, type LetterSource } from "./sheetLetters";
export { measureTracedWord, type TracedLetters, tracedLettersEnabled, traceLetters } from "./traceLetters";
