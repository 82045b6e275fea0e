/*
 * Builds one CMS EnvelopedData in DER. The content is encrypted once with a random key, and that
 * key is then encrypted separately for each certificate. An RSA certificate gets the key directly;
 * for an elliptic curve, a one-time key pair yields a shared secret, from which a wrapping key is
 * derived. Each entry tells its holder which certificate it is for and which algorithms to use, so
 * what is written must match what was computed.
 */
import { joinBytes } from "@quorvel/core/bytes";
import { aesCbcEncrypt } from "@quorvel/pdf/security/ciphers/aes";
import { drawBytes, type RandomSource } from "@quorvel/pdf/security/standard-handler/randomSource";
import { child, parseDer, readBitString } from "../../asn1/derReader";
import { encode, w } from "../../asn1/derWriter";
import type { ParsedCertificate } from "../../certificates/certificate";
import { own } from "../../keys/provider/providerBytes";
import { PUBSEC_OID } from "../envelopeLimits";
import { identityOf } from "../identities";
import { aesKeyWrap, wrappingKey } from "../key-agreement/derivation";
import { type EcCurve, HKDF_HASH, montgomeryCurve } from "../key-agreement/ellipticCurves";
import { type KeyRules, recipientKey, rsaOaepEncrypt, rsaPkcs1Encrypt } from "./recipientKeys";

/** How envelopes are written. */
export interface EnvelopeStyle extends KeyRules {
  readonly keyTransport: "rsa-pkcs1" | "rsa-oaep";
  /** How keys are derived on the newer curves. */
  readonly xdhKdf: "x963" | "hkdf";
  /**
   * Whether an entry names its certificate by issuer and serial number or by key identifier. It
   * also affects the version numbers.
   */
  readonly recipientId: "issuer" | "key-id";
}

/** What the holders of some certificates open: the seed of the file's key, and the word for their rights. */
export async function makeEnvelope(
  seed: Uint8Array,
  permissionWord: number,
  certificates: readonly ParsedCertificate[],
  style: EnvelopeStyle,
  random: RandomSource,
): Promise<Uint8Array> {
  const key = drawBytes(random, 32);
  const vector = drawBytes(random, 16);
  const word = new Uint8Array(4);
  // Big-endian and signed, as permission words may be negative: -4 is written as ff ff ff fc.
  new DataView(word.buffer).setInt32(0, permissionWord);
  // A seed of 20 bytes and the word of 4 make 24; eight bytes of value 8 fill up to 32, two AES
  // blocks. The padding is fixed, so a seed of another length would need another one.
  const content = joinBytes([seed, word, new Uint8Array(8).fill(8)]); // padded to whole blocks
  const encrypted = aesCbcEncrypt(key, vector, content);
  content.fill(0);
  const entries: Uint8Array[] = [];
  // CMS asks for version 2 as soon as one entry isn't of version 0, which holds for key
  // identifiers and for key agreement. One elliptic-curve recipient among many RSA ones is enough.
  let hasNewForm = style.recipientId === "key-id";
  for (const certificate of certificates) {
    const recipient = recipientKey(certificate, style);
    if (recipient.kind === "ec") {
      hasNewForm = true;
      entries.push(await agreedEntry(certificate, recipient.curve, key, style, random));
    } else {
      const isOaep = style.keyTransport === "rsa-oaep";
      const wrapped = isOaep ? await rsaOaepEncrypt(certificate, key) : rsaPkcs1Encrypt(recipient.key, key, random);
      entries.push(await transportedEntry(certificate, wrapped, style));
    }
  }
  // Not before the loop ends, since every entry encrypts this same key.
  key.fill(0);
  const cipher = w.seq(w.oid(PUBSEC_OID.aes256Cbc), w.octets(vector));
  // The encrypted bytes carry the context tag 0 in place of the usual OCTET STRING tag.
  const encryptedContent = w.seq(w.oid(PUBSEC_OID.data), cipher, encode(2, false, 0, encrypted));
  const enveloped = w.seq(w.int(hasNewForm ? 2 : 0), w.set(...entries), encryptedContent);
  return w.seq(w.oid(PUBSEC_OID.envelopedData), w.explicit(0, enveloped));
}

async function transportedEntry(
  certificate: ParsedCertificate,
  wrapped: Uint8Array,
  { recipientId, keyTransport }: EnvelopeStyle,
): Promise<Uint8Array> {
  const { issuer, serial, keyIds } = await identityOf(certificate);
  const isByKey = recipientId === "key-id";
  // Empty OAEP parameters stand for the defaults, SHA-1 for both digest and mask, which is what
  // rsaOaepEncrypt uses. The older scheme wants an explicit NULL instead.
  const algorithm =
    keyTransport === "rsa-oaep"
      ? w.seq(w.oid(PUBSEC_OID.rsaesOaep), w.seq())
      : w.seq(w.oid(PUBSEC_OID.rsaEncryption), w.null());
  // The version goes with the identifier: 2 for a key identifier, 0 for issuer and serial number.
  const identifier = isByKey ? encode(2, false, 0, keyIds[0]!) : w.seq(issuer, serial);
  return w.seq(w.int(isByKey ? 2 : 0), identifier, algorithm, w.octets(wrapped));
}

