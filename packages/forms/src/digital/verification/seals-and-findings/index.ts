export {
  type EncryptedRevisions,
  type RevisionResult,
  type SignatureStatus,
  writeAsRevision,
} from "./writeAsRevision";
