import { sha1 } from "@noble/hashes/legacy.js";
import { sha256, sha384, sha512 } from "@noble/hashes/sha2.js";
import { joinBytes } from "@quorvel/core/bytes";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { DigestName } from "../provider/algorithms";

/** What a derived key is for. */
export const KEY_PURPOSE = { key: 1, vector: 2, mac: 3 } as const;

export interface P12KdfOptions {
  readonly digest: DigestName;
  /** See `bmpPassword`. */
  readonly password: Uint8Array;
  readonly salt: Uint8Array;
  readonly purpose: (typeof KEY_PURPOSE)[keyof typeof KEY_PURPOSE];
  readonly iterations: number;
  /** In bytes. */
  readonly length: number;
}

/** The provider would take a turn of the event loop for each of up to millions of iterations. */
const HASHES = { "SHA-1": sha1, "SHA-256": sha256, "SHA-384": sha384, "SHA-512": sha512 } as const;
const ITERATIONS_PER_LOOK = 1024;

/** How many bytes a digest has. */
export function digestLength(name: DigestName): number {
  return HASHES[name].outputLen;
}

/** The form of a password that old files derive their keys from: UTF-16 with a zero at the end. */
export function bmpPassword(password: string): Uint8Array {
  const bytes = new Uint8Array(2 * password.length + 2);
  for (let i = 0; i < password.length; i++) {
    const unit = password.charCodeAt(i);
    bytes[2 * i] = unit >> 8;
    bytes[2 * i + 1] = unit;
  }
  return bytes;
}

/** The key derivation of PKCS#12 (RFC 7292, appendix B.2). */
export async function p12Kdf(options: P12KdfOptions): Promise<Uint8Array> {
  const { digest, password, salt, purpose, iterations, length } = options;
  const hash = HASHES[digest];
  const { blockLen } = hash;
  const pause = pauseEvery(25);
  const start = new Uint8Array(blockLen).fill(purpose);
  const input = joinBytes([filled(salt, blockLen), filled(password, blockLen)]);
  const parts: Uint8Array[] = [];
  for (let made = 0; made < length; made += hash.outputLen) {
    let part = hash(joinBytes([start, input]));
    for (let i = 1; i < iterations; i++) {
      part = hash(part);
      if (i % ITERATIONS_PER_LOOK === 0) await pause();
    }
    parts.push(part);
    const addend = repeated(part, blockLen);
    for (let at = 0; at < input.length; at += blockLen) addOneMore(input.subarray(at, at + blockLen), addend);
  }
  input.fill(0);
  return joinBytes(parts).slice(0, length);
}

/** The bytes again and again, up to the next whole block. */
function filled(bytes: Uint8Array, blockLen: number): Uint8Array {
  return repeated(bytes, blockLen * Math.ceil(bytes.length / blockLen));
}

function repeated(bytes: Uint8Array, length: number): Uint8Array {
  return Uint8Array.from({ length }, (_, i) => bytes[i % bytes.length]!);
}

/** Adds the addend and 1, as numbers. */
function addOneMore(block: Uint8Array, addend: Uint8Array): void {
  let carry = 1;
  for (let i = block.length - 1; i >= 0; i--) {
    carry += block[i]! + addend[i]!;
    block[i] = carry;
    carry >>= 8;
  }
}
