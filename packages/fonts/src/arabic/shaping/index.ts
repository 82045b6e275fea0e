export { arabicAdvance, arabicWidthMap } from "./advances";
export { composeFirstMark, ligatures } from "./composition";
export { hasArabic, isMark, type Joining, joining, LAM, TATWEEL, ZWJ } from "./joining";
export { combiningClass, hbMarkOrder, hbOrder, type MarkOrder, modifiedClass } from "./markOrder";
export {
  baseOfJoinedCode,
  isShapingPrivateCode,
  joinedCodeOf,
  PRIVATE_PLANE_OFFSET,
  STACKED_MARK_CODES,
} from "./privateCodes";
export { joinAcrossPieces, shapeArabic } from "./shapeArabic";
