import { bytesToBase64 } from "@quorvel/core/bytes";
import { type SignatureVerdict, verifySignature } from "../keys/provider/verifySignature";
import type { ChainProblem, ChainProblemCode, ChainPurpose, ChainResult, ParsedCertificate } from "./certificate";
import { nameKey } from "./certificateNames";
import { isMeantFor, isSelfIssued } from "./purposes";
import type { TrustStore } from "./trustStore";

const MAX_ISSUERS = 10;
/** How many signatures one search may check, whatever certificates a file brings. */
const MAX_CHECKED = 100;

/** Whether the issuer's key made the certificate's signature. */
export function verifyIssued(certificate: ParsedCertificate, issuer: ParsedCertificate): Promise<SignatureVerdict> {
  const { signatureAlgorithm, signature, tbs } = certificate;
  return verifySignature(issuer.spki, issuer.keyAlgorithm, signatureAlgorithm, signature, tbs);
}

/**
 * Looks for the path from a certificate through its issuers to a trusted one, and judges it at the time `at`. Issuers come
 * from the trusted certificates and from `pool`, which a file may have filled. Where several paths are possible, one
 * without problems is taken.
 */
export async function checkChain(
  signer: ParsedCertificate,
  pool: readonly ParsedCertificate[],
  trust: TrustStore,
  at: number,
  purpose: ChainPurpose = "documentSigning",
): Promise<ChainResult> {
  const search = new PathSearch(pool, trust, at, purpose);
  await search.extend([signer]);
  return search.best;
}

/** Why a path ends where it does. */
type PathEnd = "anchor" | Extract<ChainProblemCode, "bad-signature" | "unsupported" | "issuer-missing" | "untrusted">;

class PathSearch {
  best!: ChainResult;
  readonly #issuers = new Map<string, Map<string, ParsedCertificate>>();
  #left = MAX_CHECKED;

  constructor(
    pool: readonly ParsedCertificate[],
    private readonly trust: TrustStore,
    private readonly at: number,
    private readonly purpose: ChainPurpose,
  ) {
    // Trusted ones come first, so no file can keep them from being tried.
    for (const certificate of [...trust.all(), ...pool]) {
      const key = nameKey(certificate.subject);
      const named = this.#issuers.get(key) ?? new Map<string, ParsedCertificate>();
      this.#issuers.set(key, named.set(bytesToBase64(certificate.der), certificate));
    }
  }

  /** Follows every way up from the last certificate until one without problems is found. True when it was. */
  async extend(path: readonly ParsedCertificate[]): Promise<boolean> {
    const last = path.at(-1)!;
    if (this.trust.has(last)) return this.#finish(path, "anchor");
    const candidates = path.length > MAX_ISSUERS ? [] : this.#candidates(path);
    let end: PathEnd = "issuer-missing";
    let isIssued = false;
    for (const issuer of candidates) {
      if (this.#left-- <= 0) break;
      const verdict = await verifyIssued(last, issuer);
      if (verdict === "valid") {
        if (issuer === last) return this.#finish(path, "untrusted");
        isIssued = true;
        if (await this.extend([...path, issuer])) return true;
      } else if (end !== "unsupported") {
        end = verdict === "invalid" ? "bad-signature" : "unsupported";
      }
    }
    return !isIssued && this.#finish(path, end);
  }

  /** The certificates that may have issued the last one of the path: itself, should it be a root, and those not on it yet. */
  #candidates(path: readonly ParsedCertificate[]): ParsedCertificate[] {
    const last = path.at(-1)!;
    const onPath = new Set(path.map(({ der }) => bytesToBase64(der)));
    const named = [...(this.#issuers.get(nameKey(last.issuer)) ?? [])].filter(([key]) => !onPath.has(key));
    const candidates = [...(isSelfIssued(last) ? [last] : []), ...named.map(([, issuer]) => issuer)];
    return candidates.filter(
      ({ subjectKeyId }) => !last.authorityKeyId || !subjectKeyId || last.authorityKeyId === subjectKeyId,
    );
  }

  #finish(path: readonly ParsedCertificate[], end: PathEnd): boolean {
    const anchor = end === "anchor" ? path.at(-1)! : null;
    const problems = path.flatMap((certificate, index) => this.#problemsOf(path, certificate, index));
    if (end !== "anchor") problems.push({ problem: end, certificate: path.at(-1)! });
    const result = { path, trusted: anchor !== null && problems.length === 0, problems, anchor };
    if (!this.best || isBetter(result, this.best)) this.best = result;
    return result.trusted;
  }

  #problemsOf(path: readonly ParsedCertificate[], certificate: ParsedCertificate, index: number): ChainProblem[] {
    const isIssuer = index > 0;
    const below = path.slice(1, Math.max(1, index)).filter((issuer) => !isSelfIssued(issuer)).length;
    const found: Partial<Record<ChainProblemCode, boolean>> = {
      "key-usage": !isIssuer && !isMeantFor(certificate, this.purpose),
      "critical-extension": certificate.unknownCritical.length > 0,
      "not-yet-valid": this.at < certificate.notBefore,
      expired: this.at > certificate.notAfter,
      "not-ca": isIssuer && !this.#mayIssue(certificate),
      "path-length": isIssuer && certificate.pathLength !== null && below > certificate.pathLength,
    };
    const codes = Object.keys(found) as ChainProblemCode[];
    return codes.filter((code) => found[code]).map((problem) => ({ problem, certificate }));
  }

  /** Old certificates can't say that they are an authority's. They count as one where the person trusts them, or as roots. */
  #mayIssue(certificate: ParsedCertificate): boolean {
    const { isCa, keyUsage, version } = certificate;
    if (keyUsage && !keyUsage.includes("keyCertSign")) return false;
    return isCa ?? (this.trust.has(certificate) || (version < 3 && isSelfIssued(certificate)));
  }
}

/** Paths that end at a trusted certificate come first, then those with fewer problems. */
function isBetter(a: ChainResult, b: ChainResult): boolean {
  if (Boolean(a.anchor) !== Boolean(b.anchor)) return a.anchor !== null;
  return a.problems.length < b.problems.length;
}
