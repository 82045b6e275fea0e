/** What PDF files are protected with. All but RC4, which no library brings any more, comes from audited ones. */
export { md5 } from "@noble/hashes/legacy.js";
export { sha256, sha384, sha512 } from "@noble/hashes/sha2.js";
export { aesCbcDecrypt, aesCbcEncrypt, aesDecryptBlock, aesEncryptBlock } from "./aes";
export { rc4 } from "./rc4";
