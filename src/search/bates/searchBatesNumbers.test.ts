/*
 * Checks the search for numbers in files and the index that keeps their text. The page reader is
 * mocked, so a file is plain text with one page a line, while the search, the cache and the index
 * are the real ones. `search` runs one search and shortens its hits to strings; `memoryStore`
 * takes the place of the saved index. `fileTextCache` belongs to the module and outlives each
 * test, which is why `added` gives files different times.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { AddedFile } from "../added-files/addedFiles";
import { parseBatesIndex, serialiseBatesIndex } from "./batesIndex";
import { parseBatesQuery } from "./batesNumbers";
import { readPageTexts } from "./pageTexts";
import { type BatesSearchOptions, fileTextCache, searchBatesNumbers, type TextStore } from "./searchBatesNumbers";

vi.mock("./pageTexts");
const read = vi.mocked(readPageTexts);

/** Files hold their pages as text, one a line. */
beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // The reset also clears the count of calls, so `reads` starts from zero in every test.
  read.mockReset().mockImplementation(async (source, budget) => {
    const lines = new TextDecoder().decode(source as Uint8Array).split("\n");
    // Thrown before the budget is touched: a broken file costs no pages.
    if (lines[0] === "broken") throw new Error("This is not a PDF.");
    const pages = lines.slice(0, budget.pages).map((text) => ({ spaced: text, joined: text.replaceAll(" ", "") }));
    // The search hands one budget to all its files and works out `pagesRead` from what is left, so
    // the mock has to lower it too.
    budget.pages -= pages.length;
    return { pages, isWhole: pages.length === lines.length };
  });
});

/**
 * Counts on across tests, so that a file doesn't get the text that the cache holds for an earlier
 * one of the same name and size.
 */
let days = 0;
function added(path: string, text: string, lastModified = ++days): AddedFile {
  return { file: new File([text], path.split("/").at(-1)!, { lastModified }), path };
}

/**
 * A hit reads "place in the list/page token", with places from 0 and pages from 1. `reads` counts
 * all calls since the test began, not those of this search alone.
 */
async function search(query: string, files: AddedFile[], index: TextStore | null = null, options?: BatesSearchOptions) {
  const result = await searchBatesNumbers(parseBatesQuery(query)!, null, files, () => {}, index, options);
  const found = result.results.map(({ file, page, token }) => `${file}/${page} ${token}`);
  return { ...result, found, reads: read.mock.calls.length };
}

/**
 * `save` changes the same object that is returned, so a test can read `text` and `saves`
 * afterwards, and a second search loads what the first one saved.
 */
function memoryStore(text: string | null = null) {
  const store = { text, saves: 0 };
  const save = async (saved: string) => Object.assign(store, { text: saved, saves: store.saves + 1 });
  return Object.assign(store, { load: async () => store.text, save });
}

test("every file is searched, or named with the reason", async () => {
  const files = [
    added("Job/Plumbing.pdf", "A 12 A12\nB A 1 2"),
    added("Job/notes.txt", "A12"),
    added("Job/A1-A9.pdf", "A12"),
    added("Job/broken.pdf", "broken"),
    added("Job/A10-A19.pdf", "A12"),
  ];
  // The name A1-A9 ends below 12 and is passed over, while A10-A19 includes it. A token found in
  // both texts of a page counts once, as white space is taken out before the comparison.
  const { found, skipped, filesRead, pagesRead, stopped } = await search("A12", files);
  expect(found).toEqual(["0/1 A12", "0/2 A12", "4/1 A12"]);
  // Plumbing has two pages and A10-A19 one. The broken file isn't counted, since `filesRead` goes
  // up after a read that succeeded.
  expect({ filesRead, pagesRead, stopped }).toEqual({ filesRead: 2, pagesRead: 3, stopped: null });
  // The text file is passed over without a word, as it is no PDF.
  expect(skipped).toEqual([
    { name: "A1-A9.pdf", why: "its numbers do not include this one" },
    { name: "broken.pdf", why: "could not be read" },
  ]);
  expect((await search("A12", files, null, { ignoresNames: true })).found).toContain("2/1 A12");
});

test("the open drawing comes first and is not searched twice, but another file of its name is", async () => {
  const files = [added("Job/Plan.pdf", "A12"), added("Job/Other.pdf", "A12"), added("Former/Plan.pdf", "A12")];
  // Compares the file itself, not its name; the search asks this only of files that are called
  // like the drawing.
  const isFrom = async (file: File) => file === files[0]!.file;
  const current = { bytes: new TextEncoder().encode("A12"), name: "Plan.pdf", isFrom };
  const names: string[] = [];
  const query = parseBatesQuery("A12")!;
  const { results } = await searchBatesNumbers(query, current, files, (name) => names.push(name), null);
  // The first file takes no part, yet the others keep their places 1 and 2 in the list.
  expect([names, results.map(({ file }) => file)]).toEqual([
    ["Plan.pdf", "Other.pdf", "Plan.pdf"],
    [-1, 1, 2],
  ]);
});

