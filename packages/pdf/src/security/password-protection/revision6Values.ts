import { joinBytes } from "@quorvel/core/bytes";
import { aesCbcEncrypt, aesEncryptBlock } from "../ciphers/aes";
import { drawBytes, type RandomSource } from "../standard-handler/randomSource";
import { hash2B } from "../standard-handler/revision6";

/** The entries of a new Encrypt dictionary of revision 6. */
export interface Revision6Values {
  readonly u: Uint8Array;
  readonly ue: Uint8Array;
  readonly o: Uint8Array;
  readonly oe: Uint8Array;
  readonly perms: Uint8Array;
}

const NOTHING = new Uint8Array(0);

/** ISO 32000-2, algorithms 8, 9 and 10. */
export function makeR6Values(
  openPassword: Uint8Array,
  permissionsPassword: Uint8Array,
  p: number,
  random: RandomSource,
): Revision6Values {
  const fileKey = drawBytes(random, 32);
  const [u, ue] = wrapKey(fileKey, openPassword, NOTHING, random);
  const [o, oe] = wrapKey(fileKey, permissionsPassword, u, random);
  return { u, ue, o, oe, perms: sealPermissions(fileKey, p, random) };
}

/** The entry that a password is checked against, and the file key encrypted under that password. */
function wrapKey(
  fileKey: Uint8Array,
  password: Uint8Array,
  extra: Uint8Array,
  random: RandomSource,
): [check: Uint8Array, wrapped: Uint8Array] {
  const salts = drawBytes(random, 16);
  const check = joinBytes([hash2B(password, salts.slice(0, 8), extra), salts]);
  const wrappingKey = hash2B(password, salts.slice(8), extra);
  return [check, aesCbcEncrypt(wrappingKey, new Uint8Array(16), fileKey)];
}

/** The permissions under the file key, so that readers notice when P was changed. */
function sealPermissions(fileKey: Uint8Array, p: number, random: RandomSource): Uint8Array {
  const mark = new TextEncoder().encode("Tadb");
  const block = joinBytes([
    Uint8Array.of(p, p >> 8, p >> 16, p >> 24),
    new Uint8Array(4).fill(0xff),
    mark,
    drawBytes(random, 4),
  ]);
  return aesEncryptBlock(fileKey, block);
}
