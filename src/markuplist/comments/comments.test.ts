/*
 * Checks how markup rows become news counts, groups, cards and filtered sets, and how hidden
 * markups reach the engine. The plain functions get rows from `row` and a fixed `NOW`, so the day
 * of the run doesn't matter. The other tests change `commentPanelStore` or `appStore`, which
 * outlive a test and have to be put back; `watchHiddenComments` hears of the change, and a mocked
 * `setHiddenMarkups` shows what was sent.
 */
import type { MarkupRow } from "@app/model/markupRow";
import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { type Drawing, makeDrawing } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { afterEach, describe, expect, test, vi } from "vitest";
import {
  commentFilterCount,
  commentPanelStore,
  draftRuns,
  EMPTY_COMMENT_FILTER,
  resetCommentFilter,
  setCommentFilter,
  setHideAll,
  setReplyDraft,
} from "./commentPanelStore";
import { commentCard, countNews, groupComments, leftOutByFilter } from "./comments";
import { watchHiddenComments } from "./hiddenComments";

/**
 * A date and time without a zone is read as local time, here and in `at`, so both fall on the
 * intended day in whatever zone the tests run.
 */
const NOW = Date.parse("2026-05-20T12:00:00");
const at = (day: string) => new Date(`${day}T09:30:00`).toISOString();

function row(id: string, fields: Partial<MarkupRow> = {}): MarkupRow {
  return {
    ...{ id, kind: "rectangle", subject: "", page: 1, author: "Ines", created: at("2026-05-20"), modified: "" },
    ...{ status: "open", statusHistory: [], layer: "Markups", color: "#e02020", contents: "", replies: [] },
    ...{ locked: false, place: { top: 0, left: 0 } },
    style: {
      ...{ width: 1, opacity: 1, fill: null, fontSize: 12, fontFamily: "Helvetica" },
      ...{ dashed: false, startArrow: false, endArrow: false },
    },
    ...fields,
  };
}

const ROWS = [
  row("a", {
    created: at("2026-05-19"),
    subject: "Door 10",
    reactions: [{ id: "r", author: "M", date: "", emoji: "x" }],
  }),
  row("b", { page: 2, subject: "Door 9", author: "", status: "accepted" }),
  row("c", {
    ...{ page: 2, created: "", kind: "cloud", color: "#2d6cdf", contents: "Lintel missing" },
    props: { members: [{ id: "d", kind: "text", subject: "", contents: "P-07" }] } as MarkupRow["props"],
  }),
];

test("a group counts as one new comment, and each new reply as one more", () => {
  const reply = { id: "e", author: "M", date: "", text: "Why?" };
  const rows = [ROWS[0]!, ROWS[2]!, row("f", { replies: [reply] })];
  // c and d are one group and count once, the reply e adds one, and "hidden" belongs to no row: 1
  // + 1 = 2.
  expect(countNews(rows, new Set(["c", "d", "e", "hidden"]))).toBe(2);
  expect(countNews(rows, new Set(["d"]))).toBe(1);
});

describe("groups", () => {
  // Page 2 is called "2" here: a name of digits alone becomes "Page 2" in the heading, while
  // "A-101" stands as it is.
  const groups = (sort: Parameters<typeof groupComments>[1], filter = {}) =>
    groupComments(
      ROWS,
      sort,
      { ...EMPTY_COMMENT_FILTER, ...filter },
      { now: NOW, labelOf: (page) => ["A-101", "2"][page - 1]! },
    ).map(({ label, rows }) => `${label}: ${rows.map(({ id }) => id).join(" ")}`);

  // Without a subject, c goes under its type's name, and Door 9 precedes Door 10, which plain text
  // order would reverse. The undated c leads the groups by day but comes last by number.
  test.each([
    ["position", ["A-101: a", "Page 2: c b"]],
    ["created", ["(no date): c", "Yesterday: a", "Today: b"]],
    ["status", ["None: a c", "Accepted: b"]],
    ["author", ["Unknown author: b", "Ines: a c"]],
    ["type", ["Cloud: c", "Rectangle: a b"]],
    ["subject", ["Cloud: c", "Door 9: b", "Door 10: a"]],
    ["number", [": a b c"]],
  ] as const)("by %s", (sort, expected) => expect(groups(sort)).toEqual(expected));

  test("hold what passes the filter", () => {
    // The words stand in different places, the contents, the type and a group member's contents,
    // so each is sought by itself, whatever its case.
    expect(groups("number", { text: "lintel CLOUD p-07" })).toEqual([": c"]);
    expect(groups("number", { withReactions: true })).toEqual([": a"]);
    expect([...leftOutByFilter(ROWS, { ...EMPTY_COMMENT_FILTER, colours: ["#2d6cdf"] })]).toEqual(["a", "b"]);
  });
});

