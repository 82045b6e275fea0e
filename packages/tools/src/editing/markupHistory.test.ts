/*
 * Checks the undo history against a real store: which changes gather into one step, how steps are
 * undone, redone, cut off and restored, and what happens to changes that others made in between.
 * Each test builds a store with its starting markups, edits it, and compares the store or the
 * history's state. Time moves by hand, so a step ends through `flush`, a released hold, an undo or
 * redo, a window of 0, or a call of `pass` that reaches the timer.
 */
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { MarkupPatch } from "@quorvel/annotations/model/operations/createAndUpdate";
import { sampleMarkups } from "@quorvel/annotations/pdf/testMarkups";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import { markupOf, squareAt, storeOf } from "../testMarkups";
import { type HistoryOptions, type HistoryState, MarkupHistory } from "./markupHistory";

/** A history whose time passes by hand. */
function setUp(options?: HistoryOptions, ...markups: readonly Annotation[]) {
  // The markups are in the store before the history listens, so they are no step and can't be
  // undone.
  const store = storeOf(...markups);
  let now = 0;
  // One slot is enough, as the history starts a timer only when it has none running. The object
  // doubles as the timer's id and must not be null, which the history takes for "no timer".
  let due: { readonly at: number; readonly run: () => void } | null = null;
  const timers = {
    setTimeout: (run: () => void, delay: number) => {
      due = { at: now + delay, run };
      return due;
    },
    clearTimeout: () => {
      due = null;
    },
  };
  const history = new MarkupHistory(store, { clock: () => now, timers, ...options });
  const states: HistoryState[] = [];
  history.events.on("history-changed", (state) => states.push(state));
  const pass = (milliseconds: number) => {
    // The clock moves the whole way before the callback runs, so a timer due at 200 can fire at
    // 400, as a late one would.
    now += milliseconds;
    if (due && now >= due.at) due.run();
  };
  return { store, history, states, pass };
}

test("every kind of markup comes back as it was", () => {
  const { store, history } = setUp();
  store.add(sampleMarkups());
  const markups = store.all();
  history.flush();
  store.clear();
  history.flush();
  history.undo();
  expect(store.all()).toEqual(markups);
  history.undo();
  expect(store.size).toBe(0);
  history.redo();
  expect(store.all()).toEqual(markups);
});

test("markups come back between those that they lay between", () => {
  // With a window of 0 each change becomes a step at once; the transaction below counts as one
  // change.
  const { store, history } = setUp({ windowMs: 0 }, ...["a", "b", "c", "d"].map((id) => squareAt(id)));
  const stacking = () => store.all().map(({ id, page }) => `${id}${page}`);
  const changed: (readonly string[])[] = [];
  store.events.on("change", ({ added, modified }) => {
    changed.push([...added, ...modified.map(({ after }) => after)].map(({ id }) => id));
  });
  store.remove(["c", "a"]);
  store.transaction(() => {
    store.update("b", { page: 1 });
    store.reorder("b", "front");
  });
  store.add(squareAt("theirs"), { origin: "remote" });
  // Undoes the move of "b" to page 1 and to the front. The order before that step, b then d, comes
  // back, while "theirs", which that step never knew, keeps its place on top.
  history.undo();
  expect(stacking()).toEqual(["b0", "d0", "theirs0"]);
  history.undo();
  expect(stacking()).toEqual(["a0", "b0", "c0", "d0", "theirs0"]);
  history.redo();
  history.redo();
  expect(stacking()).toEqual(["d0", "b1", "theirs0"]);
  // The first three entries are the edits themselves. The other four are undo, undo, redo, redo;
  // the first redo only removes markups, so it lists nothing.
  expect(changed.slice(3)).toEqual([["b"], ["c", "a"], [], ["b"]]);
});

