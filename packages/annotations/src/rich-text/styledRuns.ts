// What rich text bodies say about the look of a markup's contents: reading, restyling, and laying it over lines.
export { strongDirectionOf, visualOrder } from "@quorvel/core/bidi/text-order";
export { lineSizes, runsOnLines, styledWidth } from "./styled/lines";
export { parseRichText } from "./styled/parseRichText";
export { type FontChanges, restyleRichText } from "./styled/restyle";
export { hasOwnStyling, mergeFontStyle, type RunStyle, type StyledRun } from "./styled/runStyle";
export { baseDirectionOf, wordLevels } from "./styled/wordOrder";
