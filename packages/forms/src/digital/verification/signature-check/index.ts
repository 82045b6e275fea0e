/** Checks the signatures of a file: what they cover, who signed, whether that can be trusted, and what changed since. */
export { checkSignature, type SignatureData } from "./checkSignature";
export { checkSignatures } from "./checkSignatures";
export { checkPathRevocation } from "./pathRevocation";
export { readSigningDate } from "./readPdfDate";
export { chainProblemText, revocationProblemText } from "./texts";
export type * from "./types";
