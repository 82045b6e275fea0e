import { firstBytesEqual, joinBytes, viewBytes } from "@quorvel/core/bytes";
import type { EncryptionParameters } from "../../objects/reader/encryptionParameters";
import { aesCbcDecrypt, aesCbcEncrypt, aesDecryptBlock } from "../ciphers/aes";
import { sha256, sha384, sha512 } from "../ciphers/hashes";
import type { UnlockedKey } from "./cryptMethod";
import { passwordForms } from "./passwordForms";

const NOTHING = new Uint8Array(0);
const ZERO_VECTOR = new Uint8Array(16);

/** The standard's own rule ends well before this round. */
const LAST_HASH_ROUND = 401;

type PasswordHash = (password: Uint8Array, salt: Uint8Array, extra: Uint8Array) => Uint8Array;

/** Finds the key of a file of revision 5 or 6: AES with 256 bits. */
export function unlockRevision6(parameters: EncryptionParameters, password: string): UnlockedKey | null {
  const { u, ue, r } = parameters;
  if (!u || !ue || u.length < 48 || ue.length < 32) return null;
  const hash: PasswordHash = r === 6 ? hash2B : (...parts) => sha256(joinBytes(parts));
  const forms = password === "" ? [NOTHING] : passwordForms(password, r);
  for (const form of forms) {
    const found =
      tryPassword(hash, form, u, ue, NOTHING, "user") ??
      tryPassword(hash, form, parameters.o, parameters.oe, u.slice(0, 48), "owner");
    if (!found) continue;
    return {
      ...found,
      revision: r,
      streamMethod: parameters.stmMethod ?? "aes256",
      stringMethod: parameters.strMethod ?? "aes256",
      permissions: provenPermissions(parameters, found.key),
    };
  }
  return null;
}

/** An entry for checking is a hash of 32 bytes, a validation salt of 8 and a key salt of 8. */
function tryPassword(
  hash: PasswordHash,
  password: Uint8Array,
  check: Uint8Array | null,
  wrappedKey: Uint8Array | null,
  extra: Uint8Array,
  role: UnlockedKey["role"],
): Pick<UnlockedKey, "key" | "role"> | null {
  if (!check || !wrappedKey || check.length < 48 || wrappedKey.length < 32) return null;
  if (!firstBytesEqual(hash(password, check.slice(32, 40), extra), check, 32)) return null;
  const wrappingKey = hash(password, check.slice(40, 48), extra);
  return { key: aesCbcDecrypt(wrappingKey, ZERO_VECTOR, wrappedKey.slice(0, 32), false), role };
}

/**
 * P stands in the clear, where any text editor can change it. Perms repeats it under the file key, so a right counts only
 * when both grant it. A Perms that does not decrypt to its mark says nothing.
 */
function provenPermissions({ p, perms }: EncryptionParameters, key: Uint8Array): number {
  if (!perms || perms.length < 16) return p;
  const block = aesDecryptBlock(key, perms.slice(0, 16));
  if (String.fromCharCode(...block.slice(9, 12)) !== "adb") return p;
  return p & viewBytes(block).getInt32(0, true);
}

/** The hash of revision 6 (ISO 32000-2, algorithm 2.B). */
export function hash2B(password: Uint8Array, salt: Uint8Array, extra: Uint8Array): Uint8Array {
  let key = sha256(joinBytes([password, salt, extra]));
  let lastByte = 0;
  for (let round = 0; round < 64 || (lastByte > round - 32 && round <= LAST_HASH_ROUND); round++) {
    const once = joinBytes([password, key, extra]);
    const repeated = joinBytes(Array<Uint8Array>(64).fill(once));
    const encrypted = aesCbcEncrypt(key.slice(0, 16), key.slice(16, 32), repeated);
    // 256 leaves 1 when divided by 3, so the sum of the bytes has the remainder of the number that they write.
    const remainder = encrypted.subarray(0, 16).reduce((sum, byte) => sum + byte, 0) % 3;
    key = [sha256, sha384, sha512][remainder]!(encrypted);
    lastByte = encrypted.at(-1)!;
  }
  return key.slice(0, 32);
}
