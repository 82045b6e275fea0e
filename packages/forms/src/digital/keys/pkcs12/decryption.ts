/*
 * Decrypts the password-protected parts of a PKCS#12 file. The algorithm identifier decides
 * between two families: PBES2, with PBKDF2 on the UTF-8 password, and the older schemes, with
 * p12Kdf on the UTF-16 one. Both yield a cipher, key and vector, and decryptStored does the rest
 * the same way for either. A wrong password shows in the result alone, through bad padding or
 * content of the wrong shape. The error codes keep damaged files, unsupported algorithms and wrong
 * passwords apart.
 */
import { aesCbcDecrypt } from "@quorvel/pdf/security/ciphers/aes";
import {
  type Algorithm,
  child,
  expect,
  isUniversal,
  parseDer,
  readAlgorithm,
  readEach,
  readSmallInt,
  stringBytes,
  TAG,
} from "../../asn1/derReader";
import { cbcDecrypt, unpadBlock } from "../../ciphers/cbc";
import { desDecryptor } from "../../ciphers/des";
import { expandKey, rc2Decryptor } from "../../ciphers/rc2";
import type { DigestName } from "../provider/algorithms";
import { pbkdf2 } from "../provider/digests";
import { P12 } from "./identifiers";
import { KEY_PURPOSE, p12Kdf } from "./keyDerivation";
import { Pkcs12Error } from "./pkcs12Error";

/** A password in the two forms that the files use. */
export interface PasswordForms {
  /**
   * For the older schemes; see bmpPassword for its layout.
   */
  readonly bmp: Uint8Array;
  readonly utf8: Uint8Array;
}

/**
 * The count is read from the file, so without a limit a file could keep the program deriving for
 * as long as it liked.
 */
const MAX_ITERATIONS = 10_000_000;
/**
 * An older scheme runs the count several times. Triple DES with 24 key bytes needs two rounds of
 * SHA-1, at 20 bytes each, and the vector a third: up to three million hashes at this limit.
 */
const MAX_LEGACY_ITERATIONS = 1_000_000;

interface Cipher {
  readonly keyBytes: number;
  readonly blockBytes: 8 | 16;
  /**
   * Gives the data with its padding still on; decryptStored removes and checks it for all ciphers
   * alike.
   */
  readonly decrypt: (key: Uint8Array, vector: Uint8Array, data: Uint8Array) => Uint8Array;
}

// The platform's provider refuses 192-bit keys in some browsers, so our own cipher does them all.
const aes = (keyBytes: number): Cipher => ({
  keyBytes,
  blockBytes: 16,
  decrypt: (key, vector, data) => aesCbcDecrypt(key, vector, data, false),
});
/**
 * Takes 24 bytes for three separate DES keys, or 16 for the two-key form.
 */
const tripleDes = (keyBytes: number): Cipher => ({
  keyBytes,
  blockBytes: 8,
  decrypt: (key, vector, data) => cbcDecrypt(desDecryptor(key), vector, data),
});
/**
 * RC2 has an effective key size besides the key's length. Here both are equal: 5 bytes go with 40
 * bits, 16 with 128.
 */
const rc2 = (keyBytes: number): Cipher => ({
  keyBytes,
  blockBytes: 8,
  decrypt: (key, vector, data) => cbcDecrypt(rc2Decryptor(expandKey(key, 8 * keyBytes)), vector, data),
});

const CIPHERS: ReadonlyMap<string, Cipher> = new Map([
  [P12.aes128Cbc, aes(16)],
  [P12.aes192Cbc, aes(24)],
  [P12.aes256Cbc, aes(32)],
  [P12.tripleDesCbc, tripleDes(24)],
]);

/**
 * Each of these identifiers fixes the cipher and key length at once, whereas PBES2 names its
 * cipher and derivation separately.
 */
const LEGACY_CIPHERS: ReadonlyMap<string, Cipher> = new Map([
  [P12.legacyTripleDes3, tripleDes(24)],
  [P12.legacyTripleDes2, tripleDes(16)],
  [P12.legacyRc2128, rc2(16)],
  [P12.legacyRc240, rc2(5)],
]);

const PRF_DIGESTS: ReadonlyMap<string, DigestName> = new Map([
  [P12.hmacSha1, "SHA-1"],
  [P12.hmacSha256, "SHA-256"],
  [P12.hmacSha384, "SHA-384"],
  [P12.hmacSha512, "SHA-512"],
]);

/** Decrypts with a password. Throws "Wrong password" for what makes no sense then. */
export async function decryptStored(
  algorithm: Algorithm,
  password: PasswordForms,
  data: Uint8Array,
): Promise<Uint8Array> {
  const { cipher, key, vector } = await keyOf(algorithm, password);
  const { blockBytes } = cipher;
  // A PBES2 vector comes from the file and can have any length. Data must be whole blocks and not
  // empty, as there is at least one byte of padding.
  const fits = vector.length === blockBytes && data.length > 0 && data.length % blockBytes === 0;
  if (!fits) throw new Pkcs12Error("This certificate file is damaged", "format");
  const padded = cipher.decrypt(key, vector, data);
  key.fill(0);
  const plain = unpadBlock(padded, blockBytes);
  padded.fill(0);
  // Padding alone proves little: random data ends in a valid single byte of 1 about once in 256
  // times. So the plain bytes must also parse as a SEQUENCE.
  if (plain && isSequence(plain)) return plain;
  // Well-padded bytes that aren't a SEQUENCE are wiped before the password is refused.
  plain?.fill(0);
  throw new Pkcs12Error("Wrong password", "password");
}

