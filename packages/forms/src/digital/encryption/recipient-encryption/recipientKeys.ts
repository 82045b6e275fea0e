/*
 * Decides whether a certificate can be encrypted to, and does the RSA encryption. recipientKey
 * sorts certificates by key algorithm into curves and RSA keys, whose numbers rsaPkcs1Encrypt then
 * uses; rsaOaepEncrypt hands the certificate's key to the platform instead. Refusals that another
 * certificate would solve are RecipientErrors, while a failing random source gives a plain Error.
 */
import { pow } from "@noble/curves/abstract/modular.js";
import { bytesToNumberBE, numberToBytesBE } from "@noble/curves/utils.js";
import { drawBytes, type RandomSource } from "@quorvel/pdf/security/standard-handler/randomSource";
import { child, expect, isUniversal, parseDer, readBitString, readOid, TAG } from "../../asn1/derReader";
import type { ParsedCertificate } from "../../certificates/certificate";
import { EC_PUBLIC_KEY, RSA_ENCRYPTION } from "../../keys/provider/algorithms";
import { own } from "../../keys/provider/providerBytes";
import { PUBSEC_LIMITS } from "../envelopeLimits";
import { EC_CURVES, type EcCurve, montgomeryCurve } from "../key-agreement/ellipticCurves";

/** What the person can mend. The message is a sentence for them. */
export class RecipientError extends Error {
  override readonly name = "RecipientError";
}

export interface RsaPublicKey {
  readonly modulus: bigint;
  readonly exponent: bigint;
  /** The length of the modulus. */
  readonly bytes: number;
}

export type PublicKey =
  { readonly kind: "rsa"; readonly key: RsaPublicKey } | { readonly kind: "ec"; readonly curve: EcCurve };

export interface KeyRules {
  /** Whether elliptic curve keys are taken, and those on the newer curves. */
  readonly allowEcdh: boolean;
  readonly allowXdh: boolean;
}

const MIN_MODULUS_BITS = 1024;

/** The key that a certificate's holder can be written to with; fails with a `RecipientError` when there is none. */
export function recipientKey(certificate: ParsedCertificate, { allowEcdh, allowXdh }: KeyRules): PublicKey {
  const { oid, params } = certificate.keyAlgorithm;
  // The newer curves are named by the key algorithm itself. For the others the algorithm just says
  // elliptic curve, and the parameters name which one.
  const isMontgomery = EC_CURVES.some((curve) => curve.oid === oid);
  // With allowEcdh off, curve keys also go this way, so that rsaPublicKey refuses them with the
  // message that RSA is needed.
  if (!allowEcdh || (oid !== EC_PUBLIC_KEY && !isMontgomery)) return { kind: "rsa", key: rsaPublicKey(certificate) };
  const named = isMontgomery ? oid : isUniversal(params, TAG.OID) ? readOid(params) : "";
  const curve = EC_CURVES.find((known) => known.oid === named);
  if (curve && (allowXdh || !montgomeryCurve(curve))) return { kind: "ec", curve };
  const taken = allowXdh ? "P-256, P-384, P-521, X25519 and X448" : "P-256, P-384 and P-521";
  throw new RecipientError(`Only ${taken} elliptic-curve certificates can be used to encrypt a file.`);
}

function rsaPublicKey({ keyAlgorithm, spki }: ParsedCertificate): RsaPublicKey {
  if (keyAlgorithm.oid !== RSA_ENCRYPTION) {
    throw new RecipientError("Only RSA certificates can be used to encrypt a file.");
  }
  const key = parseDer(readBitString(child(parseDer(spki), 1, "public key")));
  // A DER INTEGER puts a zero byte before a high first bit; the conversion to a number drops it,
  // so it doesn't count in the key's size.
  const part = (index: number) => bytesToNumberBE(expect(key.children[index], TAG.INTEGER, "a number").content);
  const [modulus, exponent] = [part(0), part(1)];
  const bits = modulus.toString(2).length;
  if (bits < MIN_MODULUS_BITS || bits > PUBSEC_LIMITS.maxModulusBits) {
    throw new RecipientError("The certificate's RSA key size cannot be used.");
  }
  // An exponent of 1 would leave the message as it is, and an even one can't be undone by any
  // private key.
  if (exponent < 3n || exponent >= modulus || exponent % 2n === 0n) {
    throw new RecipientError("The certificate's RSA key cannot be used.");
  }
  // Rounded up, as a modulus of 1025 bits takes 129 bytes.
  return { modulus, exponent, bytes: Math.ceil(bits / 8) };
}

/**
 * About one draw in 256 gives zero. The bound makes a source that yields nothing but zeros end in
 * an error, not in an endless loop.
 */
const MAX_DRAWS = 65;

/** RSAES-PKCS1-v1_5, which the platform doesn't offer. */
export function rsaPkcs1Encrypt(
  { modulus, exponent, bytes }: RsaPublicKey,
  message: Uint8Array,
  random: RandomSource,
): Uint8Array {
  // The 11 bytes are the two leading ones, at least eight random ones and the zero before the
  // message.
  if (message.length > bytes - 11) throw new RecipientError("The certificate's key is too small.");
  const block = new Uint8Array(bytes);
  const messageAt = bytes - message.length;
  block[1] = 2;
  // None of these may be zero, because the reader takes the first zero as the end of the padding.
  // For a 32-byte message in 128 bytes, the message starts at 96, positions 2 to 94 are random and
  // 95 stays zero.
  for (let at = 2; at < messageAt - 1; at++) block[at] = nonZeroByte(random);
  block.set(message, messageAt);
  const number = bytesToNumberBE(block);
  block.fill(0);
  // Padded to the full length of the modulus, since a result with leading zeros would otherwise
  // come out too short.
  return numberToBytesBE(pow(number, exponent, modulus), bytes);
}

function nonZeroByte(random: RandomSource): number {
  for (let draw = 0; draw < MAX_DRAWS; draw++) {
    const [byte] = drawBytes(random, 1);
    if (byte) return byte;
  }
  throw new Error("the random source gave no usable byte");
}

export async function rsaOaepEncrypt({ spki }: ParsedCertificate, message: Uint8Array): Promise<Uint8Array> {
  // Has to stay SHA-1 as long as the envelope's entry names OAEP with empty parameters.
  const parameters = { name: "RSA-OAEP", hash: "SHA-1" };
  const key = await crypto.subtle.importKey("spki", own(spki), parameters, false, ["encrypt"]);
  return new Uint8Array(await crypto.subtle.encrypt({ name: "RSA-OAEP" }, key, own(message)));
}
