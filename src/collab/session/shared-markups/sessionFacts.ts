import type { ServerMessage } from "../protocol/sessionMessages";
import type { Attendee, PermissionId, SessionSnapshot } from "../protocol/sessionRecords";

/** A session without its markups, which are kept by themselves. */
export type SessionFacts = Omit<SessionSnapshot, "markups">;

const MAX_ACTIVITY = 500;

export function isAllowed(attendee: Attendee | null, permission: PermissionId, session: SessionFacts | null): boolean {
  if (attendee?.status !== "allowed") return false;
  const { id, permissions } = attendee;
  return id === session?.info.owner || permissions.includes("fullControl") || permissions.includes(permission);
}

/** The session after what a message tells of it; the same record when that is nothing new. */
export function withNews(session: SessionFacts, message: ServerMessage): SessionFacts {
  const { attendees, documents, info, activity } = session;
  switch (message.t) {
    case "attendee": {
      const others = attendees.filter(({ id }) => id !== message.attendee.id);
      return { ...session, attendees: [...others, message.attendee] };
    }
    case "document": {
      const { document, removed } = message;
      const place = documents.findIndex(({ id }) => id === document.id);
      if (removed) return { ...session, documents: documents.filter(({ id }) => id !== document.id) };
      return { ...session, documents: place < 0 ? [...documents, document] : documents.with(place, document) };
    }
    case "info":
      return { ...session, info: message.info };
    case "activity": {
      const { at, kind, by, detail } = message.activity;
      const last = activity.at(-1);
      // Servers tell some of it twice.
      if (last?.at === at && last.kind === kind && last.by === by) return session;
      const isGone = (id: string) => (kind === "removed" || kind === "denied") && id === detail;
      return {
        ...session,
        // They stay known by their names, on what they drew.
        attendees: attendees.map((one) => (isGone(one.id) ? { ...one, status: "gone", online: false } : one)),
        activity: [...activity, message.activity].slice(-MAX_ACTIVITY),
      };
    }
    case "ended":
      return message.reason === "finished" ? { ...session, info: { ...info, state: "finished" } } : session;
    default:
      return session;
  }
}
