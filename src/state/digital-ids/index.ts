/** The person's digital IDs, for signing and for opening drawings that are encrypted for certificates. */
export { answerCertificatePrompt } from "./certificatePrompt";
export { openCertificateEncrypted } from "./openCertificateEncrypted";
