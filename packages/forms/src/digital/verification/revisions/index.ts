export { changesAfter, compareRevisions } from "./compare";
export { ratePermission } from "./rating";
export { openRevision, reachableObjects, readAhead, sameValue, serialiseValue } from "./revisionValues";
export { contentsAtGap, scanPdfSignatures, scanSignatureObjects, validByteRange } from "./scan";
export type * from "./types";
