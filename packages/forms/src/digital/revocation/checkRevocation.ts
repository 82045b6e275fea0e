import type { ParsedCertificate } from "../certificates/certificate";
import { isSameCertificateName } from "../certificates/certificateNames";
import { verifySignature } from "../keys/provider/verifySignature";
import type { RevocationList } from "./crl";

/** How far two clocks may be apart. */
export const CLOCK_SKEW = 300_000;

export type RevocationSource = "embedded" | "online";

/** What revocation lists say about one certificate. */
export type ListedRevocation =
  | { readonly state: "unknown" }
  | {
      readonly state: "good" | "revoked";
      /** In milliseconds, like all times here. */
      readonly revokedAt?: number;
      readonly source: RevocationSource;
      readonly method: "crl";
      /** When the list was made. */
      readonly thisUpdate: number;
    };

/**
 * Looks a certificate up in its issuer's lists, the newest first. A list that was out of date at the time `at` says nothing
 * about certificates that it doesn't name; one that it names stays revoked.
 */
export async function checkRevocation(
  certificate: ParsedCertificate,
  issuer: ParsedCertificate,
  lists: readonly RevocationList[],
  at: number,
  source: RevocationSource = "embedded",
): Promise<ListedRevocation> {
  const named = lists.filter((list) => isSameCertificateName(list.issuer, issuer.subject));
  for (const list of named.toSorted((a, b) => b.thisUpdate - a.thisUpdate)) {
    const revokedAt = list.revoked.get(certificate.serial);
    // Authorities drop certificates from their lists once they have expired.
    const tellsAll = isAbout(list, certificate) && list.thisUpdate <= certificate.notAfter;
    if (revokedAt === undefined && !tellsAll) continue;
    if (!(await isIssuedBy(list, issuer))) continue;
    const answer = { source, method: "crl", thisUpdate: list.thisUpdate } as const;
    if (revokedAt !== undefined) return { state: "revoked", revokedAt, ...answer };
    return isOutOfDate(list, at) ? { state: "unknown" } : { state: "good", ...answer };
  }
  return { state: "unknown" };
}

/** Whether the issuer's key signed the list. */
async function isIssuedBy(list: RevocationList, issuer: ParsedCertificate): Promise<boolean> {
  const { signatureAlgorithm, signature, tbs } = list;
  return (await verifySignature(issuer.spki, issuer.keyAlgorithm, signatureAlgorithm, signature, tbs)) === "valid";
}

/** Whether the list would name the certificate if it were revoked. */
function isAbout({ scope }: RevocationList, { isCa, crlUrls }: ParsedCertificate): boolean {
  if (scope.isPartial || (scope.only !== null && (scope.only === "authorities") !== (isCa === true))) return false;
  return scope.addresses === null || crlUrls.length === 0 || scope.addresses.some((url) => crlUrls.includes(url));
}

function isOutOfDate({ thisUpdate, nextUpdate }: RevocationList, at: number): boolean {
  return (nextUpdate ?? thisUpdate) + CLOCK_SKEW < at;
}
