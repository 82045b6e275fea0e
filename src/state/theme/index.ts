// The hook stands in ./useTheme, which brings in the component framework.
export { parseHexInput } from "@quorvel/core/theme";
export { contrastRatio, hexToRgb, mixColours, rgbToHex } from "./colourMixing";
export { type ContrastWarning, contrastWarnings, type DerivedTokens, derivedTokens } from "./derivedColours";
export * from "./themeChanges";
export {
  applyTheme,
  currentThemeMode,
  readStoredThemePrefs,
  setThemePrefs,
  startTheme,
  storeThemePrefs,
  subscribeTheme,
  type ThemeSnapshot,
} from "./themeStore";
