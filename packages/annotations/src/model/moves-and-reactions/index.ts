export { moveMarkup, transformMarkup } from "../../geometry/bounds/edits";
export { daFontName } from "./daFontName";
export * from "./reactions";
export { stampImageFromDataUrl } from "./stampPictures";
export * from "./viewportEntries";
