/*
 * Pins down how markup rows are sorted, numbered, grouped, filtered and counted, using a handful
 * of plain rows. A helper fills in the fields that a case doesn't care about, and another folds a
 * result into one string of ids, so that an expected order reads like a sentence. The rows of a
 * block are shared by its cases, which works because sorting and filtering return new arrays and
 * leave their input alone.
 */
import { describe, expect, test } from "vitest";
import { markupFilterFacets } from "./filtering";
import { activeFilterCount, filterMarkupRows, groupMarkupRows, numberByCreation } from "./listModel";
import {
  coloursLookAlike,
  compareTimes,
  EMPTY_MARKUP_FILTER,
  latestActivity,
  type MarkupListFilter,
  type MarkupListOptions,
  type MarkupListRow,
  type MarkupSortKey,
} from "./markupListRow";
import { markupListGroup, sortMarkupRows } from "./ordering";

/**
 * The fields are spread last, so they win over the defaults. Own statuses have no default, which
 * also tries the rules on rows that lack them.
 */
function row(id: string, fields: Partial<MarkupListRow> = {}): MarkupListRow {
  return {
    id,
    page: 0,
    rect: { x1: 0, y1: 0, x2: 10, y2: 10 },
    type: "line",
    author: "Ada",
    createdAt: null,
    modifiedAt: null,
    status: null,
    colour: "#ff0000",
    subject: "",
    contents: "",
    value: "",
    replies: [],
    ...fields,
  };
}

/**
 * Two replies by one author get the same id, which does no harm as the list rules never read it.
 */
const reply = (author: string, createdAt: number | null, text = "") => ({
  id: `${author}-reply`,
  author,
  createdAt,
  text,
});
const ids = (rows: readonly MarkupListRow[]) => rows.map(({ id }) => id).join(" ");

describe("sorting", () => {
  const box = (x1: number, y1: number) => ({ x1, y1, x2: x1 + 10, y2: y1 + 10 });
  // Without a page view a larger y stands higher, so "top" with y2 = 100 leads page 0. Both m rows
  // share place and creation time, which leaves only the id to part them: "m2" goes before "m10"
  // because digits compare as numbers.
  const rows = [
    row("m10", { rect: box(50, 50), createdAt: 5, status: "Completed", subject: " " }),
    row("m2", { rect: box(50, 50), createdAt: 5, status: "custom", subject: "Änderung", author: "ben" }),
    row("top", { rect: box(80, 90), createdAt: 9, subject: "area" }),
    row("left", { rect: box(10, 50), modifiedAt: 4, status: "open", replies: [reply("Cy", 20)], type: "polygon" }),
    row("next", { page: 1, rect: box(0, 99), createdAt: 1, colour: "#00FF00" }),
  ];
  // Ties fall back to the order by position, except for "number", which falls back to creation. On
  // the page turned by 90 degrees the rows follow their x1: 10, 50, 50, 80. "modified" runs from
  // the newest down, and the reply at 20 puts "left" first, while "created" starts with the
  // missing time of "left". The blank subject of "m10" sorts as its type, "line". With the order
  // ["Custom", "open"] the places are 0 for "m2", 1 for "left" and 2 for the rest.
  test.each<[MarkupSortKey, MarkupListOptions, string]>([
    ["position", {}, "top left m2 m10 next"],
    ["position", { page: () => ({ box: [0, 0, 100, 100], rotation: 90 }) }, "left m2 m10 top next"],
    ["created", {}, "left next m2 m10 top"],
    ["modified", {}, "left top m2 m10 next"],
    ["status", {}, "top next left m10 m2"],
    ["status", { statusOrder: ["Custom", "open"] }, "m2 left top m10 next"],
    ["author", {}, "top left m10 next m2"],
    ["type", { typeLabel: (type) => (type === "polygon" ? "Area" : "Line") }, "left top m2 m10 next"],
    ["colour", {}, "next top left m2 m10"],
    ["subject", {}, "m2 top m10 next left"],
    ["number", {}, "left next m2 m10 top"],
    [
      "number",
      {
        numbers: new Map([
          ["top", 1],
          ["m10", 2],
        ]),
      },
      "top m10 left next m2",
    ],
  ])("by %s with %o", (key, options, order) => expect(ids(sortMarkupRows(rows, key, options))).toBe(order));

  test("takes two missing times for equal", () => {
    // Taking one missing time from another would give NaN, on which a sort can't rely, hence the
    // early answer of 0.
    expect([compareTimes(null, null), compareTimes(null, 0)]).toEqual([0, Number.NEGATIVE_INFINITY]);
    // The reply at 20 outdoes the change at 4, and a time that is NaN counts as unknown.
    expect([latestActivity(rows[3]), latestActivity(row("a", { createdAt: Number.NaN }))]).toEqual([20, null]);
  });

  test("numbers by creation, undated rows last", () => {
    // A time of 0 is a real one and must not be taken for missing. Undated rows go last here,
    // though sorting by "created" puts them first.
    const made = [row("none"), row("m10", { createdAt: 7 }), row("m2", { createdAt: 7 }), row("old", { createdAt: 0 })];
    expect([...numberByCreation(made).keys()]).toEqual(["old", "m2", "m10", "none"]);
  });
});

