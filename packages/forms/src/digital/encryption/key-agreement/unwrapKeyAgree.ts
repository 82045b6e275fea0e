/*
 * Recovers a content key that was wrapped under an elliptic curve agreement. The entry gives the
 * originator's public key and the derivation settings, the private key turns that public key into
 * a shared secret, the secret becomes a wrapping key, and that key unwraps the recipient's copy.
 * X25519 and X448 are computed by the noble library, the P curves by Web Crypto. The helpers throw
 * on bad input, and the exported function turns each throw into null.
 */
import {
  child,
  type DerNode,
  expect,
  isContext,
  isUniversal,
  parseDer,
  readAlgorithm,
  readBitString,
  readOid,
  readSmallInt,
  TAG,
} from "../../asn1/derReader";
import { readableCertificates } from "../../certificates/parseCertificate";
import { EC_PUBLIC_KEY } from "../../keys/provider/algorithms";
import { own } from "../../keys/provider/providerBytes";
import { identityOf, isSameRecipient, readRecipientId } from "../identities";
import { aesKeyUnwrap, type Derivation, wrappingKey } from "./derivation";
import { type EcdhKey, HKDF_HASH, KDF_HASH, montgomeryCurve, WRAP_BYTES } from "./ellipticCurves";

/** What a hostile envelope may make us do. */
export const ECDH_LIMITS = { maxMaterialBytes: 256, maxRecipientKeys: 1024, maxOriginatorCertificates: 64 } as const;

/** An entry of an envelope for recipients with elliptic curve keys. */
export interface KeyAgreeEntry {
  /**
   * Holds what its recipients share: the originator, the optional material and the algorithms.
   */
  readonly entry: DerNode;
  /** The part of it that names the person. */
  readonly recipient: DerNode;
}

/**
 * The content key of `want` bytes. Null for whatever is wrong: who holds another key must not learn which step failed.
 * `certificates` are those that the envelope brings, as DER.
 */
export async function unwrapKeyAgree(
  { entry, recipient }: KeyAgreeEntry,
  key: EcdhKey,
  want: number,
  certificates: readonly Uint8Array[] = [],
): Promise<Uint8Array | null> {
  try {
    const { originator, derivation } = readEntry(entry, key);
    const wrapped = expect(recipient.children[1], TAG.OCTET_STRING, "a wrapped key").content;
    // AES key wrap adds 8 bytes, so a 32-byte content key must arrive as 40. Checking this first
    // avoids a key agreement for an entry that can't give the wanted length.
    if (wrapped.length !== want + 8) return null;
    const secret = montgomeryCurve(key.curve)
      ? montgomerySecret(originator, key)
      : await providerSecret(originator, key, certificates);
    // This overwrites the secret, even when the derivation fails, so the secret can't be used
    // after this call.
    const wrapping = await wrappingKey(secret, derivation);
    const unwrapped = aesKeyUnwrap(wrapping, wrapped);
    wrapping.fill(0);
    return unwrapped;
  } catch {
    return null;
  }
}

/**
 * The return type `never` lets this stand after `??` and narrows types after a check. The message
 * stays inside, because the catch in `unwrapKeyAgree` drops it.
 */
function refuse(): never {
  throw new Error("This envelope can't be opened");
}

function readEntry(entry: DerNode, { curve }: EcdhKey): { originator: DerNode; derivation: Derivation } {
  const [version, sender, third, fourth] = entry.children;
  if (readSmallInt(expect(version, TAG.INTEGER, "a version")) !== 3 || !isContext(sender, 0)) refuse();
  // The material is optional and shifts what follows: with it the algorithm is the fourth child,
  // without it the third.
  const material = isContext(third, 1) ? expect(third.children[0], TAG.OCTET_STRING, "material").content : null;
  if (material && material.length > ECDH_LIMITS.maxMaterialBytes) refuse();
  const algorithm = expect(material ? fourth : third, TAG.SEQUENCE, "an algorithm");
  const scheme = readOid(child(algorithm, 0, "scheme"));
  // HKDF schemes count for X25519 and X448 only. For a P curve this is undefined, the X9.63 table
  // doesn't list the scheme either, and the entry is refused.
  const hkdfHash = montgomeryCurve(curve) && HKDF_HASH.get(scheme);
  const hash = hkdfHash ?? KDF_HASH.get(scheme) ?? refuse();
  const wrap = expect(algorithm.children[1], TAG.SEQUENCE, "a key wrap");
  const bytes = WRAP_BYTES.get(readAlgorithm(wrap).oid) ?? refuse();
  // `wrap.bytes` goes in as it was read, since the derivation mixes in the exact encoding and a
  // different one would give another key.
  const derivation: Derivation = { kind: hkdfHash ? "hkdf" : "x963", hash, wrap: wrap.bytes, material, bytes };
  return { originator: child(sender, 0, "originator"), derivation };
}

