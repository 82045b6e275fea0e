/*
 * Turns one entry of a session's activity into an English sentence: who, what they did and, for
 * some kinds, on which page. activityText looks up the kind in DEEDS and fills in names from the
 * session's attendees and documents.
 */
import type { Activity } from "../protocol/sessionRecords";
import type { SessionFacts } from "../shared-markups/sessionFacts";

/**
 * Each gets `detail` in three readings, as a person, as a drawing and as it is, and picks the one
 * that fits its kind.
 */
type Words = (names: { readonly person: string; readonly drawing: string; readonly detail: string }) => string;

/** What follows the name of the person who did it. */
const DEEDS: Readonly<Record<string, Words>> = {
  created: () => "started the session",
  joined: () => "joined",
  left: () => "left",
  waiting: () => "is waiting to join",
  allowed: ({ person }) => `let ${person} in`,
  denied: ({ person }) => `turned ${person} away`,
  removed: ({ person }) => `removed ${person}`,
  invited: ({ detail }) => `invited ${detail}`,
  renamed: () => "renamed the session",
  "document-added": ({ drawing }) => `added ${drawing}`,
  "document-removed": ({ drawing }) => `removed ${drawing}`,
  "markup-added": () => "added a markup",
  "markup-changed": () => "changed a markup",
  "markup-deleted": () => "deleted a markup",
  "reply-added": () => "replied",
  "status-set": ({ detail }) => `set ${detail}`,
  "permissions-changed": ({ person }) => `changed what ${person} can do`,
  finished: () => "finished the session",
  "revit-map-set": ({ drawing }) => `set the Revit map of ${drawing}`,
  "revit-map-removed": ({ drawing }) => `removed the Revit map of ${drawing}`,
};

/**
 * Other kinds leave the page out even when the entry has one.
 */
const WITH_PAGE = ["markup-added", "markup-changed", "markup-deleted", "reply-added", "status-set"];

/** Null for what this version has no words for. */
export function activityText(
  { kind, by, page, detail = "" }: Activity,
  { attendees, documents }: Pick<SessionFacts, "attendees" | "documents">,
): string | null {
  // Own keys only, or a kind such as "constructor" would find what objects inherit.
  const deed = Object.hasOwn(DEEDS, kind) ? DEEDS[kind] : null;
  if (!deed) return null;
  // Somebody who isn't among the attendees is shown by their id.
  const nameOf = (id: string) => attendees.find((attendee) => attendee.id === id)?.name ?? id;
  // Falls back in two steps: an unknown id is shown as it is, and an empty detail becomes "a
  // drawing".
  const drawing = documents.find(({ id }) => id === detail)?.name ?? (detail || "a drawing");
  const where = page !== undefined && WITH_PAGE.includes(kind) ? ` on page ${page}` : "";
  return `${nameOf(by)} ${deed({ person: nameOf(detail), drawing, detail })}${where}`;
}
