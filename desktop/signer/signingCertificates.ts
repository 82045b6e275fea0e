import type { StoreCertificate } from "@quorvel/core/bridge/signing";
import { maySignDocuments, readableCertificates } from "@quorvel/forms/digital/certificates";

/** The certificates that may sign documents, the one that lasts longest first. */
export function signingCertificates(list: readonly StoreCertificate[]): StoreCertificate[] {
  const maySign = ({ der }: StoreCertificate) => readableCertificates([der]).some(maySignDocuments);
  return list.filter(maySign).sort((a, b) => b.notAfter - a.notAfter);
}
