export {
  isSignedFile,
  loadPdf,
  loadPdfToChange,
  MAX_CHECK_BYTES,
  MAX_INPUT_BYTES,
  refuseLargeInput,
  savePdf,
} from "./files";
export { ObjectCopier, SourcePageRefs } from "./objectCopier";
export {
  checkPageSize,
  fromPoints,
  MAX_PAGE_SIDE,
  MIN_PAGE_SIDE,
  matchPaperSize,
  orient,
  PAPER_SIZES,
  type PageOrientation,
  type PaperSize,
  type PaperUnit,
  toPoints,
  validPageSize,
} from "./pageSizes";
export { PagesError, type PagesErrorCode } from "./pagesError";
export {
  annotationsOf,
  blankPage,
  ensureContents,
  pageNode,
  pageTreeFaults,
  setPages,
  settleInheritedAttributes,
} from "./pageTree";
export { collectGarbage, severReferences } from "./references";
export { clearSignatures, hasSignatureObjects, isSignatureField, isSignedPdf } from "./signatures";
export {
  addressEntry,
  arrayEntry,
  bytesString,
  dictEntry,
  dictsEntry,
  entryOf,
  inheritedEntry,
  literalString,
  nameEntry,
  nameObject,
  nameOrText,
  numberEntry,
  textEntry,
  textString,
} from "./values";
