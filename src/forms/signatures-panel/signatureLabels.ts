/*
 * Turns checked signatures and seals into short wording and one of four badges. A form field asks
 * fieldLock whether it may still be written in, and the sheet asks fieldSignature what to show
 * over it; both name the signer through signatureLabel. The functions are pure and depend only on
 * the results passed in.
 */
import { locksField } from "@quorvel/forms/digital/verification/revisions/rating";
import type { DocMdpLevel } from "@quorvel/forms/digital/verification/revisions/signaturesAndChanges";
import type { SealCheck } from "@quorvel/forms/digital/verification/seals-and-findings/checkSeals";
import type { SignatureCheck } from "@quorvel/forms/digital/verification/signature-check/signatureCheck";
import type { SignatureNote } from "@quorvel/forms/fields/layer/fieldControls";
import type { SignaturesState } from "../signing-client/signaturesState";

export type Badge = SignatureNote["badge"];

export const BADGE_LABELS: Readonly<Record<Badge, string>> = {
  valid: "Valid",
  unknown: "Not verified",
  invalid: "Invalid",
  unsigned: "Not signed",
};

export const DOCMDP_TEXT: Readonly<Record<DocMdpLevel, string>> = {
  1: "no changes",
  2: "form fill-in and signing",
  3: "form fill-in, signing and commenting",
};

/** Who a signature is by. */
export function signatureLabel({ kind, signer, docMdp }: Pick<SignatureCheck, "kind" | "signer" | "docMdp">): string {
  // Time stamps are settled first, so that one without a signer does not read "Unknown signer".
  if (kind === "timestamp") return signer ? `Time stamp, ${signer}` : "Time stamp";
  const name = signer || "Unknown signer";
  if (kind !== "certification") return name;
  return `Certified by ${name}${docMdp ? `, ${DOCMDP_TEXT[docMdp]}` : ""}`;
}

/** Why nothing more may be written in a field of the form; null where no signature forbids it. */
export function fieldLock(field: string, signatures: readonly SignatureCheck[]): string | null {
  // An invalid signature locks nothing, while one that is merely unknown still does. A
  // certification that allows no changes locks every field; otherwise the signature's own lock
  // decides by field name.
  const isLocking = ({ badge, kind, docMdp, lock }: SignatureCheck) =>
    badge !== "invalid" && ((kind === "certification" && docMdp === 1) || locksField(lock, field));
  const locking = signatures.find(isLocking);
  return locking ? `This field is locked by a signature: ${signatureLabel(locking)}.` : null;
}

/** How much a seal is worth. */
export function sealBadge({ state, text }: Pick<SealCheck, "state" | "text">): Badge {
  switch (state) {
    case "valid":
      return "valid";
    case "unsigned":
    case "copy":
      return "unsigned";
    case "changed":
    case "different":
    case "unreadable":
      return "invalid";
    default:
      // The expired state covers two cases that only the text tells apart: a certificate that
      // expired after sealing is a doubt, one that had expired before is a failure. Rewording the
      // "Not valid" prefix would therefore change the badge.
      return state === "expired" && text.startsWith("Not valid") ? "invalid" : "unknown";
  }
}

/** What the sheet shows over a signature field; null while nothing is known of it. */
export function fieldSignature(
  field: string,
  { signatures, seals, unsigned }: Pick<SignaturesState, "signatures" | "seals" | "unsigned">,
): SignatureNote | null {
  // Later changes that a signature allows make a seal invalid.
  const seal = seals.find((known) => known.field === field && known.state !== "valid");
  // A seal with a problem outranks the signature of the same field, even a valid one.
  if (seal) return { badge: sealBadge(seal), text: seal.text };
  const check = signatures.find((signature) => signature.field === field);
  if (check) return { badge: check.badge, text: `${BADGE_LABELS[check.badge]}: ${signatureLabel(check)}` };
  return unsigned.some((empty) => empty.field === field) ? { badge: "unsigned", text: BADGE_LABELS.unsigned } : null;
}
