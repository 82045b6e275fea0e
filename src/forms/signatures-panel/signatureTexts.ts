/*
 * Words everything the panel says about signatures and seals: the rows of a card, the further
 * details, the banners over all of them, and the problem with a relay address. A check is first
 * condensed by signatureSummary; small helpers then turn one aspect each into a value with a tone,
 * and signatureCardRows puts the labels to them. Where several findings apply, the order of the
 * conditions decides which one is told, so the graver ones are asked about first.
 */
import { dateLocale } from "@app/model/stamps/dateLocale";
import { dayText } from "@app/model/wording";
import type { ParsedCertificate } from "@quorvel/forms/digital/certificates/certificate";
import { formatName } from "@quorvel/forms/digital/certificates/certificateNames";
import type { SealCheck, SealState } from "@quorvel/forms/digital/verification/seals-and-findings/checkSeals";
import type { SignatureFinding } from "@quorvel/forms/digital/verification/seals-and-findings/signatureFindings";
import {
  type SignatureSummary,
  signatureSummary,
} from "@quorvel/forms/digital/verification/seals-and-findings/signatureSummary";
import type { SignatureCheck } from "@quorvel/forms/digital/verification/signature-check/signatureCheck";
import { DOCMDP_TEXT, sealBadge } from "./signatureLabels";

/** Good news, a doubt, a failure, or neither. */
export type Tone = SignatureFinding["tone"];
export const SEAL_BADGE_LABELS: Readonly<Record<SealState, string>> = {
  valid: "Valid",
  warning: "Not trusted here",
  different: "Different certificate",
  expired: "Certificate expired",
  unreadable: "Cannot be read",
  unverifiable: "Cannot verify",
  changed: "Changed after sealing",
  unsigned: "Not signed",
  copy: "Not signed (copy)",
};

const CERTIFICATE_STATES: Readonly<Record<SignatureSummary["certificate"], readonly [text: string, tone: Tone]>> = {
  trusted: ["Trusted", "ok"],
  untrusted: ["Not trusted (not in your trusted certificates)", "warn"],
  expired: ["Expired when checked", "bad"],
  "not-yet-valid": ["Not yet valid when signed", "bad"],
  revoked: ["Revoked", "bad"],
  broken: ["Chain broken", "bad"],
};

/**
 * Takes milliseconds since 1970 and shows them in the time zone of the device, since no other is
 * given.
 */
export function dateTimeText(time: number): string {
  return new Date(time).toLocaleString(dateLocale(), {
    ...{ day: "numeric", month: "short", year: "numeric" },
    ...{ hour: "2-digit", minute: "2-digit" },
  });
}

/**
 * One labelled line of a card or of the details; without a tone it is plain information.
 */
export interface Fact {
  readonly label: string;
  readonly value: string;
  readonly tone?: Tone;
}

function certificateRows(certificate: ParsedCertificate): readonly Fact[] {
  const { subject, issuer, notBefore, notAfter, serial } = certificate;
  return [
    { label: "Issued to", value: formatName(subject) },
    { label: "Issued by", value: formatName(issuer) },
    { label: "Valid", value: `${dayText(notBefore)} to ${dayText(notAfter)}` },
    { label: "Serial", value: serial.toUpperCase() },
  ];
}

/** The facts that a signature's card always shows. */
export function signatureCardRows(check: SignatureCheck): readonly Fact[] {
  const summary = signatureSummary(check);
  // The level is looked at only for a certification, so the "Allows" row is left out for other
  // kinds and for a certification without a level.
  const level = check.kind === "certification" ? check.docMdp : null;
  const [certificate, certificateTone] = CERTIFICATE_STATES[summary.certificate];
  // Null here means nothing came later, and the row is left out instead of saying "No".
  const laterChanges = laterChangesOf(summary, check);
  return [
    { label: "Signed by", value: summary.signedBy, tone: "info" },
    ...(level ? [{ label: "Allows", value: capitalised(DOCMDP_TEXT[level]), tone: "info" } as const] : []),
    { label: "Signed at", ...signedAt(summary) },
    { label: "Unchanged", ...unchanged(summary, check) },
    ...(laterChanges ? [{ label: "Later changes", ...laterChanges }] : []),
    { label: "Certificate", value: certificate, tone: certificateTone },
    { label: "Time stamp", ...TIME_STAMP_STATES[summary.timestampState] },
  ];
}

