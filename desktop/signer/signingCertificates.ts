import type { StoreCertificate } from "@quorvel/core/bridge/signing";
import { readableCertificates } from "@quorvel/forms/digital/certificates/parseCertificate";
import { maySignDocuments } from "@quorvel/forms/digital/certificates/purposes";

/** The certificates that may sign documents, the one that lasts longest first. */
export function signingCertificates(list: readonly StoreCertificate[]): StoreCertificate[] {
  const maySign = ({ der }: StoreCertificate) => readableCertificates([der]).some(maySignDocuments);
  return list.filter(maySign).sort((a, b) => b.notAfter - a.notAfter);
}
