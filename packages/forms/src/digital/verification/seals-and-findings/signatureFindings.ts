import { holderName } from "../../certificates/certificateNames";
import type { ChangeKind, DocMdpLevel, ObjectChange } from "../revisions/signaturesAndChanges";
import type { SignatureCheck } from "../signature-check/signatureCheck";

/** One line of what is known of a signature. */
export interface SignatureFinding {
  readonly tone: "ok" | "warn" | "bad" | "info";
  readonly topic: "integrity" | "changes" | "trust" | "revocation" | "time" | "permissions";
  readonly text: string;
}

type Line = Omit<SignatureFinding, "topic"> | null;

const CHANGE_KIND_LABELS: Readonly<Record<ChangeKind, string>> = {
  annotation: "markups",
  form: "form filling",
  signature: "signatures",
  appearance: "appearances",
  validation: "validation data",
  content: "page content",
};

const CERTIFICATION_TEXTS: Readonly<Record<DocMdpLevel, string>> = {
  1: "Certified: no changes allowed",
  2: "Certified: form fill-in and signing allowed",
  3: "Certified: form fill-in, signing and commenting allowed",
};

const MAX_NAMES = 4;

const ok = (text: string): Line => ({ tone: "ok", text });
const warn = (text: string): Line => ({ tone: "warn", text });
const bad = (text: string): Line => ({ tone: "bad", text });
const info = (text: string): Line => ({ tone: "info", text });

/** The lines about one signature in a fixed order. `formatTime` takes milliseconds. */
export function signatureFindings(check: SignatureCheck, formatTime: (time: number) => string): SignatureFinding[] {
  const lines = {
    integrity: [integrity(check)],
    changes: [lockedFields(check), laterChanges(check)],
    trust: [check.document === "ok" ? trust(check) : null],
    revocation: [revocation(check, formatTime)],
    time: [time(check, formatTime)],
    permissions: [check.docMdp === null ? null : info(CERTIFICATION_TEXTS[check.docMdp]), lock(check)],
  } as const;
  const topics = Object.keys(lines) as SignatureFinding["topic"][];
  return topics.flatMap((topic) => lines[topic].flatMap((line) => (line ? [{ ...line, topic }] : [])));
}

function integrity({ document, digest, coversWholeFile }: SignatureCheck): Line {
  if (document === "bad-byte-range") return bad("The signature does not cover the file properly");
  if (document === "damaged-signature") return bad("The signature data is damaged");
  if (document === "cannot-verify") return bad("Cannot verify: the file reads two ways");
  if (digest === "invalid") return bad("Changed since signing: the contents do not match");
  if (digest === "unsupported") return warn("The hash or key type cannot be checked");
  if (digest === "weak") return warn("Signed version unchanged (weak SHA-1 hash)");
  return ok(coversWholeFile ? "Unchanged since signing" : "Signed version unchanged");
}

function lockedFields({ permission }: SignatureCheck): Line {
  const fields = permission.lockedFieldsChanged;
  return fields.length > 0 ? bad(`Locked fields changed: ${someOf(fields)}`) : null;
}

function laterChanges({ permission, changes, kind }: SignatureCheck): Line {
  const { status, offending } = permission;
  if (status === "allowed") return ok(`Later changes allowed: ${kindsOf(changes)}`);
  if (status === "warning") {
    return warn(
      offending.length > 0 ? `Later changes to ${kindsOf(offending)}` : "Later changes could not be compared",
    );
  }
  if (status !== "disallowed" || offending.length === 0) return null;
  const start = kind === "certification" ? "Changes not allowed by the certification" : "Later changes not allowed";
  return bad(`${start}: ${kindsOf(offending)}`);
}

function kindsOf(changes: readonly ObjectChange[]): string {
  return [...new Set(changes.map(({ kind }) => CHANGE_KIND_LABELS[kind]))].join(", ");
}

function someOf(names: readonly string[]): string {
  return names.slice(0, MAX_NAMES).join(", ");
}

function trust({ trust: state, chain, certificate, chainProblems }: SignatureCheck): Line {
  if (state === "trusted") {
    const anchor = chain?.anchor;
    return ok(
      anchor && anchor !== certificate ? `Signer trusted through ${holderName(anchor.subject)}` : "Signer trusted",
    );
  }
  if (state === "broken") return bad(chainProblems[0] ?? "The certificate chain is broken");
  const telling = chainProblems.find((text) => !text.endsWith("is not in your trusted certificates"));
  return warn(telling ?? "Signer not in your trusted certificates");
}

function revocation(
  { revocation: found, ltv, isTimeTrusted }: SignatureCheck,
  formatTime: (time: number) => string,
): Line {
  const { state, revokedAt, source, rejected, isRevokedSince } = found;
  const since = revokedAt === undefined ? "" : ` ${formatTime(revokedAt)}`;
  if (state === "revoked") return bad(`Certificate revoked${since}`);
  if (state === "good") {
    if (ltv) return ok("Not revoked; validation data in the file");
    return ok(source === "online" ? "Not revoked (checked online)" : "Certificate not revoked");
  }
  if (isRevokedSince && !isTimeTrusted) {
    return warn(`Certificate revoked${since}; nothing proves that the signature is older`);
  }
  return rejected?.[0] ? warn(rejected[0]) : null;
}

function time(
  { timestamp, signingTime, signingTimeSource, isTimeTrusted }: SignatureCheck,
  formatTime: (time: number) => string,
): Line {
  if (signingTime !== null && signingTimeSource === "timestamp") {
    const text = `Time stamped ${formatTime(signingTime)}`;
    return isTimeTrusted ? ok(text) : warn(`${text} (authority not trusted)`);
  }
  if (!timestamp) return null;
  const isUnknown = timestamp.verdict === "unsupported";
  return warn(isUnknown ? "The time stamp cannot be checked" : "The time stamp does not verify");
}

function lock({ lock: locked }: SignatureCheck): Line {
  if (!locked) return null;
  if (locked.action === "All") return info("Locks every field");
  return info(`Locks ${locked.action === "Exclude" ? "all but " : ""}${someOf(locked.fields)}`);
}
