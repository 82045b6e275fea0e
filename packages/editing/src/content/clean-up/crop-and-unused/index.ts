export { cropPage, snipToNewPage } from "./cropAndSnip";
export { appearanceStreams, drawnNames, pruneXObjectNames } from "./drawnNames";
export { CLEANUP_LIMITS } from "./limits";
export { paintedPatternNames, patternPaints, prunePatternNames } from "./paintedPatterns";
export { contentRefs, type DeletionOptions, deleteUnreachableObjects, pageObjectRefs } from "./unreachableObjects";
