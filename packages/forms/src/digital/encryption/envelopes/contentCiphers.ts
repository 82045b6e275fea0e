/*
 * Turns the algorithm named in an envelope into a key length and a function that decrypts its
 * content. The vector and sizes are settled once from the parameters, and a shared wrapper strips
 * the padding for all the ciphers. Null at the first stage means an algorithm or parameters that
 * aren't read; null from decrypting means that key and data don't fit.
 */
import { aesCbcDecrypt } from "@quorvel/pdf/security/ciphers/aes";
import { type Algorithm, isUniversal, TAG } from "../../asn1/derReader";
import { unpadBlock } from "../../ciphers/cbc";
import { desCbcDecrypt } from "../../ciphers/des";
import { rc2CbcDecrypt, rc2Params } from "../../ciphers/rc2";
import { PUBSEC_OID } from "../envelopeLimits";

const DES_EDE3_CBC = "1.2.840.113549.3.7";
const DES_CBC = "1.3.14.3.2.7";
const RC2_CBC = "1.2.840.113549.3.2";

/** How the content of an envelope is decrypted. */
export interface ContentCipher {
  readonly keyBytes: number;
  /** Null when the padding shows that the key is wrong. */
  decrypt(key: Uint8Array, data: Uint8Array): Uint8Array | null;
}

const AES_KEY_BYTES: ReadonlyMap<string, number> = new Map([
  [PUBSEC_OID.aes128Cbc, 16],
  [PUBSEC_OID.aes192Cbc, 24],
  [PUBSEC_OID.aes256Cbc, 32],
]);
const DES_KEY_BYTES: ReadonlyMap<string, number> = new Map([
  [DES_CBC, 8],
  [DES_EDE3_CBC, 24],
]);

/** Null for algorithms that aren't read. We write AES only; the others stand in old files. */
export function contentCipher({ oid, params }: Algorithm): ContentCipher | null {
  if (oid === RC2_CBC) {
    const rc2 = rc2Params(params);
    if (!rc2) return null;
    const { effectiveBits, vector } = rc2;
    const decrypt = (key: Uint8Array, data: Uint8Array) => rc2CbcDecrypt(key, effectiveBits, vector, data);
    // Rounds up to whole bytes, so 40 effective bits ask for a 5-byte key and 63 for 8.
    return cipher(Math.ceil(effectiveBits / 8), 8, decrypt);
  }
  // A missing vector becomes an empty one. AES is then refused here by the length check, while DES
  // notices only when it decrypts and gives null there.
  const vector = isUniversal(params, TAG.OCTET_STRING) ? params.content : new Uint8Array();
  const aes = AES_KEY_BYTES.get(oid);
  if (aes && vector.length === 16) return cipher(aes, 16, (key, data) => aesCbcDecrypt(key, vector, data, false));
  const des = DES_KEY_BYTES.get(oid);
  return des ? cipher(des, 8, (key, data) => desCbcDecrypt(key, vector, data)) : null;
}

function cipher(
  keyBytes: number,
  blockBytes: number,
  decryptBlocks: (key: Uint8Array, data: Uint8Array) => Uint8Array | null,
): ContentCipher {
  const decrypt = (key: Uint8Array, data: Uint8Array) => {
    const padded = decryptBlocks(key, data);
    // A null from the block cipher passes straight through, so callers have one kind of failure to
    // handle.
    return padded && unpadBlock(padded, blockBytes);
  };
  return { keyBytes, decrypt };
}
