import { isPlainObject } from "@quorvel/core/plainObject";

/** A person who was asked to sign, as the session server tells of them. */
export interface AskedSigner {
  readonly name: string;
  readonly email: string;
  readonly status: string;
  readonly role: string;
  readonly reminders: number;
  /** The date as the server wrote it; empty before. */
  readonly signedAt: string;
}

/** A drawing that was sent to be signed. */
export interface SentRequest {
  readonly id: string;
  /** The drawing's file name. */
  readonly title: string;
  /** "out" while it waits for signers; then "completed", "expired" or another word of the server's. */
  readonly status: string;
  readonly signers: readonly AskedSigner[];
  /** The server seals with a certificate that proves nothing. */
  readonly hasTestSeal: boolean;
}

const SIGNER_STATUSES: Readonly<Record<string, string>> = {
  waiting: "Waiting",
  sent: "Sent",
  viewed: "Viewed",
  signed: "Signed",
  declined: "Declined",
  expired: "Expired",
  cancelled: "Cancelled",
};

const MAX_REQUESTS = 1000;
const MAX_SIGNERS = 100;
const MAX_TEXT = 500;

export function signerStatusText(status: string): string {
  return Object.hasOwn(SIGNER_STATUSES, status) ? SIGNER_STATUSES[status]! : status;
}

/** Null without an id and a list of signers. */
export function readRequest(value: unknown): SentRequest | null {
  if (!isPlainObject(value)) return null;
  const { id, title, status, signers, seal } = value;
  if (typeof id !== "string" || id === "" || !Array.isArray(signers)) return null;
  return {
    id,
    title: text(title),
    status: text(status),
    signers: signers.slice(0, MAX_SIGNERS).map(readSigner),
    hasTestSeal: seal === "test",
  };
}

export function readRequests(list: unknown): readonly SentRequest[] {
  return Array.isArray(list) ? list.slice(0, MAX_REQUESTS).flatMap((value) => readRequest(value) ?? []) : [];
}

function readSigner(value: unknown): AskedSigner {
  const { name, email, status, role, reminders, signedAt } = isPlainObject(value) ? value : {};
  return {
    name: text(name),
    email: text(email),
    status: text(status),
    role: text(role),
    reminders: typeof reminders === "number" && reminders > 0 ? Math.floor(reminders) : 0,
    signedAt: text(signedAt),
  };
}

function text(value: unknown): string {
  return typeof value === "string" ? value.slice(0, MAX_TEXT) : "";
}

/** Whether a signer can get a new link, or be reminded. */
export function canAskAgain(request: Pick<SentRequest, "status">, signer: Pick<AskedSigner, "status">): boolean {
  return ["out", "expired"].includes(request.status) && ["sent", "viewed", "expired"].includes(signer.status);
}