describe("grouping", () => {
  // Months count from 0, so this is 1 March, half past midnight in local time. The minute before
  // midnight is only 31 minutes back and still "yesterday": calendar days decide, not spans of 24
  // hours.
  const now = new Date(2026, 2, 1, 0, 30).getTime();
  test.each<[string, Date | null, string]>([
    ["the same day", new Date(2026, 2, 1, 23, 59), "today"],
    ["the last minute of the day before", new Date(2026, 1, 28, 23, 59), "yesterday"],
    ["an earlier day", new Date(2026, 0, 5), "2026-01-05"],
    ["no time", null, "unknown"],
  ])("names %s", (_name, date, day) => {
    expect(markupListGroup(row("a", { createdAt: date?.getTime() ?? null }), "created", now)).toEqual({
      kind: "day",
      day,
    });
  });

  test("keeps the rows of a colour together", () => {
    // A collator that reads digits as numbers finds these two equal. The rows would then stay in
    // the order of creation, 0 1 2, and the first colour would be cut into two groups.
    const colours = ["#01a01b", "#1a001b", "#01a01b"];
    const rows = colours.map((colour, index) => row(`${index}`, { colour, createdAt: index }));
    expect(groupMarkupRows(rows, "colour").map(({ items }) => ids(items))).toEqual(["0 2", "1"]);
  });

  test("cuts the sorted rows into runs", () => {
    // The collator takes these authors for equal, but they are two.
    const rows = ["ann", "Ann", "ann", "Bo"].map((author, index) => row(`${index}`, { author, createdAt: index }));
    const groups = groupMarkupRows(rows, "author");
    // Reads the second property of the key, the one after its kind, so it relies on the kind being
    // written first. Groups compare names exactly, which is why "ann" comes up twice.
    expect(groups.map(({ key, items }) => [Object.values(key)[1], ids(items)])).toEqual([
      ["ann", "0"],
      ["Ann", "1"],
      ["ann", "2"],
      ["Bo", "3"],
    ]);
  });
});

describe("filtering", () => {
  const rows = [
    row("a", { contents: "Move the door", value: "2.5 m", replies: [reply("Ben", 1, "Done"), reply("Ben", 2)] }),
    row("b", { author: "Ben", type: "polygon", status: "Accepted", ownStatuses: ["Snag"], colour: "#f30c0c" }),
    row("c", { author: "ada", colour: "red", subject: "DOOR" }),
  ];
  // " done  door " finds "a" across two fields, the reply and the contents; "c" has only the door.
  // "shape" occurs in no field and is found through the type label. "None" meets the missing
  // statuses, and Ben passes "a" only by his replies.
  test.each<[Partial<MarkupListFilter>, string]>([
    [{}, "a b c"],
    [{ text: " done  door " }, "a"],
    [{ text: "shape" }, "b"],
    [{ authors: ["Ben"] }, "a b"],
    [{ authors: ["Ben"], includeReplies: false }, "b"],
    [{ types: ["polygon"], statuses: ["accepted"] }, "b"],
    [{ statuses: ["None"] }, "a c"],
    [{ statuses: ["Snag", "rejected"] }, "b"],
    [{ colours: ["#FF0000"] }, "a b"],
    [{ colours: ["Red"] }, "c"],
    [{ measuredOnly: true }, "a"],
  ])("by %o", (fields, passing) => {
    const filter = { ...EMPTY_MARKUP_FILTER, ...fields };
    const typeLabel = (type: string) => (type === "polygon" ? "Shape" : type);
    expect(ids(filterMarkupRows(rows, filter, typeLabel))).toBe(passing);
  });

  test("counts the parts in use, not the text", () => {
    expect(activeFilterCount({ ...EMPTY_MARKUP_FILTER, text: "door" })).toBe(0);
    expect(activeFilterCount({ ...EMPTY_MARKUP_FILTER, types: ["line"], measuredOnly: true })).toBe(2);
  });

  test("offers what the rows hold", () => {
    // Ben has his own row and one that he replied to twice, which makes 2. Row "b" counts under
    // both of its statuses, and its colour under the look-alike "#ff0000". "Ada" and "ada" are
    // equal to the collator but remain two choices.
    expect(markupFilterFacets(rows)).toEqual({
      authors: [
        { value: "Ada", count: 1 },
        { value: "ada", count: 1 },
        { value: "Ben", count: 2 },
      ],
      types: [
        { value: "line", count: 2 },
        { value: "polygon", count: 1 },
      ],
      statuses: [
        { value: "none", count: 2 },
        { value: "accepted", count: 1 },
        { value: "Snag", count: 1 },
      ],
      colours: [
        { value: "#ff0000", count: 2 },
        { value: "red", count: 1 },
      ],
      measured: 1,
    });
    // Without the replies only Ben's own row is left.
    expect(markupFilterFacets(rows, false).authors).toContainEqual({ value: "Ben", count: 1 });
  });

  // The limit is a squared distance of 432. One channel may differ by 20 (400) but not by 21
  // (441), and three channels by 12 each reach it exactly. An empty colour matches only another
  // empty one.
  test.each([
    ["#000000", "#140000", true],
    ["#000000", "#150000", false],
    ["#000000", "#0C0c0C", true],
    ["", "", true],
    ["", "#000000", false],
  ])("takes %j and %j for the same colour: %s", (a, b, same) => expect(coloursLookAlike(a, b)).toBe(same));
});
