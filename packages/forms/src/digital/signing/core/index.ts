/** Signing PDFs, wherever the key is. */
export { runSign, type SignDeps, type StoreSigner } from "./runSign";
export { SignError, type SignErrorCode } from "./signError";
export { type SignedPdf, type SignOptions, signPdf } from "./signPdf";
