/*
 * Keeps the rules for the collection of profiles, without storing or showing anything itself.
 * Changes leave the book they get untouched and return a new one, or the old one when they are
 * refused. Three rules are kept: Default is present and can't be altered, names differ even when
 * case is ignored, and there are at most MAX_PROFILES. Stored profiles and those from a file pass
 * through the same reader before they get in.
 */
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import {
  cleanProfileName,
  DEFAULT_LAYOUT,
  firstCharacters,
  MAX_PROFILE_NAME,
  readLayout,
  type WorkspaceLayout,
} from "./layout";

export interface WorkspaceProfile {
  readonly id: string;
  readonly name: string;
  readonly layout: WorkspaceLayout;
}

/** The default profile first, then the person's own. */
export interface ProfileBook {
  /** The id of the active one. */
  readonly active: string;
  readonly profiles: readonly WorkspaceProfile[];
}

/** The new book, or the same one with a sentence that says why nothing has changed. */
export interface BookChange {
  readonly book: ProfileBook;
  readonly error?: string;
}

/** A profile that comes from a file. */
export type ProfileEntry = Omit<WorkspaceProfile, "id">;

export const DEFAULT_ID = "default";
export const MAX_PROFILES = 50;
const HIGHEST_COPY = 999;

const DEFAULT_PROFILE: WorkspaceProfile = { id: DEFAULT_ID, name: "Default", layout: DEFAULT_LAYOUT };
export const DEFAULT_BOOK: ProfileBook = { active: DEFAULT_ID, profiles: [DEFAULT_PROFILE] };

const IS_FIXED = "The Default profile cannot be changed or deleted.";
const NEEDS_NAME = "Give the profile a name.";
const IS_FULL = `Profiles are limited to ${MAX_PROFILES}. Delete one first.`;

export function profileCalled(book: ProfileBook, name: string): WorkspaceProfile | undefined {
  // Ignores case, so "plan" finds "Plan". New, copied, imported and stored names are all kept
  // apart by this test.
  return book.profiles.find((profile) => profile.name.toLowerCase() === name.toLowerCase());
}

export function activeProfile(book: ProfileBook): WorkspaceProfile {
  return book.profiles.find(({ id }) => id === book.active) ?? DEFAULT_PROFILE;
}

/** The new profile becomes active. */
export function addProfile(book: ProfileBook, typedName: string, layout: WorkspaceLayout): BookChange {
  const name = readNewName(book, typedName);
  if (typeof name !== "string") return { book, ...name };
  if (isFull(book)) return { book, error: IS_FULL };
  const profile = { id: newId(), name, layout };
  return { book: { active: profile.id, profiles: [...book.profiles, profile] } };
}

export function renameProfile(book: ProfileBook, id: string, typedName: string): BookChange {
  if (id === DEFAULT_ID) return { book, error: IS_FIXED };
  // The profile's own id is passed along, so that "plan" can become "Plan" without clashing with
  // itself.
  const name = readNewName(book, typedName, id);
  return typeof name === "string" ? { book: patched(book, id, { name }) } : { book, ...name };
}

/** The profile becomes active. */
export function updateProfile(book: ProfileBook, id: string, layout: WorkspaceLayout): BookChange {
  if (id === DEFAULT_ID) return { book, error: IS_FIXED };
  return { book: { ...patched(book, id, { layout }), active: id } };
}

export function duplicateProfile(book: ProfileBook, id: string): BookChange {
  const profile = book.profiles.find((known) => known.id === id);
  if (!profile) return { book };
  if (isFull(book)) return { book, error: IS_FULL };
  // Default may be copied too: with its new id, the copy is one that can be changed. The active
  // profile stays as it is.
  const copy = { ...profile, id: newId(), name: freeName(book, profile.name) };
  return { book: { ...book, profiles: [...book.profiles, copy] } };
}

export function deleteProfile(book: ProfileBook, id: string): BookChange {
  if (id === DEFAULT_ID) return { book, error: IS_FIXED };
  const profiles = book.profiles.filter((profile) => profile.id !== id);
  // Only the book falls back to Default; the window is not rearranged.
  return { book: { active: book.active === id ? DEFAULT_ID : book.active, profiles } };
}

export interface MergeResult {
  readonly book: ProfileBook;
  readonly added: number;
  readonly replaced: number;
  readonly leftOut: number;
}

