import { child, expect, isUniversal, parseDer, readAlgorithm, readOid, TAG } from "../../asn1/derReader";
import { w } from "../../asn1/derWriter";
import { CURVES, type DigestName, EC_PUBLIC_KEY, RSA_ENCRYPTION, signatureAlgorithmFor } from "./algorithms";
import { own } from "./providerBytes";

/** What signs a CMS signature. The key may lie where this code never sees it. */
export interface CmsSigner {
  readonly kind: "rsa" | "ec";
  readonly digest: DigestName;
  /** The DER AlgorithmIdentifier that is written beside the signature. */
  readonly signatureAlgorithm: Uint8Array;
  /** Gives the signature as CMS holds it: for "ec" the DER form (see `derEcSignature`). */
  sign(data: Uint8Array): Promise<Uint8Array>;
}

export interface SigningKey {
  /** It can sign, and can't be read out again. */
  readonly key: CryptoKey;
  readonly kind: "rsa" | "ec";
  readonly digest: DigestName;
  readonly signatureAlgorithm: Uint8Array;
}

/** Takes a DER PrivateKeyInfo. Elliptic curve keys sign with SHA-256 where SHA-1 is asked for. */
export async function importSigningKey(pkcs8: Uint8Array, digestName: DigestName = "SHA-256"): Promise<SigningKey> {
  const { oid, params } = readAlgorithm(child(expect(parseDer(pkcs8), TAG.SEQUENCE, "a private key"), 1, "algorithm"));
  const kind = oid === RSA_ENCRYPTION ? "rsa" : oid === EC_PUBLIC_KEY ? "ec" : null;
  if (!kind) throw new Error("Only RSA and elliptic curve keys can sign");
  const curve = kind === "ec" && isUniversal(params, TAG.OID) ? CURVES.get(readOid(params)) : undefined;
  if (kind === "ec" && !curve) throw new Error("This key's curve is not supported");
  const digest = kind === "ec" && digestName === "SHA-1" ? "SHA-256" : digestName;
  const parameters = curve ? { name: "ECDSA", namedCurve: curve.name } : { name: "RSASSA-PKCS1-v1_5", hash: digest };
  const secret = own(pkcs8);
  try {
    const key = await crypto.subtle.importKey("pkcs8", secret, parameters, false, ["sign"]);
    return { key, kind, digest, signatureAlgorithm: signatureAlgorithmFor(kind, digest) };
  } finally {
    secret.fill(0);
  }
}

export function keySigner({ key, kind, digest, signatureAlgorithm }: SigningKey): CmsSigner {
  const sign = async (data: Uint8Array) => {
    const parameters = kind === "ec" ? { name: "ECDSA", hash: digest } : "RSASSA-PKCS1-v1_5";
    const signature = new Uint8Array(await crypto.subtle.sign(parameters, key, own(data)));
    return kind === "ec" ? derEcSignature(signature) : signature;
  };
  return { kind, digest, signatureAlgorithm, sign };
}

/** Key stores and the provider give r followed by s; certificates and CMS hold a DER SEQUENCE of the two. */
export function derEcSignature(signature: Uint8Array): Uint8Array {
  const half = signature.length / 2;
  return w.seq(w.int(signature.subarray(0, half)), w.int(signature.subarray(half)));
}
