/*
 * Checks the life of a set file: text is parsed into a set or refused with a reason, written back,
 * and its entries are matched to picked files or reached by links. The parser tests build JSON
 * from a valid minimal file and change one thing at a time. Refusal is for the file as a whole,
 * while senseless details inside an entry are dropped quietly. The path tests cover the rules that
 * entries and links share, and where links are stricter.
 */
import { describe, expect, test } from "vitest";
import { matchSetEntries, newSetFromFiles } from "./setEditing";
import type { SetFile } from "./setFile";
import { isSetFileTooLarge, parseSetFile, setFileName, writeSetFile } from "./setFileFormat";
import { findSetEntryByLink, isSafeSetPath, isSetPdfPath, relativeSetPath } from "./setPaths";

/**
 * Given members override the valid defaults, and JSON.stringify drops one that is undefined, which
 * is how a file without entries is made.
 */
const fileText = (members: object) => JSON.stringify({ format: "quorvel-set", version: 1, entries: [], ...members });
const read = (...entries: unknown[]) => parseSetFile(fileText({ entries }));
const errorOf = (text: unknown) => {
  const result = parseSetFile(text);
  return result.ok ? null : result.reason;
};

const OUTSIDE = "This set file names a file outside its folder.";

// The case with version 2 also lacks entries but must report the version, so the version has to be
// checked before the entries are. A version that is the string "1" counts as newer too.
test.each<[unknown, string]>([
  [null, "This is not a set file."],
  ["{", "This is not a set file."],
  ["[]", "This is not a set file."],
  ["null", "This is not a set file."],
  [fileText({ format: "other" }), "This is not a set file."],
  [fileText({ version: 2, entries: undefined }), "This set file was made by a newer version."],
  [fileText({ version: "1" }), "This set file was made by a newer version."],
  [fileText({ entries: {} }), "This set file has no files."],
  [fileText({ entries: Array(201).fill({ path: "a.pdf" }) }), "A set can hold up to 200 files."],
  [fileText({ entries: [null] }), "This set file has a broken entry."],
  ...["/a.pdf", "\\a.pdf", "C:\\a.pdf", "https://x/a.pdf", "b/../a.pdf", "b//a.pdf", " a.pdf", 5].map(
    (path): [string, string] => [fileText({ entries: [{ path }] }), OUTSIDE],
  ),
])("refuses %s", (text, error) => expect(errorOf(text)).toBe(error));

test("reads up to the limit in UTF-8 bytes, which is what saving asks for too", () => {
  // Trailing blanks are valid JSON and one byte each, so they bring the text to an exact size. The
  // é takes two bytes: 262144 of them make 524288, the limit, and counting characters instead
  // would let twice as much through.
  const padded = (bytes: number) => {
    const text = fileText({ name: "é" });
    return text + " ".repeat(bytes - Buffer.byteLength(text));
  };
  expect(errorOf(padded(524288))).toBeNull();
  expect(errorOf(padded(524289))).toBe("This set file is too large (over 512 KB).");
  expect([isSetFileTooLarge("é".repeat(262144)), isSetFileTooLarge("é".repeat(262145))]).toEqual([false, true]);
});

test("leaves out what makes no sense in an entry, and keeps the rest", () => {
  const sheets = [
    { page: 2, name: " Roof <plan>\n" },
    { page: 1, number: "A-1" },
    { page: 1, number: "A-2" },
    { page: 3, number: "", name: 7 },
    { page: 0, number: "A-3" },
    null,
  ];
  // Here to lies before from, so to goes and from stays; the negative size goes as well.
  const first = { path: "a.pdf", pages: 12, from: 5, to: 3, size: -1, other: true };
  const second = { path: "sub\\b.pdf", pages: 10001, to: 4, size: 0, sheets };
  // A page count of 10001 reads as 0, which doesn't cost the entry its to, and a size of 0 is
  // kept. Sheets come out sorted by page, the first one given for page 1 wins, and page 3 is left
  // out because neither its number nor its name is usable.
  expect(read(first, second)).toEqual({
    ok: true,
    set: {
      name: "Set",
      entries: [
        { path: "a.pdf", pages: 12, from: 5 },
        {
          path: "sub\\b.pdf",
          pages: 0,
          to: 4,
          size: 0,
          sheets: [
            { page: 1, number: "A-1" },
            { page: 2, name: "Roof plan" },
          ],
        },
      ],
    },
  });
});

test("writes its members in order, and what it writes reads back the same", () => {
  const sheets = [{ page: 2, number: "A-101", name: "Plan" }];
  // An empty list of sheets is not written at all, so the second entry comes back without that
  // member; comparing the texts rather than the sets allows for this.
  const entries = [
    { path: "a.pdf", pages: 3, size: 10, from: 2, to: 3, sheets },
    { path: "b.pdf", pages: 0, sheets: [] },
  ];
  const text = writeSetFile({ name: "Tower: north", entries });
  expect(text).toBe(`{
  "format": "quorvel-set",
  "version": 1,
  "name": "Tower: north",
  "entries": [
    {
      "path": "a.pdf",
      "pages": 3,
      "size": 10,
      "from": 2,
      "to": 3,
      "sheets": [
        {
          "page": 2,
          "number": "A-101",
          "name": "Plan"
        }
      ]
    },
    {
      "path": "b.pdf",
      "pages": 0
    }
  ]
}`);
  const result = parseSetFile(text);
  expect(result.ok && writeSetFile(result.set)).toBe(text);
  expect(result.ok && setFileName(result.set)).toBe("Tower- north.qpset");
  expect(setFileName({ name: "", entries: [] })).toBe("Set.qpset");
});

