/*
 * Gathers what is known of a finished signing into one record of plain values. Most of them are
 * copied or formatted from the facts, while the hashes are computed here and the stamped time is
 * read back out of the signature. It can run only once the file is complete, as hashAfter covers
 * its final bytes. The computer's time and the stamped time stay apart, so a reader can tell a
 * claimed time from a vouched one.
 */
import type { AuditRecord, AuditTime } from "@quorvel/core/bridge/signing";
import { hexText } from "@quorvel/core/hexText";
import type { ParsedCertificate } from "../../certificates/certificate";
import { formatName, holderName } from "../../certificates/certificateNames";
import { isSelfIssued } from "../../certificates/purposes";
import { CMS } from "../../cms/identifiers";
import { parseSignedData } from "../../cms/signedData";
import { digest } from "../../keys/provider/digests";
import { isTestCertificate } from "../../keys/test-ids/isTestCertificate";
import { checkTimestampToken } from "../../time-stamps/checkTimestampToken";

/** What a finished signing is recorded from. */
export interface SigningFacts
  extends Pick<
    AuditRecord,
    "document" | "field" | "subFilter" | "hashBefore" | "pageTime" | "auditPage" | "validationData"
  > {
  readonly certificate: ParsedCertificate;
  readonly reason?: string;
  readonly location?: string;
  /** In milliseconds. */
  readonly time: number;
  /**
   * Recorded only together with a time read from a token; without one, timestamp is null whatever
   * stands here.
   */
  readonly timestampUrl?: string;
  /** The signature. */
  readonly cms: Uint8Array;
  /** The file with everything that was added to it. */
  readonly signedFile: Uint8Array;
}

export async function auditRecord(facts: SigningFacts): Promise<AuditRecord> {
  const { certificate, time, cms, signedFile, timestampUrl } = facts;
  const { subject, issuer, serial, notBefore, notAfter } = certificate;
  return {
    format: "quorvel-signature-audit/1",
    document: facts.document,
    field: facts.field,
    signer: holderName(subject),
    certificate: {
      subject: formatName(subject),
      issuer: formatName(issuer),
      serial: serial.toUpperCase(),
      notBefore: isoTime(notBefore),
      notAfter: isoTime(notAfter),
      sha256: await sha256Text(certificate.der),
      selfSigned: isSelfIssued(certificate),
      testCertificate: isTestCertificate(certificate),
    },
    reason: facts.reason || null,
    location: facts.location || null,
    subFilter: facts.subFilter,
    hashBefore: facts.hashBefore,
    hashAfter: await sha256Text(signedFile),
    computerTime: isoTime(time),
    timestamp: await stampedTime(cms, timestampUrl),
    pageTime: facts.pageTime,
    auditPage: facts.auditPage,
    validationData: facts.validationData,
  };
}

/**
 * In UTC with milliseconds, so the text doesn't depend on the computer's time zone.
 */
const isoTime = (milliseconds: number) => new Date(milliseconds).toISOString();

export async function sha256Text(bytes: Uint8Array): Promise<string> {
  return hexText(await digest("SHA-256", bytes));
}

/** The time that a token vouches for; null when it can't be read. */
export async function tokenTime(token: Uint8Array, stamped: Uint8Array, url?: string): Promise<AuditTime | null> {
  // The token is checked against the bytes it was requested for, so the caller has to pass exactly
  // those.
  const check = await checkTimestampToken(token, stamped);
  if (!check) return null;
  const authority = check.authority && holderName(check.authority.subject);
  // Address and authority are left out when unknown, rather than set to undefined or an empty
  // text.
  return { time: isoTime(check.time), source: "timestamp", ...(url && { url }), ...(authority && { authority }) };
}

async function stampedTime(cms: Uint8Array, url: string | undefined): Promise<AuditTime | null> {
  // Looks at the first signer only, and below at the first token among its unsigned attributes.
  // Without either the result is null, as for a signature that was not stamped.
  const [signer] = parseSignedData(cms).signers;
  const token = signer?.unsignedAttrs.get(CMS.timestampToken)?.[0];
  // The stamp inside a signature covers the signature value, not the file, so that value is what
  // the token is checked against.
  return signer && token ? tokenTime(token.bytes, signer.signature, url) : null;
}
