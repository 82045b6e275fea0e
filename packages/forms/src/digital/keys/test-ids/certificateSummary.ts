/*
 * Reduces a parsed certificate to the texts, expiry time and flags that a list or dialog can show.
 * The result holds neither the certificate's bytes nor a key.
 */
import type { ParsedCertificate } from "../../certificates/certificate";
import { formatName, holderName } from "../../certificates/certificateNames";
import { isSelfIssued } from "../../certificates/purposes";
import { isTestCertificate } from "./isTestCertificate";

/** What is shown of a certificate whose key stays elsewhere. */
export interface CertificateSummary {
  /** The full name. */
  readonly subject: string;
  /**
   * The holder alone, as in "Ada Lane (test certificate)", without the other parts of the subject.
   */
  readonly name: string;
  readonly issuer: string;
  /** In milliseconds. */
  readonly notAfter: number;
  readonly selfSigned: boolean;
  /**
   * True when a unit in the subject equals `TEST_UNIT` exactly.
   */
  readonly test: boolean;
}

export function summariseCertificate(certificate: ParsedCertificate): CertificateSummary {
  const { subject, issuer, notAfter } = certificate;
  return {
    subject: formatName(subject),
    name: holderName(subject),
    issuer: formatName(issuer),
    notAfter,
    selfSigned: isSelfIssued(certificate),
    test: isTestCertificate(certificate),
  };
}
