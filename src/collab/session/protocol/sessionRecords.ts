import type { PageNumber } from "@quorvel/core/pageCounting";

/** One markup as the session's server keeps it. */
export interface SessionMarkup {
  /** Of the session's document, not of a tab. */
  readonly docId: string;
  /** The same as in the drawing's own store. */
  readonly id: string;
  readonly page: PageNumber;
  /** The markup that it replies to. */
  readonly parentId: string | null;
  /** XFDF that adds this one markup. */
  readonly payload: string;
  /** Grows with every change that the server accepted; 1 for a new markup. */
  readonly rev: number;
  readonly deleted: boolean;
  /** The attendee who drew it. */
  readonly owner: string;
  /** Review states that were set in the session. They never travel inside payloads. */
  readonly statuses: readonly SessionStatus[];
  /** Missing for everything that was drawn here. */
  readonly source?: "revit";
}

export interface SessionStatus {
  /** The id of a status set. */
  readonly model: string;
  readonly value: string;
  /** An attendee's id. */
  readonly author: string;
  /** As the server wrote it: ISO dates, which sort as texts. */
  readonly date: string;
}

export type PermissionId = "markup" | "addDocuments" | "saveCopy" | "print" | "markupAlert" | "fullControl";

/** Somebody who takes part, or was asked to. */
export interface Attendee {
  /** Their e-mail address in lower case. */
  readonly id: string;
  readonly name: string;
  /** Who is "gone" was removed, or not let in. */
  readonly status: "allowed" | "waiting" | "invited" | "gone";
  readonly permissions: readonly PermissionId[];
  readonly online: boolean;
  /** Of their avatar: a CSS colour in hexadecimal. */
  readonly colour: string;
  /** Where they are; null outside the session's drawings. */
  readonly docId: string | null;
  readonly page: PageNumber | null;
  /** A date as the server wrote it; null when they were never here. */
  readonly lastSeen: string | null;
}

export interface SessionInfo {
  readonly id: string;
  readonly name: string;
  /** Nine digits. */
  readonly code: string;
  /** An attendee's id. */
  readonly owner: string;
  readonly state: "open" | "finished";
  /** People who were not invited wait for the owner. */
  readonly restricted: boolean;
}

export interface SessionDocument {
  readonly id: string;
  readonly name: string;
  /** Set when the server has a map of the Revit views on its sheets. */
  readonly revit?: RevitSheet;
}

export interface RevitSheet {
  readonly sheetNumber?: string;
  readonly sheetName?: string;
  readonly modelTitle?: string;
}

export interface Activity {
  readonly at: string;
  /** As "markup-added": servers may tell of more kinds than this page knows. */
  readonly kind: string;
  /** An attendee's id. */
  readonly by: string;
  readonly page?: PageNumber;
  /** Names a person or a drawing. */
  readonly detail?: string;
}

/** The whole state of a session, as it is told to everyone who comes in. */
export interface SessionSnapshot {
  readonly info: SessionInfo;
  readonly attendees: readonly Attendee[];
  readonly documents: readonly SessionDocument[];
  /** Of all documents. */
  readonly markups: readonly SessionMarkup[];
  /** The oldest first. */
  readonly activity: readonly Activity[];
}

/** A session in the server's list, and as it is found by its code. */
export interface SessionRow {
  readonly id: string;
  readonly name: string;
  readonly code: string;
  /** The code as it is shown. */
  readonly displayCode: string;
  readonly state: "open" | "finished";
  /** People online, people, and markups: how many. */
  readonly online: number;
  readonly attendees: number;
  readonly markups: number;
  readonly created: string;
  /** An e-mail address. */
  readonly owner: string;
}

/** `markups` of the server: what a download of the whole session needs. */
export type SessionContents = Pick<SessionSnapshot, "info" | "documents" | "markups">;
