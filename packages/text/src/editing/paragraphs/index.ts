export { PageFonts } from "./pageFonts";
export { type ParagraphLayout, type WrappedLine, wrapParagraphs } from "./wrapParagraphs";
