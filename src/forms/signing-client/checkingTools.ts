/** What checking signatures takes. It is loaded for drawings that need it. */
export { relayRevocationFetch } from "@quorvel/forms/digital/signing/page-worker/relayFetches";
export { scanPdfSignatures } from "@quorvel/forms/digital/verification/revisions";
export { checkSeals } from "@quorvel/forms/digital/verification/seals-and-findings";
export { checkSignatures } from "@quorvel/forms/digital/verification/signature-check";
export { readStampedRecords } from "./stampedRecords";