/** As everything is that is stored. What a wrong password makes of it may by chance end in well-formed padding. */
function isSequence(bytes: Uint8Array): boolean {
  return readEach([bytes], parseDer).some((value) => isUniversal(value, TAG.SEQUENCE));
}

interface CipherKey {
  readonly cipher: Cipher;
  /**
   * Freshly derived for one decryption; decryptStored wipes it after use.
   */
  readonly key: Uint8Array;
  readonly vector: Uint8Array;
}

/**
 * Not async, so an unsupported algorithm throws at once; within decryptStored that becomes a
 * rejected promise all the same.
 */
function keyOf(algorithm: Algorithm, password: PasswordForms): Promise<CipherKey> {
  if (algorithm.oid === P12.pbes2) return pbes2Key(algorithm, password.utf8);
  const cipher = LEGACY_CIPHERS.get(algorithm.oid);
  if (!cipher) throw new Pkcs12Error("This file's encryption is not supported", "unsupported");
  return legacyKey(algorithm, cipher, password.bmp);
}

async function legacyKey({ params }: Algorithm, cipher: Cipher, password: Uint8Array): Promise<CipherKey> {
  const { children } = expect(params, TAG.SEQUENCE, "encryption parameters");
  const salt = stringBytes(expect(children[0], TAG.OCTET_STRING, "a salt"));
  const iterations = readSmallInt(expect(children[1], TAG.INTEGER, "an iteration count"));
  // Checked before any derivation starts, since the count sets how long that takes.
  if (iterations < 1 || iterations > MAX_LEGACY_ITERATIONS) {
    throw new Pkcs12Error("This file's encryption is not supported", "unsupported");
  }
  const options = { digest: "SHA-1", password, salt, iterations } as const;
  // Key and vector come from the same password, salt and count. The purpose alone makes them
  // differ.
  return {
    cipher,
    key: await p12Kdf({ ...options, purpose: KEY_PURPOSE.key, length: cipher.keyBytes }),
    vector: await p12Kdf({ ...options, purpose: KEY_PURPOSE.vector, length: cipher.blockBytes }),
  };
}

async function pbes2Key({ params }: Algorithm, password: Uint8Array): Promise<CipherKey> {
  const { children } = expect(params, TAG.SEQUENCE, "encryption parameters");
  const derivation = readAlgorithm(expect(children[0], TAG.SEQUENCE, "a key derivation"));
  const encryption = readAlgorithm(expect(children[1], TAG.SEQUENCE, "a cipher"));
  // Looked up before the derivation, both to refuse early and because the cipher sets how many key
  // bytes to derive.
  const cipher = CIPHERS.get(encryption.oid);
  if (!cipher) throw new Pkcs12Error("This file's cipher is not supported", "unsupported");
  const options = derivation.oid === P12.pbkdf2 ? pbkdf2Options(derivation) : null;
  if (!options) throw new Pkcs12Error("This file's key derivation is not supported", "unsupported");
  return {
    cipher,
    key: await pbkdf2(password, { ...options, length: cipher.keyBytes }),
    vector: stringBytes(expect(encryption.params, TAG.OCTET_STRING, "a vector")),
  };
}

/** Null for what isn't supported. */
function pbkdf2Options({ params }: Algorithm) {
  // After salt and count may follow a key length, a digest algorithm, both or neither. A stored
  // key length is ignored in favour of the cipher's own.
  const [salt, count, ...rest] = expect(params, TAG.SEQUENCE, "key derivation parameters").children;
  const iterations = readSmallInt(expect(count, TAG.INTEGER, "an iteration count"));
  // Found by its type, since its position depends on whether a key length, an INTEGER, comes
  // before it.
  const prf = rest.find((part) => isUniversal(part, TAG.SEQUENCE));
  // The standard's default is SHA-1 when no algorithm is named. One that is named but unknown
  // gives undefined, and so null below.
  const digest = prf ? PRF_DIGESTS.get(readAlgorithm(prf).oid) : "SHA-1";
  if (!digest || !isUniversal(salt, TAG.OCTET_STRING) || iterations < 1 || iterations > MAX_ITERATIONS) return null;
  return { digest, salt: stringBytes(salt), iterations };
}

/** An EncryptedPrivateKeyInfo's algorithm and data. */
export function decryptKey(node: Parameters<typeof child>[0], password: PasswordForms): Promise<Uint8Array> {
  // The data is the second member; the first holds the algorithm with its salt and count.
  const data = stringBytes(expect(child(node, 1, "private key"), TAG.OCTET_STRING, "a private key"));
  return decryptStored(readAlgorithm(child(node, 0, "algorithm")), password, data);
}
