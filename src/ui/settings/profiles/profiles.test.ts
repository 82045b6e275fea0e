/*
 * Pins down the rules for layouts, profile names, the book of profiles and its exported and stored
 * texts, all as plain values with no screen. Most tests grow a book with `bookOf`, put it through
 * one change and compare what comes back. A refused change is told by its `error` sentence, not by
 * an exception. Sentences and limits are spelled out here, so changing one in the code means
 * changing it here too.
 */
import { describe, expect, test } from "vitest";
import { cleanProfileName, DEFAULT_LAYOUT, looksTheSame, readLayout } from "./layout";
import {
  addProfile,
  DEFAULT_BOOK,
  deleteProfile,
  duplicateProfile,
  mergeProfiles,
  type ProfileBook,
  readStoredBook,
  renameProfile,
  storedBookText,
  updateProfile,
} from "./profileBook";
import { profileFileName, profilesFileText, readProfilesFile } from "./profileFile";

const names = ({ profiles }: ProfileBook) => profiles.map(({ name }) => name);
/**
 * Drops any `error` on the way, so the names given must be acceptable. The last one added is the
 * active profile, which the tests below rely on.
 */
const bookOf = (...added: string[]) =>
  added.reduce((book, name) => addProfile(book, name, DEFAULT_LAYOUT).book, DEFAULT_BOOK);

describe("a layout from outside", () => {
  test("is whole or nothing", () => {
    expect(readLayout({})).toEqual(DEFAULT_LAYOUT);
    // One fault each, and one is enough to refuse the whole layout: a value that is there but
    // wrong does not fall back to its default.
    const wrong = [
      ...[null, [], { ribbon: "other" }, { thumbWidth: 1201 }, { thumbWidth: Number.NaN }, { right: "left" }],
      ...[{ switches: { noteText: "yes" } }, { switches: [] }, { scale: 1 }],
    ];
    expect(wrong.map(readLayout)).toEqual(wrong.map(() => null));
    // Odd but acceptable input is put right instead: "dark-grey" reads as "grey", 149.6 rounds to
    // 150, the unknown switch is dropped, and `notesWide` comes out as in the default layout.
    const read = readLayout({ theme: "dark-grey", notesWide: true, thumbWidth: 149.6, switches: { other: 1 } });
    expect(read).toEqual({ ...DEFAULT_LAYOUT, theme: "grey", thumbWidth: 150 });
  });

  test("differs by what is seen, not by its columns", () => {
    const other = { ...DEFAULT_LAYOUT, columns: { columns: [], constants: [], filters: [] } };
    expect(looksTheSame(DEFAULT_LAYOUT, other as typeof DEFAULT_LAYOUT)).toBe(true);
    expect(looksTheSame(DEFAULT_LAYOUT, { ...DEFAULT_LAYOUT, themeSaved: "Mine" })).toBe(false);
  });
});

test("names are clean, and there once in any letter case", () => {
  expect([cleanProfileName("  A \u200B\t b\u0007 "), cleanProfileName(" \u202E "), cleanProfileName(7)]).toEqual([
    "A b",
    null,
    null,
  ]);
  // The two spaces become one, otherwise "SITE VISIT" would not collide with it.
  const book = bookOf("Site  visit");
  expect(addProfile(book, "SITE VISIT", DEFAULT_LAYOUT).error).toBe('A profile called "SITE VISIT" already exists.');
  // A profile does not collide with itself, so its letter case can be changed.
  expect(renameProfile(book, book.active, "site visit").error).toBeUndefined();
  // The copy's name has 60 characters: 56 of the old name and 4 for " (2)". The end gives way, so
  // that the number stays.
  const long = bookOf("x".repeat(70));
  expect(names(duplicateProfile(long, long.active).book).at(-1)).toBe(`${"x".repeat(56)} (2)`);
});

test("the default profile stays as it is, and takes over when the active one goes", () => {
  for (const change of [
    renameProfile(DEFAULT_BOOK, "default", "Mine"),
    updateProfile(DEFAULT_BOOK, "default", DEFAULT_LAYOUT),
    deleteProfile(DEFAULT_BOOK, "default"),
  ]) {
    expect(change).toEqual({ book: DEFAULT_BOOK, error: "The Default profile cannot be changed or deleted." });
  }
  const book = bookOf("One");
  expect(deleteProfile(book, book.active).book).toEqual(DEFAULT_BOOK);
});

test("there are at most 50", () => {
  // 49 and the default profile make 50.
  const full = bookOf(...Array.from({ length: 49 }, (_, index) => `P${index}`));
  expect(addProfile(full, "One more", DEFAULT_LAYOUT).error).toBe("Profiles are limited to 50. Delete one first.");
  const merged = mergeProfiles(full, [{ name: "New", layout: DEFAULT_LAYOUT }], "keep");
  expect([merged.leftOut, merged.added]).toEqual([1, 0]);
});

test("a file's profiles replace those of their name, but never the default one", () => {
  const wide = { ...DEFAULT_LAYOUT, thumbWidth: 400 };
  // "one" takes the place of "One", which keeps its spelling, while "default" is added under a new
  // name, so the default width stays 150.
  const entries = ["default", "one"].map((name) => ({ name, layout: wide }));
  const { book, added, replaced } = mergeProfiles(bookOf("One"), entries, "replace");
  expect([names(book), added, replaced]).toEqual([["Default", "One", "default (2)"], 1, 1]);
  expect(book.profiles.map(({ layout }) => layout.thumbWidth)).toEqual([150, 400, 400]);
  expect(names(mergeProfiles(bookOf("One"), entries, "keep").book)).toEqual([
    "Default",
    "One",
    "default (2)",
    "one (2)",
  ]);
});

test("files and storage give back what was written, and leave out what is wrong", () => {
  const book = bookOf("One", "Two");
  const file = profilesFileText(book.profiles);
  expect(readProfilesFile(file)).toMatchObject({ ok: true, entries: [{ name: "One" }, { name: "Two" }], skipped: 0 });
  // A bad entry costs only itself, but an unknown version refuses the file.
  expect(readProfilesFile(file.replace('"One"', '""'))).toMatchObject({ skipped: 1 });
  expect(readProfilesFile(file.replace('"version": 1', '"version": 2'))).toMatchObject({ ok: false });
  // 256 KB is 262,144 characters here, so this is one too many.
  expect(readProfilesFile(" ".repeat(262_145))).toMatchObject({ reason: expect.stringContaining("256 KB") });
  expect(profileFileName("/Süd: 1. OG/")).toBe("quorvel-profile-S-d-1.-OG.json");

  const stored = storedBookText(book);
  expect(readStoredBook(stored)).toEqual(book);
  // `replace` with a string changes the first match only, so One is lost and Two stays.
  expect(names(readStoredBook(stored.replace('"thumbWidth":150', '"thumbWidth":99')))).toEqual(["Default", "Two"]);
  expect([readStoredBook("{"), readStoredBook(null)]).toEqual([DEFAULT_BOOK, DEFAULT_BOOK]);
});
