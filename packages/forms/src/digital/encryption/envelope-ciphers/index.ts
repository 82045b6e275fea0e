/** What opens the envelopes of files encrypted for certificates, apart from AES and key agreement. */
export { unpadBlock } from "./cbc";
export { desCbcDecrypt } from "./des";
export { type Rc2Parameters, rc2CbcDecrypt, rc2Params } from "./rc2";
export { oaepHash, type RsaPrivateKey, rsaPkcs1Decrypt, rsaPrivateKey } from "./rsa";
