import { equalBytes } from "@quorvel/core/bytes";
import { child, DerError, expect, parseDer, readAlgorithm, readTime, stringBytes, TAG } from "../asn1/derReader";
import type { ParsedCertificate } from "../certificates/certificate";
import { checkSigner } from "../cms/checkSigner";
import { CMS } from "../cms/identifiers";
import { parseSignedData } from "../cms/signedData";
import { type DigestName, digestNameOf } from "../keys/provider/algorithms";
import { digest } from "../keys/provider/digests";
import type { SignatureVerdict } from "../keys/provider/verifySignature";

/** What a time stamp token (RFC 3161) says, and whether it is sound. Who the authority is remains to be judged. */
export interface TimestampCheck {
  /** In milliseconds. */
  readonly time: number;
  readonly authority: ParsedCertificate | null;
  readonly valid: boolean;
  /** "unsupported" for a token that can't be checked here. */
  readonly verdict: SignatureVerdict;
  /** The weaker one of the two that it is made with; null for one that can't be computed here. */
  readonly digest: DigestName | null;
  /** What the token brings to find its authority's path and to check it. */
  readonly certificates: readonly ParsedCertificate[];
  readonly crls: readonly Uint8Array[];
}

/** Checks a token over the bytes that it is said to stamp. Null when it can't be read. */
export async function checkTimestampToken(token: Uint8Array, imprintOf: Uint8Array): Promise<TimestampCheck | null> {
  try {
    const signedData = parseSignedData(token);
    const { eContentType, eContent, certificates, crls, signers } = signedData;
    const [signer] = signers;
    if (eContentType !== CMS.timestampInfo || !eContent || !signer) return null;
    const info = parseDer(eContent);
    const imprint = expect(child(info, 2, "imprint"), TAG.SEQUENCE, "an imprint");
    const stamped = digestNameOf(readAlgorithm(child(imprint, 0, "digest")).oid);
    const expected = stringBytes(expect(child(imprint, 1, "imprint"), TAG.OCTET_STRING, "an imprint"));
    const check = await checkSigner(signedData, signer, eContent);
    const isSame = stamped !== null && equalBytes(await digest(stamped, imprintOf), expected);
    const verdict = verdictOf(
      stamped !== null && check.digest !== null,
      isSame && check.digestMatches,
      check.signature,
    );
    return {
      time: readTime(child(info, 4, "time")),
      authority: check.certificate,
      valid: verdict === "valid",
      verdict,
      digest: digestNameOf(check.digestOid) === "SHA-1" ? "SHA-1" : stamped,
      certificates,
      crls,
    };
  } catch (error) {
    if (error instanceof DerError) return null;
    throw error;
  }
}

function verdictOf(areDigestsKnown: boolean, matches: boolean, signature: SignatureVerdict): SignatureVerdict {
  if (!areDigestsKnown) return "unsupported";
  return matches ? signature : "invalid";
}