describe("what becomes one step", () => {
  test("changes that come within the window of the first", () => {
    const { store, history, pass } = setUp({}, squareAt("a"));
    store.update("a", { opacity: 0.9 });
    pass(100);
    store.update("a", { opacity: 0.8 });
    // The window opened at 0 and the clock now stands at 400, so the timer due at 200 closes the
    // step with 0.9 and 0.8. The next update starts a second step, which the undo flushes first.
    pass(300);
    store.update("a", { opacity: 0.7 });
    expect(history.undo()).toBe(true);
    expect(store.get("a")?.opacity).toBe(0.8);
    expect(history.undo()).toBe(true);
    expect(store.get("a")?.opacity).toBe(1);
    expect(history.undo()).toBe(false);
  });

  test("nothing that came to nothing, and nobody else's changes", () => {
    const { store, history, states } = setUp({}, squareAt("a"));
    store.add(squareAt("b"));
    store.remove("b");
    // The dates are kept so that the second update, back to opacity 1, leaves no difference at
    // all.
    store.update("a", { opacity: 0.5 }, { keepDates: true });
    store.update("a", { opacity: 1 }, { keepDates: true });
    store.add(squareAt("c"), { origin: "remote" });
    history.flush();
    expect([history.undo(), states]).toEqual([false, []]);
  });

  test("all that happens during a hold, with the step that it rejoins", () => {
    const { store, history, pass } = setUp();
    store.add(squareAt("a"));
    history.flush();
    // The last step added "a", so it is taken off the list and becomes pending again; the edits
    // below join it.
    const release = history.hold({ rejoin: "a" });
    const releaseOther = history.hold();
    store.update("a", { contents: "text" });
    pass(5000);
    release();
    // A second call of the same release must not count, or it would end the other hold and the
    // opacity would fall into another step.
    release();
    store.update("a", { opacity: 0.5 });
    releaseOther();
    expect(history.state).toEqual({ canUndo: true, canRedo: false, size: 1, cursor: 0 });
    history.undo();
    expect(store.size).toBe(0);
    history.redo();
    expect(store.get("a")).toMatchObject({ contents: "text", opacity: 0.5, modifiedAt: 1000 });
  });

  test("nothing that completes a markup later, whatever was undone since", () => {
    const { store, history, states } = setUp({}, squareAt("other"));
    store.add(squareAt("a"));
    history.flush();
    store.update("a", { opacity: 0.5 });
    history.flush();
    store.update("other", { opacity: 0.5 });
    // The first undo flushes the edit of "other" into a third step and takes it back; the second
    // takes back the opacity of "a". The cursor goes from 2 to 0.
    history.undo();
    history.undo();
    const { length } = states;
    // Completing changes the store and the recorded steps without an event, so the two undone
    // steps can still be redone, and their redo keeps "late".
    history.complete("a", (markup) => ({ ...markup, contents: "late" }));
    expect([states.length, history.state]).toEqual([length, { canUndo: true, canRedo: true, size: 3, cursor: 0 }]);
    expect(store.get("a")).toMatchObject({ contents: "late", opacity: 1 });
    history.undo();
    expect(store.has("a")).toBe(false);
    for (let step = 0; step < 3; step++) history.redo();
    expect(store.get("a")).toMatchObject({ contents: "late", opacity: 0.5 });
    for (let step = 0; step < 3; step++) history.undo();
    expect(store.has("a")).toBe(false);
  });

  test("what was held when its holds are ended", () => {
    const { store, history } = setUp({ windowMs: 0 });
    const release = history.hold();
    store.add([squareAt("a")]);
    history.endHolds();
    expect(history.state.size).toBe(1);
    // Its hold has already been dropped, so this does nothing, and "b" becomes a step at once.
    release();
    store.add([squareAt("b")]);
    expect(history.state.size).toBe(2);
  });

  test("a hold that was dropped has no say any more", () => {
    const { store, history } = setUp();
    const release = history.hold();
    history.clear();
    const next = history.hold();
    store.add(squareAt("a"));
    // This release belongs to the hold that `clear` dropped. If it counted, it would bring the
    // number of holds from 1 to 0 and flush "a" too early.
    release();
    expect(history.state.size).toBe(0);
    next();
    expect(history.state.size).toBe(1);
  });
});

test("a new step cuts off what was undone, and the oldest make way", () => {
  const { store, history } = setUp({ windowMs: 0, limit: 3 });
  for (const id of ["a", "b", "c", "d"]) store.add(squareAt(id));
  // Four steps with a limit of 3: the one that added "a" is gone, and the cursor stands on the
  // last, at 2.
  expect(history.state).toEqual({ canUndo: true, canRedo: false, size: 3, cursor: 2 });
  history.undo();
  history.undo();
  // Two undos leave the cursor at 0, so one step is kept and the new one follows it: size 2,
  // cursor 1.
  store.add(squareAt("e"));
  expect(history.state).toEqual({ canUndo: true, canRedo: false, size: 2, cursor: 1 });
  expect(history.redo()).toBe(false);
});

test("a snapshot goes into a shorter history with its newest steps", () => {
  const long = setUp({ windowMs: 0 });
  for (const id of ["a", "b", "c", "d"]) long.store.add(squareAt(id));
  long.history.undo();
  // The empty objects match any step; what counts is their number, three without the undone one.
  expect(long.history.snapshot(true)).toMatchObject({ steps: [{}, {}, {}], cursor: 2 });
  const short = setUp({ limit: 2 }, ...long.store.all());
  short.history.restore(long.history.snapshot());
  // Of four steps the last two are kept, so the cursor moves from 2 to 2 - (4 - 2) = 0: "c" can be
  // undone and "d" redone.
  expect(short.history.state).toEqual({ canUndo: true, canRedo: true, size: 2, cursor: 0 });
  short.history.undo();
  expect(short.store.all().map(({ id }) => id)).toEqual(["a", "b"]);
});