function montgomerySecret(originator: DerNode, { pkcs8, curve }: EcdhKey): Uint8Array {
  const [algorithm, point] = isContext(originator, 1) ? originator.children : [];
  const names = expect(algorithm, TAG.SEQUENCE, "an algorithm").children;
  const bits = expect(point, TAG.BIT_STRING, "a public key");
  // The algorithm must be the curve's identifier alone, without parameters, and the bit string
  // must have no unused bits. The point must then be exactly as long as a coordinate, 32 bytes for
  // X25519 and 56 for X448.
  const fits = names.length === 1 && readOid(names[0]!) === curve.oid && bits.content[0] === 0;
  const publicKey = readBitString(bits);
  if (!fits || publicKey.length !== curve.bytes) refuse();
  // The key itself is a string within a string.
  const stored = expect(parseDer(pkcs8).children[2], TAG.OCTET_STRING, "a private key").content;
  const privateKey = expect(parseDer(stored), TAG.OCTET_STRING, "a private key").content;
  return montgomeryCurve(curve)!.getSharedSecret(privateKey, publicKey);
}

/** The platform knows the other curves, and checks that the originator's point lies on the curve. */
async function providerSecret(
  originator: DerNode,
  { pkcs8, curve }: EcdhKey,
  certificates: readonly Uint8Array[],
): Promise<Uint8Array> {
  const algorithm = { name: "ECDH", namedCurve: curve.name };
  // Web Crypto accepts an ECDH public key only with an empty list of usages; the private key below
  // carries `deriveBits`.
  const importKey = (format: "raw" | "spki", bytes: Uint8Array) =>
    crypto.subtle.importKey(format, own(bytes), algorithm, false, []);
  // Under [1] the originator's key stands in the entry itself. Otherwise the originator is named
  // by a certificate, which must be among those the envelope brings.
  const publicKey = isContext(originator, 1)
    ? await importKey("raw", pointOf(originator, curve))
    : await importKey("spki", (await originatorSpki(originator, certificates)) ?? refuse());
  const secretKey = own(pkcs8);
  const privateKey = await crypto.subtle.importKey("pkcs8", secretKey, algorithm, false, ["deriveBits"]);
  secretKey.fill(0);
  const parameters = { name: "ECDH", public: publicKey };
  // Asks for the whole coordinate: 528 bits, or 66 bytes, for P-521.
  return new Uint8Array(await crypto.subtle.deriveBits(parameters, privateKey, 8 * curve.bytes));
}

function pointOf(originator: DerNode, { oid, bytes }: EcdhKey["curve"]): Uint8Array {
  const { oid: kind, params } = readAlgorithm(child(originator, 0, "algorithm"));
  // Parameters that aren't an identifier are let through, and the point is then read on the
  // recipient's own curve.
  const isOtherCurve = isUniversal(params, TAG.OID) && readOid(params) !== oid;
  const bits = expect(originator.children[1], TAG.BIT_STRING, "a public key");
  const point = readBitString(bits);
  // An uncompressed point is the byte 4 and two coordinates, so 65 bytes for P-256 and 133 for
  // P-521.
  const isUncompressed = bits.content[0] === 0 && point[0] === 4 && point.length === 1 + 2 * bytes;
  if (kind !== EC_PUBLIC_KEY || isOtherCurve || !isUncompressed) refuse();
  return point;
}

/** The public key of an originator that is named by its certificate. */
async function originatorSpki(identifier: DerNode, certificates: readonly Uint8Array[]): Promise<Uint8Array | null> {
  const named = readRecipientId(identifier);
  for (const certificate of readableCertificates(certificates.slice(0, ECDH_LIMITS.maxOriginatorCertificates))) {
    if (named && isSameRecipient(named, await identityOf(certificate))) return certificate.spki;
  }
  // Also reached when the identifier can't be read; the caller refuses on null.
  return null;
}
