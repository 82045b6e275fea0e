import { equalBytes } from "@quorvel/core/bytes";
import { isUniversal, readOid, stringBytes, TAG } from "../asn1/derReader";
import type { ParsedCertificate } from "../certificates/certificate";
import { nameKey } from "../certificates/certificateNames";
import { digestNameOf } from "../keys/provider/algorithms";
import { digest } from "../keys/provider/digests";
import { verifySignature } from "../keys/provider/verifySignature";
import { CMS } from "./identifiers";
import type { SignedData, SignerCheck, SignerId, SignerInfo } from "./signerInfo";

/** The certificate that a signer names as its own; null when it isn't in the pool. */
export function findSignerCertificate(sid: SignerId, pool: readonly ParsedCertificate[]): ParsedCertificate | null {
  if ("subjectKeyId" in sid) return pool.find(({ subjectKeyId }) => subjectKeyId === sid.subjectKeyId) ?? null;
  const issuer = nameKey(sid.issuer);
  return (
    pool.find((certificate) => certificate.serial === sid.serial && nameKey(certificate.issuer) === issuer) ?? null
  );
}

/**
 * Checks one signer of a message over the content that the signature is said to cover. Who the signer is remains to be
 * judged: any certificate that fits will do here.
 */
export async function checkSigner(
  signedData: SignedData,
  signer: SignerInfo,
  content: Uint8Array,
  extraCertificates: readonly ParsedCertificate[] = [],
): Promise<SignerCheck> {
  const { digestAlgorithm, signedAttrsDer, signatureAlgorithm, signature } = signer;
  const certificate = findSignerCertificate(signer.sid, [...signedData.certificates, ...extraCertificates]);
  const digestOid = digestAlgorithm.oid;
  const name = digestNameOf(digestOid);
  const { spki, keyAlgorithm } = certificate ?? {};
  const covered = signedAttrsDer ?? content;
  const verdict =
    spki && keyAlgorithm
      ? await verifySignature(spki, keyAlgorithm, signatureAlgorithm, signature, covered, digestOid)
      : "unsupported";
  const digestMatches = signedAttrsDer
    ? name !== null && statesContent(signer, signedData) && statesDigest(signer, await digest(name, content))
    : verdict === "valid";
  return { certificate, digest: name, digestOid, digestMatches, signature: verdict };
}

/** An attribute that stands twice could be read in two ways, so there must be one value. */
function onlyValue({ signedAttrs }: SignerInfo, oid: string) {
  const values = signedAttrs.get(oid);
  return values?.length === 1 ? values[0] : undefined;
}

function statesDigest(signer: SignerInfo, expected: Uint8Array): boolean {
  const stated = onlyValue(signer, CMS.messageDigest);
  return isUniversal(stated, TAG.OCTET_STRING) && equalBytes(stringBytes(stated), expected);
}

/** Signed attributes can't be passed off as those of another kind of content. */
function statesContent(signer: SignerInfo, { eContentType }: SignedData): boolean {
  if (!signer.signedAttrs.has(CMS.contentType)) return true; // some signers leave it out
  const stated = onlyValue(signer, CMS.contentType);
  return isUniversal(stated, TAG.OID) && readOid(stated) === eContentType;
}
