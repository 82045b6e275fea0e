/*
 * Checks the functions around a set on plain records and byte arrays, without real files:
 * flattening and finding sheets, editing entries and sheet texts, guessing those texts, and the
 * helpers for page counts, wheel movement, recent keys and matches. Each test builds its own data,
 * so they can run in any order. Where a set is compared with `toBe`, the very same object must
 * come back, because an edit that changes nothing must not produce a new record.
 */
import { expect, test } from "vitest";
import { countPdfPages } from "./countPdfPages";
import { matchingIndexes } from "./matchingIndexes";
import { RecentList } from "./recentList";
import { addFilesToSet, moveSetEntry, removeSetEntry } from "./setEditing";
import type { SetFile } from "./setFile";
import { findSheet, pagesOfSet, setPageAt, setPageOf } from "./setPages";
import { mergeSheetInfo, setSheetInfo } from "./sheetEditing";
import { type SheetBookmark, sheetNumberInText, sheetsFromPageLabels } from "./sheetGuesses";
import { type WheelState, wheelCrossing } from "./wheelCrossing";

/**
 * Each drawing has one counted page and no sheets, so entries differ only by path.
 */
const setOf = (...paths: string[]): SetFile => ({ name: "Set", entries: paths.map((path) => ({ path, pages: 1 })) });

test("flattens drawings into sheets with made-up names where none is known", () => {
  const set: SetFile = {
    name: "Set",
    entries: [
      {
        path: "sub\\Plans.PDF",
        pages: 3,
        sheets: [
          { page: 2, number: "A-2", name: "Roof" },
          { page: 3, number: "A-3" },
        ],
      },
      { path: "one.pdf", pages: 0, to: 7 },
      { path: "part.pdf", pages: 6, from: 6 },
    ],
  };
  // The uncounted second drawing has one page, so its `to` of 7 is clamped to 1 and its name gets
  // no page. The third gives a single row too, but that is page 6, so the name says which.
  const rows = pagesOfSet(set, new Set([1]));
  expect(rows.map(({ setPage, entry, page, number, name }) => [setPage, entry, page, number, name])).toEqual([
    [1, 0, 1, "", "Plans p1"],
    [2, 0, 2, "A-2", "Roof"],
    [3, 0, 3, "A-3", "Plans p3"],
    [4, 1, 1, "", "one"],
    [5, 2, 6, "", "part p6"],
  ]);
  expect(rows.map((row) => row.missing)).toEqual([false, false, false, true, false]);
  // -3 and 99 are clamped to the ends, 2.4 is rounded, and NaN falls back to the first row.
  expect([-3, Number.NaN, 2.4, 99].map((position) => setPageAt(rows, position)?.setPage)).toEqual([1, 1, 2, 5]);
  expect(setPageAt([], 1)).toBeNull();
  // Page 1 of the third drawing lies before its `from`, so it has no place in the set.
  expect([setPageOf(rows, 2, 6), setPageOf(rows, 2, 1)]).toEqual([5, null]);
});

test("finds the sheet that a typed text fits best", () => {
  const titles = [
    ["A-101", "Main roof"],
    ["A-1", "Roof plan"],
    ["B-2", "a-101"],
  ];
  const sheets = titles.map(([number, name], index) => ({ page: index + 1, number, name }));
  const rows = pagesOfSet({ name: "Set", entries: [{ path: "a.pdf", pages: 3, sheets }] });
  // "a-1" equals the second number, though the first begins with it. " ROOF" begins "Roof plan"
  // and is only a part of "Main roof". "a-101" is a number in one row and a name in another, and
  // the number wins. A blank text finds nothing, although every text contains an empty one.
  const found = ["a-1", " ROOF", "a-101", "plan", "x", " "].map((text) => findSheet(rows, text)?.page);
  expect(found).toEqual([2, 2, 1, 2, undefined, undefined]);
});

test("takes PDF files while there is room", () => {
  // One place of the 200 is left: the text file doesn't use it up, "x.pdf" takes it and "y.pdf"
  // stays out. The page count of 20000 is cut to the limit.
  const full = setOf(...Array.from({ length: 199 }, (_, index) => `${index}.pdf`));
  const files = ["notes.txt", "x.pdf", "y.pdf"].map((name) => ({ name, size: 1, pages: 20000 }));
  const { set, added } = addFilesToSet(full, files);
  expect(added).toBe(1);
  expect(set.entries.at(-1)).toEqual({ path: "x.pdf", size: 1, pages: 10000 });
  expect(addFilesToSet(set, files).set).toBe(set);
});

