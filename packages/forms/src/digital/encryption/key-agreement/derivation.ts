import { aeskw } from "@noble/ciphers/aes.js";
import { joinBytes } from "@quorvel/core/bytes";
import { w } from "../../asn1/derWriter";
import type { DigestName } from "../../keys/provider/algorithms";
import { digest } from "../../keys/provider/digests";
import { own } from "../../keys/provider/providerBytes";

/** How the key is made that wraps another one. */
export interface Derivation {
  readonly kind: "x963" | "hkdf";
  readonly hash: DigestName;
  /** The DER algorithm identifier of the key wrap, as it stands in the envelope. */
  readonly wrap: Uint8Array;
  /** Keying material that both sides know. */
  readonly material: Uint8Array | null;
  /** Of the key to make. */
  readonly bytes: number;
}

/** The key that a shared secret gives. The secret is overwritten. */
export async function wrappingKey(secret: Uint8Array, derivation: Derivation): Promise<Uint8Array> {
  const { kind, hash, wrap, material, bytes } = derivation;
  const info = sharedInfo(wrap, material, 8 * bytes);
  try {
    return await (kind === "hkdf" ? hkdf(hash, material, secret, info, bytes) : x963Kdf(hash, secret, info, bytes));
  } finally {
    secret.fill(0);
  }
}

/** What both sides mix into a key (RFC 5753, section 7.2). */
function sharedInfo(wrap: Uint8Array, material: Uint8Array | null, keyBits: number): Uint8Array {
  const bits = Uint8Array.of(keyBits >>> 24, keyBits >>> 16, keyBits >>> 8, keyBits);
  const entity = material ? [w.explicit(0, w.octets(material))] : [];
  return w.seq(wrap, ...entity, w.explicit(2, w.octets(bits)));
}

function checkLength(length: number): void {
  if (length < 1 || length > 64) throw new Error("a wrong key length");
}

async function x963Kdf(hash: DigestName, secret: Uint8Array, info: Uint8Array, length: number): Promise<Uint8Array> {
  checkLength(length);
  const key = new Uint8Array(length);
  for (let at = 0, counter = 1; at < length; counter++) {
    const input = joinBytes([secret, Uint8Array.of(0, 0, 0, counter), info]);
    const block = await digest(hash, input);
    key.set(block.subarray(0, length - at), at);
    at += block.length;
    input.fill(0);
    block.fill(0);
  }
  return key;
}

export async function hkdf(
  hash: DigestName,
  salt: Uint8Array | null,
  secret: Uint8Array,
  info: Uint8Array,
  length: number,
): Promise<Uint8Array> {
  checkLength(length);
  const key = await crypto.subtle.importKey("raw", own(secret), "HKDF", false, ["deriveBits"]);
  const parameters = { name: "HKDF", hash, salt: own(salt ?? new Uint8Array()), info: own(info) };
  return new Uint8Array(await crypto.subtle.deriveBits(parameters, key, 8 * length));
}

/** Wraps a key of 16 to 64 bytes (RFC 3394). */
export function aesKeyWrap(wrapping: Uint8Array, key: Uint8Array): Uint8Array {
  const fits = [16, 24, 32].includes(wrapping.length) && key.length % 8 === 0 && key.length >= 16 && key.length <= 64;
  if (!fits) throw new Error("a wrong key wrap length");
  return aeskw(wrapping).encrypt(key);
}

/** Null for what wasn't wrapped with this key. */
export function aesKeyUnwrap(wrapping: Uint8Array, wrapped: Uint8Array): Uint8Array | null {
  if (wrapped.length > 72) return null;
  try {
    return aeskw(wrapping).decrypt(wrapped);
  } catch {
    return null;
  }
}