test("a set made of any files can be saved, opened and matched to them again", () => {
  // Each name has something that a path in a set can't hold or that is easily changed on the way.
  // With 119 letters the blank is the 120th character, so a cut right after it would leave a blank
  // at the end. Both sides of a match are tidied alike, which is why all six are found.
  const names = [
    "Rev: 2.pdf",
    "two  blanks.pdf",
    "back\\slash.pdf",
    `${"n".repeat(119)} m.pdf`,
    "a<b>.pdf",
    "Plan.PDF",
  ];
  const files = names.map((name, index) => ({ name, size: index, pages: 1 }));
  const set = newSetFromFiles(`${"n".repeat(119)} m`, files);
  expect(parseSetFile(writeSetFile(set))).toEqual({ ok: true, set });
  expect(matchSetEntries(set, files)).toEqual([0, 1, 2, 3, 4, 5]);
});

test("matches files by name and size, each once", () => {
  const entries = ["x/plan.pdf", "y\\Plan.pdf", "plan.pdf", "roof.pdf"].map((path) => ({ path, pages: 1 }));
  const set: SetFile = { name: "Set", entries: [...entries, { path: "site.pdf", pages: 1, size: 5 }] };
  const files = ["roof.pdf", "PLAN.pdf", "plan.pdf", "site.pdf", "site.pdf"].map((name, size) => ({
    name,
    size: size + 1,
  }));
  // Entries without a size take the first unused file of their name: the two plan files go to the
  // first two entries, and the third gets -1. The size 5 picks the second site.pdf.
  expect(matchSetEntries(set, files)).toEqual([1, 2, -1, 0, 4]);
  const savedSince = [{ name: "site.pdf", size: 9 }];
  // No file has size 5 now, but one entry and one file of that name are left over, so the name is
  // enough. A second such file makes it ambiguous again.
  expect(matchSetEntries(set, savedSince)).toEqual([-1, -1, -1, -1, 0]);
  const superseded = { name: "site.pdf", size: 8 };
  expect(matchSetEntries(set, [...savedSince, superseded])).toEqual([-1, -1, -1, -1, -1]);
  const twoSites = { ...set, entries: ["a/site.pdf", "b/site.pdf"].map((path, size) => ({ path, pages: 1, size })) };
  expect(matchSetEntries(twoSites, savedSince)).toEqual([-1, -1]); // it could be either
  // The file of size 0 goes to the first entry by size, which leaves one entry and one file, so
  // these pair up by name.
  expect(matchSetEntries(twoSites, [...savedSince, { name: "site.pdf", size: 0 }])).toEqual([1, 0]);
});

describe("paths", () => {
  // The first flag is for paths an entry may have, the second for those a link may use. Links also
  // refuse backslashes, percent signs and files that aren't PDFs. A path may have 260 characters,
  // not 261.
  test.each([
    ["a.pdf", true, true],
    ["plans/a b.PDF", true, true],
    ["plans\\a.pdf", true, false],
    ["a%20b.pdf", true, false],
    ["a.txt", true, false],
    ["x".repeat(260), true, false],
    ["x".repeat(261), false, false],
    ["", false, false],
    ["plans /a.pdf", false, false],
    ["./a.pdf", false, false],
    ["a\u007f.pdf", false, false],
    ["javascript:a.pdf", false, false],
  ])("%s", (path, isSafe, isLink) => expect([isSafeSetPath(path), isSetPdfPath(path)]).toEqual([isSafe, isLink]));

  // Only a file in the same folder or below it can be linked to, since the way up would need "..",
  // which paths don't allow. Backslashes come out as slashes.
  test.each([
    ["plans/a.pdf", "plans/sub/b.pdf", "sub/b.pdf"],
    ["a.pdf", "plans\\b.pdf", "plans/b.pdf"],
    ["plans/a.pdf", "other/b.pdf", null],
    ["plans/a.pdf", "b.pdf", null],
    ["a.pdf", "b.txt", null],
  ])("a link from %s to %s is %s", (from, to, path) => expect(relativeSetPath(from, to)).toBe(path));

  test("a link is looked up from its own drawing's folder", () => {
    const paths = ["plans/a.pdf", "b.pdf", "plans\\b.pdf"];
    // From plans/a.pdf this means plans\b.pdf, whatever its case and slashes, and not the b.pdf at
    // the top. An index of -1 stands for no drawing, so the link is then read from the top of the
    // set.
    expect(findSetEntryByLink(paths, 0, "B.PDF")).toBe(2);
    expect(findSetEntryByLink(paths, 1, "b.pdf")).toBe(1);
    expect(findSetEntryByLink(paths, -1, "plans/a.pdf")).toBe(0);
    expect(["../b.pdf", "b%20c.pdf", "c.pdf"].map((link) => findSetEntryByLink(paths, 0, link))).toEqual([-1, -1, -1]);
  });
});
