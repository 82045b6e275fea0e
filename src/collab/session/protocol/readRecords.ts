/*
 * Builds typed records from parsed JSON of unknown shape. Small readers for texts, ids, pages and
 * revisions serve the readers of whole records; readList applies those to arrays, and readContents
 * and readSnapshot put a session together from them. No state is kept between calls. Every record
 * is built anew from named members, so whatever else was sent is dropped.
 */
import type { PageNumber } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { formatJoinCode, normaliseEmail } from "../../namesAndJoinCodes";
import type {
  Activity,
  Attendee,
  PermissionId,
  RevitSheet,
  SessionContents,
  SessionDocument,
  SessionInfo,
  SessionMarkup,
  SessionRow,
  SessionSnapshot,
  SessionStatus,
} from "./sessionRecords";

/**
 * What a session server sends holds the work of others, so nothing of it is certain. A record whose id can't be read is
 * left out; other members that can't be read get a default.
 */

/** Lengths in UTF-16 units, counts in entries. */
const LIMITS = {
  id: 1000,
  text: 500,
  payload: 32 * 1024 * 1024,
  statuses: 500,
  page: 1_000_000,
  markups: 500_000,
  /** Attendees, documents, sessions. */
  list: 10_000,
  activity: 500,
} as const;

const GREY = "#6b7280";

type Fields = { readonly [name: string]: unknown };

/**
 * Lets readers take members from anything: null or a number gives no fields, and each member then
 * fails its own check.
 */
const fieldsOf = (value: unknown): Fields => (isPlainObject(value) ? value : {});

export function readLimitedText(value: unknown): string {
  return typeof value === "string" ? value.slice(0, LIMITS.text) : "";
}

/** Control characters, and those that turn the direction of whatever text stands beside a name. */
const DISTURBING = /[\p{Cc}\u202A-\u202E\u2066-\u2069]/gu;

/** A name as it is shown, within sentences too. */
function readName(value: unknown): string {
  // Each disturbing character becomes a space, so words on either side of a line break stay apart;
  // those at the ends are trimmed away. A name made of nothing else ends up empty, which lets
  // callers put a default in its place.
  return readLimitedText(value).replace(DISTURBING, " ").trim();
}

/** Ids are joined and compared: control characters and unending ones are no ids. */
export function readId(value: unknown): string | null {
  // An id that is too long is refused and not cut, because two long ids could become the same one
  // by cutting.
  const isId = typeof value === "string" && value.length > 0 && value.length <= LIMITS.id;
  return isId && !/\p{Cc}/u.test(value) ? value : null;
}

function readPage(value: unknown): PageNumber | null {
  // Pages count from 1, so 0 is no page. A fraction, or 1e99, fails as no safe integer.
  return Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= LIMITS.page ? Number(value) : null;
}

/**
 * Also used for plain counts. 2.5 gives 2, -3 gives 0, and the text "9" gives 0 because texts are
 * not converted.
 */
export function readRevision(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0;
}

export function readList<Item>(
  value: unknown,
  read: (item: unknown) => Item | null,
  limit: number = LIMITS.list,
): Item[] {
  // The limit applies before reading, so unreadable items use up places too. A null from `read`
  // turns into an empty array, which flatMap drops.
  return Array.isArray(value) ? value.slice(0, limit).flatMap((item) => read(item) ?? []) : [];
}

/**
 * Both ids are required, as a markup is found by them. A payload over the limit becomes empty
 * instead of being cut, since half an XFDF text could not be parsed.
 */
export function readMarkup(value: unknown): SessionMarkup | null {
  const fields = fieldsOf(value);
  const [docId, id] = [readId(fields.docId), readId(fields.id)];
  if (docId === null || id === null) return null;
  const { payload } = fields;
  return {
    docId,
    id,
    page: readPage(fields.page) ?? 1,
    parentId: readId(fields.parentId),
    payload: typeof payload === "string" && payload.length <= LIMITS.payload ? payload : "",
    rev: readRevision(fields.rev),
    deleted: fields.deleted === true,
    owner: normaliseEmail(readLimitedText(fields.owner)),
    statuses: readList(fields.statuses, readStatus, LIMITS.statuses),
    ...(fields.source === "revit" && { source: "revit" }),
  };
}

function readStatus(value: unknown): SessionStatus | null {
  const { model, value: chosen, author, date } = fieldsOf(value);
  // Without a model and a value there is no status to show; author and date may be empty.
  if (typeof model !== "string" || typeof chosen !== "string") return null;
  return {
    model: readLimitedText(model),
    value: readLimitedText(chosen),
    author: readLimitedText(author),
    date: readLimitedText(date),
  };
}

/** In the order in which they are offered. */
export const SESSION_PERMISSIONS: readonly { readonly id: PermissionId; readonly label: string }[] = [
  { id: "markup", label: "Mark up" },
  { id: "addDocuments", label: "Add documents" },
  { id: "saveCopy", label: "Save a copy" },
  { id: "print", label: "Print" },
  { id: "markupAlert", label: "Markup alerts" },
  { id: "fullControl", label: "Full control" },
];

