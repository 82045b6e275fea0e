import { equalBytes } from "@quorvel/core/bytes";
import { secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import type { ParsedCertificate, RevocationFetch } from "../certificates/certificate";
import { webAddresses } from "../certificates/fetchIssuer";
import { checkOcsp, isSameAuthority, type OcspCheck, type OcspCheckOptions } from "./checkOcsp";
import { checkRevocation, type RevocationSource } from "./checkRevocation";
import { crlFromDownload, type RevocationList } from "./crl";
import { type OcspResponse, ocspRequest, readOcspResponses } from "./ocspMessages";

/** Where answers about revocation are looked for. */
export interface RevocationSources {
  readonly crls: readonly RevocationList[];
  readonly ocsps: readonly OcspResponse[];
  /** Present only where servers may be asked. */
  readonly fetch?: RevocationFetch;
  readonly now?: number;
  readonly pool?: readonly ParsedCertificate[];
}

export interface ResponderCheck {
  /** "exempt" for one that needs no check. */
  readonly state: "exempt" | "good" | "revoked" | "unknown";
  readonly source?: RevocationSource;
  /** The DER answers that were fetched for it. */
  readonly fetched: { readonly crls: readonly Uint8Array[]; readonly ocsps: readonly Uint8Array[] };
}

const NONCE_BYTES = 16;
const NOTHING = { crls: [], ocsps: [] } as const;

/** An answer that was fetched, and what it says. */
export interface FetchedAnswer {
  readonly response: OcspResponse;
  readonly check: OcspCheck;
}

/** Asks the certificate's servers one after the other, each answer when it is wanted. Failed downloads are passed over. */
export async function* fetchOcsp(
  certificate: ParsedCertificate,
  issuer: ParsedCertificate,
  fetch: RevocationFetch,
  options: OcspCheckOptions,
): AsyncGenerator<FetchedAnswer> {
  for (const url of webAddresses(certificate.ocspUrls)) {
    const nonce = secureRandom(NONCE_BYTES);
    const body = await ocspRequest(certificate, issuer, nonce);
    const bytes = await fetch({ url, kind: "ocsp", body }).catch(() => null);
    if (!bytes) continue;
    const [response = { der: bytes, status: 0, answers: null }] = readOcspResponses([bytes]);
    yield { response, check: await checkOcsp(response, certificate, issuer, { ...options, nonce }) };
  }
}

/** Gets the certificate's revocation lists one after the other. */
export async function* fetchCrls(
  { crlUrls }: ParsedCertificate,
  fetch: RevocationFetch,
  count?: number,
): AsyncGenerator<RevocationList> {
  for (const url of webAddresses(crlUrls, count)) {
    const bytes = await fetch({ url, kind: "crl" }).catch(() => null);
    const list = bytes && crlFromDownload(bytes);
    if (list) yield list;
  }
}

/** Whether the signer of an answer was itself revoked when it made the answer. */
export async function checkResponder(
  responder: ParsedCertificate,
  issuer: ParsedCertificate,
  producedAt: number,
  { crls, ocsps, fetch, now, pool }: RevocationSources,
): Promise<ResponderCheck> {
  if (responder.ocspNoCheck || isSameAuthority(responder, issuer)) return { state: "exempt", fetched: NOTHING };
  const options = { at: producedAt, now, pool };
  const stateOf = ({ state, revokedAt }: { readonly state: string; readonly revokedAt?: number | null }) =>
    state === "revoked" && (revokedAt ?? producedAt) <= producedAt ? "revoked" : "good";
  // A responder can't vouch for itself, and one that needs a check can't vouch for another.
  const counts = ({ state, responder: signer }: OcspCheck) =>
    state !== "unknown" &&
    signer !== null &&
    !equalBytes(signer.der, responder.der) &&
    (signer.ocspNoCheck || isSameAuthority(signer, issuer));

  for (const response of ocsps) {
    const check = await checkOcsp(response, responder, issuer, options);
    if (counts(check)) return { state: stateOf(check), source: "embedded", fetched: NOTHING };
  }
  const listed = await checkRevocation(responder, issuer, crls, producedAt);
  if (listed.state !== "unknown") return { state: stateOf(listed), source: "embedded", fetched: NOTHING };
  if (!fetch) return { state: "unknown", fetched: NOTHING };

  for await (const { response, check } of fetchOcsp(responder, issuer, fetch, options)) {
    if (counts(check)) {
      return { state: stateOf(check), source: "online", fetched: { crls: [], ocsps: [response.der] } };
    }
  }
  for await (const list of fetchCrls(responder, fetch)) {
    const answer = await checkRevocation(responder, issuer, [list], producedAt, "online");
    if (answer.state !== "unknown") {
      return { state: stateOf(answer), source: "online", fetched: { crls: [list.der], ocsps: [] } };
    }
  }
  return { state: "unknown", fetched: NOTHING };
}
