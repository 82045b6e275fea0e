export type { CmsSigner } from "../keys/provider/signingKeys";
export { buildSignedData, type SignedDataParts } from "./buildSignedData";
export { checkSigner, findSignerCertificate } from "./checkSigner";
export { CMS } from "./identifiers";
export { parseSignedData } from "./signedData";
export type * from "./types";
