export { ByteSink } from "./byteSink";
export { type TrailerEntry, type WrittenObject, writeUpdateEnd } from "./crossReferenceSection";
export { type DecryptedCopy, decryptCopy } from "./decryptCopy";
export {
  DocumentSecurity,
  type DocumentSecurityParts,
  type GivenNumbers,
  type Permission,
  type SentSecurity,
} from "./documentSecurity";
export { encryptCopy } from "./encryptCopy";
export { encryptedUpdate } from "./encryptedUpdate";
export { appendUpdateSection, type CopyItem, rewriteWhole } from "./fileWriter";
export { pdfValueText } from "./pdfValueText";
export { rc4KeyLooksWrong, sameSecurity } from "./securityChecks";
export {
  decryptWithHandler,
  decryptWithKey,
  decryptWithPassword,
  type KeyResult,
  type PasswordResult,
} from "./unlocking";
