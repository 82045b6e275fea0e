/*
 * Packs a private key, its certificate and any further certificates into one PKCS#12 byte array.
 * The certificates and the encrypted key go into two separate lists of bags, each wrapped as data,
 * and the pair is then sealed by a MAC derived from the same password. The key's bag and the bag
 * of its own certificate carry the same attributes, so these are built first and handed to both.
 */
import { secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import { TAG } from "../../asn1/derReader";
import { encode, w } from "../../asn1/derWriter";
import type { ParsedCertificate } from "../../certificates/certificate";
import { P12 } from "../pkcs12/identifiers";
import { bmpPassword, KEY_PURPOSE, p12Kdf } from "../pkcs12/keyDerivation";
import { digestAlgorithm } from "../provider/algorithms";
import { digest, hmac, pbkdf2 } from "../provider/digests";
import { own } from "../provider/providerBytes";

export interface Pkcs12Parts {
  /** PKCS#8 bytes. */
  readonly privateKey: Uint8Array;
  readonly certificate: ParsedCertificate;
  readonly chain?: readonly ParsedCertificate[];
  readonly password: string;
  readonly friendlyName?: string;
  /**
   * Rounds for encrypting the key only, 100,000 when left out; the MAC keeps its own fixed count.
   */
  readonly iterations?: number;
}

const MAC_ITERATIONS = 2048;

/** Writes a PKCS#12 file. Its private key is encrypted, its certificates aren't. */
export async function writePkcs12(parts: Pkcs12Parts): Promise<Uint8Array> {
  const { privateKey, certificate, chain = [], password, iterations = 100_000 } = parts;
  const attributes = await bagAttributes(parts);
  // Only the key's own certificate gets the attributes. The chain's bags go without, so a reader
  // can't take an issuer for the key's partner.
  const certificates = w.seq(certBag(certificate, attributes), ...chain.map((issuer) => certBag(issuer)));
  const key = w.seq(bag(P12.shroudedKeyBag, await shroudedKey(privateKey, password, iterations), attributes));
  const safes = w.seq(dataInfo(certificates), dataInfo(key));
  // The MAC covers the bytes of `safes` themselves, without the wrapper that `dataInfo` puts
  // around them, so both calls must get the same array.
  return w.seq(w.int(3), dataInfo(safes), await macData(safes, password));
}

function dataInfo(content: Uint8Array): Uint8Array {
  return w.seq(w.oid(P12.data), w.explicit(0, w.octets(content)));
}

function bag(type: string, value: Uint8Array, attributes?: Uint8Array): Uint8Array {
  return w.seq(w.oid(type), w.explicit(0, value), ...(attributes ? [attributes] : []));
}

function certBag({ der }: ParsedCertificate, attributes?: Uint8Array): Uint8Array {
  return bag(P12.certBag, w.seq(w.oid(P12.x509Certificate), w.explicit(0, w.octets(der))), attributes);
}

/** What ties the key to its certificate, and the name that other programs list them under. */
async function bagAttributes({ certificate, friendlyName }: Pkcs12Parts): Promise<Uint8Array> {
  const attribute = (oid: string, value: Uint8Array) => w.seq(w.oid(oid), w.set(value));
  // The digest serves as a shared label here, not as protection: equal bytes on both bags pair
  // them up.
  const keyId = attribute(P12.localKeyId, w.octets(await digest("SHA-1", certificate.der)));
  if (!friendlyName) return w.set(keyId);
  // The password form ends in two zero bytes, which a name must not have. "Al" comes back as 00 41
  // 00 6C 00 00 and is cut to 00 41 00 6C.
  const name = bmpPassword(friendlyName).slice(0, -2);
  return w.set(keyId, attribute(P12.friendlyName, encode(0, false, TAG.BMP, name)));
}

/**
 * Derives an AES-256 key from the password with PBKDF2 and encrypts the PKCS#8 bytes in CBC mode.
 * Salt, round count and vector are written beside the ciphertext because a reader needs them to
 * derive the same key. The password goes in as UTF-8 here, whereas `macData` uses its BMP form.
 */
async function shroudedKey(privateKey: Uint8Array, password: string, iterations: number): Promise<Uint8Array> {
  const salt = secureRandom(16);
  const vector = secureRandom(16);
  const options = { digest: "SHA-256", salt, iterations, length: 32 } as const;
  const secret = await pbkdf2(new TextEncoder().encode(password), options);
  const key = await crypto.subtle.importKey("raw", own(secret), "AES-CBC", false, ["encrypt"]);
  const encrypted = await crypto.subtle.encrypt({ name: "AES-CBC", iv: own(vector) }, key, own(privateKey));
  // The hash must be named, because PBKDF2 parameters without one mean HMAC with SHA-1, and a
  // reader would derive another key.
  const prf = w.seq(w.oid(P12.hmacSha256), w.null());
  const derivation = w.seq(w.oid(P12.pbkdf2), w.seq(w.octets(salt), w.int(iterations), prf));
  const cipher = w.seq(w.oid(P12.aes256Cbc), w.octets(vector));
  return w.seq(w.seq(w.oid(P12.pbes2), w.seq(derivation, cipher)), w.octets(new Uint8Array(encrypted)));
}

async function macData(content: Uint8Array, password: string): Promise<Uint8Array> {
  const salt = secureRandom(16);
  const key = await p12Kdf({
    digest: "SHA-256",
    password: bmpPassword(password),
    salt,
    purpose: KEY_PURPOSE.mac,
    iterations: MAC_ITERATIONS,
    length: 32,
  });
  const mac = w.seq(digestAlgorithm("SHA-256"), w.octets(await hmac("SHA-256", key, content)));
  return w.seq(mac, w.octets(salt), w.int(MAC_ITERATIONS));
}