/**
 * A fact still without its label, which signatureCardRows adds when it spreads the answer into a
 * row.
 */
type Answer = Omit<Fact, "label">;

const TIME_STAMP_STATES: Readonly<Record<SignatureSummary["timestampState"], Answer>> = {
  valid: { value: "Valid", tone: "ok" },
  invalid: { value: "Does not verify", tone: "bad" },
  none: { value: "None", tone: "warn" },
};

function signedAt({ signedAt: time, timeSource, isTimeTrusted }: SignatureSummary): Answer {
  // Compared with null and not by truthiness, so that a time of 0 still counts as given.
  if (time === null) return { value: "No time given", tone: "warn" };
  const text = dateTimeText(time);
  // Only a time stamp can earn the "ok" tone; any other source rests on the signer's own clock.
  if (timeSource !== "timestamp") return { value: `${text} (signer's computer clock, not verified)`, tone: "warn" };
  if (isTimeTrusted) return { value: `${text} (trusted time stamp)`, tone: "ok" };
  return { value: `${text} (time stamp, authority not trusted)`, tone: "warn" };
}

function unchanged(
  { readsTwoWays, unchanged: isUnchanged, isUncheckable }: SignatureSummary,
  { changes }: SignatureCheck,
): Answer {
  // Asked first, so that such a file is not called intact, whatever the other flags say.
  if (readsTwoWays) return { value: "Cannot verify: the file reads two ways", tone: "bad" };
  // What the person sees may be something else by now, as the next row says.
  const isSeen = changes.every(({ kind }) => kind !== "content");
  // Only changes of the kind "content" lower the tone to a warning; an edited form field, for
  // instance, leaves it at "ok".
  if (isUnchanged) return { value: "Yes, the signed content is intact", tone: isSeen ? "ok" : "warn" };
  // Has to come before the last line, or an unsupported hash would be reported as a changed file.
  if (isUncheckable) return { value: "The hash or key type cannot be checked", tone: "warn" };
  return { value: "No, the content changed after signing", tone: "bad" };
}

function laterChangesOf(
  { changedAfter, signedAgainAfter }: SignatureSummary,
  { kind, permission }: SignatureCheck,
): Answer | null {
  // Comes before the general case, which would tone a forbidden change down to a warning.
  if (kind === "certification" && permission.status === "disallowed") {
    return { value: "Yes, not allowed by the certification", tone: "bad" };
  }
  if (changedAfter) return { value: "Yes, the file was edited after this signature", tone: "warn" };
  return signedAgainAfter ? { value: "Signed again later, nothing else", tone: "info" } : null;
}

function capitalised(text: string): string {
  // Needs at least one character, as the first one of an empty string is undefined. The texts in
  // DOCMDP_TEXT all have some.
  return `${text[0].toUpperCase()}${text.slice(1)}`;
}

/** What has to be said of all signatures, or all seals, together. */
export interface Warning {
  readonly text: string;
  readonly tone: "warn" | "error";
}

/**
 * Gives one warning for all signatures, the worst: a broken signature, then a file that reads two
 * ways, then later edits. Null when none of these applies, and so for an empty list.
 */
