/*
 * Builds the one-line text that announces new markups: a single one is described with its place,
 * several are only counted.
 */
import type { PageNumber } from "@quorvel/core/pageCounting";

export interface AlertedMarkup {
  /** An attendee's id. */
  readonly by: string;
  readonly docId: string;
  readonly page: PageNumber;
  readonly isReply: boolean;
}

export interface AlertNames {
  readonly person: (id: string) => string;
  /** Undefined for a drawing that is no longer in the session. */
  readonly drawing: (docId: string) => string | undefined;
  readonly docInFront: () => string | null;
}

/** Tells of new markups of the others. */
export function alertText(markups: readonly AlertedMarkup[], names: AlertNames): string {
  // Names are made distinct after the lookup, so two attendees of the same name appear once.
  const people = joinNames([...new Set(markups.map(({ by }) => names.person(by)))]);
  const [first] = markups;
  if (markups.length > 1 || !first) return `${people} added ${markups.length} markups.`;
  const { docId, page, isReply } = first;
  // The drawing in front goes unnamed: "on page 3" there, "on plan.pdf, page 3" elsewhere.
  const drawing = docId === names.docInFront() ? "" : `${names.drawing(docId) ?? "another drawing"}, `;
  return `${people} ${isReply ? "replied" : "added a markup"} on ${drawing}page ${page}.`;
}

function joinNames(names: readonly string[]): string {
  const [first = "", second] = names;
  // Three names or more give the first and a count: Ann, Bob and Cy become "Ann and 2 others".
  if (names.length > 2) return `${first} and ${names.length - 1} others`;
  return second === undefined ? first : `${first} and ${second}`;
}
