/*
 * Checks the list's contents, stored state, groups, saved filters and column moves against small
 * hand-made rows. `contentsOf` drives the stepwise work to its end in one call and fills in what a
 * case leaves out, so that a case names just what it changes. `idsOf` turns the shown rows into a
 * string of ids, which checks selection and order together. The last test lets `LatestWork` run
 * beside a real timer.
 */
import type { ColumnStore, CustomColumn } from "@app/model/custom-columns/columnTypes";
import type { MarkupMeasurement, MarkupRow } from "@app/model/markupRow";
import { atOnce } from "@quorvel/core/atOnce";
import { describe, expect, test } from "vitest";
import { type ListRequest, listContents } from "./contents";
import { moveColumnBy, moveColumnTo } from "./customColumns";
import { saveNamedFilter } from "./savedFilters";
import { LatestWork, sortInSteps } from "./steps";
import { FIRST_LIST_STATE, readListState, readListView, writeListState } from "./storedList";
import { withGroupLevel } from "./tableGroups";
import { testRow } from "./testRow";
import { groupTotalText } from "./totalTexts";

const NO_DEFS: ColumnStore = { columns: [], constants: [], filters: [] };
const RATE: CustomColumn = { id: "rate", name: "Rate", type: "number" };
const COST: CustomColumn = { id: "cost", name: "Cost", type: "formula", formula: "{Rate} / 3" };

function contentsOf(markups: readonly MarkupRow[], request: Partial<ListRequest> = {}) {
  return atOnce(listContents({ markups, ...FIRST_LIST_STATE, defs: NO_DEFS, levels: [], ...request }));
}
const idsOf = (markups: readonly MarkupRow[], request: Partial<ListRequest>) =>
  contentsOf(markups, request)
    .rows.map(({ id }) => id)
    .join(" ");
/**
 * `contentsOf` replaces the filter as a whole, so the members that a case doesn't name are filled
 * in here.
 */
const withFilter = (filter: Partial<ListRequest["filter"]>) => ({ filter: { ...FIRST_LIST_STATE.filter, ...filter } });
const measured = (value: number, more: Partial<MarkupMeasurement> = {}): MarkupMeasurement => ({
  ...{ kind: "length", unit: "m", display: `${value} m`, scale: "1:50" },
  value,
  ...more,
});

describe("the order", () => {
  // Page 10 beside 2, and "wall 10" beside "Wall 2", tell numeric order from the order of
  // characters. "Ärea" must come before the walls, and NaN must count as no value.
  const rows = [
    testRow("plain", { page: 2, subject: "wall 10", created: "2026-01-02" }),
    testRow("later", { page: 1, subject: "Wall 2", created: "2026-01-03", measurement: measured(5) }),
    testRow("short", { page: 1, subject: "Ärea", created: "2026-01-01", measurement: measured(6, { unit: "ft" }) }),
    testRow("broken", { page: 10, subject: "", measurement: measured(Number.NaN) }),
  ];
  // By page, `short` stays before `later` in both directions, so a tie isn't turned round. By
  // value, 6 ft comes below 5 m although its number is higher, and rows without a usable value
  // stay last both ways.
  test.each([
    ["page", "asc", "short later plain broken"],
    ["page", "desc", "broken plain short later"],
    ["subject", "asc", "broken short later plain"],
    ["value", "asc", "short later broken plain"],
    ["value", "desc", "later short broken plain"],
  ] as const)("by %s, %s", (column, direction, expected) => {
    expect(idsOf(rows, { sort: { column, direction } })).toBe(expected);
  });

  test("by a column of the user's, where rows without a value stay last", () => {
    const defs = { ...NO_DEFS, columns: [RATE] };
    // `plain` gets 9 and `later` 10, which would change places if compared as text. The other two
    // get no rate.
    const rated = rows.map((row, index) => (index < 2 ? { ...row, columns: { rate: index + 9 } } : row));
    const sorted = (direction: "asc" | "desc") => idsOf(rated, { defs, customSort: { id: "rate", direction } });
    expect([sorted("asc"), sorted("desc")]).toEqual(["plain later short broken", "later plain short broken"]);
  });

  test("is the same from any former order, and stable", () => {
    // 3000 items make 12 runs of 250 in `sortInSteps`, merged to 6, 3, 2 and 1, so a run without a
    // partner occurs too. The 101 keys repeat about 30 times, and `at` shows whether equal ones
    // kept their order.
    const items = Array.from({ length: 3000 }, (_, at) => ({ at, key: (at * 7919) % 101 }));
    const sorted = atOnce(sortInSteps(items, (a, b) => a.key - b.key));
    expect(sorted).toEqual(items.toSorted((a, b) => a.key - b.key));
    const many = items.map(({ at, key }) => testRow(`m${at}`, { subject: `Wall ${key}` }));
    const request = { markups: many, ...FIRST_LIST_STATE, defs: NO_DEFS, levels: [] };
    const bySubject = { ...request, sort: { column: "subject", direction: "desc" } as const };
    // Passed on below as the former order, which must not show in the result.
    const before = atOnce(listContents(bySubject)).rows;
    expect(atOnce(listContents(request, before)).rows).toEqual(many);
  });
});

