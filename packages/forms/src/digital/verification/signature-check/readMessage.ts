/*
 * Reads what a signature says about its signed bytes, with one of three readers chosen by the
 * entry's type and subfilter. Each gives the same shape, so callers need not know the kind. The
 * CMS reader has `checkSigner` test the signer, adds two conditions of its own, and leaves the
 * grading to `stateOf`. SHA-1 turns an otherwise valid result into "weak" in all three. Revocation
 * lists and answers are only parsed here and handed on in `brought`.
 */
import { equalBytes } from "@quorvel/core/bytes";
import { isContext, isUniversal, parseDer, stringBytes, TAG } from "../../asn1/derReader";
import type { ParsedCertificate } from "../../certificates/certificate";
import { readableCertificates } from "../../certificates/parseCertificate";
import { checkSigner } from "../../cms/checkSigner";
import { CMS } from "../../cms/identifiers";
import { parseSignedData } from "../../cms/signedData";
import type { SignerInfo } from "../../cms/signerInfo";
import { type DigestName, RSA_ENCRYPTION } from "../../keys/provider/algorithms";
import { digest } from "../../keys/provider/digests";
import { digestOfSignature, verifySignature } from "../../keys/provider/verifySignature";
import { readCrls } from "../../revocation/crl";
import { readOcspResponses } from "../../revocation/ocspMessages";
import { checkTimestampToken, type TimestampCheck } from "../../time-stamps/checkTimestampToken";
import type { SignatureEntry } from "../revisions/signaturesAndChanges";
import { digestLabel, signatureAlgorithmLabel, signingCertificateMatches, signingTimeOf } from "../signerAttributes";
import type { ReadValidation } from "./pathRevocation";
import type { SignatureCheck } from "./signatureCheck";

/** What a signature says of the bytes that it covers, and all that it brings along. */
export interface ReadMessage extends Pick<SignatureCheck, "certificate" | "digest" | "timestamp"> {
  readonly digestAlgorithm: string | null;
  readonly signatureAlgorithm: string | null;
  /** As the signer's computer tells it. */
  readonly claimedTime: number | null;
  /** Certificates and revocation answers inside the signature. */
  readonly brought: ReadValidation;
}

/** Reads and checks a signature over the signed bytes. Null when it is damaged; may throw for the same reason. */
export function readMessage(
  entry: SignatureEntry,
  contents: Uint8Array,
  signed: Uint8Array,
  stored: readonly ParsedCertificate[],
): Promise<ReadMessage | null> {
  // The type is tested before the subfilter, so a document time stamp gets its own reader whatever
  // its subfilter says. A subfilter that is unknown or missing ends up with the CMS reader.
  if (entry.type === "DocTimeStamp") return readDocumentTimestamp(contents, signed);
  if (entry.subFilter === "adbe.x509.rsa_sha1") return readPlainSignature(entry, contents, signed);
  return readCmsSignature(entry, contents, signed, stored);
}

const NOTHING: ReadValidation = { certs: [], crls: [], ocsps: [] };

/**
 * A bare signature is tried against these in order, and the first digest that verifies is the one
 * reported.
 */
const RSA_DIGESTS: readonly (readonly [DigestName, string])[] = [
  ["SHA-1", "1.2.840.113549.1.1.5"],
  ["SHA-256", "1.2.840.113549.1.1.11"],
  ["SHA-384", "1.2.840.113549.1.1.12"],
  ["SHA-512", "1.2.840.113549.1.1.13"],
];

/** The old kind, a bare RSA signature with its certificates beside it. Despite its name it may use newer digests. */
async function readPlainSignature(
  { certs }: SignatureEntry,
  contents: Uint8Array,
  signed: Uint8Array,
): Promise<ReadMessage> {
  // The first readable certificate is taken as the signer's and the rest are passed on. Without
  // any, the loop below has nothing to try and the state stays "unsupported".
  const [certificate = null, ...others] = readableCertificates(certs);
  const value = parseDer(contents, true);
  const signature = isUniversal(value, TAG.OCTET_STRING) ? stringBytes(value) : value.bytes;
  let state: SignatureCheck["digest"] = "unsupported";
  let name: DigestName = "SHA-1";
  for (const [digestName, oid] of certificate?.keyAlgorithm.oid === RSA_ENCRYPTION ? RSA_DIGESTS : []) {
    const { spki, keyAlgorithm } = certificate!;
    const verdict = await verifySignature(spki, keyAlgorithm, { oid, params: null }, signature, signed);
    if (verdict === "valid") {
      state = digestName === "SHA-1" ? "weak" : "valid";
      name = digestName;
      break;
    }
    // Only provisional, since a later digest may still verify. A SHA-256 signature is "invalid" in
    // the SHA-1 round, then "valid" in the next, which ends the loop.
    if (verdict === "invalid") state = "invalid";
  }
  return {
    certificate,
    digest: state,
    digestAlgorithm: name,
    signatureAlgorithm: `RSA with ${name}`,
    claimedTime: null,
    timestamp: null,
    brought: { ...NOTHING, certs: others },
  };
}

