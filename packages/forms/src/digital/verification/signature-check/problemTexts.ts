/*
 * Turns the problem codes of certificate chains and of revocation answers into English sentences.
 * Both lookups are records typed by the complete union of their codes, so a code that is added to
 * a union fails to compile until it has a text here. Chain texts are functions because they name
 * the certificate at fault; revocation texts are fixed, since they speak of the answer or its
 * signer and not of a holder.
 */
import type { ChainProblemCode, ParsedCertificate } from "../../certificates/certificate";
import { holderName } from "../../certificates/certificateNames";
import type { OcspProblem } from "../../revocation/checkOcsp";

const CHAIN_TEXTS: Readonly<Record<ChainProblemCode, (name: string) => string>> = {
  "issuer-missing": (name) => `Issuer of ${name} not found`,
  untrusted: (name) => `${name} is not in your trusted certificates`,
  "bad-signature": (name) => `${name} has a broken issuer signature`,
  expired: (name) => `${name} had expired`,
  "not-yet-valid": (name) => `${name} was not yet valid`,
  "not-ca": (name) => `${name} may not issue certificates`,
  "key-usage": (name) => `${name} may not be used to sign`,
  "path-length": (name) => `${name} may not have this many issuers below it`,
  "critical-extension": (name) => `${name} has a critical extension that cannot be checked`,
  unsupported: (name) => `${name} uses an algorithm that cannot be checked`,
};

/**
 * The name comes from the subject of the certificate passed in, so callers must pass the one that
 * has the problem: "issuer-missing" with the subject Lane Office gives "Issuer of Lane Office not
 * found".
 */
export function chainProblemText(problem: ChainProblemCode, { subject }: ParsedCertificate): string {
  return CHAIN_TEXTS[problem](holderName(subject));
}

export type RevocationProblem = OcspProblem | "responder-revoked" | "responder-unchecked";

const REVOCATION_TEXTS: Readonly<Record<RevocationProblem, string>> = {
  refused: "The revocation server refused the request",
  unreadable: "The revocation answer could not be read",
  "not-about-this": "The revocation answer is about another certificate",
  "responder-missing": "The revocation answer's signer is unknown",
  "responder-not-authorised": "The revocation answer is not signed by the issuer",
  "responder-expired": "The revocation answer's signer had expired",
  "bad-signature": "The revocation answer's signature does not verify",
  stale: "The revocation answer is too old",
  future: "The revocation answer is dated in the future",
  nonce: "The revocation answer does not match the request",
  "responder-revoked": "The revocation answer's signer was revoked",
  "responder-unchecked": "The revocation answer's signer could not be checked for revocation",
};

export function revocationProblemText(problem: RevocationProblem): string {
  return REVOCATION_TEXTS[problem];
}
