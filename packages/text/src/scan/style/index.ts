export {
  type EditedStyle,
  guessScanFamily,
  type ResolvedStyle,
  resolveEditStyle,
  type ScanFamilyGuess,
} from "./familyGuess";
export { measureScanLettering, type ScanLettering } from "./lettering";
export { scanInkCut, scanPaperAndInk } from "./paperAndInk";