test("moves and removes entries and tells where each was", () => {
  const set = setOf("a.pdf", "b.pdf", "c.pdf");
  // A target past the end means the last place. `order` holds the old index for each new position,
  // so 1, 2, 0 says that the former first entry is now last.
  const moved = moveSetEntry(set, 0, 7);
  expect(moved.order).toEqual([1, 2, 0]);
  expect(moved.set.entries.map((entry) => entry.path)).toEqual(["b.pdf", "c.pdf", "a.pdf"]);
  expect(moveSetEntry(set, 2, 0).order).toEqual([2, 0, 1]);
  expect(removeSetEntry(set, 1).order).toEqual([0, 2]);
  // The last entry is already at the end, and neither 3 nor -1 is an index of an entry.
  for (const same of [moveSetEntry(set, 2, 9), moveSetEntry(set, 3, 0), removeSetEntry(set, -1)]) {
    expect(same).toEqual({ set, order: [0, 1, 2] });
    expect(same.set).toBe(set);
  }
});

test("typed sheet texts replace and remove, guesses only fill gaps", () => {
  // Page 4 is set before page 2, yet the result is sorted by page. The blanks around the name go,
  // and the empty name leaves no member.
  const typed = setSheetInfo(setSheetInfo(setOf("a.pdf"), 0, 4, { name: " Roof " }), 0, 2, { number: "A-2", name: "" });
  expect(typed.entries[0].sheets).toEqual([
    { page: 2, number: "A-2" },
    { page: 4, name: "Roof" },
  ]);

  // Page 2 lacks only a name, page 4 has one already, and page 1 is new.
  const guesses = [
    { page: 2, number: "X", name: "Plan" },
    { page: 4, name: "X" },
    { page: 1, number: "A-1" },
  ];
  const merged = mergeSheetInfo(typed, 0, guesses);
  expect(merged.entries[0].sheets).toEqual([
    { page: 1, number: "A-1" },
    { page: 2, number: "A-2", name: "Plan" },
    { page: 4, name: "Roof" },
  ]);
  // Guesses already merged, none at all, and a page out of range leave nothing to fill in.
  for (const found of [guesses, [], [{ page: 0, number: "A" }]]) expect(mergeSheetInfo(merged, 0, found)).toBe(merged);
  expect(mergeSheetInfo(merged, 5, guesses)).toBe(merged);

  // "<>" cleans to an empty text, so it removes the name as "" removes the number. With the last
  // sheet gone the `sheets` member goes too, rather than staying as an empty list.
  const emptied = setSheetInfo(setSheetInfo(typed, 0, 2, { number: "" }), 0, 4, { name: "<>" });
  expect(emptied.entries[0]).toEqual({ path: "a.pdf", pages: 1 });
});

test("guesses sheets from page labels and bookmarks", () => {
  // Bookmarks count pages from 0, labels by position and the resulting sheets from 1.
  const bookmark = (title: string, page: number | null, ...children: SheetBookmark[]): SheetBookmark => ({
    title,
    dest: page === null ? null : { page },
    children,
  });
  const outline = [
    bookmark("Architecture", null, bookmark("A-101 - Ground floor", 0), bookmark("A-102: Roof", 1)),
    bookmark("Second name", 1),
    bookmark("A-103-2", 2),
    bookmark("M2.01 Ducts", 3),
    bookmark("Model", 4),
    bookmark("Electrical", 6, bookmark("E-101\nBasement", 6), bookmark("E-102 Roof", 7)),
  ];
  // A label equal to its page, such as "2", is no number, so page 2 takes the bookmark's.
  // "A-103-2" is one whole number and isn't split. "Model" names nothing, so page 5 is left out.
  // On page 7 the bookmark with the label's number goes before the chapter "Electrical", and
  // "E-102 Roof" leads past the last page.
  expect(sheetsFromPageLabels(7, ["A-1", "2", " ", "4", "5", "6a", "E-101"], outline)).toEqual([
    { page: 1, number: "A-1", name: "Ground floor" },
    { page: 2, number: "A-102", name: "Roof" },
    { page: 3, name: "A-103-2" },
    { page: 4, number: "M2.01", name: "Ducts" },
    { page: 6, number: "6a" },
    { page: 7, number: "E-101", name: "Basement" },
  ]);

  const files = [bookmark("A-101 rev B", 0), bookmark("A-102 Roof rev B", 1)];
  // The gathering bookmark has a child with its own page and number, so it is passed over. "rev B"
  // alone is no name, but "Roof rev B" is.
  const inserted = bookmark("A-101 rev B.pdf and 1 more", 0, ...files);
  expect(sheetsFromPageLabels(2, ["A-101", "2"], [inserted])).toEqual([
    { page: 1, number: "A-101" },
    { page: 2, number: "A-102", name: "Roof rev B" },
  ]);

  // Page 2 has no bookmark, yet "Framing" still names sheet 1, because it doesn't show the whole
  // page as a joined file's bookmark does.
  const sparse = [bookmark("Framing", 0), bookmark("Connections", 2)];
  expect(sheetsFromPageLabels(3, ["S-101", "S-102", "S-301"], sparse)[0]).toEqual({
    page: 1,
    number: "S-101",
    name: "Framing",
  });
  // With "Fit", a numbered page and no bookmark on the next one, "steel-a" counts as a joined file
  // of several sheets and names none.
  const joined = [{ ...bookmark("steel-a", null), dest: { page: 0, fit: "Fit" } }, bookmark("Connections", 2)];
  expect(sheetsFromPageLabels(3, ["S-101", "S-102", "S-301"], joined)).toEqual([
    { page: 1, number: "S-101" },
    { page: 2, number: "S-102" },
    { page: 3, number: "S-301", name: "Connections" },
  ]);

  // Recursion this deep would overflow the call stack; `bookmarksInOrder` keeps its own list of
  // waiting bookmarks instead.
  let nested = bookmark("Roof", 0);
  for (let depth = 0; depth < 50_000; depth++) nested = bookmark("", null, nested);
  expect(sheetsFromPageLabels(1, [], [nested])).toEqual([{ page: 1, name: "Roof" }]);
});

