import { equalBytes } from "@quorvel/core/bytes";
import { type Algorithm, child, isUniversal, readAlgorithm, readTime, stringBytes, TAG } from "../asn1/derReader";
import type { ParsedCertificate } from "../certificates/certificate";
import { CMS } from "../cms/identifiers";
import type { SignerInfo } from "../cms/signerInfo";
import { digestNameOf, RSA_ENCRYPTION, RSASSA_PSS } from "../keys/provider/algorithms";
import { digest } from "../keys/provider/digests";
import { type DssContents, type ValidationLists, vriKeys } from "../validation-data/readDss";

/**
 * Whether the certificate is the one that the signer named under the signature. Null when the signer named none, or in a way
 * that can't be read.
 */
export async function signingCertificateMatches(
  { signedAttrs }: SignerInfo,
  certificate: ParsedCertificate,
): Promise<boolean | null> {
  const newer = signedAttrs.get(CMS.signingCertificateV2)?.[0];
  const value = newer ?? signedAttrs.get(CMS.signingCertificate)?.[0];
  if (!value) return null;
  try {
    const id = child(child(value, 0, "certificate identifiers"), 0, "certificate identifier");
    const first = child(id, 0, "certificate hash");
    const isNamed = newer !== undefined && isUniversal(first, TAG.SEQUENCE);
    const named = isNamed ? (digestNameOf(readAlgorithm(first).oid) ?? "SHA-256") : "SHA-256";
    const hash = isNamed ? child(id, 1, "certificate hash") : first;
    if (!isUniversal(hash, TAG.OCTET_STRING)) return null;
    return equalBytes(stringBytes(hash), await digest(newer ? named : "SHA-1", certificate.der));
  } catch {
    return null;
  }
}

/** When the signer's own computer says that it signed, in milliseconds. */
export function signingTimeOf({ signedAttrs }: SignerInfo): number | null {
  const value = signedAttrs.get(CMS.signingTime)?.[0];
  try {
    return value ? readTime(value) : null;
  } catch {
    return null;
  }
}

/** What the file's store holds for a signature: all that belongs to none, then the signature's own. */
export async function validationFor(dss: DssContents, contents: Uint8Array | null): Promise<ValidationLists> {
  const { certs, crls, ocsps, vri } = dss;
  const keys = contents ? await vriKeys(contents) : [];
  const entry = keys.map((key) => vri.get(key)).find((found) => found !== undefined);
  if (!entry) return { certs, crls, ocsps };
  return {
    certs: [...certs, ...entry.certs],
    crls: [...crls, ...entry.crls],
    ocsps: [...ocsps, ...entry.ocsps],
  };
}

const OTHER_DIGESTS: ReadonlyMap<string, string> = new Map([
  ["1.3.36.3.2.1", "RIPEMD-160"],
  ["1.2.840.113549.2.5", "MD5"],
]);

/** The name of a digest as it is shown; unknown ones show their identifier. */
export function digestLabel(oid: string): string {
  return digestNameOf(oid) ?? OTHER_DIGESTS.get(oid) ?? oid;
}

const SIGNATURE_LABELS: ReadonlyMap<string, string> = new Map([
  ["1.2.840.113549.1.1.5", "RSA with SHA-1"],
  ["1.2.840.113549.1.1.11", "RSA with SHA-256"],
  ["1.2.840.113549.1.1.12", "RSA with SHA-384"],
  ["1.2.840.113549.1.1.13", "RSA with SHA-512"],
  ["1.2.840.10045.4.1", "ECDSA with SHA-1"],
  ["1.2.840.10045.4.3.2", "ECDSA with SHA-256"],
  ["1.2.840.10045.4.3.3", "ECDSA with SHA-384"],
  ["1.2.840.10045.4.3.4", "ECDSA with SHA-512"],
  [RSASSA_PSS, "RSA-PSS"],
]);

export function signatureAlgorithmLabel({ oid }: Algorithm, digestOid: string): string {
  if (oid === RSA_ENCRYPTION) return `RSA with ${digestNameOf(digestOid) ?? "unknown digest"}`;
  return SIGNATURE_LABELS.get(oid) ?? oid;
}
