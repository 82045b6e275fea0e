import type { SignatureCheck } from "../signature-check/signatureCheck";
import { FORM_CHANGES } from "./checkSeals";

/** The short facts that a signature's card shows. */
export interface SignatureSummary {
  readonly signedBy: string;
  /** In milliseconds. */
  readonly signedAt: number | null;
  readonly timeSource: "timestamp" | "computer" | null;
  /** Whether the time is one that a time stamp authority vouches for which the person trusts. */
  readonly isTimeTrusted: boolean;
  readonly unchanged: boolean;
  /** Nobody can tell whether the content changed, since the hash or the key is of a kind that can't be checked. */
  readonly isUncheckable: boolean;
  readonly changedAfter: boolean;
  readonly signedAgainAfter: boolean;
  readonly certificate: "revoked" | "broken" | "expired" | "not-yet-valid" | "trusted" | "untrusted";
  readonly timestampState: "valid" | "invalid" | "none";
  readonly readsTwoWays: boolean;
}

export function signatureSummary(check: SignatureCheck): SignatureSummary {
  const { signer, signingTime, signingTimeSource, document, digest, changes, timestamp } = check;
  const isOk = document === "ok";
  return {
    signedBy: signer ?? "Unknown signer",
    signedAt: signingTime,
    timeSource: signingTime === null ? null : signingTimeSource === "timestamp" ? "timestamp" : "computer",
    isTimeTrusted: check.isTimeTrusted,
    unchanged: isOk && (digest === "valid" || digest === "weak"),
    isUncheckable: isOk && digest === "unsupported",
    changedAfter: changes.some(
      ({ kind, type }) =>
        kind === "annotation" || kind === "content" || (kind === "form" && !FORM_CHANGES.includes(type)),
    ),
    signedAgainAfter: changes.some(({ kind }) => kind === "signature"),
    certificate: certificateState(check),
    timestampState: timestamp ? (timestamp.valid ? "valid" : "invalid") : "none",
    readsTwoWays: document === "cannot-verify",
  };
}

function certificateState({ revocation, trust, chain }: SignatureCheck): SignatureSummary["certificate"] {
  if (revocation.state === "revoked") return "revoked";
  if (trust === "broken") return "broken";
  for (const { problem } of chain?.problems ?? []) {
    if (problem === "expired" || problem === "not-yet-valid") return problem;
  }
  return trust;
}
