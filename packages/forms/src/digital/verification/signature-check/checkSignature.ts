import { joinBytes, sameBytes } from "@quorvel/core/bytes";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { decryptWithHandler } from "@quorvel/pdf/security/document-security/unlocking";
import type { ChainPurpose, ChainResult, ParsedCertificate } from "../../certificates/certificate";
import { holderName } from "../../certificates/certificateNames";
import { checkChain } from "../../certificates/checkChain";
import { fetchIssuer } from "../../certificates/fetchIssuer";
import type { TimestampCheck } from "../../time-stamps/checkTimestampToken";
import { changesAfter, compareRevisions } from "../revisions/compare";
import { ratePermission } from "../revisions/rating";
import { openRevision, readAllObjects, type TellShare } from "../revisions/revisionValues";
import { scanSignatureObjects, signedEnd, validByteRange } from "../revisions/scanSignatures";
import type { PermissionRating, RevisionChanges, RevisionObjects } from "../revisions/signaturesAndChanges";
import type { IsDrawnAsChecked } from "./drawingCheck";
import { checkPathRevocation, type ReadValidation } from "./pathRevocation";
import { chainProblemText } from "./problemTexts";
import { disagreeing, type ReadEntry } from "./readings";
import { type ReadMessage, readMessage } from "./readMessage";
import { readSigningDate } from "./readPdfDate";
import type { SignatureCheck, SignatureCheckOptions } from "./signatureCheck";

/** How the revisions of a file that is read through its plain copy are opened. */
export interface UnlockedRevisions {
  readonly lock: DocumentSecurity;
  /** The plain copy. */
  readonly now: RevisionObjects;
  /** The signed revisions that were decrypted already, by where they end. */
  readonly revisions: Map<number, RevisionObjects>;
}

export interface SignatureData extends ReadValidation {
  /** The whole file; null when it can't be opened. */
  readonly full: RevisionObjects | null;
  readonly unlocked?: UnlockedRevisions;
  readonly isDrawnAsChecked: IsDrawnAsChecked;
  /** Other fields refer to the same signature. */
  readonly isShared?: boolean;
  readonly tell?: TellShare;
}

const MAX_UNLOCKED_REVISIONS = 16;
const MAX_FETCHED_ISSUERS = 4;
const PADDING = new Set([10, 13, 32, 9, 0]);
const UNMODIFIED: PermissionRating = { status: "unmodified", offending: [], lockedFieldsChanged: [] };

