/** What a signature looks like on its page. */
export { sealLines, signerLines } from "./signatureLines";
export { emptyLook, type LookSize, pictureLook, textLook } from "./signatureLook";
export { fontEntry, type SignatureFont, standardTextOperators } from "./standardText";
