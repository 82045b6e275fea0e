import { joinBytes } from "@quorvel/core/bytes";
import type { EncryptionParameters } from "../../objects/reader/encryptionParameters";
import { aesCbcDecrypt, aesCbcEncrypt } from "../ciphers/aes";
import { md5 } from "../ciphers/hashes";
import { rc4 } from "../ciphers/rc4";
import type { CryptMethod, UnlockedKey } from "./cryptMethod";
import { drawBytes, type RandomSource, secureRandom } from "./randomSource";
import { unlockRevision4 } from "./revision4";
import { unlockRevision6 } from "./revision6";

/** Marks the object keys of AES with 128 bits. */
const AES_SALT = Uint8Array.of(0x73, 0x41, 0x6c, 0x54);

/** What a handler is made of, the file key included: plain data that another thread can take. */
export interface DecryptorParts extends UnlockedKey {
  readonly countsPadding: boolean;
}

/**
 * Decrypts and encrypts the strings and streams of a file's objects. It holds the file key, never the password.
 */
export class StandardDecryptor {
  readonly role: "user" | "owner";
  /** The bits of P. */
  readonly permissions: number;
  readonly revision: number;
  readonly #key: Uint8Array;
  readonly #streamMethod: CryptMethod;
  readonly #stringMethod: CryptMethod;
  readonly #countsPadding: boolean;
  #checked = 0;
  #badPadding = 0;
  #lastKey: { num: number; gen: number; method: CryptMethod; key: Uint8Array } | null = null;

  private constructor(unlocked: UnlockedKey, countsPadding: boolean) {
    this.role = unlocked.role;
    this.permissions = unlocked.permissions;
    this.revision = unlocked.revision;
    this.#key = unlocked.key;
    this.#streamMethod = unlocked.streamMethod;
    this.#stringMethod = unlocked.stringMethod;
    this.#countsPadding = countsPadding;
  }

  /** Null when the file's protection is not supported, or the password opens it neither as user nor as owner. */
  static open(parameters: EncryptionParameters, password = ""): StandardDecryptor | null {
    if (parameters.filter !== "Standard") return null;
    const isRevision6 = parameters.v === 5 && (parameters.r === 5 || parameters.r === 6);
    const unlocked = isRevision6 ? unlockRevision6(parameters, password) : unlockRevision4(parameters, password);
    return unlocked && new StandardDecryptor(unlocked, false);
  }

  /** A handler for a file key that a recipient's envelope gave. Strings may have a method of their own. */
  static fromPublicKey(
    key: Uint8Array,
    permissions: number,
    method: CryptMethod,
    stringMethod: CryptMethod = method,
  ): StandardDecryptor {
    const fitsStrings = stringMethod === "none" || isKeyLength(key.length, stringMethod);
    if (!isKeyLength(key.length, method) || !fitsStrings) throw new RangeError("the file key has the wrong length");
    const revision = method === "aes256" ? 6 : method === "rc4" ? 3 : 4;
    return new StandardDecryptor(
      { key: key.slice(), role: "user", permissions: permissions | 0, revision, streamMethod: method, stringMethod },
      true,
    );
  }

  static fromParts({ countsPadding, ...unlocked }: DecryptorParts): StandardDecryptor {
    return new StandardDecryptor(unlocked, countsPadding);
  }

  toParts(): DecryptorParts {
    return {
      key: this.#key.slice(),
      role: this.role,
      permissions: this.permissions,
      revision: this.revision,
      streamMethod: this.#streamMethod,
      stringMethod: this.#stringMethod,
      countsPadding: this.#countsPadding,
    };
  }

  get usesRc4(): boolean {
    return this.#streamMethod === "rc4" || this.#stringMethod === "rc4";
  }

  /**
   * How many AES decryptions ran, and how many ended in malformed padding: the only sign of a wrong key in a file that
   * was opened by `fromPublicKey`. Other handlers count nothing.
   */
  get paddingCheck(): { readonly checked: number; readonly bad: number } {
    return { checked: this.#checked, bad: this.#badPadding };
  }

  decryptString(num: number, gen: number, bytes: Uint8Array): Uint8Array {
    return this.#decrypt(num, gen, bytes, this.#stringMethod);
  }

  decryptStream(num: number, gen: number, bytes: Uint8Array): Uint8Array {
    return this.#decrypt(num, gen, bytes, this.#streamMethod);
  }

  /** With RC4, never encrypt two different contents under one number and generation: the key stream is the same. */
  encryptString(num: number, gen: number, bytes: Uint8Array, random: RandomSource = secureRandom): Uint8Array {
    return this.#encrypt(num, gen, bytes, this.#stringMethod, random);
  }

  /** See `encryptString` for RC4. */
  encryptStream(num: number, gen: number, bytes: Uint8Array, random: RandomSource = secureRandom): Uint8Array {
    return this.#encrypt(num, gen, bytes, this.#streamMethod, random);
  }

  #decrypt(num: number, gen: number, bytes: Uint8Array, method: CryptMethod): Uint8Array {
    if (method === "none") return bytes;
    const key = this.#objectKey(num, gen, method);
    if (method === "rc4") return rc4(key, bytes);
    if (bytes.length < 16) return new Uint8Array(0);
    const stored = bytes.subarray(16);
    const plain = aesCbcDecrypt(key, bytes.subarray(0, 16), stored, true);
    if (this.#countsPadding) {
      this.#checked++;
      const wholeBlocks = stored.length - (stored.length % 16);
      if (plain.length === wholeBlocks) this.#badPadding++;
    }
    return plain;
  }

  #encrypt(num: number, gen: number, bytes: Uint8Array, method: CryptMethod, random: RandomSource): Uint8Array {
    if (method === "none") return bytes;
    const key = this.#objectKey(num, gen, method);
    if (method === "rc4") return rc4(key, bytes);
    const vector = drawBytes(random, 16);
    const count = 16 - (bytes.length % 16);
    const padded = joinBytes([bytes, new Uint8Array(count).fill(count)]);
    return joinBytes([vector, aesCbcEncrypt(key, vector, padded)]);
  }

  /** ISO 32000-1, algorithm 1. The strings of one object come in a row, so the last key is kept. */
  #objectKey(num: number, gen: number, method: CryptMethod): Uint8Array {
    if (method === "aes256") return this.#key;
    const last = this.#lastKey;
    if (last && last.num === num && last.gen === gen && last.method === method) return last.key;
    const place = Uint8Array.of(num, num >> 8, num >> 16, gen, gen >> 8);
    const digest = md5(joinBytes([this.#key, place, method === "aes128" ? AES_SALT : new Uint8Array(0)]));
    const key = digest.slice(0, Math.min(this.#key.length + 5, 16));
    this.#lastKey = { num, gen, method, key };
    return key;
  }
}

function isKeyLength(length: number, method: CryptMethod): boolean {
  if (method === "rc4") return length >= 5 && length <= 16;
  return length === (method === "aes256" ? 32 : 16);
}
