/*
 * Decides whether an OCSP answer settles the state of one certificate. It picks the entry that
 * matches the certificate's serial number and its issuer's hashes, finds the certificate that
 * signed the answer, and then weighs signature, times and nonce. Problems found on the way are
 * collected, and a single one is enough to turn the state into "unknown". Exceptions from parsing
 * or verifying end as "unreadable", so callers get a result rather than a rejection.
 */
import { equalBytes } from "@quorvel/core/bytes";
import { hexText } from "@quorvel/core/hexText";
import type { ParsedCertificate } from "../certificates/certificate";
import { isSameCertificateName } from "../certificates/certificateNames";
import { verifyIssued } from "../certificates/checkChain";
import { PURPOSE } from "../certificates/purposes";
import type { DigestName } from "../keys/provider/algorithms";
import { digest } from "../keys/provider/digests";
import { verifySignature } from "../keys/provider/verifySignature";
import { CLOCK_SKEW } from "./checkRevocation";
import {
  type OcspAnswers,
  type OcspResponse,
  parseOcspResponse,
  publicKeyBits,
  type SingleResponse,
} from "./ocspMessages";

/** Why an answer can't be used. */
export type OcspProblem =
  | "unreadable"
  | "refused"
  | "not-about-this"
  | "responder-missing"
  | "responder-not-authorised"
  | "responder-expired"
  | "bad-signature"
  | "stale"
  | "future"
  | "nonce";

export interface OcspCheck {
  /** "unknown" whenever there is a problem. */
  readonly state: "good" | "revoked" | "unknown";
  /**
   * Set to null whenever there is a problem, even if the answer gave a date; the times below are
   * still reported once a matching entry was judged.
   */
  readonly revokedAt: number | null;
  readonly thisUpdate: number | null;
  readonly nextUpdate: number | null;
  readonly producedAt: number | null;
  /** Who signed the answer. */
  readonly responder: ParsedCertificate | null;
  /**
   * Holds one problem when no entry could be judged, but may hold several after that.
   */
  readonly problems: readonly OcspProblem[];
}

export interface OcspCheckOptions {
  /** The time that matters, in milliseconds. */
  readonly at: number;
  /**
   * Used only to spot answers from the future, and the current time by default; staleness is
   * measured against `at`.
   */
  readonly now?: number;
  /**
   * In milliseconds; `CLOCK_SKEW`, five minutes, by default.
   */
  readonly skew?: number;
  /** Where the responder's certificate may be found, apart from the answer itself. */
  readonly pool?: readonly ParsedCertificate[];
  /** The one that was sent with the request. */
  readonly nonce?: Uint8Array;
}

const NOTHING = { revokedAt: null, thisUpdate: null, nextUpdate: null, producedAt: null, responder: null } as const;

/** Checks what a revocation server answered about a certificate. Never throws. */
export async function checkOcsp(
  response: Uint8Array | OcspResponse,
  certificate: ParsedCertificate,
  issuer: ParsedCertificate,
  options: OcspCheckOptions,
): Promise<OcspCheck> {
  const failed = (problem: OcspProblem): OcspCheck => ({ ...NOTHING, state: "unknown", problems: [problem] });
  try {
    const { status, answers } = response instanceof Uint8Array ? parseOcspResponse(response) : response;
    if (status !== 0) return failed("refused");
    if (!answers) return failed("unreadable");
    const single = await singleAbout(answers, certificate, issuer);
    // The `await` has to stay: without it, a rejection inside `judge` would slip past the `catch`
    // below.
    return single ? await judge(answers, single, issuer, options) : failed("not-about-this");
  } catch {
    return failed("unreadable");
  }
}

async function singleAbout(
  { responses }: OcspAnswers,
  { serial }: ParsedCertificate,
  issuer: ParsedCertificate,
): Promise<SingleResponse | null> {
  // Each digest name is worked out once for the issuer, however many entries use it.
  const hashes = new Map<DigestName, readonly string[]>();
  for (const single of responses) {
    // An entry whose digest can't be computed here can't be tied to the issuer, so it is passed
    // over even if its serial number fits. Serial numbers are unique only within one issuer, which
    // is why the hashes are compared as well.
    if (single.serial !== serial || !single.digest) continue;
    const known = hashes.get(single.digest) ?? (await issuerHashes(single.digest, issuer));
    hashes.set(single.digest, known);
    if (single.issuerNameHash === known[0] && single.issuerKeyHash === known[1]) return single;
  }
  return null;
}

/**
 * The name's hash comes first and the key's second; `singleAbout` relies on that order.
 */
