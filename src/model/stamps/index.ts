export { unsignedSealKey } from "@quorvel/annotations/model/dataKeys";
export * from "./builtInStamps";
export * from "./customStamps";
export * from "./dateLocale";
export * from "./datePatterns";
export * from "./dynamicStamp";
export * from "./stampFile";
export {
  cleanStampText,
  fillStampTemplate,
  MAX_STAMP_LINES,
  restatusStamp,
  STAMP_FIELDS,
  stampLines,
} from "./stampText";
