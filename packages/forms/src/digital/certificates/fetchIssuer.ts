import type { ParsedCertificate, RevocationFetch } from "./certificate";
import { nameKey } from "./certificateNames";
import { verifyIssued } from "./checkChain";
import { readCertificates } from "./readCertificates";

const MAX_ADDRESSES = 2;

/** The first addresses that may be asked: certificates also name directories and files. */
export function webAddresses(addresses: readonly string[], count = MAX_ADDRESSES): string[] {
  return addresses.filter((address) => /^https?:/i.test(address)).slice(0, count);
}

/** The certificate of the issuer, from where the certificate says that it can be had; null when there is none. */
export async function fetchIssuer(
  certificate: ParsedCertificate,
  fetch: RevocationFetch,
): Promise<ParsedCertificate | null> {
  for (const url of webAddresses(certificate.caIssuerUrls)) {
    const served = await fetch({ url, kind: "cert" })
      .then((answer) => (answer ? readCertificates(answer) : []))
      .catch(() => []); // the next address may have it
    for (const issuer of served) {
      const isNamed = nameKey(issuer.subject) === nameKey(certificate.issuer);
      if (isNamed && (await verifyIssued(certificate, issuer)) === "valid") return issuer;
    }
  }
  return null;
}
