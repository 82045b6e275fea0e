export { cleanCustomData, customDataHex } from "./customData";
export { type EditorNode, readRunDataAttributes, runDataAttributes, runsFromEditor } from "./editorRuns";
export { decodeEntities, parseRichTextRuns, richRunsIfSame } from "./parseRuns";
export {
  cleanRunStyle,
  hasRunStyle,
  normaliseRuns,
  RICH_TEXT_LIMITS,
  type RichTextRun,
  type RichTextStyle,
  RUN_FONT_FAMILIES,
  runsText,
} from "./run";
export {
  applyCssStyle,
  NO_RUN_COLOUR,
  normaliseCssColour,
  RUN_COLOURS,
  type RunCssStyle,
  type RunTheme,
  readableRunColour,
  runCss,
  runCssStyle,
} from "./style";
export { foreignRichRuns, richRunsOf } from "./styledToRuns";
export { justifiedRichText, pdfRichTextEscape, runsToRichText } from "./writeRuns";
