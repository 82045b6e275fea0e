export { programBytes, setSymbolic } from "./embeddedLetters";
export { isFontEmbedded } from "./fontPrograms";
export { findLetterFaults, type LetterFault, type LetterFaults } from "./letterFaults";
export { type FontList, type FontListEntry, listFonts } from "./listFonts";
export { mendLetters } from "./mendLetters";
export { embedStandardFonts, type FontStyle, type StandardFontFiles, standInStyle } from "./standardFonts";
export { type SubsetResult, subsetFonts, subsetTag } from "./subsetFonts";
export { subsetFontFile, type TrueTypeMetrics, trueTypeMetrics } from "./trueTypeFiles";
