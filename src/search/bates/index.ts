export { BatesSearchSection } from "./BatesSearchSection";
export { type PlainPage, readPageTexts } from "./pageTexts";
