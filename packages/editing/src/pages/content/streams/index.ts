export { contentOps, lexContentOps, MAX_CONTENT_OPS, type RawContentOp } from "./contentOps";
export { type DictionaryVisitor, forEachDictionary, forEachObject } from "./dictionaryWalk";
export { decodedStreamBytes, filtersOf, pageContentStreams } from "./storedStreams";
export { contentBytes, contentText, stringTokens, tokenBytes } from "./tokens";