/**
 * Only a valid verdict is lowered, so a broken SHA-1 token stays "invalid".
 */
function timestampState({ verdict, digest: name }: TimestampCheck): SignatureCheck["digest"] {
  return verdict === "valid" && name === "SHA-1" ? "weak" : verdict;
}

async function readDocumentTimestamp(contents: Uint8Array, signed: Uint8Array): Promise<ReadMessage | null> {
  const timestamp = await checkTimestampToken(contents, signed);
  if (!timestamp) return null;
  return {
    certificate: timestamp.authority,
    digest: timestampState(timestamp),
    digestAlgorithm: timestamp.digest,
    signatureAlgorithm: null,
    claimedTime: null,
    timestamp,
    brought: { ...NOTHING, certs: timestamp.certificates, crls: readCrls(timestamp.crls) },
  };
}

async function readCmsSignature(
  { subFilter }: SignatureEntry,
  contents: Uint8Array,
  signed: Uint8Array,
  stored: readonly ParsedCertificate[],
): Promise<ReadMessage | null> {
  const signedData = parseSignedData(contents);
  const [signer] = signedData.signers;
  if (!signer) return null;
  // This kind signs the digest of the file, which stands in the signature.
  const isDigestSigned = subFilter === "adbe.pkcs7.sha1";
  // A missing content becomes an empty array, which can't equal the 20 bytes of a SHA-1 digest and
  // so ends as "invalid" below.
  const content = isDigestSigned ? (signedData.eContent ?? new Uint8Array()) : signed;
  const check = await checkSigner(signedData, signer, content, stored);
  // The signer's check covers only the digest inside the message. This comparison is what ties
  // that digest to the file.
  const isSameFile = !isDigestSigned || equalBytes(content, await digest("SHA-1", signed));
  const { certificate, digestOid } = check;
  // Only an explicit `false` counts against the signer; any other answer, or having no certificate
  // to compare, does not.
  const isNamed = certificate ? (await signingCertificateMatches(signer, certificate)) !== false : true;
  // This time stamp covers the signature value, not the file, so it is checked against
  // `signer.signature`.
  const token = signer.unsignedAttrs.get(CMS.timestampToken)?.[0];
  const archive = readArchive(signer);
  return {
    certificate,
    digest: !isNamed || !isSameFile ? "invalid" : stateOf(check, signer, isDigestSigned),
    digestAlgorithm: digestLabel(digestOid),
    signatureAlgorithm: signatureAlgorithmLabel(signer.signatureAlgorithm, digestOid),
    claimedTime: signingTimeOf(signer),
    timestamp: token ? await checkTimestampToken(token.bytes, signer.signature) : null,
    brought: {
      certs: signedData.certificates,
      crls: readCrls([...signedData.crls, ...archive.crls]),
      ocsps: readOcspResponses(archive.ocsps),
    },
  };
}

/**
 * The order of the tests decides: a broken signature is "invalid" even if the digest matches, and
 * "weak" or "valid" is reached only when digest and signature both hold.
 */
function stateOf(
  check: Awaited<ReturnType<typeof checkSigner>>,
  { signedAttrsDer, signatureAlgorithm }: SignerInfo,
  isDigestSigned: boolean,
): SignatureCheck["digest"] {
  const { digest: name, digestOid, digestMatches, signature } = check;
  if (name === null) return "unsupported";
  if (signature === "invalid") return "invalid";
  // Without signed attributes the signature alone vouches for the content, and it may be of a kind that can't be checked.
  if (!digestMatches) return signedAttrsDer === null && signature === "unsupported" ? "unsupported" : "invalid";
  if (signature === "unsupported") return "unsupported";
  // Either digest is enough: content hashed with SHA-256 but signed with a SHA-1 algorithm is weak
  // too. The kind that signs the file's digest is always weak, as that digest is SHA-1.
  const isWeak = name === "SHA-1" || digestOfSignature(signatureAlgorithm, digestOid) === "SHA-1";
  return isWeak || isDigestSigned ? "weak" : "valid";
}

/** The revocation answers that some signers put under their signature. */
function readArchive({ signedAttrs }: SignerInfo): { crls: Uint8Array[]; ocsps: Uint8Array[] } {
  const archive = signedAttrs.get(CMS.revocationArchive)?.[0];
  // Context tag 0 holds the lists and tag 1 the OCSP answers, each wrapped in one sequence. A
  // missing attribute or part gives an empty list.
  const list = (tag: number) =>
    (archive?.children.find((part) => isContext(part, tag))?.children[0]?.children ?? []).map(({ bytes }) => bytes);
  return { crls: list(0), ocsps: list(1) };
}
