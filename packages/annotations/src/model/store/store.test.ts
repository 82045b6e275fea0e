/*
 * Checks the annotation store through its contents and the change events it emits, then the link
 * between the store and a registry of scales. Before each test a fresh store gets a listener that
 * collects its events, so a test can tell a change that was made from one that was refused or had
 * no effect. The store's clock is fixed at a value other than the one that test markups are
 * created with, which shows who set a date.
 */
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { ScaleRegistry } from "@quorvel/measure/scales/scaleRegistry";
import { beforeEach, describe, expect, test } from "vitest";
import type { Annotation } from "../markupRecord";
import { createAnnotation, makeReply } from "../operations/createAndUpdate";
import { AnnotationStore } from "./annotationStore";
import { syncMarkupScales } from "./markupScales";
import type { StoreChange } from "./storeChange";

let store: AnnotationStore;
let changes: StoreChange[];
let now: number;

beforeEach(() => {
  now = 100;
  store = new AnnotationStore({ clock: () => now });
  changes = [];
  store.events.on("change", (change) => changes.push(change));
});

function square(id: string, page = 0): Annotation {
  const box = { x1: 0, y1: 0, x2: 10, y2: 10 };
  return createAnnotation("square", { id, page, box, rotation: 0 }, { clock: () => 1 });
}

const ids = (markups: readonly { readonly id: string }[]) => markups.map(({ id }) => id);

describe("transactions", () => {
  test("gather everything into one event", () => {
    store.transaction(() => {
      store.add(square("a"));
      store.add(square("b"));
      store.remove("a");
    });
    expect(changes).toHaveLength(1);
    // The markup added and removed within the transaction shows up in neither list: only the net
    // effect is told.
    expect(changes[0]).toMatchObject({ origin: "user", sequence: 1, modified: [], removed: [] });
    expect(ids(changes[0].added)).toEqual(["b"]);
  });

  test("leave no trace when they fail", () => {
    store.add(square("a"));
    expect(() => store.add([square("b"), square("a")])).toThrow(
      'An annotation with id "a" is already in the store; use update or put',
    );
    expect(ids(store.all())).toEqual(["a"]);
    store.update("a", { subject: "x" });
    // The failed call used up no sequence number: the update after it gets 2, not 3.
    expect(changes.map(({ sequence }) => sequence)).toEqual([1, 2]);
  });

  test("stay sound when their function catches a failure", () => {
    store.add(square("a"));
    store.transaction(() => expect(() => store.add([square("b"), square("a")])).toThrow());
    // The caught failure doesn't undo the transaction: "b", which came before the duplicate,
    // stays.
    expect(ids(store.all())).toEqual(["a", "b"]);
    expect(store.size).toBe(2);
  });

  test("let listeners change the store in turn", () => {
    // Heard once only, or the listener's own addition would call it again.
    store.events.once("change", () => store.add(square("b")));
    store.add(square("a"));
    expect(ids(store.all())).toEqual(["a", "b"]);
  });
});

test("stamps what the user changes, not what comes from elsewhere", () => {
  store.add(square("a"), { origin: "import" });
  // 1 is the date from `square`; a stamp by the store would give 100.
  expect(store.get("a")?.modifiedAt).toBe(1);
  store.update("a", { subject: "x" }, { keepDates: true });
  expect(store.get("a")?.modifiedAt).toBe(1);
  store.update("a", { subject: "y" });
  expect(store.get("a")?.modifiedAt).toBe(100);
});

test("refuses updates that change what a markup is", () => {
  store.add([square("a"), square("b")]);
  expect(() => store.update("c", {})).toThrow('No annotation with id "c"');
  expect(() => store.update("a", (markup) => ({ ...markup, id: "z" }))).toThrow('("a" to "z")');
  store.update("a", {});
  store.put([store.get("b")!]);
  // The one event is that of the first `add`: the two refused updates, the empty one and the `put`
  // of the same record emit nothing.
  expect(changes).toHaveLength(1);
});

test("removes replies with their markup, parents first", () => {
  const parent = square("a");
  const reply = makeReply(parent, {}, { idGenerator: () => "b" });
  // Added with the deepest reply first, so the expected order can't come from the order of
  // insertion.
  store.add([makeReply(reply, {}, { idGenerator: () => "c" }), reply, parent]);
  expect(ids(store.remove(["a", "unknown"]))).toEqual(["a", "b", "c"]);
  expect(store.size).toBe(0);
});

test("reorders within the page, or past everything", () => {
  store.add([square("a"), square("b"), square("other", 1), square("c")]);
  changes.length = 0;
  store.reorder("c", "forward");
  store.reorder("other", "backward");
  // "c" is already last on its page and "other" is alone on its own, so neither has a neighbour to
  // pass.
  expect(changes).toHaveLength(0);
  store.reorder("b", "forward");
  expect(ids(store.onPage(0))).toEqual(["a", "c", "b"]);
  store.reorder("a", "front");
  // From a, other, c, b the move to the front takes "a" past the markup of the other page too, not
  // just past "b".
  expect(ids(store.all())).toEqual(["other", "c", "b", "a"]);
  const [{ before, after }] = changes[1].modified;
  // A new order is told as a modification whose record is the same object before and after.
  expect(before).toBe(after);
});

test("keeps the registry of scales in step", () => {
  const registry = new ScaleRegistry();
  const settings = { scale: makeScale(1, "in", 1, "ft") } as MeasureSettings;
  const measured = { ...square("a"), measure: { kind: "area", settings, label: "" } } as Annotation;
  store.add(measured);
  const stop = syncMarkupScales(store, registry);
  expect(registry.groups()[0].users).toEqual(["a"]);
  store.update("a", { measure: null });
  expect(registry.groups()).toEqual([]);
  // Ends the first link, so the last expectation rests on the second alone.
  stop();

  // Listeners that come later hear of the inner change first.
  store.events.on("change", ({ added }) => {
    // This runs inside the event of the addition, so the link made below hears that the measure is
    // gone before it hears of "b" with its measure. It has to read the store's present state, or
    // the late event would bring the scale back.
    for (const { id } of added) store.update(id, { measure: null });
  });
  syncMarkupScales(store, registry);
  store.add({ ...measured, id: "b" });
  expect(registry.groups()).toEqual([]);
});