/**
 * The id is put in normal form so that it can be compared with other addresses. Permissions are
 * filtered from the known list, which drops unknown and repeated ones and keeps the order of that
 * list: ["print", "root", "markup"] gives markup, then print.
 */
export function readAttendee(value: unknown): Attendee | null {
  const fields = fieldsOf(value);
  const id = readId(fields.id);
  if (id === null) return null;
  const { permissions, colour, status } = fields;
  return {
    id: normaliseEmail(id),
    name: readName(fields.name) || id,
    // Whoever isn't certainly let in has no rights.
    status: status === "allowed" || status === "invited" ? status : "waiting",
    permissions: SESSION_PERMISSIONS.map((known) => known.id).filter(
      (known) => Array.isArray(permissions) && permissions.includes(known),
    ),
    online: fields.online === true,
    colour: typeof colour === "string" && /^#[\da-f]{3,8}$/i.test(colour) ? colour : GREY,
    docId: readId(fields.docId),
    page: readPage(fields.page),
    lastSeen: readLimitedText(fields.lastSeen) || null,
  };
}

export function readInfo(value: unknown): SessionInfo | null {
  const fields = fieldsOf(value);
  const id = readId(fields.id);
  if (id === null) return null;
  // The code is reduced to its digits, so "123-456-789" becomes "123456789".
  return {
    id,
    name: readName(fields.name),
    code: readLimitedText(fields.code).replace(/\D/g, ""),
    owner: normaliseEmail(readLimitedText(fields.owner)),
    state: fields.state === "finished" ? "finished" : "open",
    restricted: fields.restricted === true,
  };
}

export function readDocument(value: unknown): SessionDocument | null {
  const fields = fieldsOf(value);
  const id = readId(fields.id);
  if (id === null) return null;
  return {
    id,
    name: readName(fields.name) || "drawing.pdf",
    ...(isPlainObject(fields.revit) && { revit: readSheet(fields.revit) }),
  };
}

function readSheet(fields: Fields): RevitSheet {
  const names = ["sheetNumber", "sheetName", "modelTitle"] as const;
  // Empty members are left out altogether, so a sheet without any readable text is an empty
  // object.
  return Object.fromEntries(
    names.flatMap((name) => (readLimitedText(fields[name]) ? [[name, readLimitedText(fields[name])]] : [])),
  );
}

export function readActivity(value: unknown): Activity | null {
  const fields = fieldsOf(value);
  const [at, kind] = [readLimitedText(fields.at), readLimitedText(fields.kind)];
  if (!at || !kind) return null;
  const [page, detail] = [readPage(fields.page), readName(fields.detail)];
  // Page and detail are missing, not null, when they can't be read. Testing the page for truth is
  // enough, as a readable one is at least 1.
  return { at, kind, by: readLimitedText(fields.by), ...(page && { page }), ...(detail && { detail }) };
}

/** Null when the lists that decide over markups here can't be read: what is missing in them would be taken away. */
export function readContents(value: unknown): SessionContents | null {
  const { info: told, documents, markups } = fieldsOf(value);
  const info = readInfo(told);
  // Too many markups fail the whole reading, because a shortened list would look like deletions. A
  // single unreadable markup is only skipped.
  if (!info || !Array.isArray(documents) || !Array.isArray(markups) || markups.length > LIMITS.markups) return null;
  return { info, documents: readList(documents, readDocument), markups: readList(markups, readMarkup, LIMITS.markups) };
}

export function readSnapshot(value: unknown): SessionSnapshot | null {
  const contents = readContents(value);
  if (!contents) return null;
  const { attendees, activity } = fieldsOf(value);
  // The oldest come first, so the end of the list is kept: of 620 entries, the first 120 go.
  // Taking the head, as readList does by itself, would lose the newest.
  const latest = Array.isArray(activity) ? activity.slice(-LIMITS.activity) : [];
  return { ...contents, attendees: readList(attendees, readAttendee), activity: readList(latest, readActivity) };
}

export function readSessionRow(value: unknown): SessionRow | null {
  const fields = fieldsOf(value);
  const id = readId(fields.id);
  if (id === null) return null;
  // Kept as bare digits; the code for display is made from them when the server sends none.
  const code = readLimitedText(fields.code).replace(/\D/g, "");
  return {
    id,
    code,
    name: readName(fields.name),
    displayCode: readName(fields.displayCode) || formatJoinCode(code),
    state: fields.state === "finished" ? "finished" : "open",
    online: readRevision(fields.online),
    attendees: readRevision(fields.attendees),
    markups: readRevision(fields.markups),
    created: readLimitedText(fields.created),
    owner: normaliseEmail(readLimitedText(fields.owner)),
  };
}
