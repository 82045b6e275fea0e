import { x448 } from "@noble/curves/ed448.js";
import { x25519 } from "@noble/curves/ed25519.js";
import {
  child,
  type DerNode,
  expect,
  isContext,
  isUniversal,
  parseDer,
  readAlgorithm,
  readOid,
  TAG,
} from "../../asn1/derReader";
import { type DigestName, EC_PUBLIC_KEY } from "../../keys/provider/algorithms";

/** How the key of a content is wrapped for the owners of a curve's keys. */
export interface EcCurve {
  readonly name: "P-256" | "P-384" | "P-521" | "X25519" | "X448";
  readonly oid: string;
  /** Of a coordinate, and so of a shared secret. */
  readonly bytes: number;
  /** The rest is what we write; others' choices are read as well. */
  readonly hash: DigestName;
  readonly scheme: string;
  readonly wrap: string;
  readonly wrapBytes: number;
}

const SECG = "1.3.132.1";
const AES = "2.16.840.1.101.3.4.1";

/** How a key is derived from a shared secret by X9.63, with the digest of each scheme. */
export const KDF_HASH: ReadonlyMap<string, DigestName> = new Map([
  ["1.3.133.16.840.63.0.2", "SHA-1"],
  [`${SECG}.11.1`, "SHA-256"],
  [`${SECG}.11.2`, "SHA-384"],
  [`${SECG}.11.3`, "SHA-512"],
  // With a cofactor, which is 1 on these curves.
  ["1.3.133.16.840.63.0.3", "SHA-1"],
  [`${SECG}.14.1`, "SHA-256"],
  [`${SECG}.14.2`, "SHA-384"],
  [`${SECG}.14.3`, "SHA-512"],
]);

/** As `KDF_HASH`, by HKDF, for X25519 and X448 only. */
export const HKDF_HASH: ReadonlyMap<string, DigestName> = new Map([
  ["1.2.840.113549.1.9.16.3.19", "SHA-256"],
  ["1.2.840.113549.1.9.16.3.20", "SHA-384"],
  ["1.2.840.113549.1.9.16.3.21", "SHA-512"],
]);

/** The length of the key that each AES key wrap takes. */
export const WRAP_BYTES: ReadonlyMap<string, number> = new Map([
  [`${AES}.5`, 16],
  [`${AES}.25`, 24],
  [`${AES}.45`, 32],
]);

const withSha256 = { hash: "SHA-256", scheme: `${SECG}.11.1`, wrap: `${AES}.5`, wrapBytes: 16 } as const;
const withSha384 = { hash: "SHA-384", scheme: `${SECG}.11.2`, wrap: `${AES}.45`, wrapBytes: 32 } as const;
const withSha512 = { hash: "SHA-512", scheme: `${SECG}.11.3`, wrap: `${AES}.45`, wrapBytes: 32 } as const;

export const EC_CURVES: readonly EcCurve[] = [
  { name: "P-256", oid: "1.2.840.10045.3.1.7", bytes: 32, ...withSha256 },
  { name: "P-384", oid: "1.3.132.0.34", bytes: 48, ...withSha384 },
  { name: "P-521", oid: "1.3.132.0.35", bytes: 66, ...withSha512 },
  { name: "X25519", oid: "1.3.101.110", bytes: 32, ...withSha256 },
  { name: "X448", oid: "1.3.101.111", bytes: 56, ...withSha512 },
];

/** What computes on the curves that not every browser has; undefined for the others. */
export function montgomeryCurve({ name }: EcCurve): typeof x25519 | undefined {
  return name === "X25519" ? x25519 : name === "X448" ? x448 : undefined;
}

/** A private key that secrets are agreed on with. */
export interface EcdhKey {
  /** A DER PrivateKeyInfo. */
  readonly pkcs8: Uint8Array;
  readonly curve: EcCurve;
}

/** Null for other keys, and for keys on another curve. */
export function ecPrivateKey(pkcs8: Uint8Array): EcdhKey | null {
  const info = parseDer(pkcs8);
  const { oid, params } = readAlgorithm(child(info, 1, "algorithm"));
  const named = isUniversal(params, TAG.OID) ? readOid(params) : null;
  const curveOid = oid === EC_PUBLIC_KEY ? (named ?? curveBesideKey(info)) : oid;
  const curve = EC_CURVES.find((known) => known.oid === curveOid);
  return curve ? { pkcs8, curve } : null;
}

/** Some programs name the curve there only. */
function curveBesideKey(info: DerNode): string | null {
  const key = parseDer(expect(child(info, 2, "private key"), TAG.OCTET_STRING, "a private key").content);
  const parameters = key.children.find((part) => isContext(part, 0))?.children[0];
  return isUniversal(parameters, TAG.OID) ? readOid(parameters) : null;
}