export function signatureBanner(checks: readonly SignatureCheck[]): Warning | null {
  const summaries = checks.map(signatureSummary);
  // A signature counts as broken only if its content is not intact and neither of the two other
  // explanations holds; one that cannot be checked raises no banner at all.
  if (summaries.some((summary) => !summary.unchanged && !summary.readsTwoWays && !summary.isUncheckable)) {
    return { text: "A signed part of this file has changed: at least one signature is broken.", tone: "error" };
  }
  if (summaries.some(({ readsTwoWays }) => readsTwoWays)) {
    return { text: "A signature cannot be verified: the file reads two ways.", tone: "error" };
  }
  if (!summaries.some(({ changedAfter }) => changedAfter)) return null;
  const text = "Changes were made after signing. The signed version is intact, but what you see includes later edits.";
  return { text, tone: "warn" };
}

export function sealNote(seals: readonly SealCheck[]): Warning | null {
  // Seals are reduced to the four badges first, so one invalid seal outweighs any number of
  // doubtful ones. Valid and unsigned seals give no note.
  const badges = seals.map(sealBadge);
  if (badges.includes("invalid")) return { text: "A seal in this file is not valid.", tone: "error" };
  return badges.includes("unknown") ? { text: "A seal in this file has problems.", tone: "warn" } : null;
}

/** Whether revocation answers can still be added to the file for a signature. */
export function canAddValidation(check: SignatureCheck, all: readonly SignatureCheck[]): boolean {
  const { ltv, kind, document, digest, certificate } = check;
  // Looks at all signatures, not just this one: a certification that allows no changes rules out
  // additions to the file altogether.
  if (all.some((other) => other.kind === "certification" && other.docMdp === 1)) return false;
  // Only a digest found invalid stands in the way; a weak or unsupported one does not.
  return !ltv && kind !== "timestamp" && document === "ok" && digest !== "invalid" && certificate !== null;
}

/** Whether a signature that holds vouches for everything in the file, plain texts that name a signer included. */
export function coversWholeFile(checks: readonly SignatureCheck[]): boolean {
  // One such signature is enough. An unsupported digest does not count, but an unknown badge does,
  // so the signer need not be trusted.
  return checks.some(
    ({ document, digest, badge, coversWholeFile: isWhole }) =>
      isWhole && document === "ok" && (digest === "valid" || digest === "weak") && badge !== "invalid",
  );
}

const MAX_CHANGES = 12;

/** Everything else that is known of a signature. */
export function signatureDetails(check: SignatureCheck): readonly Fact[] {
  const { certificate, reason, location, contactInfo, field, revision, subFilter, changes } = check;
  // With 15 changes, slice keeps the first 12 and the rest becomes " and 3 more"; with exactly 12
  // nothing is appended.
  const listed = changes.slice(0, MAX_CHANGES).map(({ type, object }) => `${type} (${object})`);
  const more = changes.length > MAX_CHANGES ? ` and ${changes.length - MAX_CHANGES} more` : "";
  const optional: readonly (readonly [string, string | null])[] = [
    ["Reason", reason],
    ["Location", location],
    ["Contact", contactInfo],
  ];
  const technical: readonly (readonly [string, string | null])[] = [
    ["Hash", check.digestAlgorithm],
    ["Algorithm", check.signatureAlgorithm],
    ["Format", subFilter],
    ["Changes", changes.length > 0 ? `${listed.join(", ")}${more}` : null],
  ];
  // Drops rows whose value is null or an empty string. Field and revision bypass it below, so they
  // are always listed.
  const given = (rows: typeof optional) => rows.flatMap(([label, value]) => (value ? [{ label, value }] : []));
  return [
    ...(certificate ? certificateRows(certificate) : []),
    ...given(optional),
    { label: "Field", value: field },
    { label: "Revision", value: String(revision) },
    ...given(technical),
  ];
}

/** What is wrong with the address of a relay; null for a good one, and for none. */
export function relayAddressProblem(text: string): string | null {
  const address = text.trim();
  if (!address) return null;
  // The URL constructor throws on text it cannot parse, so this has to be asked before the
  // protocol is read.
  if (!URL.canParse(address)) return "Not an address";
  return /^https?:$/.test(new URL(address).protocol) ? null : "Use an http or https address";
}
