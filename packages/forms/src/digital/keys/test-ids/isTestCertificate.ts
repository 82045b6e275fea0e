import type { ParsedCertificate } from "../../certificates/certificate";

export const TEST_UNIT = "TEST CERTIFICATE - identity not verified";
export const UNIT_NAME = "2.5.4.11";

/** Whether a certificate was made for trying signatures, and so says nothing about who signed. */
export function isTestCertificate({ subject }: ParsedCertificate): boolean {
  return subject.attributes.some(({ oid, value }) => oid === UNIT_NAME && value === TEST_UNIT);
}
