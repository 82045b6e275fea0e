export { aesCbcDecrypt, aesCbcEncrypt, aesDecryptBlock, aesEncryptBlock, aesExpandKey } from "./aes";
export { md5 } from "./md5";
export { rc4 } from "./rc4";
export { sha256, sha384, sha512, sha512Core, shaPad } from "./sha2";
