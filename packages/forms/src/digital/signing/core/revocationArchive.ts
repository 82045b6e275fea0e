import { equalBytes } from "@quorvel/core/bytes";
import { w } from "../../asn1/derWriter";
import type { ParsedCertificate, RevocationFetch } from "../../certificates/certificate";
import { checkChain } from "../../certificates/checkChain";
import { readableCertificates } from "../../certificates/parseCertificate";
import { TrustStore } from "../../certificates/trustStore";
import { type CollectedValidation, collectValidation } from "../../validation-data/collectValidation";

/** Validation data that goes into the signature itself, for files that nothing may be added to. */
export interface SignatureArchive {
  /** The DER value of its attribute; absent when no server answered. */
  readonly value?: Uint8Array;
  readonly chain: readonly ParsedCertificate[];
}

/** What the issuers say of a certificate before it signs. */
export interface IssuersAnswers extends SignatureArchive {
  readonly found: CollectedValidation;
}

export async function askIssuers(
  certificate: ParsedCertificate,
  chain: readonly ParsedCertificate[],
  at: number,
  fetch: RevocationFetch,
): Promise<IssuersAnswers> {
  const { path } = await checkChain(certificate, chain, new TrustStore(), at);
  const found = await collectValidation(path, { fetch, at });
  const { crls, ocsps, certs } = found;
  const known = [certificate, ...chain];
  const others = readableCertificates(certs).filter(({ der }) => !known.some((one) => equalBytes(one.der, der)));
  const lists = [
    ...(crls.length > 0 ? [w.explicit(0, w.seq(...crls))] : []),
    ...(ocsps.length > 0 ? [w.explicit(1, w.seq(...ocsps))] : []),
  ];
  return { ...(lists.length > 0 && { value: w.seq(...lists) }), chain: [...chain, ...others], found };
}
