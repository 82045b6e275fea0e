// The fonts of written markup appearances: loading them, putting lines in drawing order, and their PDF resources.
export { AppearanceFonts } from "./appearance-fonts/appearanceFonts";
export { appearanceResources } from "./appearance-fonts/appearanceResources";
export { drawnLine } from "./appearance-fonts/drawnLine";
export { APPEARANCE_FONT_FAMILIES } from "./appearance-fonts/faceSources";
export { extraFontFaces, type FontFileLoader, pdfFontFetcher } from "./appearance-fonts/fontFiles";
