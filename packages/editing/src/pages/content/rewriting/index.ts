export {
  type ContentPart,
  type PagePart,
  pageParts,
  partEntries,
  partLabel,
  resourceOf,
  type StreamPart,
  streamParts,
} from "./contentParts";
export { applyCuts, type Cut } from "./cuts";
export { type CidReading, cidsOf, type FontAdvance, fontAdvance, horizontalWidths, simpleWidths } from "./fontAdvances";
export {
  type ContentEdit,
  keepEntries,
  MAX_REWRITTEN_BYTES,
  type RewrittenContent,
  rewriteContent,
  rewritePage,
  STAMP_MARK,
  type UnreadPart,
  type UnreadReason,
  withContent,
} from "./rewriteContent";
export { TextCutter } from "./textCutter";
export { TextFollower } from "./textFollower";
