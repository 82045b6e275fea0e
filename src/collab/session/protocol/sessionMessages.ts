import type { PageNumber } from "@quorvel/core/pageCounting";
import type {
  Activity,
  Attendee,
  PermissionId,
  SessionDocument,
  SessionInfo,
  SessionMarkup,
  SessionSnapshot,
} from "./sessionRecords";

/**
 * A change that this person made. `baseRev` is the revision of the server's copy that it was made against; 0 when there
 * was none.
 */
export type SessionOp = PutOp | DeleteOp | StatusOp;

export interface PutOp {
  readonly type: "put";
  readonly docId: string;
  readonly id: string;
  readonly page: PageNumber;
  readonly parentId: string | null;
  readonly payload: string;
  readonly baseRev: number;
}

/** The change that gives the server a markup. `rebased` says on which revision, when it is sent. */
export function putOp({ docId, id, page, parentId, payload }: Omit<PutOp, "type" | "baseRev">, baseRev = 0): PutOp {
  return { type: "put", docId, id, page, parentId, payload, baseRev };
}

export interface DeleteOp {
  readonly type: "delete";
  readonly docId: string;
  readonly id: string;
  readonly baseRev: number;
}

export interface StatusOp {
  readonly type: "status";
  readonly docId: string;
  readonly id: string;
  readonly model: string;
  readonly value: string;
}

/** The reader has seen the markup up to this revision. */
export interface ReadMark {
  readonly id: string;
  readonly rev: number;
}

/** `rid` is a name that the page gives its request: the server's answer repeats it. */
export type ClientMessage =
  | { readonly t: "hello"; readonly v: 1; readonly session: string; readonly email: string; readonly name: string }
  | { readonly t: "op"; readonly rid: string; readonly op: SessionOp }
  | { readonly t: "read"; readonly docId: string; readonly marks: readonly ReadMark[] }
  | { readonly t: "presence"; readonly docId: string | null; readonly page: PageNumber | null }
  | OwnerMessage;

/** Only the session's owner, and people with full control, are heard with these. */
export type OwnerMessage =
  | { readonly t: "admit"; readonly email: string; readonly allow: boolean }
  | { readonly t: "remove"; readonly email: string }
  | { readonly t: "invite"; readonly emails: readonly string[] }
  | { readonly t: "permissions"; readonly email: string; readonly permissions: readonly PermissionId[] }
  | { readonly t: "rename"; readonly name: string }
  | { readonly t: "restricted"; readonly restricted: boolean }
  | { readonly t: "remove-document"; readonly docId: string }
  | { readonly t: "finish" };

export type ServerMessage =
  | { readonly t: "welcome"; readonly you: Attendee; readonly snapshot: SessionSnapshot }
  | { readonly t: "waiting"; readonly you: Attendee }
  | AckMessage
  | RefusedMessage
  | MarkupMessage
  | { readonly t: "attendee"; readonly attendee: Attendee }
  | { readonly t: "document"; readonly document: SessionDocument; readonly removed: boolean }
  | { readonly t: "info"; readonly info: SessionInfo }
  | { readonly t: "activity"; readonly activity: Activity }
  | { readonly t: "reads"; readonly reads: ReadMarks }
  | { readonly t: "ended"; readonly reason: string }
  | { readonly t: "error"; readonly message: string };

/** `removed` are markups that went with the changed one, as the replies of a deleted markup do. */
export interface AckMessage {
  readonly t: "ack";
  readonly rid: string;
  /** The server's copy after the change. */
  readonly markup: SessionMarkup;
  readonly removed: readonly SessionMarkup[];
}

export interface RefusedMessage {
  readonly t: "refused";
  readonly rid: string;
  /** One of the codes that `refusalText` knows, or a newer one. */
  readonly reason: string;
  /** The server's copy. */
  readonly current: SessionMarkup | null;
}

/** Somebody else's change. */
export interface MarkupMessage {
  readonly t: "markup";
  readonly markup: SessionMarkup;
  readonly removed: readonly SessionMarkup[];
  readonly by: string;
}

/** By the document's id: the highest revision that the person has read of each markup. */
export type ReadMarks = ReadonlyMap<string, ReadonlyMap<string, number>>;
