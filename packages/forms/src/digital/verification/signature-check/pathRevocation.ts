import type { ChainResult, ParsedCertificate, RevocationFetch } from "../../certificates/certificate";
import { checkOcsp, type OcspCheck } from "../../revocation/checkOcsp";
import { checkResponder, fetchCrls, fetchOcsp } from "../../revocation/checkResponder";
import { checkRevocation, type RevocationSource } from "../../revocation/checkRevocation";
import type { RevocationList } from "../../revocation/crl";
import type { OcspResponse } from "../../revocation/ocspMessages";
import { type RevocationProblem, revocationProblemText } from "./problemTexts";
import type { PathRevocation } from "./signatureCheck";

/** What a signature is checked with, read already. */
export interface ReadValidation {
  readonly certs: readonly ParsedCertificate[];
  readonly crls: readonly RevocationList[];
  readonly ocsps: readonly OcspResponse[];
}

export interface PathRevocationOptions {
  readonly fetchRevocation?: RevocationFetch;
  /** Whether somebody other than the signer vouches for the time that is judged at. */
  readonly isTimeTrusted?: boolean;
}

interface Answer {
  readonly state: "good" | "revoked" | "unknown";
  readonly revokedAt?: number;
  readonly source: RevocationSource;
  readonly method: "ocsp" | "crl";
  readonly thisUpdate: number;
}

const MAX_CRL_ADDRESSES = 3;

/** Looks up every certificate of a path but the last, and tells whether the file itself answered for all of them. */
export async function checkPathRevocation(
  chain: ChainResult | null,
  data: ReadValidation,
  at: number,
  now: number,
  options: PathRevocationOptions = {},
): Promise<{ readonly revocation: PathRevocation; readonly ltv: boolean }> {
  const path = chain?.path ?? [];
  if (path.length < 2) return { revocation: { state: "unknown" }, ltv: false };
  const lookup = new RevocationLookup({ ...data, certs: [...data.certs, ...path] }, at, now, options);
  const answers: (Answer | null)[] = [];
  for (const [index, issuer] of path.slice(1).entries()) {
    const answer = await lookup.find(path[index]!, issuer);
    if (answer?.state === "revoked" && (answer.revokedAt ?? at) <= at) {
      const { state, revokedAt, source, method } = answer;
      return { revocation: { state, revokedAt, source, method }, ltv: false };
    }
    answers.push(answer);
  }
  const method = answers.findLast((answer) => answer)?.method;
  if (answers.every((answer) => answer?.state === "good")) {
    const isEmbedded = answers.every((answer) => answer?.source === "embedded");
    return { revocation: { state: "good", source: isEmbedded ? "embedded" : "online", method }, ltv: isEmbedded };
  }
  const since = answers.find((answer) => answer?.state === "revoked");
  const rejected = [...lookup.rejected].map(revocationProblemText);
  const revocation: PathRevocation = {
    state: "unknown",
    method,
    ...(rejected.length > 0 && { rejected }),
    ...(since && { isRevokedSince: true, revokedAt: since.revokedAt }),
  };
  return { revocation, ltv: false };
}

class RevocationLookup {
  /** Why answers that were found could not be used. */
  readonly rejected = new Set<RevocationProblem>();

  constructor(
    private readonly data: ReadValidation,
    private readonly at: number,
    private readonly now: number,
    private readonly options: PathRevocationOptions,
  ) {}

  async find(certificate: ParsedCertificate, issuer: ParsedCertificate): Promise<Answer | null> {
    const embedded = await this.#embedded(certificate, issuer);
    const { fetchRevocation, isTimeTrusted } = this.options;
    // Whoever stole a key can set the clock back and bring an answer from before it was revoked.
    if (!fetchRevocation || embedded?.state === "revoked" || (embedded && isTimeTrusted)) return embedded;
    const online = await this.#online(certificate, issuer, fetchRevocation);
    return embedded && online?.state !== "revoked" ? embedded : online;
  }

  /** The newest answer counts: a file may hold some from before the certificate was revoked. */
  async #embedded(certificate: ParsedCertificate, issuer: ParsedCertificate): Promise<Answer | null> {
    const { crls, ocsps, certs } = this.data;
    const answers: Answer[] = [];
    for (const response of ocsps) {
      const check = await checkOcsp(response, certificate, issuer, { at: this.at, now: this.now, pool: certs });
      const answer = await this.#usable(check, issuer, "embedded");
      if (answer) answers.push(answer);
    }
    const listed = await checkRevocation(certificate, issuer, crls, this.at);
    if (listed.state !== "unknown") answers.push(listed);
    return answers.toSorted((a, b) => b.thisUpdate - a.thisUpdate)[0] ?? null;
  }

  async #online(
    certificate: ParsedCertificate,
    issuer: ParsedCertificate,
    fetch: RevocationFetch,
  ): Promise<Answer | null> {
    const options = { at: this.at, now: this.now, pool: this.data.certs };
    for await (const { check } of fetchOcsp(certificate, issuer, fetch, options)) {
      const answer = await this.#usable(check, issuer, "online");
      if (answer) return answer;
    }
    for await (const list of fetchCrls(certificate, fetch, MAX_CRL_ADDRESSES)) {
      const answer = await checkRevocation(certificate, issuer, [list], this.at, "online");
      if (answer.state !== "unknown") return answer;
    }
    return null;
  }

  /** Null for an answer that can't be used, which is noted unless it is about another certificate. */
  async #usable(check: OcspCheck, issuer: ParsedCertificate, found: RevocationSource): Promise<Answer | null> {
    const { state, revokedAt, responder, producedAt, thisUpdate, problems } = check;
    for (const problem of problems) if (problem !== "not-about-this") this.rejected.add(problem);
    if (state === "unknown") return null;
    const { crls, ocsps, certs } = this.data;
    const sources = { crls, ocsps, pool: certs, now: this.now, fetch: this.options.fetchRevocation };
    const judged = responder && (await checkResponder(responder, issuer, producedAt ?? this.at, sources));
    if (judged?.state === "revoked" || judged?.state === "unknown") {
      this.rejected.add(judged.state === "revoked" ? "responder-revoked" : "responder-unchecked");
      return null;
    }
    const source = judged?.source === "online" ? "online" : found;
    return { state, revokedAt: revokedAt ?? undefined, source, method: "ocsp", thisUpdate: thisUpdate ?? 0 };
  }
}
