/*
 * Picks the tone of a status value. "None" comes first, then the fixed tones of the Review set,
 * then words that mean done or failed in any case, and a hash of set and value for the rest.
 */
import { NO_STATUS, reviewStatusSet } from "./statusSets";

const HASHED_TONES = ["c1", "c2", "c3", "c4", "c5", "c6"] as const;

/** Names a colour of the page's style sheet. */
export type StatusTone = "none" | "accepted" | "rejected" | "cancelled" | "completed" | (typeof HASHED_TONES)[number];

const reviewTones = new Map<string, StatusTone>([
  ["Accepted", "accepted"],
  ["Rejected", "rejected"],
  ["Cancelled", "cancelled"],
  ["Completed", "completed"],
]);

const DONE_WORDS = ["done", "fixed", "closed", "checked", "approved", "ok", "passed"];
const FAILED_WORDS = ["snag", "failed", "defect", "rejected", "no"];

/** The same status always has the same colour, on every machine. */
export function statusTone(setId: string, value: string): StatusTone {
  if (value === NO_STATUS) return "none";
  if (setId === reviewStatusSet.id) return reviewTones.get(value) ?? "none";
  const word = value.toLowerCase();
  if (DONE_WORDS.includes(word)) return "completed";
  if (FAILED_WORDS.includes(word)) return "rejected";
  return HASHED_TONES[hashOf(`${setId}/${value}`) % HASHED_TONES.length];
}

function hashOf(text: string): number {
  // The unsigned shift keeps the hash from going negative; a negative remainder would find no tone
  // in the list.
  return [...text].reduce((hash, character) => (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0, 0);
}