/** Checks one signature. Whatever is wrong with it becomes part of the answer. */
export async function checkSignature(
  bytes: Uint8Array,
  entry: ReadEntry,
  index: number,
  options: SignatureCheckOptions,
  data: SignatureData,
): Promise<SignatureCheck> {
  const now = Date.now();
  const failed = (document: SignatureCheck["document"]) => failure(entry, index, document, now);
  const { byteRange, contents } = entry;
  if (entry.readersDisagree) return failed("cannot-verify");
  if (!validByteRange(byteRange, bytes.length) || !contents) return failed("bad-byte-range");
  const [, firstEnd, second, rest] = byteRange;
  const signed = joinBytes([bytes.subarray(0, firstEnd), bytes.subarray(second, second + rest)]);
  const message = await readMessage(entry, contents, signed, data.certs).catch(() => null);
  if (!message) return failed("damaged-signature");

  const coversWholeFile = bytes.subarray(signedEnd(entry)).every((byte) => PADDING.has(byte));
  const changed = coversWholeFile ? null : await rateChanges(bytes, entry, data);
  // The dictionary itself was exchanged after signing, and with it what it says of the signature and allows. Or somebody let
  // another field refer to it, which then seems signed.
  const isExchanged = changed?.changes.some(({ object }) => object === entry.sigObject);
  if (isExchanged || (data.isShared && changed && !(await wasInField(bytes, entry, data)))) {
    return failure(disagreeing(entry), index, "cannot-verify", now);
  }
  // Asked last, and only where the person would else read that all is well.
  const { status } = changed?.permission ?? UNMODIFIED;
  const seemsIntact = message.digest !== "invalid" && (status === "unmodified" || status === "allowed");
  if (seemsIntact && !(await data.isDrawnAsChecked(signedEnd(entry)))) {
    return failure(disagreeing(entry), index, "cannot-verify", now);
  }

  const { certificate, timestamp, brought } = message;
  const times = timesOf(message, readSigningDate(entry.m), now);
  // The signer's own come first: whoever adds to the file's store could else keep them from being tried.
  const pool = [...brought.certs, ...data.certs];
  const purpose = entry.type === "DocTimeStamp" ? "timeStamping" : "documentSigning";
  const chain = certificate && (await signerChain(certificate, pool, options, times.trustTime, purpose));
  const validation = {
    certs: pool,
    crls: [...data.crls, ...brought.crls],
    ocsps: [...data.ocsps, ...brought.ocsps],
  };
  const isTimeTrusted =
    timestamp?.valid === true &&
    (purpose === "timeStamping"
      ? chain?.trusted === true
      : await isAuthorityTrusted(timestamp, validation, options, now));
  const { fetchRevocation } = options;
  const { revocation, ltv } = await checkPathRevocation(chain, validation, times.trustTime, now, {
    fetchRevocation,
    isTimeTrusted,
  });
  const facts = {
    digest: message.digest,
    trust: trustOf(chain),
    permission: changed?.permission ?? UNMODIFIED,
    revocation,
    // Nor can a time stamp vouch for its own time once its key was revoked.
    isTimeTrusted: isTimeTrusted && !(purpose === "timeStamping" && revocation.isRevokedSince),
  };
  return {
    ...baseOf(entry, index),
    ...facts,
    ...times,
    badge: badgeOf(facts),
    signer: certificate ? holderName(certificate.subject) : entry.name,
    certificate,
    document: "ok",
    digestAlgorithm: message.digestAlgorithm,
    signatureAlgorithm: message.signatureAlgorithm,
    chain,
    chainProblems: chain
      ? chain.problems.map(({ problem, certificate: culprit }) => chainProblemText(problem, culprit))
      : ["The signer's certificate is not in the signature"],
    timestamp,
    coversWholeFile,
    changes: changed?.changes ?? [],
    ltv,
  };
}

function baseOf(entry: ReadEntry, index: number) {
  const { field, page, rect, invisible, reason, location, contactInfo, subFilter, docMdp, lock, sigObject } = entry;
  const kind = entry.type === "DocTimeStamp" ? "timestamp" : docMdp !== null ? "certification" : "signature";
  const texts = { reason, location, contactInfo, subFilter };
  return { field, page, rect, invisible, kind, ...texts, docMdp, lock, revision: index + 1, sigObject } as const;
}

function failure(entry: ReadEntry, index: number, document: SignatureCheck["document"], now: number): SignatureCheck {
  const fileTime = readSigningDate(entry.m);
  return {
    ...baseOf(entry, index),
    badge: "invalid",
    signer: entry.name,
    certificate: null,
    document,
    digest: "unsupported",
    digestAlgorithm: null,
    signatureAlgorithm: null,
    trust: "untrusted",
    chain: null,
    chainProblems: [],
    trustTime: fileTime ?? now,
    trustTimeSource: fileTime === null ? "now" : "file",
    signingTime: fileTime,
    signingTimeSource: fileTime === null ? null : "file",
    timestamp: null,
    isTimeTrusted: false,
    coversWholeFile: false,
    permission: UNMODIFIED,
    changes: [],
    revocation: { state: "unknown" },
    ltv: false,
  };
}

type Times = Pick<SignatureCheck, "signingTime" | "signingTimeSource" | "trustTime" | "trustTimeSource">;

function timesOf({ timestamp, claimedTime }: ReadMessage, fileTime: number | null, now: number): Times {
  const [signingTime, signingTimeSource] = timestamp?.valid
    ? ([timestamp.time, "timestamp"] as const)
    : claimedTime !== null
      ? ([claimedTime, "signer"] as const)
      : ([fileTime, fileTime === null ? null : "file"] as const);
  return { signingTime, signingTimeSource, trustTime: signingTime ?? now, trustTimeSource: signingTimeSource ?? "now" };
}

