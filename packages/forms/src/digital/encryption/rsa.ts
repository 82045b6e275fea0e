import { hexToBytes } from "@noble/hashes/utils.js";
import { hexText } from "@quorvel/core/hexText";
import { drawBytes, type RandomSource } from "@quorvel/pdf/security/standard-handler/randomSource";
import {
  type Algorithm,
  child,
  type DerNode,
  expect,
  isContext,
  parseDer,
  readAlgorithm,
  TAG,
} from "../asn1/derReader";
import { PUBSEC_LIMITS, PUBSEC_OID } from "./envelopeLimits";

/** An RSA private key, its members named as in RFC 8017. */
export interface RsaPrivateKey {
  readonly n: bigint;
  readonly e: bigint;
  readonly d: bigint;
  readonly p: bigint;
  readonly q: bigint;
  readonly dp: bigint;
  readonly dq: bigint;
  readonly qinv: bigint;
  /** The length of the modulus in bytes. */
  readonly k: number;
}

const MIN_MODULUS_BITS = 512;
const MAX_DRAWS = 16;

function toNumber(bytes: Uint8Array): bigint {
  return bytes.length === 0 ? 0n : BigInt(`0x${hexText(bytes)}`);
}

function toBytes(value: bigint, length: number): Uint8Array {
  return hexToBytes(value.toString(16).padStart(2 * length, "0"));
}

/** Reads a DER PrivateKeyInfo. Null for other keys than RSA and for sizes that aren't taken. */
export function rsaPrivateKey(pkcs8: Uint8Array): RsaPrivateKey | null {
  const info = parseDer(pkcs8);
  if (readAlgorithm(child(info, 1, "algorithm")).oid !== PUBSEC_OID.rsaEncryption) return null;
  const key = parseDer(expect(child(info, 2, "private key"), TAG.OCTET_STRING, "a private key").content);
  const part = (index: number) => toNumber(expect(child(key, index, "key part"), TAG.INTEGER, "an integer").content);
  const n = part(1);
  const bits = n.toString(2).length;
  if (bits < MIN_MODULUS_BITS || bits > PUBSEC_LIMITS.maxModulusBits) return null;
  const [e, d, p, q, dp, dq, qinv] = [part(2), part(3), part(4), part(5), part(6), part(7), part(8)];
  return { n, e, d, p, q, dp, dq, qinv, k: Math.ceil(bits / 8) };
}

function power(base: bigint, exponent: bigint, modulus: bigint): bigint {
  let result = 1n % modulus;
  let square = base % modulus;
  for (let rest = exponent; rest > 0n; rest >>= 1n) {
    if (rest & 1n) result = (result * square) % modulus;
    square = (square * square) % modulus;
  }
  return result;
}

/** Null for a value that shares a factor with the modulus. */
function inverse(value: bigint, modulus: bigint): bigint | null {
  let [a, b] = [value, modulus];
  let [x, next] = [1n, 0n];
  while (b !== 0n) {
    const quotient = a / b;
    [a, b] = [b, a - quotient * b];
    [x, next] = [next, x - quotient * next];
  }
  return a === 1n ? ((x % modulus) + modulus) % modulus : null;
}

/** A random number and its inverse. */
function blinding({ n, k }: RsaPrivateKey, random: RandomSource): { factor: bigint; undo: bigint } {
  for (let draw = 0; draw < MAX_DRAWS; draw++) {
    const factor = (toNumber(drawBytes(random, k)) % (n - 3n)) + 2n;
    const undo = inverse(factor, n);
    if (undo !== null) return { factor, undo };
  }
  throw new Error("the random source gave no usable number");
}

/** `c` to the power of d. It is blinded, so that the time taken tells nothing about the key. */
function rsaPrivateOp(key: RsaPrivateKey, c: bigint, random: RandomSource): bigint {
  const { n, e, p, q, dp, dq, qinv } = key;
  const { factor, undo } = blinding(key, random);
  const blinded = (c * power(factor, e, n)) % n;
  const m1 = power(blinded, dp, p);
  const m2 = power(blinded, dq, q);
  const difference = (((m1 - m2) % p) + p) % p;
  const m = m2 + ((qinv * difference) % p) * q;
  return (m * undo) % n;
}

/**
 * Decrypts a key of `want` bytes (RSAES-PKCS1-v1_5). Whatever is wrong with the ciphertext, it gives random bytes instead of
 * an error: a caller that learned which check failed could decrypt others' keys.
 */
export function rsaPkcs1Decrypt(
  key: RsaPrivateKey,
  ciphertext: Uint8Array,
  want: number,
  random: RandomSource,
): Uint8Array {
  const fallback = drawBytes(random, want);
  const c = toNumber(ciphertext);
  if (ciphertext.length !== key.k || c >= key.n) return fallback;
  const message = toBytes(rsaPrivateOp(key, c, random), key.k);
  let bad = message[0]! | (message[1]! ^ 2);
  let zeroAt = 0;
  for (let i = 2; i < message.length; i++) if (message[i] === 0 && zeroAt === 0) zeroAt = i;
  bad |= Number(zeroAt < 10) | Number(message.length - zeroAt - 1 !== want);
  const mask = bad === 0 ? 0 : 255;
  const start = message.length - want;
  return fallback.map((byte, i) => (byte & mask) | ((message[start + i] ?? 0) & ~mask));
}

/** The digest that RSAES-OAEP parameters name; null for parameters that aren't taken, such as a label. */
export function oaepHash({ params }: Algorithm): "SHA-1" | "SHA-256" | null {
  let digest: string = PUBSEC_OID.sha1;
  let maskDigest: string = PUBSEC_OID.sha1;
  for (const part of params?.children ?? []) {
    const value = readAlgorithm(child(part, 0, "parameter"));
    if (isContext(part, 0)) digest = value.oid;
    else if (isContext(part, 1) && value.oid === PUBSEC_OID.mgf1) maskDigest = algorithmIn(value.params);
    else return null;
  }
  if (digest !== maskDigest) return null;
  return digest === PUBSEC_OID.sha256 ? "SHA-256" : digest === PUBSEC_OID.sha1 ? "SHA-1" : null;
}

function algorithmIn(params: DerNode | null): string {
  return params ? readAlgorithm(params).oid : PUBSEC_OID.sha1;
}
