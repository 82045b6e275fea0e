/** Keys, digests and signatures through the platform's cryptographic provider. It exists in secure contexts only. */
export {
  type DigestName,
  digestAlgorithm,
  digestNameOf,
  EC_PUBLIC_KEY,
  MGF1,
  RSA_ENCRYPTION,
  RSASSA_PSS,
  signatureAlgorithmFor,
} from "./algorithms";
export { base64ToBytes, bytesToBase64, equalBytes, fromHex, hex, own } from "./bytes";
export { digest, hmac, type Pbkdf2Options, pbkdf2, provider } from "./digests";
export { type CmsSigner, derEcSignature, importSigningKey, keySigner, type SigningKey } from "./signingKeys";
export { digestOfSignature, type SignatureVerdict, verifySignature } from "./verifySignature";
