export {
  type EditedStyle,
  guessScanFamily,
  type ResolvedStyle,
  resolveEditStyle,
  type ScanFamily,
  type ScanFamilyGuess,
} from "./familyGuess";
export { measureScanLettering, measureScanNoise, type ScanLettering, type ScanNoise } from "./lettering";
export { scanInkCut, scanPaperAndInk } from "./paperAndInk";
