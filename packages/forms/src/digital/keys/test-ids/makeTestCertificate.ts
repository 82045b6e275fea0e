/*
 * Builds a self-signed X.509 certificate around a newly generated key pair. The private key is
 * exported as PKCS#8, because it has to be stored in a file later, and imported again to sign. The
 * certificate's body is encoded once, and those same bytes are both signed and embedded. The
 * finished DER is then parsed, so callers get the type they would get for any other certificate.
 * They also receive the private key's bytes and have to wipe them.
 */
import { secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import { TAG } from "../../asn1/derReader";
import { encode, w } from "../../asn1/derWriter";
import type { ParsedCertificate } from "../../certificates/certificate";
import { parseCertificate } from "../../certificates/parseCertificate";
import { PURPOSE } from "../../certificates/purposes";
import { digest, provider } from "../provider/digests";
import { importSigningKey, keySigner } from "../provider/signingKeys";
import { TEST_UNIT, UNIT_NAME } from "./isTestCertificate";

/** PKCS#8 and SubjectPublicKeyInfo bytes. */
export interface KeyPair {
  readonly privateKey: Uint8Array;
  readonly spki: Uint8Array;
}

/**
 * The exponent bytes 1, 0, 1 are 65537. `modulusLength` has no effect on elliptic curve keys,
 * which use P-256.
 */
async function generateKeyPair(kind: "rsa" | "ec" = "rsa", modulusLength = 2048): Promise<KeyPair> {
  const rsa = { modulusLength, publicExponent: Uint8Array.of(1, 0, 1), name: "RSASSA-PKCS1-v1_5", hash: "SHA-256" };
  const parameters = kind === "rsa" ? rsa : { name: "ECDSA", namedCurve: "P-256" };
  const pair = await provider().generateKey(parameters, true, ["sign", "verify"]);
  return {
    privateKey: new Uint8Array(await crypto.subtle.exportKey("pkcs8", pair.privateKey)),
    spki: new Uint8Array(await crypto.subtle.exportKey("spki", pair.publicKey)),
  };
}

export interface TestCertificateOptions {
  /**
   * Runs of white space become one space, and a blank name becomes "Test signer".
   */
  readonly name: string;
  readonly email?: string;
  /**
   * 365 if left out, and held between 1 and `MAX_DAYS`.
   */
  readonly days?: number;
  readonly keyType?: "rsa" | "ec";
  /** The time at which it is made, in milliseconds. */
  readonly now?: number;
}

const DAY = 86_400_000;
const MINUTE = 60_000;
const MAX_DAYS = 3650;

/** Makes a key and a certificate that vouches for itself, and says in its name that it is for trying signatures. */
export async function makeTestCertificate(
  options: TestCertificateOptions,
): Promise<{ certificate: ParsedCertificate; privateKey: Uint8Array }> {
  const { name, email, days = 365, keyType = "rsa", now = Date.now() } = options;
  const { privateKey, spki } = await generateKeyPair(keyType);
  const signer = keySigner(await importSigningKey(privateKey));
  const subject = subjectName(name, email?.trim());
  // A clock that runs a little behind must not find it unborn.
  const notBefore = Math.floor((now - MINUTE) / 1000) * 1000;
  // Days count from `notBefore`, so a certificate for one day ends at least a minute short of a
  // day from `now`.
  const notAfter = notBefore + Math.min(Math.max(days, 1), MAX_DAYS) * DAY;
  // Version 2 stands for v3, which extensions require. The same subject bytes serve as issuer and
  // as subject, which makes the certificate self-issued. The signature algorithm must be the same
  // here as beside the signature below.
  const tbs = w.seq(
    w.explicit(0, w.int(2)),
    w.int(serialNumber()),
    signer.signatureAlgorithm,
    subject,
    w.seq(w.time(notBefore), w.time(notAfter)),
    subject,
    spki,
    w.explicit(3, await extensions(spki)),
  );
  const der = w.seq(tbs, signer.signatureAlgorithm, w.bits(await signer.sign(tbs)));
  return { certificate: parseCertificate(der), privateKey };
}

/** Positive and always 16 bytes long. */
function serialNumber(): Uint8Array {
  const serial = secureRandom(16);
  // Clearing the top bit keeps the number positive, and setting the lowest keeps the first byte
  // from being zero, which DER would drop. So 0x80 becomes 0x01 and 0xff becomes 0x7f.
  serial[0] = (serial[0]! & 0x7f) | 1;
  return serial;
}

function subjectName(name: string, email: string | undefined): Uint8Array {
  const attribute = (oid: string, value: Uint8Array) => w.set(w.seq(w.oid(oid), value));
  const commonName = `${name.trim().replace(/\s+/g, " ") || "Test signer"} (test certificate)`;
  // Without an address this is an empty array, and the attribute is left out below.
  const address = new TextEncoder().encode(email);
  return w.seq(
    attribute("2.5.4.3", w.utf8(commonName)),
    attribute("2.5.4.10", w.utf8("Quorvel PDF test certificate")),
    attribute(UNIT_NAME, w.utf8(TEST_UNIT)),
    ...(email ? [attribute("1.2.840.113549.1.9.1", encode(0, false, TAG.IA5, address))] : []),
  );
}

async function extensions(spki: Uint8Array): Promise<Uint8Array> {
  const critical = encode(0, false, TAG.BOOLEAN, Uint8Array.of(0xff));
  // Digital signatures and non-repudiation: two bits, six unused.
  const keyUsage = encode(0, false, TAG.BIT_STRING, Uint8Array.of(6, 0xc0));
  const purposes = w.seq(w.oid(PURPOSE.emailProtection), w.oid(PURPOSE.pdfAuthenticDocuments));
  // In order: basic constraints, left empty and so not an authority; key usage; extended key
  // usage; and the subject key identifier. The last has two layers of octets, one that wraps any
  // extension's value and one that is the identifier's own type. SHA-1 serves there as a label for
  // the key, not as protection.
  return w.seq(
    w.seq(w.oid("2.5.29.19"), critical, w.octets(w.seq())),
    w.seq(w.oid("2.5.29.15"), critical, w.octets(keyUsage)),
    w.seq(w.oid("2.5.29.37"), w.octets(purposes)),
    w.seq(w.oid("2.5.29.14"), w.octets(w.octets(await digest("SHA-1", spki)))),
  );
}
