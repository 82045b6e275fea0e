/*
 * Turns one frame from the session's connection into a typed message. The frame is parsed, its `t`
 * picks the case, and the readers of records check what the case carries. Only members named here
 * get through, so a caller can rely on the type of what it receives.
 */
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import {
  readActivity,
  readAttendee,
  readDocument,
  readId,
  readInfo,
  readLimitedText,
  readList,
  readMarkup,
  readRevision,
  readSnapshot,
} from "./readRecords";
import type { ReadMarks, ServerMessage } from "./sessionMessages";

/** Null for what is no message, for one that can't be read, and for those that this page doesn't know. */
export function readServerMessage(frame: unknown): ServerMessage | null {
  // Binary frames are not decoded: whatever isn't a string ends as null on the next line.
  const fields = typeof frame === "string" ? parseJson(frame) : null;
  if (!isPlainObject(fields)) return null;
  const { t } = fields;
  switch (t) {
    case "welcome": {
      // Both are needed: without the snapshot there is no state to start from, and without `you`
      // the page wouldn't know its own rights.
      const [you, snapshot] = [readAttendee(fields.you), readSnapshot(fields.snapshot)];
      return you && snapshot && { t, you, snapshot };
    }
    case "waiting": {
      const you = readAttendee(fields.you);
      return you && { t, you };
    }
    case "ack": {
      // Without the markup nobody knows which revision it has. The change counts as unanswered, and is sent again.
      const [rid, markup] = [readId(fields.rid), readMarkup(fields.markup)];
      return rid === null || !markup ? null : { t, rid, markup, removed: removedIn(fields.removed) };
    }
    case "refused": {
      const rid = readId(fields.rid);
      // The rid alone decides, since it ties the refusal to a request. An unreadable copy of the
      // server's just leaves `current` null.
      return rid === null
        ? null
        : { t, rid, reason: readLimitedText(fields.reason), current: readMarkup(fields.current) };
    }
    case "markup": {
      const markup = readMarkup(fields.markup);
      return markup && { t, markup, removed: removedIn(fields.removed), by: readLimitedText(fields.by) };
    }
    case "attendee": {
      const attendee = readAttendee(fields.attendee);
      return attendee && { t, attendee };
    }
    case "document": {
      const document = readDocument(fields.document);
      // Only a literal true removes a document; a missing or odd value means that it is there.
      return document && { t, document, removed: fields.removed === true };
    }
    case "info": {
      const info = readInfo(fields.info);
      return info && { t, info };
    }
    case "activity": {
      const activity = readActivity(fields.activity);
      return activity && { t, activity };
    }
    case "reads":
      return { t, reads: readMarks(fields.reads) };
    case "ended":
      return { t, reason: readLimitedText(fields.reason) };
    case "error":
      return { t, message: readLimitedText(fields.message) };
    default:
      return null;
  }
}

const removedIn = (list: unknown) => readList(list, readMarkup);

/**
 * Maps, so that an id such as "__proto__" is a key like others. Anything that isn't an object
 * gives an empty map, and a mark of 2.5 is read as 2.
 */
function readMarks(value: unknown): ReadMarks {
  const entries = (fields: unknown) => (isPlainObject(fields) ? Object.entries(fields) : []);
  return new Map(
    entries(value).map(([docId, marks]) => [
      docId,
      new Map(entries(marks).map(([id, rev]) => [id, readRevision(rev)])),
    ]),
  );
}