describe("what is shown", () => {
  const reply = { id: "r", author: "Bo", date: "", text: "Ask the COUNCIL" };
  // `c` has empty dates, so it passes `withinDays`, and no rate, so it fails a lower bound on it.
  // `b` has a due day that doesn't exist.
  const rows = [
    testRow("a", { created: "2026-03-12T23:00:00.000Z", replies: [reply], columns: { rate: 10 } }),
    testRow("b", {
      created: "2026-03-13",
      measurement: measured(2),
      contents: "noted words",
      columns: { rate: 20, due: "2026-02-30" },
    }),
    testRow("c", {
      status: "accepted",
      customStatus: [{ set: "Fire", setName: "Fire check", value: "Deficient" }],
      ...{ page: 2, created: "", modified: "", columns: { due: "2026-03-01" } },
    }),
  ];
  test.each([
    [{ query: " council " }, "a"],
    [{ query: "Noted" }, "b"],
    [{ columns: { date: "2026-03-12" } }, "a"],
    [{ columns: { comment: "noted" } }, "b"],
    [{ statuses: ["accepted"], columns: { page: " " } }, "c"],
    [{ statuses: ['["Fire","Deficient"]'] }, "c"],
    [{ measuredOnly: true }, "b"],
    [{ withinDays: 1 }, "c"],
  ] as const)("with the filter %j", (filter, expected) => {
    expect(idsOf(rows, withFilter(filter))).toBe(expected);
  });

  const due: CustomColumn = { id: "due", name: "Due", type: "date" };
  // "1,000", "x" and "soon" can't be read as bounds, so those cases show every row, as does a
  // filter for the missing column `gone`. From 15, a rate of 20 passes while 10 doesn't.
  test.each([
    ["rate", { from: "1,000", to: "x" }, "a b c"],
    ["rate", { from: "15" }, "b"],
    ["cost", { to: "3.33" }, "a c"],
    ["due", { from: "2026-01-01" }, "c"],
    ["due", { from: "soon" }, "a b c"],
    ["gone", { text: "x" }, "a b c"],
  ] as const)("with %s filtered by %j", (column, condition, expected) => {
    const defs = { ...NO_DEFS, columns: [RATE, COST, due] };
    expect(idsOf(rows, { defs, customFilters: new Map([[column, condition]]) })).toBe(expected);
  });
});

test("groups hold their totals, which name the scale only where it tells them apart", () => {
  // On page 2 the angle counts as one of 4 markups but adds no total. Metres at two scales make
  // both scales named, while page 10 has one and leaves it out.
  const rows = [
    testRow("a", { page: 10, measurement: measured(1) }),
    testRow("b", { page: 2, measurement: measured(2), subject: "Room 10" }),
    testRow("c", { page: 2, measurement: measured(3.5, { scale: "1:100" }), subject: "room 2" }),
    testRow("d", { page: 2, measurement: measured(7, { kind: "count", unit: "ea" }) }),
    testRow("e", { page: 2, measurement: measured(90, { kind: "angle", unit: "deg" }) }),
  ];
  const { groups } = contentsOf(rows, { levels: ["page", "subject"] });
  const told = groups!.map(({ label, count, totals, children }) => ({
    head: [label, count, ...totals.map(groupTotalText)].join(", "),
    children: children.map((child) => `${child.label} ${child.rows.length}`),
  }));
  expect(told).toEqual([
    { head: "Page 2, 4, 2.0 m (1:50), 3.5 m (1:100), 7 ea", children: ["No subject 2", "room 2 1", "Room 10 1"] },
    { head: "Page 10, 1, 1.0 m", children: ["No subject 1"] },
  ]);
});

test.each([
  [0, "layer", "layer subject author"],
  [0, "subject", "subject author"],
  [2, "kind", "page subject kind"],
  [1, null, "page"],
] as const)("another choice at place %i, %s, groups by %s", (place, field, expected) => {
  expect(withGroupLevel(["page", "subject", "author"], place, field).join(" ")).toBe(expected);
});