test("a card names the markup and its latest activity", () => {
  const replies = [{ id: "r", author: "M", date: at("2025-03-03"), text: "Yes" }];
  // The comment dates from 2024 and its reply from 2025: the later one counts, and its year shows
  // because `NOW` is in 2026.
  const card = commentCard(row("a", { created: at("2024-03-03"), author: "", contents: " Hi ", replies }), NOW);
  expect(card).toMatchObject({ title: "Rectangle", author: "Unknown", text: "Hi", replies: 1 });
  expect(card.when).toContain("2025");
  // "soon" can't be parsed and `modified` is empty, so both times are null and the reply's date
  // isn't used.
  expect(commentCard(row("a", { created: "soon", replies }), NOW).when).toBe("(no date)");
});

/** Ids come out of files. */
const ID = "__proto__";

// On an ordinary object, assigning a string to `__proto__` does nothing, and the draft could not
// be read back. This id works only if drafts are own keys.
test("a reply that isn't sent keeps its looks only while they fit its text", () => {
  const runs = [{ text: "Yes", bold: true }];
  setReplyDraft(ID, "Yes", runs);
  const { drafts, richDrafts } = commentPanelStore.get();
  expect([drafts[ID], richDrafts[ID]]).toEqual(["Yes", runs]);
  setReplyDraft(ID, "Yes!", runs);
  expect(draftRuns("Yes!", commentPanelStore.get().richDrafts[ID])).toEqual([{ text: "Yes!" }]);
  setReplyDraft(ID, "");
  expect(Object.keys(commentPanelStore.get().drafts)).toEqual([]);
});

test("clearing the filter keeps what is searched for, and what says nothing of which markups show", () => {
  setCommentFilter({ text: "door", hideOnSheet: true, hideReactions: true, withReactions: true, types: ["cloud"] });
  // Five settings are made and three count: the text, `withReactions` and `types`. The other two
  // don't decide which markups pass.
  expect(commentFilterCount(commentPanelStore.get().filter)).toBe(3);
  resetCommentFilter();
  const { filter } = commentPanelStore.get();
  expect(filter).toEqual({ ...EMPTY_COMMENT_FILTER, text: "door", hideOnSheet: true, hideReactions: true });
  commentPanelStore.set({ filter: EMPTY_COMMENT_FILTER });
});

