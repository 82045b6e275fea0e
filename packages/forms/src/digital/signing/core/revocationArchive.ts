import { w } from "../../asn1/derWriter";
import type { ParsedCertificate, RevocationFetch } from "../../certificates/certificate";
import { checkChain } from "../../certificates/checkChain";
import { readableCertificates } from "../../certificates/parseCertificate";
import { TrustStore } from "../../certificates/trustStore";
import { equalBytes } from "../../keys/provider/providerBytes";
import { collectValidation } from "../../validation-data/collectValidation";

/** Validation data that goes into the signature itself, for files that nothing may be added to. */
export interface SignatureArchive {
  /** The DER value of its attribute; absent when no server answered. */
  readonly value?: Uint8Array;
  readonly chain: readonly ParsedCertificate[];
  readonly missing: readonly ParsedCertificate[];
}

export async function revocationArchive(
  certificate: ParsedCertificate,
  chain: readonly ParsedCertificate[],
  at: number,
  fetch: RevocationFetch,
): Promise<SignatureArchive> {
  const { path } = await checkChain(certificate, chain, new TrustStore(), at);
  const { crls, ocsps, certs, missing } = await collectValidation(path, { fetch, at });
  const known = [certificate, ...chain];
  const found = readableCertificates(certs).filter(({ der }) => !known.some((one) => equalBytes(one.der, der)));
  const lists = [
    ...(crls.length > 0 ? [w.explicit(0, w.seq(...crls))] : []),
    ...(ocsps.length > 0 ? [w.explicit(1, w.seq(...ocsps))] : []),
  ];
  return { ...(lists.length > 0 && { value: w.seq(...lists) }), chain: [...chain, ...found], missing };
}
