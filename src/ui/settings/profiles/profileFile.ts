/*
 * Writes profiles as JSON text for a file and reads such text back. Ids stay out of the file, so
 * imported profiles don't bring any along. Reading checks size, format and version before it looks
 * at an entry, and entries go through the same reader as stored profiles. A refusal carries the
 * sentence to show.
 */
import { type Refusal, refuse } from "@app/model/refusal";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { DEFAULT_ID, MAX_PROFILES, type ProfileEntry, readEntry, type WorkspaceProfile } from "./profileBook";

const FORMAT = "quorvel-profiles";
const VERSION = 1;
/** Characters, and bytes of UTF-8. */
export const MAX_FILE_SIZE = 262_144;
/**
 * Says MAX_FILE_SIZE in words: 262,144 / 1024 = 256. The two have to change together.
 */
export const PROFILES_TOO_LARGE = "That file is too large (the limit is 256 KB).";
const NOT_PROFILES = "That is not a profiles file.";
const MAX_NAME_IN_FILE = 40;

export function profilesFileText(profiles: readonly WorkspaceProfile[]): string {
  const own = profiles.filter(({ id }) => id !== DEFAULT_ID).map(({ name, layout }) => ({ name, layout }));
  return JSON.stringify({ format: FORMAT, version: VERSION, profiles: own }, null, 2);
}

/** What the file of one profile is called. */
export function profileFileName(name: string): string {
  // "Plan: A/B" becomes "Plan-A-B". A name without a single character that may stay leaves nothing
  // and gives "profile".
  const safe = name.replace(/[^\w.-]+/g, "-").replace(/^-+|-+$/g, "");
  return `quorvel-profile-${safe.slice(0, MAX_NAME_IN_FILE) || "profile"}.json`;
}

export interface ProfilesInFile {
  readonly ok: true;
  readonly entries: readonly ProfileEntry[];
  readonly skipped: number;
}

export function readProfilesFile(text: unknown): ProfilesInFile | Refusal {
  if (typeof text !== "string") return refuse(NOT_PROFILES);
  // A text never has more characters than bytes, so the first test spares the encoding of a huge
  // one. 200,000 times "é" passes it, but makes 400,000 bytes and is refused.
  if (text.length > MAX_FILE_SIZE || new TextEncoder().encode(text).length > MAX_FILE_SIZE)
    return refuse(PROFILES_TOO_LARGE);
  const file = parseJson(text);
  const isOurs = isPlainObject(file) && file.format === FORMAT && typeof file.version === "number";
  if (!isOurs || !Array.isArray(file.profiles)) return refuse(NOT_PROFILES);
  if ((file.version as number) > VERSION) return refuse("That file is from a newer version of the app.");
  const values = file.profiles as readonly unknown[];
  const entries: ProfileEntry[] = [];
  for (const value of values) {
    const entry = entries.length < MAX_PROFILES ? readEntry(value) : null;
    if (entry) entries.push(entry);
  }
  return { ok: true, entries, skipped: values.length - entries.length };
}