async function issuerHashes(name: DigestName, issuer: ParsedCertificate): Promise<readonly string[]> {
  return [hexText(await digest(name, issuer.subject.der)), hexText(await digest(name, publicKeyBits(issuer)))];
}

async function judge(
  answers: OcspAnswers,
  { status, revokedAt, thisUpdate, nextUpdate }: SingleResponse,
  issuer: ParsedCertificate,
  { at, now = Date.now(), skew = CLOCK_SKEW, pool = [], nonce }: OcspCheckOptions,
): Promise<OcspCheck> {
  const { producedAt } = answers;
  const { responder, problems } = await findResponder(answers, issuer, pool);
  // A revocation doesn't go stale, while the other states hold until the later of the two times
  // plus the skew. With `thisUpdate` 1,000,000, no `nextUpdate` and a skew of 300,000, the entry
  // is stale once `at` is 1,300,001.
  const isStale = status !== "revoked" && Math.max(thisUpdate, nextUpdate ?? thisUpdate) + skew < at;
  if (Math.max(thisUpdate, producedAt) > now + skew) problems.push("future");
  if (isStale) problems.push("stale");
  // Compared only when a nonce was sent and one came back; an answer without a nonce adds no
  // problem here.
  if (nonce && answers.nonce !== null && answers.nonce !== hexText(nonce)) problems.push("nonce");
  const times = { thisUpdate, nextUpdate, producedAt, responder, problems };
  if (problems.length > 0) return { state: "unknown", revokedAt: null, ...times };
  return { state: status, revokedAt, ...times };
}

/** The first certificate that the answer names as its signer and that may sign it; else the first that it names. */
async function findResponder(
  answers: OcspAnswers,
  issuer: ParsedCertificate,
  pool: readonly ParsedCertificate[],
): Promise<{ responder: ParsedCertificate | null; problems: OcspProblem[] }> {
  let first: { responder: ParsedCertificate; problems: OcspProblem[] } | null = null;
  // Certificates sent with the answer are tried first, then the issuer, then the pool. A candidate
  // with problems doesn't end the search, since a later one with the same name or key may have
  // none.
  for (const responder of [...answers.certificates, issuer, ...pool]) {
    if (!(await isNamed(answers, responder))) continue;
    const problems = await responderProblems(answers, responder, issuer);
    if (problems.length === 0) return { responder, problems };
    // Keeps the first named candidate, so that its own problems are reported instead of
    // "responder-missing".
    first ??= { responder, problems };
  }
  return first ?? { responder: null, problems: ["responder-missing"] };
}

async function isNamed({ responder }: OcspAnswers, candidate: ParsedCertificate): Promise<boolean> {
  if ("name" in responder) return isSameCertificateName(responder.name, candidate.subject);
  // OCSP fixes SHA-1 for a responder's key hash, whatever digest the entries use for the issuer.
  return hexText(await digest("SHA-1", publicKeyBits(candidate))) === responder.keyHash;
}

/** Whether two certificates stand for one authority, which may have renewed its own. */
export function isSameAuthority(a: ParsedCertificate, b: ParsedCertificate): boolean {
  // The same name with the same key is enough, so a renewed certificate with other dates still
  // matches. The name alone wouldn't do, as anyone can write it into a certificate.
  return equalBytes(a.der, b.der) || (isSameCertificateName(a.subject, b.subject) && equalBytes(a.spki, b.spki));
}

async function responderProblems(
  { producedAt, signatureAlgorithm, signature, tbs }: OcspAnswers,
  responder: ParsedCertificate,
  issuer: ParsedCertificate,
): Promise<OcspProblem[]> {
  const problems: OcspProblem[] = [];
  // The issuer may answer for its own certificates, so only another signer needs its permission
  // and has its dates checked here.
  if (!isSameAuthority(responder, issuer)) {
    // A delegate must be issued directly by this issuer and be marked for OCSP signing. The
    // signature check comes last because the two cheaper tests can spare it.
    const isAuthorised =
      isSameCertificateName(responder.issuer, issuer.subject) &&
      responder.extKeyUsage?.includes(PURPOSE.ocspSigning) === true &&
      (await verifyIssued(responder, issuer)) === "valid";
    if (!isAuthorised) problems.push("responder-not-authorised");
    // Measured when the answer was made, not now, so an old answer stays usable after its signer's
    // certificate has expired.
    if (producedAt < responder.notBefore || producedAt > responder.notAfter) problems.push("responder-expired");
  }
  // Runs even for an unauthorised responder, so one candidate can gather up to three problems.
  const verdict = await verifySignature(responder.spki, responder.keyAlgorithm, signatureAlgorithm, signature, tbs);
  if (verdict !== "valid") problems.push("bad-signature");
  return problems;
}