describe("hiding on the sheets", () => {
  let stop = () => {};
  afterEach(() => {
    // The watcher has to end first, or it could answer the resets below with calls to the engine.
    stop();
    commentPanelStore.set({ filter: EMPTY_COMMENT_FILTER, hideAll: false });
    appStore.reset();
  });
  const ready = { ...EMPTY_DOC, phase: "ready" } as const;

  test("follows the filter, also when a drawing comes back to the front", () => {
    const setHiddenMarkups = vi.fn();
    setCurrentAdapter(fakeAdapter({ setHiddenMarkups }));
    const hidden = () => setHiddenMarkups.mock.lastCall?.map((ids) => [...ids].join(" "));
    stop = watchHiddenComments();
    appStore.set({ doc: ready, markups: ROWS });
    setCommentFilter({ types: ["cloud"] });
    expect(setHiddenMarkups).not.toHaveBeenCalled();
    setCommentFilter({ hideOnSheet: true });
    expect(hidden()).toEqual(["a b"]);
    // Leaving "ready" makes the watcher forget what it applied, so the same ids, a and b, are sent
    // a second time when the drawing is back.
    appStore.set({ doc: EMPTY_DOC, markups: [] });
    appStore.set({ doc: ready, markups: ROWS });
    expect(setHiddenMarkups).toHaveBeenCalledTimes(2);
    setCommentFilter({ hideOnSheet: false });
    expect(hidden()).toEqual([""]);
  });

  test("ends with the drawing that it was chosen for", async () => {
    setCurrentAdapter(fakeAdapter());
    stop = watchHiddenComments();
    const show = (name: string | null) => {
      const drawing = name === null ? null : makeDrawing({ name, bytes: new Uint8Array(1), pageIds: ["1"] });
      return inTurn(async (turn) => setFrontDrawing(drawing, turn));
    };
    await show("a.pdf");
    setCommentFilter({ hideOnSheet: true, types: ["cloud"] });
    await show("b.pdf");
    expect(commentPanelStore.get().filter).toMatchObject({ hideOnSheet: false, types: ["cloud"] });
    await show(null);
  });

  test("all markups stay hidden on their drawing, while others are looked at", async () => {
    const setHiddenMarkups = vi.fn();
    setCurrentAdapter(fakeAdapter({ setHiddenMarkups }));
    stop = watchHiddenComments();
    const [plan, other] = ["a.pdf", "b.pdf"].map((name) => {
      return makeDrawing({ name, bytes: new Uint8Array(1), pageIds: ["1"] });
    });
    // The front is cleared while the watcher still holds the old rows, which it remembers for that
    // drawing if all were hidden. Emptying the store first would turn `hideAll` off, and nothing
    // would be remembered.
    const show = async (drawing: Drawing, markups: typeof ROWS) => {
      await inTurn(async (turn) => setFrontDrawing(null, turn));
      appStore.set({ doc: EMPTY_DOC, markups: [] });
      appStore.set({ doc: ready, markups });
      await inTurn(async (turn) => setFrontDrawing(drawing, turn));
    };
    const hidesAll = () => hiddenMarkupHooks.hideMarkups?.();
    await show(plan, ROWS);
    setHideAll(true);
    await show(other, ROWS);
    expect(hidesAll()).toBe(false);
    await show(plan, []); // thousands of rows are made later
    expect([...setHiddenMarkups.mock.lastCall![0]]).toEqual(ROWS.map(({ id }) => id));
    // Neither a new `doc` while the rows are still missing nor a new array of the same rows adds a
    // markup, so the hiding goes on.
    appStore.set({ doc: { ...ready } });
    appStore.set({ markups: [...ROWS] });
    expect(hidesAll()).toBe(true);
    setHideAll(false);
    // Leaving the drawing with `hideAll` off deletes its remembered rows, so coming back hides
    // nothing.
    await show(other, ROWS);
    await show(plan, ROWS);
    expect(hidesAll()).toBe(false);
    await inTurn(async (turn) => setFrontDrawing(null, turn));
  });

  test("all markups show again once one is drawn, or the drawing goes", () => {
    setCurrentAdapter(fakeAdapter());
    stop = watchHiddenComments();
    setHideAll(true);
    expect(hiddenMarkupHooks.hideMarkups?.()).toBe(false); // there is no drawing
    appStore.set({ doc: ready, markups: ROWS.slice(1) });
    setHideAll(true);
    // Losing a row adds nothing, so the hiding lasts; the full list then adds a and b and ends it.
    appStore.set({ markups: ROWS.slice(2) });
    expect(hiddenMarkupHooks.hideMarkups?.()).toBe(true);
    appStore.set({ markups: ROWS });
    expect(hiddenMarkupHooks.hideMarkups?.()).toBe(false);
  });
});
