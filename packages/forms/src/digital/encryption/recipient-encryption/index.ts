/** Encrypting files for the holders of certificates. */
export { type EncryptOptions, encryptForRecipients, type Recipient } from "./encryptForRecipients";
export { RecipientError } from "./recipientKeys";
