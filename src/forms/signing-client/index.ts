/** The signatures of the drawing in front: what is known of them, and what the person does about them. */
export { addValidation } from "./addingValidation";
export { ensureChecked } from "./checking";
export { type PlacedSignature, placedSignatures } from "./placedSignatures";
export { desktopSigns, storeCertificates } from "./routeSignRequest";
export {
  closeSign,
  openSign,
  type SignaturesState,
  type SigningRequest,
  signaturesStore,
  useSignatures,
} from "./signaturesState";
export { isSealed, type SigningChoices, type SignTarget, sign, WOULD_BREAK } from "./signing";
export {
  CERTIFY_OPTIONS,
  ID_FILE_TYPES,
  lastTsaUrl,
  storeFlag,
  TRUST_FILE_TYPES,
  TSA_SERVERS,
} from "./signingSettings";
export { inspectIdFile, makeTestIdFile } from "./signingWorker";
export type { StampedRecord } from "./stampedRecords";
export { addTrustFile, setAddValidation, setOnline, setRelay, trustSignature, untrust } from "./trust";
