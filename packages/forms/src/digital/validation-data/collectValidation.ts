/*
 * Walks a certificate path from the signer upwards, as far as the first self-issued certificate,
 * and keeps for each one on the way the first OCSP response or revocation list that can be relied
 * on. Answers at hand are tried before servers are asked, and OCSP before lists in both rounds.
 * The chain is shared state: it grows during the walk when an issuer has to be fetched, and it is
 * also the pool in which OCSP checks look for certificates. Results gather in `found`, which is
 * complete only once `collect` has finished.
 */
import { sameBytes } from "@quorvel/core/bytes";
import type { ParsedCertificate, RevocationFetch } from "../certificates/certificate";
import { fetchIssuer } from "../certificates/fetchIssuer";
import { isSelfIssued } from "../certificates/purposes";
import { checkOcsp, type OcspCheck } from "../revocation/checkOcsp";
import { checkResponder, fetchCrls, fetchOcsp } from "../revocation/checkResponder";
import { checkRevocation } from "../revocation/checkRevocation";
import { type RevocationList, readCrls } from "../revocation/crl";
import { type OcspResponse, readOcspResponses } from "../revocation/ocspMessages";
import type { ValidationLists } from "./readDss";

export interface CollectOptions {
  /** Present only where servers may be asked. */
  readonly fetch?: RevocationFetch;
  /**
   * In milliseconds; the clock's time when absent, and then also the default for `at`.
   */
  readonly now?: number;
  /** The time that the answers have to be good for. */
  readonly at?: number;
  /** Answers that the file holds already. */
  readonly existing?: Pick<ValidationLists, "crls" | "ocsps">;
}

export interface CollectedValidation extends ValidationLists {
  /** The certificates that somebody answered for, and those that nobody did. */
  readonly covered: readonly ParsedCertificate[];
  /**
   * Also takes a certificate whose issuer can't be found. A self-issued one that ends the walk is
   * in neither list.
   */
  readonly missing: readonly ParsedCertificate[];
  /** Those of the covered ones whose issuer has revoked them. */
  readonly revoked: readonly ParsedCertificate[];
}

/** What an answer that can be relied on says; null for one that can't be. */
type Answer = "good" | "revoked" | null;

/**
 * Limits only the fetching of issuers: a longer path that was passed in is still walked.
 */
const MAX_CHAIN = 10;

/** Gathers what a path can still be checked with when its servers are gone. The path starts with the signer. */
export async function collectValidation(
  path: readonly ParsedCertificate[],
  options: CollectOptions = {},
): Promise<CollectedValidation> {
  const collector = new Collector(path, options);
  await collector.collect();
  return collector.found;
}

class Collector {
  readonly found = {
    certs: [] as Uint8Array[],
    crls: [] as Uint8Array[],
    ocsps: [] as Uint8Array[],
    covered: [] as ParsedCertificate[],
    missing: [] as ParsedCertificate[],
    revoked: [] as ParsedCertificate[],
  };
  /**
   * A copy of the path, so that fetched issuers don't end up in the caller's array.
   */
  readonly #chain: ParsedCertificate[];
  readonly #crls: RevocationList[];
  readonly #ocsps: OcspResponse[];
  readonly #times: { readonly at: number; readonly now: number };

  constructor(
    path: readonly ParsedCertificate[],
    private readonly options: CollectOptions,
  ) {
    const now = options.now ?? Date.now();
    this.#times = { now, at: options.at ?? now };
    this.#chain = [...path];
    this.#crls = readCrls(options.existing?.crls ?? []);
    this.#ocsps = readOcspResponses(options.existing?.ocsps ?? []);
    // The whole path is stored up front, since the walk stops at a self-issued certificate without
    // adding it.
    for (const { der } of path) add(this.found.certs, der);
  }

  async collect(): Promise<void> {
    // The length is read anew in each round: for a path of the signer alone, a fetched issuer
    // lands at index 1 and is visited next.
    for (let index = 0; index < this.#chain.length; index++) {
      const certificate = this.#chain[index]!;
      if (isSelfIssued(certificate)) return;
      const issuer = this.#chain[index + 1] ?? (await this.#missingIssuer(certificate));
      const answer = issuer && (await this.#cover(certificate, issuer));
      // A revoked certificate counts as covered too, because somebody did answer for it.
      this.found[answer ? "covered" : "missing"].push(certificate);
      if (answer === "revoked") this.found.revoked.push(certificate);
    }
  }

  async #missingIssuer(certificate: ParsedCertificate): Promise<ParsedCertificate | null> {
    const { fetch } = this.options;
    const issuer = fetch && this.#chain.length < MAX_CHAIN ? await fetchIssuer(certificate, fetch) : null;
    if (!issuer) return null;
    this.#chain.push(issuer);
    add(this.found.certs, issuer.der);
    return issuer;
  }

  /** Keeps the first answer that can be relied on. */
  async #cover(certificate: ParsedCertificate, issuer: ParsedCertificate): Promise<Answer> {
    const { fetch } = this.options;
    const options = { ...this.#times, pool: this.#chain };
    for (const response of this.#ocsps) {
      const answer = await this.#keepOcsp(response, await checkOcsp(response, certificate, issuer, options), issuer);
      if (answer) return answer;
    }
    for (const list of this.#crls) {
      const answer = await this.#keepCrl(list, certificate, issuer);
      if (answer) return answer;
    }
    // Servers are asked only when no stored answer holds, so a file that has its answers causes no
    // new requests for them.
    if (!fetch) return null;
    for await (const { response, check } of fetchOcsp(certificate, issuer, fetch, options)) {
      const answer = await this.#keepOcsp(response, check, issuer);
      if (answer) return answer;
    }
    for await (const list of fetchCrls(certificate, fetch)) {
      const answer = await this.#keepCrl(list, certificate, issuer);
      if (answer) return answer;
    }
    return null;
  }

  async #keepOcsp({ der }: OcspResponse, check: OcspCheck, issuer: ParsedCertificate): Promise<Answer> {
    const { state, responder, producedAt } = check;
    if (state === "unknown" || !responder) return null;
    const sources = { crls: this.#crls, ocsps: this.#ocsps, pool: this.#chain, now: this.#times.now };
    const { fetch } = this.options;
    // The responder is judged at the time it made the answer, or at `at` when the answer names
    // none.
    const judged = await checkResponder(responder, issuer, producedAt ?? this.#times.at, { ...sources, fetch });
    // An answer is worth no more than its responder, so nothing of it is stored when that one is
    // revoked or can't be judged.
    if (judged.state === "revoked" || judged.state === "unknown") return null;
    // What proved the responder is kept along with its answer, so that the same judgement can be
    // made later without servers.
    for (const fetched of judged.fetched.crls) add(this.found.crls, fetched);
    for (const fetched of judged.fetched.ocsps) add(this.found.ocsps, fetched);
    add(this.found.certs, responder.der);
    add(this.found.ocsps, der);
    return state;
  }

  async #keepCrl(list: RevocationList, certificate: ParsedCertificate, issuer: ParsedCertificate): Promise<Answer> {
    // Only this one list is passed, so the state surely comes from the list that is then kept.
    const { state } = await checkRevocation(certificate, issuer, [list], this.#times.at);
    if (state === "unknown") return null;
    add(this.found.crls, list.der);
    return state;
  }
}

/** Adds a value that isn't there yet. */
export function add(list: Uint8Array[], der: Uint8Array): void {
  // Compares contents, not references, and keeps the order of arrival; the array itself is stored,
  // not a copy.
  if (!list.some((known) => sameBytes(known, der))) list.push(der);
}
