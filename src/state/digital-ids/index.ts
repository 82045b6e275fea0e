/** The person's digital IDs, for signing and for opening drawings that are encrypted for certificates. */
export {
  answerCertificatePrompt,
  askCertificatePrompt,
  type CertificateAnswer,
  type CertificatePrompt,
  currentCertificatePrompt,
  useCertificatePrompt,
} from "./certificatePrompt";
export {
  addDigitalId,
  desktopIdCertificate,
  desktopIdStore,
  idCertificate,
  keepIdCertificate,
  type ListedId,
  listDigitalIds,
  removeDigitalId,
  setDigitalIdsOpen,
  storedIdFile,
  useDigitalIds,
  useDigitalIdsOpen,
} from "./digitalIds";
export { openCertificateEncrypted, storedIdsForFile, type UnlockedDrawing } from "./openCertificateEncrypted";
