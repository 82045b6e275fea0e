export { checkChain, verifyIssued } from "./checkChain";
export { fetchIssuer, webAddresses } from "./fetchIssuer";
export { formatName, holderName, isSameCertificateName, readName } from "./names";
export { parseCertificate, readableCertificates } from "./parseCertificate";
export { isSelfIssued, maySignDocuments, PURPOSE } from "./purposes";
export { readCertificates } from "./readCertificates";
export { TrustStore } from "./trustStore";
export type * from "./types";
