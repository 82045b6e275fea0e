/** The signing engine as the shell uses it. It is large, and is loaded when it is first needed. */
export { openEnvelopes } from "./openEnvelopes";
export { type IdFileContents, readIdFile } from "./readIdFile";
export { type KeyAccess, type ServerAccess, type StoreSignature, signInMain } from "./signInMain";
export { signingCertificates } from "./signingCertificates";