test("files that stay as they are aren't read again, not even after a restart", async () => {
  const index = memoryStore();
  const file = added("Job/a.pdf", "A12");
  await search("A12", [file], index);
  // Still one read: the second search took the pages from memory. It found the index as it should
  // be, so nothing was saved again.
  expect(await search("A12", [file], index)).toMatchObject({ found: ["0/1 A12"], reads: 1 });
  expect(index.saves).toBe(1);

  // A later file with a like entry stands for a page that has nothing in memory.
  const [entry] = parseBatesIndex(index.text)!.values();
  const later = memoryStore(serialiseBatesIndex([{ ...entry!, lastModified: 1e9 }]));
  expect(await search("A12", [added("Job/a.pdf", "A12", 1e9)], later)).toMatchObject({ found: ["0/1 A12"], reads: 1 });
  // `fromDisk` is never set back. It is 1 here because no earlier search in these tests found its
  // text in an index alone, so a new test placed above could change it.
  expect([fileTextCache.counts.fromDisk, later.saves]).toEqual([1, 0]);
  // The same name, size and time, but another content.
  const changed = memoryStore(serialiseBatesIndex([{ ...entry!, lastModified: 2e9 }]));
  // Facts alone would match the entry. The digest of the first bytes differs, so the file is read,
  // which makes two reads in this test.
  expect(await search("A13", [added("Job/a.pdf", "A13", 2e9)], changed)).toMatchObject({
    found: ["0/1 A13"],
    reads: 2,
  });
});

test("a file that was read in part is told of, and not kept as a whole one", async () => {
  const index = memoryStore();
  // The text has 5,001 line breaks and so 5,002 pages, with A2 on the last. The budget runs out
  // before that page.
  const long = added("long.pdf", `A1\n${"\n".repeat(5000)}A2`);
  const first = await search("A1-2", [long], index);
  expect(first).toMatchObject({ found: ["0/1 A1"], stopped: "Stopped at the size limit for one search." });
  expect(index.saves).toBe(0);
  // Read a second time, because neither memory nor the index took the incomplete text.
  expect((await search("A1-2", [long], index)).reads).toBe(2);
});

test("a search ends at its limits, and keeps what it has", async () => {
  const many = Array.from({ length: 201 }, (_, number) => added(`${number}/x.pdf`, "A1"));
  const files = await search("A1", many);
  // Place 200 is the 201st file, and the search stops there.
  expect([files.found.length, files.stopped]).toEqual([200, "Only the first 200 files were searched."]);
  const numbers = Array.from({ length: 501 }, (_, number) => `A${number}`).join("\n");
  const hits = await search("A0-A999", [added("a.pdf", numbers), added("b.pdf", "A1")]);
  // The limit is checked after a whole file, so all 501 hits of the first one stay and the second
  // file isn't reached.
  expect([hits.found.length, hits.stopped]).toEqual([501, "Stopped after 500 results."]);
  const huge = added("huge.pdf", "A1");
  // Only the reported size is changed. That is enough, as the search compares it before it reads
  // anything.
  Object.defineProperty(huge.file, "size", { value: 100 * 1024 * 1024 + 1 });
  expect((await search("A1", [huge])).skipped).toEqual([{ name: "huge.pdf", why: "too large to search here" }]);
  // An abort rejects; unlike the limits, it gives no partial result.
  await expect(search("A1", many, null, { signal: AbortSignal.abort() })).rejects.toThrow();
});

test("an index with a fault is not believed, and a new one has room for what fits", () => {
  const entry = {
    name: "a/b.pdf",
    size: 1,
    lastModified: 2,
    head: "0".repeat(64),
    pages: [{ spaced: "a b", joined: "ab" }],
  };
  const text = serialiseBatesIndex([entry]);
  expect([...parseBatesIndex(text)!.values()]).toEqual([entry]);
  // Each pair is a piece of the saved text and what replaces its first occurrence. The piece must
  // really occur: otherwise the text stays valid and the test fails.
  const faults = [
    ["a/b.pdf", "../b.pdf"],
    ["a/b.pdf", "/b.pdf"],
    ['"size":1', '"size":-1'],
    ['"size":1', '"size":1.5'],
    ['"version":1', '"version":2'],
    ["00", "0G"],
    ['"j":"ab"', '"j":3'],
    ["}]}", "}]"],
  ] as const;
  for (const [part, fault] of faults) expect(parseBatesIndex(text.replace(part, fault)), fault).toBeNull();
  // Two entries of one name make the whole index void.
  expect(
    parseBatesIndex(JSON.stringify({ version: 1, files: [1, 2].map(() => JSON.parse(text).files[0]) })),
  ).toBeNull();

  // Ten such pages come to 20 million characters, too many for the index. The big file is left out
  // and the small one stays.
  const page = { spaced: "x".repeat(2_000_000), joined: "" };
  const newest = { ...entry, name: "big.pdf", pages: Array.from({ length: 10 }, () => page) };
  expect([...parseBatesIndex(serialiseBatesIndex([entry, newest]))!.keys()]).toEqual(["a/b.pdf"]);
});
