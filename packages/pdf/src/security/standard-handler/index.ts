export type { CryptMethod } from "./cryptMethod";
export { passwordForms } from "./passwordForms";
export type { RandomSource } from "./randomSource";
export { fileKeyR4, userPasswordFromOwner } from "./revision4";
export { hash2B } from "./revision6";
export { type DecryptorParts, StandardDecryptor } from "./standardDecryptor";