// "A1" has the form of a sheet number but is a paper size, so the one before it is taken. The
// pattern knows capitals only.
test.each([
  ["SHEET A-101 SCALE 1:100 A1", "A-101"],
  ["A-101, M2.01; rev 2", "M2.01"],
  ["sheet a-101", null],
])("the sheet number of %s", (text, number) => expect(sheetNumberInText(text)).toBe(number));

// The keys may stand in either order, but a count in another dictionary or beside a longer type
// name isn't taken, and 12000 gives 0.
test.each([
  ["<</Type/Pages/Kids[2 0 R]/Count 12>> <</Count 40 /Type /Pages>>", 40],
  ["<</Type /Pages /Count 12000>>", 0],
  ["<</Type /Pages>> <</Count 5>>", 0],
  ["<</Type /PagesX /Count 5>>", 0],
  ["", 0],
])("counts the pages of %s", (text, pages) => expect(countPdfPages(new TextEncoder().encode(text))).toBe(pages));

test("counts the pages of a hostile file without going over it again and again", () => {
  // About 7.5 million bytes of near matches precede the real one, so work that grew with the
  // square of the length would not end in reasonable time.
  const bytes = new TextEncoder().encode(`${"/Count 1 /Type ".repeat(500_000)}/Type /Pages /Count 9`);
  expect(countPdfPages(bytes)).toBe(9);
});

test("gathers wheel movement at an edge until it leads into the next drawing", () => {
  const [down, up] = [
    { atTop: false, atBottom: true },
    { atTop: true, atBottom: false },
  ];
  // Each result is the state for the next movement, starting from null.
  const run = (...movements: { deltaY: number; atTop: boolean; atBottom: boolean }[]) =>
    movements.reduce<WheelState | null>(wheelCrossing, null);
  // 200 is too little to cross, while 400 and -300 cross and reset the sum. At the other edge the
  // sum starts anew, giving -100 and not 100. Moving up at the bottom edge clears it.
  expect(run({ deltaY: 200, ...down })).toEqual({ acc: 200, cross: 0 });
  expect(run({ deltaY: 200, ...down }, { deltaY: 200, ...down })).toEqual({ acc: 0, cross: 1 });
  expect(run({ deltaY: 200, ...down }, { deltaY: -100, ...up })).toEqual({ acc: -100, cross: 0 });
  expect(run({ deltaY: -300, ...up })).toEqual({ acc: 0, cross: -1 });
  expect(run({ deltaY: 200, ...down }, { deltaY: -100, ...down })).toEqual({ acc: 0, cross: 0 });
});

test("keeps the latest keys, and the pinned ones", () => {
  const listOf = (...keys: number[]) => {
    const list = new RecentList<number>(3);
    for (const key of keys) list.touch(key);
    return list;
  };
  // `touch` returns the keys pushed out: the oldest, or the next oldest when that is pinned, or
  // none when all are. Touching a key already listed pushes nothing out.
  expect(listOf(0, 1, 2).touch(3)).toEqual([0]);
  expect(listOf(0, 1, 2).touch(3, (key) => key === 0)).toEqual([1]);
  expect(listOf(0, 1, 2).touch(3, () => true)).toEqual([]);
  expect(listOf(0, 1, 2).touch(0)).toEqual([]);
  // The second touch of 1 puts it first, giving 1, 2, 0; `remap` then drops the key mapped to null
  // and keeps the order.
  const list = listOf(0, 1, 2, 1);
  list.remap((key) => (key === 2 ? null : key + 10));
  expect(list.keys()).toEqual([11, 10]);
  list.remove(11);
  expect(list.keys()).toEqual([10]);
});

test("lists the current match first", () => {
  const items = ["a", null, "bb", "c", undefined, "d"];
  // The indexes are those of the full list, gaps included, and the test is not called for null or
  // undefined, which have no length.
  expect(matchingIndexes(items, (item) => item.length === 1, "c")).toEqual([3, 0, 5]);
  expect(matchingIndexes(items, (item) => item.length === 1, null)).toEqual([0, 3, 5]);
});
