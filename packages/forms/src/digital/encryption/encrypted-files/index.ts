/** Files that are encrypted for the holders of certificates. */
export {
  type ListedRecipient,
  namesRecipient,
  type RecipientIdentity,
  recipientKeyOf,
} from "../identities";
export { type CertificateOpenResult, decryptWithCertificate, decryptWithSeed } from "./decryptFile";
export { isCertificateEncrypted, type PubsecHandler, pubsecFileKey, readPubsecHandler } from "./pubsecHandler";
export { type RecipientListing, readRecipients } from "./recipients";