/** Takes in the profiles of a file. Those of a known name take its place, or stand beside it under another. */
export function mergeProfiles(
  book: ProfileBook,
  entries: readonly ProfileEntry[],
  mode: "replace" | "keep",
): MergeResult {
  // Carried from entry to entry, so each one meets the profiles taken in before it. Take two
  // entries "Plan" and a book without that name: "replace" adds the first and then overwrites it
  // (added 1, replaced 1), while "keep" makes "Plan" and "Plan (2)".
  let result: MergeResult = { book, added: 0, replaced: 0, leftOut: 0 };
  for (const { name, layout } of entries) {
    const { book: now, added, replaced, leftOut } = result;
    const known = mode === "replace" ? profileCalled(now, name) : undefined;
    // Default is never overwritten: an entry of that name goes on and, if there is room, becomes
    // "Default (2)". Replacing comes before the check of the limit, since it needs no extra place
    // and so works in a full book.
    if (known && known.id !== DEFAULT_ID) {
      result = { ...result, book: patched(now, known.id, { layout }), replaced: replaced + 1 };
    } else if (isFull(now)) result = { ...result, leftOut: leftOut + 1 };
    else {
      const profile = { id: newId(), name: freeName(now, name), layout };
      result = { ...result, book: { ...now, profiles: [...now.profiles, profile] }, added: added + 1 };
    }
  }
  return result;
}

function isFull({ profiles }: ProfileBook): boolean {
  // Default counts as well, which leaves room for 49 of the person's own.
  return profiles.length >= MAX_PROFILES;
}

function patched(book: ProfileBook, id: string, change: Partial<ProfileEntry>): ProfileBook {
  const profiles = book.profiles.map((profile) => (profile.id === id ? { ...profile, ...change } : profile));
  return { ...book, profiles };
}

function readNewName(book: ProfileBook, typedName: string, ownId?: string): string | { readonly error: string } {
  const name = cleanProfileName(typedName);
  if (!name) return { error: NEEDS_NAME };
  const known = profileCalled(book, name);
  return known && known.id !== ownId ? { error: `A profile called "${name}" already exists.` } : name;
}

function freeName(book: ProfileBook, name: string): string {
  if (!profileCalled(book, name)) return name;
  for (let number = 2; number <= HIGHEST_COPY; number++) {
    const suffix = ` (${number})`;
    // The name is cut to make room for the number: of 60 characters, " (2)" leaves the first 56,
    // and the whole stays within the limit.
    const candidate = `${firstCharacters(name, MAX_PROFILE_NAME - suffix.length)}${suffix}`;
    if (!profileCalled(book, candidate)) return candidate;
  }
  return name;
}

let idsMade = 0;

function newId(): string {
  // Four random digits in base 36 follow the time and a counter. The counter separates ids made
  // within one millisecond, the random part helps to separate those of two windows. The whole has
  // to match the pattern in readStoredProfile, or the profile is dropped at the next reading.
  const random = Math.floor(Math.random() * 36 ** 4).toString(36);
  return `p${Date.now().toString(36)}${(idsMade++).toString(36)}${random.padStart(4, "0")}`;
}

/** The book as the browser keeps it. Profiles that can't be read are left out. */
export function readStoredBook(text: string | null): ProfileBook {
  const stored = parseJson(text);
  if (!isPlainObject(stored) || !Array.isArray(stored.profiles)) return DEFAULT_BOOK;
  // Begins with Default, so a stored profile with its id or name counts as known and is dropped.
  // Of two that share an id or a name, the first stays.
  let book = DEFAULT_BOOK;
  for (const value of stored.profiles as unknown[]) {
    if (isFull(book)) break;
    const profile = readStoredProfile(value);
    const isKnown = profile && (book.profiles.some(({ id }) => id === profile.id) || profileCalled(book, profile.name));
    if (profile && !isKnown) book = { ...book, profiles: [...book.profiles, profile] };
  }
  const active = book.profiles.find(({ id }) => id === stored.active);
  return active ? { ...book, active: active.id } : book;
}

export function storedBookText({ active, profiles }: ProfileBook): string {
  // Default is left out because readStoredBook puts it back from DEFAULT_LAYOUT.
  return JSON.stringify({ v: 1, active, profiles: profiles.filter(({ id }) => id !== DEFAULT_ID) });
}

function readStoredProfile(value: unknown): WorkspaceProfile | null {
  if (!isPlainObject(value)) return null;
  const { id } = value;
  const entry = readEntry(value);
  return entry && typeof id === "string" && /^[\w-]{1,40}$/.test(id) ? { id, ...entry } : null;
}

export function readEntry(value: unknown): ProfileEntry | null {
  if (!isPlainObject(value)) return null;
  const name = cleanProfileName(value.name);
  const layout = readLayout(value.layout);
  return name !== null && layout !== null ? { name, layout } : null;
}