async function agreedEntry(
  certificate: ParsedCertificate,
  curve: EcCurve,
  key: Uint8Array,
  { recipientId, xdhKdf }: EnvelopeStyle,
  random: RandomSource,
): Promise<Uint8Array> {
  const { issuer, serial, keyIds } = await identityOf(certificate);
  const { originator, secret } = montgomeryCurve(curve)
    ? montgomeryAgreement(certificate, curve, random)
    : await providerAgreement(certificate, curve);
  // Fresh for each entry. It goes into the key derivation and is written below, because the holder
  // needs it to derive the same wrapping key.
  const material = drawBytes(random, 16);
  // The style's choice counts for the newer curves alone; the others use the X9.63 derivation.
  const kind = montgomeryCurve(curve) ? xdhKdf : "x963";
  // The same bytes are an input of the derivation and part of the entry's algorithm. Changing one
  // use without the other would make the key impossible to unwrap.
  const wrap = w.seq(w.oid(curve.wrap));
  const wrapping = await wrappingKey(secret, { kind, hash: curve.hash, wrap, material, bytes: curve.wrapBytes });
  const wrapped = aesKeyWrap(wrapping, key);
  wrapping.fill(0);
  const identifier = recipientId === "key-id" ? w.explicit(0, w.octets(keyIds[0]!)) : w.seq(issuer, serial);
  // Joined without a SEQUENCE header, as the context tag 1 on return takes its place. The order is
  // fixed by CMS: version, one-time public key, shared material, algorithm, then the wrapped key
  // with its recipient.
  const content = w.raw(
    w.int(3),
    w.explicit(0, encode(2, true, 1, originator)),
    w.explicit(1, w.octets(material)),
    w.seq(w.oid(kind === "hkdf" ? hkdfScheme(curve) : curve.scheme), wrap),
    w.seq(w.seq(identifier, w.octets(wrapped))),
  );
  return encode(2, true, 1, content);
}

function hkdfScheme({ hash }: EcCurve): string {
  // Searches the table backwards, from the digest's name to the identifier. A curve whose digest
  // isn't in HKDF_HASH would throw here.
  return [...HKDF_HASH].find(([, name]) => name === hash)![0];
}

/** A secret shared with a certificate's holder. */
interface Agreement {
  /** Our public key of this one time: its algorithm and its bits. */
  readonly originator: Uint8Array;
  /**
   * Raw output of the agreement; it serves as input for wrappingKey and never encrypts anything
   * itself.
   */
  readonly secret: Uint8Array;
}

async function providerAgreement({ spki }: ParsedCertificate, { name, bytes }: EcCurve): Promise<Agreement> {
  const algorithm = { name: "ECDH", namedCurve: name };
  const theirs = await crypto.subtle.importKey("spki", own(spki), algorithm, false, []);
  // Not extractable applies to the private half. The platform lets public keys be exported in any
  // case, which the export below relies on.
  const ours = await crypto.subtle.generateKey(algorithm, false, ["deriveBits"]);
  // The length is asked for in bits: 256 for a curve of 32 bytes.
  const secret = await crypto.subtle.deriveBits({ name: "ECDH", public: theirs }, ours.privateKey, 8 * bytes);
  const publicKey = new Uint8Array(await crypto.subtle.exportKey("spki", ours.publicKey));
  // Takes the content without its outer SEQUENCE header, since agreedEntry puts a context tag
  // there instead.
  return { originator: parseDer(publicKey).content, secret: new Uint8Array(secret) };
}

function montgomeryAgreement({ spki }: ParsedCertificate, curve: EcCurve, random: RandomSource): Agreement {
  const { getPublicKey, getSharedSecret } = montgomeryCurve(curve)!;
  const theirs = readBitString(child(parseDer(spki), 1, "public key"));
  if (theirs.length !== curve.bytes) throw new Error(`a wrong ${curve.name} public key`);
  const ours = drawBytes(random, curve.bytes);
  try {
    // The same form that providerAgreement cuts out of an exported key: the algorithm, then the
    // public key's bits, with no header around them.
    const originator = w.raw(w.seq(w.oid(curve.oid)), w.bits(getPublicKey(ours)));
    return { originator, secret: getSharedSecret(ours, theirs) };
  } finally {
    // Wiped also when the agreement throws.
    ours.fill(0);
  }
}
