import { firstBytesEqual, joinBytes } from "@quorvel/core/bytes";
import type { EncryptionParameters } from "../../objects/reader/encryptionParameters";
import { md5 } from "../ciphers/hashes";
import { rc4 } from "../ciphers/rc4";
import type { UnlockedKey } from "./cryptMethod";
import { passwordForms } from "./passwordForms";

const MAX_ID_BYTES = 1024;

/** Fills up passwords of fewer than 32 bytes (ISO 32000-1, algorithm 2, step a). */
const PADDING = Uint8Array.of(
  ...[0x28, 0xbf, 0x4e, 0x5e, 0x4e, 0x75, 0x8a, 0x41, 0x64, 0x00, 0x4e, 0x56, 0xff, 0xfa, 0x01, 0x08],
  ...[0x2e, 0x2e, 0x00, 0xb6, 0xd0, 0x68, 0x3e, 0x80, 0x2f, 0x0c, 0xa9, 0xfe, 0x64, 0x53, 0x69, 0x7a],
);

/** Finds the key of a file of revision 2, 3 or 4: RC4, or AES with 128 bits. */
export function unlockRevision4(parameters: EncryptionParameters, password: string): UnlockedKey | null {
  const { v, r, o, u } = parameters;
  if (![1, 2, 4].includes(v) || ![2, 3, 4].includes(r)) return null;
  if (!o || !u || o.length < 32 || u.length < 32) return null;
  const keyBytes = fileKeyBytes(parameters);
  if (keyBytes === null) return null;
  const streamMethod = v === 4 ? (parameters.stmMethod ?? "none") : "rc4";
  const stringMethod = v === 4 ? (parameters.strMethod ?? "none") : "rc4";
  const methods = [streamMethod, stringMethod];
  // AES runs with keys of its own lengths only, which no other combination of these revisions gives.
  if (methods.includes("aes256") || (methods.includes("aes128") && keyBytes !== 16)) return null;

  const found = findFileKey(parameters, passwordForms(password, r)[0]!, keyBytes);
  if (!found) return null;
  // Writers of version 4 encrypt with 128 bits whatever length they state: the rest of a shorter key is zeros.
  const key = v === 4 ? joinBytes([found.key, new Uint8Array(16 - keyBytes)]) : found.key;
  return { key, role: found.role, revision: r, streamMethod, stringMethod, permissions: parameters.p };
}

/** The length of the file key, or null when the file states an impossible one. */
function fileKeyBytes(parameters: EncryptionParameters): number | null {
  const bits = fileKeyBits(parameters);
  if (bits < 40 || bits > 128 || bits % 8 !== 0) return null;
  return parameters.r === 2 ? 5 : bits / 8;
}

function fileKeyBits({ v, length, cfLength, stmMethod, strMethod }: EncryptionParameters): number {
  if (v === 1) return 40;
  if (v === 4 && (stmMethod === "aes128" || strMethod === "aes128")) return 128;
  if (v === 4 && cfLength !== null) return cfLength <= 16 ? 8 * cfLength : cfLength;
  return length ?? 40;
}

function findFileKey(
  parameters: EncryptionParameters,
  typed: Uint8Array,
  keyBytes: number,
): Pick<UnlockedKey, "key" | "role"> | null {
  const id = parameters.id.slice(0, MAX_ID_BYTES);
  const asUser = fileKeyR4(parameters, padPassword(typed), keyBytes, id);
  if (userKeyChecks(parameters, asUser, id)) return { key: asUser, role: "user" };
  const asOwner = fileKeyR4(parameters, userPasswordFromOwner(parameters, typed, keyBytes), keyBytes, id);
  return userKeyChecks(parameters, asOwner, id) ? { key: asOwner, role: "owner" } : null;
}

function padPassword(password: Uint8Array): Uint8Array {
  return joinBytes([password.slice(0, 32), PADDING]).slice(0, 32);
}

/** ISO 32000-1, algorithm 2. */
function fileKeyR4(
  parameters: EncryptionParameters,
  paddedPassword: Uint8Array,
  keyBytes: number,
  id: Uint8Array,
): Uint8Array {
  const { o, p, r, encryptMetadata } = parameters;
  const permissions = Uint8Array.of(p, p >> 8, p >> 16, p >> 24);
  const plainMetadata = new Uint8Array(r >= 4 && !encryptMetadata ? 4 : 0).fill(0xff);
  let digest: Uint8Array = md5(joinBytes([paddedPassword, ownerEntry(o), permissions, id, plainMetadata]));
  for (let round = 0; r >= 3 && round < 50; round++) digest = md5(digest.slice(0, keyBytes));
  return digest.slice(0, keyBytes);
}

/** Whether a key makes the file's U entry (algorithms 4 and 5). */
function userKeyChecks({ r, u }: EncryptionParameters, key: Uint8Array, id: Uint8Array): boolean {
  if (!u) return false;
  if (r === 2) return firstBytesEqual(rc4(key, PADDING), u, 32);
  let check: Uint8Array = md5(joinBytes([PADDING, id]));
  for (let pass = 0; pass < 20; pass++) check = rc4(xored(key, pass), check);
  return firstBytesEqual(check, u, 16);
}

/** The padded user password that the O entry holds (algorithm 7, with the key of algorithm 3). */
function userPasswordFromOwner(
  { o, r }: EncryptionParameters,
  ownerPassword: Uint8Array,
  keyBytes: number,
): Uint8Array {
  let digest: Uint8Array = md5(padPassword(ownerPassword));
  for (let round = 0; r >= 3 && round < 50; round++) digest = md5(digest);
  const key = digest.slice(0, keyBytes);
  let password = ownerEntry(o);
  for (let pass = r >= 3 ? 19 : 0; pass >= 0; pass--) password = rc4(xored(key, pass), password);
  return password;
}

function ownerEntry(o: Uint8Array | null): Uint8Array {
  return (o ?? new Uint8Array(0)).slice(0, 32);
}

function xored(key: Uint8Array, value: number): Uint8Array {
  return key.map((byte) => byte ^ value);
}
