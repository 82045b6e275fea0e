import { w } from "../../asn1/derWriter";

/** The digests that the cryptographic provider computes, under its names for them. */
export type DigestName = "SHA-1" | "SHA-256" | "SHA-384" | "SHA-512";

export const RSA_ENCRYPTION = "1.2.840.113549.1.1.1";
export const RSASSA_PSS = "1.2.840.113549.1.1.10";
export const EC_PUBLIC_KEY = "1.2.840.10045.2.1";
export const MGF1 = "1.2.840.113549.1.1.8";

const DIGESTS: ReadonlyMap<string, DigestName> = new Map([
  ["1.3.14.3.2.26", "SHA-1"],
  ["2.16.840.1.101.3.4.2.1", "SHA-256"],
  ["2.16.840.1.101.3.4.2.2", "SHA-384"],
  ["2.16.840.1.101.3.4.2.3", "SHA-512"],
]);

const RSA_SIGNATURES: ReadonlyMap<string, DigestName> = new Map([
  ["1.2.840.113549.1.1.5", "SHA-1"],
  ["1.2.840.113549.1.1.11", "SHA-256"],
  ["1.2.840.113549.1.1.12", "SHA-384"],
  ["1.2.840.113549.1.1.13", "SHA-512"],
]);

const EC_SIGNATURES: ReadonlyMap<string, DigestName> = new Map([
  ["1.2.840.10045.4.1", "SHA-1"],
  ["1.2.840.10045.4.3.2", "SHA-256"],
  ["1.2.840.10045.4.3.3", "SHA-384"],
  ["1.2.840.10045.4.3.4", "SHA-512"],
]);

export interface Curve {
  readonly name: "P-256" | "P-384" | "P-521";
  /** Of a coordinate, and so of each half of a signature. */
  readonly bytes: number;
}

/** The curves that keys may name. */
export const CURVES: ReadonlyMap<string, Curve> = new Map([
  ["1.2.840.10045.3.1.7", { name: "P-256", bytes: 32 }],
  ["1.3.132.0.34", { name: "P-384", bytes: 48 }],
  ["1.3.132.0.35", { name: "P-521", bytes: 66 }],
]);

/** Null for a digest that can't be computed here. */
export function digestNameOf(oid: string | undefined): DigestName | null {
  return DIGESTS.get(oid ?? "") ?? null;
}

function digestOidOf(name: DigestName): string {
  return keyOf(DIGESTS, name);
}

/** The DER AlgorithmIdentifier of a digest, with NULL parameters. */
export function digestAlgorithm(name: DigestName): Uint8Array {
  return w.seq(w.oid(digestOidOf(name)), w.null());
}

/** The digest that a signature algorithm names; `plain` is its form that leaves the digest to `digestOid`. */
export function signatureDigest(kind: "rsa" | "ec", oid: string, digestOid: string | undefined): DigestName | null {
  const plain = kind === "rsa" ? RSA_ENCRYPTION : EC_PUBLIC_KEY;
  return (kind === "rsa" ? RSA_SIGNATURES : EC_SIGNATURES).get(oid) ?? (oid === plain ? digestNameOf(digestOid) : null);
}

/** The DER AlgorithmIdentifier of a signature. Curves don't sign with SHA-1, so they get SHA-256 instead. */
export function signatureAlgorithmFor(kind: "rsa" | "ec", digest: DigestName): Uint8Array {
  if (kind === "rsa") return w.seq(w.oid(keyOf(RSA_SIGNATURES, digest)), w.null());
  return w.seq(w.oid(keyOf(EC_SIGNATURES, digest === "SHA-1" ? "SHA-256" : digest)));
}

function keyOf(table: ReadonlyMap<string, DigestName>, name: DigestName): string {
  for (const [oid, digest] of table) if (digest === name) return oid;
  throw new Error(`No identifier for ${name}`);
}
