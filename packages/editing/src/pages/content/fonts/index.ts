export { isFontEmbedded } from "./fontPrograms";
export { type FontList, type FontListEntry, listFonts } from "./listFonts";
export { embedStandardFonts, type FontStyle, type StandardFontFiles, standInStyle } from "./standardFonts";
export { type SubsetResult, subsetFonts, subsetTag } from "./subsetFonts";
export { subsetFontFile, type TrueTypeMetrics, trueTypeMetrics } from "./trueTypeFiles";