/** The path of a certificate. Issuers that are missing are fetched where that is allowed, and join the pool. */
async function signerChain(
  certificate: ParsedCertificate,
  pool: ParsedCertificate[],
  { trust, fetchRevocation }: SignatureCheckOptions,
  at: number,
  purpose: ChainPurpose,
): Promise<ChainResult> {
  let chain = await checkChain(certificate, pool, trust, at, purpose);
  for (let fetched = 0; fetchRevocation && fetched < MAX_FETCHED_ISSUERS; fetched++) {
    const missing = chain.problems.find(({ problem }) => problem === "issuer-missing");
    const issuer = missing && (await fetchIssuer(missing.certificate, fetchRevocation));
    if (!issuer || pool.some(({ der }) => sameBytes(der, issuer.der))) break;
    pool.push(issuer);
    chain = await checkChain(certificate, pool, trust, at, purpose);
  }
  return chain;
}

/** Anybody can stamp times, so a time stamp is worth what its authority is. */
async function isAuthorityTrusted(
  { authority, time, certificates }: TimestampCheck,
  validation: ReadValidation,
  options: SignatureCheckOptions,
  now: number,
): Promise<boolean> {
  if (!authority) return false;
  const certs = [...validation.certs, ...certificates];
  const chain = await signerChain(authority, certs, options, time, "timeStamping");
  if (!chain.trusted) return false;
  const { revocation } = await checkPathRevocation(chain, { ...validation, certs }, time, now);
  // A stolen key stamps any time, also one from before it was revoked.
  return revocation.state !== "revoked" && !revocation.isRevokedSince;
}

function trustOf(chain: ChainResult | null): SignatureCheck["trust"] {
  if (chain?.trusted) return "trusted";
  return chain?.problems.some(({ problem }) => problem === "bad-signature") ? "broken" : "untrusted";
}

interface RatedChanges extends Pick<RevisionChanges, "changes"> {
  readonly permission: PermissionRating;
}

async function rateChanges(bytes: Uint8Array, entry: ReadEntry, data: SignatureData): Promise<RatedChanges> {
  const { docMdp, lock, field, textUnbound } = entry;
  try {
    const compared = await changesSince(bytes, signedEnd(entry), data);
    const { changes } = compared;
    // Nothing says which rules the signature has.
    if (textUnbound) return { changes, permission: { status: "warning", offending: changes, lockedFieldsChanged: [] } };
    return { changes, permission: ratePermission(compared, docMdp, lock, field) };
  } catch {
    return { changes: [], permission: { status: "warning", offending: [], lockedFieldsChanged: [] } };
  }
}

async function changesSince(
  bytes: Uint8Array,
  end: number,
  { full, unlocked, tell }: SignatureData,
): Promise<RevisionChanges> {
  if (!unlocked) return changesAfter(bytes, end, full ?? undefined, tell);
  return compareRevisions(await unlockedRevision(bytes, end, unlocked), unlocked.now);
}

/** Whether the signature stood in this field already when it was made. */
async function wasInField(bytes: Uint8Array, entry: ReadEntry, { unlocked }: SignatureData): Promise<boolean> {
  const end = signedEnd(entry);
  try {
    const signed = unlocked ? await unlockedRevision(bytes, end, unlocked) : openRevision(bytes.subarray(0, end));
    const { signatures } = scanSignatureObjects(signed.objects, signed.bytes);
    return signatures.some(({ sigObject, field }) => sigObject === entry.sigObject && field === entry.field);
  } catch {
    return false; // nobody can tell
  }
}

async function unlockedRevision(
  bytes: Uint8Array,
  end: number,
  { revisions, lock }: UnlockedRevisions,
): Promise<RevisionObjects> {
  let revision = revisions.get(end);
  if (!revision) {
    if (revisions.size >= MAX_UNLOCKED_REVISIONS) throw new Error("Too many revisions are encrypted");
    const plain = decryptWithHandler(bytes.subarray(0, end), lock);
    if (!plain) throw new Error("A revision could not be decrypted");
    revision = openRevision(plain);
    revisions.set(end, revision);
    await readAllObjects(revision.objects);
  }
  return revision;
}

function badgeOf({
  digest,
  permission,
  revocation,
  trust,
  isTimeTrusted,
}: Pick<SignatureCheck, "digest" | "permission" | "revocation" | "trust" | "isTimeTrusted">): SignatureCheck["badge"] {
  const isBroken = digest === "invalid" || trust === "broken";
  if (isBroken || permission.status === "disallowed" || revocation.state === "revoked") return "invalid";
  if (digest === "unsupported" || trust !== "trusted" || permission.status === "warning") return "unknown";
  // The signer can have signed after the revocation and set the clock back.
  return revocation.isRevokedSince && !isTimeTrusted ? "unknown" : "valid";
}
