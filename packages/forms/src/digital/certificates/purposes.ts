/*
 * Judges from the key usages whether a certificate suits the purpose for which a path is checked,
 * and tells whether it names itself as issuer. Both purposes first need a key that may sign; they
 * differ in how they treat missing extended key usages.
 */
import type { ChainPurpose, ParsedCertificate } from "./certificate";
import { nameKey } from "./certificateNames";

/** What extended key usages name. */
export const PURPOSE = {
  any: "2.5.29.37.0",
  documentSigning: "1.3.6.1.5.5.7.3.36",
  msDocumentSigning: "1.3.6.1.4.1.311.10.3.12",
  emailProtection: "1.3.6.1.5.5.7.3.4",
  pdfAuthenticDocuments: "1.2.840.113583.1.1.5",
  timeStamping: "1.3.6.1.5.5.7.3.8",
  ocspSigning: "1.3.6.1.5.5.7.3.9",
} as const;

const DOCUMENT_PURPOSES: readonly string[] = [
  PURPOSE.any,
  PURPOSE.documentSigning,
  PURPOSE.msDocumentSigning,
  PURPOSE.emailProtection,
  PURPOSE.pdfAuthenticDocuments,
];

function maySign({ keyUsage }: ParsedCertificate): boolean {
  // Null means no restriction. An empty list refuses, as it names neither usage.
  return !keyUsage || keyUsage.includes("digitalSignature") || keyUsage.includes("nonRepudiation");
}

export function maySignDocuments(certificate: ParsedCertificate): boolean {
  const { extKeyUsage } = certificate;
  // One fitting purpose is enough, whatever else is listed.
  return maySign(certificate) && (!extKeyUsage || extKeyUsage.some((purpose) => DOCUMENT_PURPOSES.includes(purpose)));
}

/** A time stamp authority must say that it is one. */
function mayStampTimes(certificate: ParsedCertificate): boolean {
  // `PURPOSE.any` isn't enough here, and missing extended key usages give false.
  return maySign(certificate) && certificate.extKeyUsage?.includes(PURPOSE.timeStamping) === true;
}

export function isMeantFor(certificate: ParsedCertificate, purpose: ChainPurpose): boolean {
  return purpose === "timeStamping" ? mayStampTimes(certificate) : maySignDocuments(certificate);
}

/** Whether issuer and subject are one name. */
export function isSelfIssued({ issuer, subject }: ParsedCertificate): boolean {
  // Only names are compared. Whether the certificate's own key signed it still has to be verified.
  return nameKey(issuer) === nameKey(subject);
}