describe("what the browser keeps", () => {
  test("comes back as it was", () => {
    // "constructor" is a name that plain objects inherit, so it shows whether the id comes back as
    // a key of its own.
    const state = {
      sort: { column: "author", direction: "desc" },
      filter: { ...FIRST_LIST_STATE.filter, query: "x", columns: { page: "3" }, withinDays: 7 },
      customFilters: new Map([["constructor", { from: "2" }]]),
      customSort: { id: "__proto__", direction: "asc" },
    } as const;
    expect(readListState(writeListState(state))).toEqual(state);
  });

  test("is cleaned when something else wrote it", () => {
    // The wrong parts go one by one while their neighbours stay: filter `a` has a number for its
    // text and vanishes, `b` survives, -1 days become null and the unknown column becomes `page`.
    const text = `{"sort":{"column":"x","direction":"desc"},"filter":{"statuses":["open","no",["open"],"[\\"Fire\\",\\"Deficient\\"]"],"withinDays":-1,"columns":{"page":1}},
      "custom":{"filters":{"a":{"text":5},"b":{"text":"t"}},"sort":{"id":7}}}`;
    expect(readListState(text)).toEqual({
      sort: { column: "page", direction: "desc" },
      filter: { ...FIRST_LIST_STATE.filter, statuses: ["open", '["Fire","Deficient"]'] },
      customFilters: new Map([["b", { text: "t" }]]),
      customSort: null,
    });
    expect(readListState("{")).toEqual(FIRST_LIST_STATE);
    expect(readListView('{"hidden":["kind","page","page",3]}').hidden).toEqual(["page"]);
  });

  test("leaves out filters of columns that are too long", () => {
    const customFilters = new Map([["a", { text: "x".repeat(20_000) }]]);
    expect(readListState(writeListState({ ...FIRST_LIST_STATE, customFilters }))).toEqual(FIRST_LIST_STATE);
  });
});

test("a filter is saved under its name", () => {
  const { filter } = withFilter({ query: "door" });
  const full = {
    ...NO_DEFS,
    filters: Array.from({ length: 50 }, (_, at) => ({
      id: `f${at}`,
      name: `walls ${at}`,
      query: "",
      builtin: {},
      custom: {},
    })),
  };
  const save = (name: string, defs: ColumnStore = full, by = filter) =>
    saveNamedFilter(defs, name, by, new Map(), "new");
  expect(save(" ")).toMatchObject({ reason: "Name the filter." });
  expect(save("x".repeat(81))).toMatchObject({ reason: "Names are at most 80 characters." });
  // The list is full here as well, so this answer shows that an empty filter is refused before the
  // limit is looked at.
  expect(save("a", full, FIRST_LIST_STATE.filter)).toMatchObject({ reason: "Set a filter first." });
  expect(save("a")).toMatchObject({ reason: "At most 50 saved filters." });
  // The same name in another case replaces the filter in its place, so the limit doesn't apply and
  // the id stays `f3`, not `new`.
  const replaced = save("Walls 3");
  expect(replaced.ok && replaced.defs.filters[3]).toMatchObject({ id: "f3", name: "Walls 3", query: "door" });
});

test("columns move as far as there are any", () => {
  const columns = ["a", "b", "c"].map((id) => ({ ...RATE, id }));
  const order = (moved: readonly CustomColumn[]) => moved.map(({ id }) => id).join("");
  // `toBe` asks for the very same array when nothing moves.
  expect(moveColumnBy(columns, "a", -1)).toBe(columns);
  expect(order(moveColumnBy(columns, "a", 5))).toBe("bca");
  expect(order(moveColumnTo(columns, "c", "a"))).toBe("cab");
  expect(moveColumnTo(columns, "x", "a")).toBe(columns);
});

test("long work rests on the way, and what is asked meanwhile follows", async () => {
  const done: number[] = [];
  let rests = 0;
  // Works for `rounds` milliseconds with a step at every turn; 0 ends at once, which is why that
  // result is there right after `ask`.
  const work = new LatestWork(
    function* (rounds: number) {
      const end = performance.now() + rounds;
      while (performance.now() < end) yield;
      return rounds;
    },
    (result: number) => done.push(result),
  );
  work.ask(0);
  expect(done).toEqual([0]);
  // 40 ms outlast a slice of 8 ms, so this work is under way when 1 and 2 arrive. 2 takes the
  // waiting place of 1, and 40 still finishes first.
  work.ask(40);
  work.ask(1);
  work.ask(2);
  // The timer can fire only while the work has given way to the event loop, so more than one tick
  // shows that it rested.
  const timer = setInterval(() => rests++, 1);
  await expect.poll(() => done).toEqual([0, 40, 2]);
  clearInterval(timer);
  expect(rests).toBeGreaterThan(1);
});
