export { changesAfter, compareRevisions } from "./compare";
export { ratePermission } from "./rating";
export {
  generationsOf,
  openRevision,
  partOf,
  reachableObjects,
  readAhead,
  sameValue,
  serialiseValue,
  type TellShare,
} from "./revisionValues";
export { contentsAtGap, scanPdfSignatures, scanSignatureObjects, signedEnd, validByteRange } from "./scan";
export type * from "./types";
