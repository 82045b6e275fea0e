export { BatesSearchSection } from "./BatesSearchSection";
export { type PageText, readPageTexts } from "./pageTexts";