describe("what others did since", () => {
  const theirs = { origin: "remote", keepDates: true } as const;
  // The line is 72 long and reads as 1 ft at this scale, so the end at 216 in the table below
  // gives "3.0 ft".
  const length = markupOf("line", "a", {
    ...{ start: { x: 0, y: 0 }, end: { x: 72, y: 0 }, startEnding: "None", endEnding: "None" },
    ...{ leader: null, caption: null },
    measure: { kind: "distance", settings: { scale: makeScale(1, "in", 1, "ft") } as MeasureSettings, label: "" },
  });

  // Box and rotation count as one place: where others turned the markup, its own new box stays
  // too, while the contents are undone. Collections are compared value by value, so "trade" stays
  // and "cost" goes back to 1.
  test.each<[string, Annotation, own: MarkupPatch, others: MarkupPatch, undone: object]>([
    ["another field", squareAt("a"), { opacity: 0.5 }, { contents: "door" }, { opacity: 1, contents: "door" }],
    ["the same field", squareAt("a"), { opacity: 0.5 }, { opacity: 0.2 }, { opacity: 0.2 }],
    [
      "a part of the place",
      squareAt("a"),
      { box: { x1: 5, y1: 0, x2: 15, y2: 10 }, contents: "door" },
      { rotation: 90 },
      { box: { x1: 5 }, rotation: 90, contents: "" },
    ],
    [
      "another value of the same collection",
      squareAt("a", 0, 0, { data: { layer: "old", [columnValuesKey]: { cost: 1 } } }),
      { data: { layer: "new", [columnValuesKey]: { cost: 2, own: 3 } } },
      { data: { layer: "new", [columnValuesKey]: { cost: 2, own: 3, trade: "Walls" } } },
      { data: { layer: "old", [columnValuesKey]: { cost: 1, trade: "Walls" } } },
    ],
    [
      "the length of a measurement",
      length,
      { end: { x: 144, y: 0 }, opacity: 0.5 },
      { end: { x: 216, y: 0 } },
      { end: { x: 216 }, contents: "3.0 ft", measure: { label: "3.0 ft" }, opacity: 1 },
    ],
  ])("stays: %s", (_, markup, own, others, undone) => {
    const { store, history } = setUp({ windowMs: 0 }, markup);
    store.update("a", own);
    store.update("a", others, theirs);
    const before = store.get("a");
    history.undo();
    expect(store.get("a")).toMatchObject(undone);
    // The undo put what it really changed in place of the step, so the redo must lead back to
    // exactly the state before, others' values included.
    history.redo();
    expect(store.get("a")).toEqual(before);
  });

  test("isn't the label of a run's part, which follows the other parts", () => {
    const { store, history } = setUp({ windowMs: 0 }, length);
    // An import without the source of a person's load isn't recorded as a step, so the labels come
    // in as somebody else's changes.
    const share = (label: string) =>
      store.update("a", (markup) => ({ ...markup, contents: label, measure: { ...markup.measure!, label } }), {
        ...{ origin: "import", keepDates: true },
      });
    const end = () => store.get("a")?.type === "line" && (store.get("a") as typeof length).end.x;
    share("1.0 ft of 8.0 ft");
    store.update("a", { end: { x: 144, y: 0 } });
    share("2.0 ft of 9.0 ft");
    // The label has changed since the step, yet the end must still go back from 144 to 72.
    history.undo();
    expect(end()).toBe(72);
    share("1.0 ft of 8.0 ft");
    store.update("a", { opacity: 0.5 }, theirs);
    history.redo();
    expect([end(), store.get("a")?.opacity]).toEqual([144, 0.5]);
  });

  test("stays when it came in the middle of a step", () => {
    const { store, history } = setUp({}, squareAt("a"));
    const release = history.hold();
    store.update("a", { contents: "do" });
    // Comes while the step is still pending, and must not become part of it: the undo takes the
    // contents from "door" back to empty and leaves the opacity at 0.5.
    store.update("a", { opacity: 0.5 }, theirs);
    store.update("a", { contents: "door" });
    release();
    history.undo();
    expect(store.get("a")).toMatchObject({ contents: "", opacity: 0.5 });
  });

  test("keeps a new markup only where somebody has a part in it", () => {
    const { store, history } = setUp({ windowMs: 0 });
    store.add(["answered", "edited", "relabelled"].map((id) => squareAt(id)));
    store.add(squareAt("answer", 0, 0, { inReplyTo: "answered", replyType: "reply" }), theirs);
    // This edit brings a date of its own, while the one of "relabelled" below changes nothing but
    // the contents.
    store.update("edited", { opacity: 0.5, modifiedAt: 9000 }, theirs);
    store.update("relabelled", { contents: "Legend" }, theirs);
    history.undo();
    expect(store.all().map(({ id }) => id)).toEqual(["answered", "edited", "answer"]);
    history.redo();
    // The undo recorded the markup as it was when removed, so the redo brings it back with the
    // others' text.
    expect(store.get("relabelled")?.contents).toBe("Legend");
  });
});
