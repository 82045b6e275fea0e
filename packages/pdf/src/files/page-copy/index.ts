export {
  dictValue,
  isDictValue as isDict,
  isRefValue as isRef,
  latin1Text,
  nameValue,
  refValue,
} from "../../objects/syntax";
export { pdfValueText } from "../../security/document-security/pdfValueText";
export { AppendWriter } from "./appendWriter";
export { copyPages, type PageCopyOptions, type PageCopyResult } from "./copyPages";
export {
  destinationPage,
  destinationPageNum,
  explicitDestination,
  itemDestination,
  itemDestinationPage,
  type NamedDestinations,
  pointsIntoPages,
  readNamedDests,
} from "./destinations";
export type { FieldGroup, FieldMerge } from "./fieldMerge";
export { PAGE_COPY_LIMITS } from "./limits";
export { type CopiedObject, ValueCopier } from "./objectCopier";
export {
  type BytePart,
  type MemorySource,
  openMemorySource,
  openRangedSource,
  type PageCopySource,
  type RangedSource,
  type ReadStats,
  resolveValue,
  type SourceObject,
  type StreamParts,
} from "./pageCopySource";
export { copiedPageLabels, type PageLabelRange, readPageLabels } from "./pageLabels";
export { type PageLeaf, type PageTree, pageTreeLeaves } from "./pageTree";
export { isName, pdfStringText, pdfTextString, utf8Encoder } from "./values";
