export { checkSeals, type SealCheck, type SealState } from "./checkSeals";
export {
  type SignatureFinding,
  signatureFindings,
} from "./signatureFindings";
export { type SignatureSummary, signatureSummary } from "./signatureSummary";
export {
  type EncryptedRevisions,
  type RevisionResult,
  type SignatureStatus,
  writeAsRevision,
} from "./writeAsRevision";
