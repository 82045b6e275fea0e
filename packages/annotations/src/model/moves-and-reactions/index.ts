export { moveMarkup, transformMarkup } from "../../geometry/bounds/edits";
export { daFontName } from "../../xfdf/elements";
export { stampImageFromDataUrl } from "../../xfdf/reader";
export * from "./reactions";
export * from "./viewportEntries";
