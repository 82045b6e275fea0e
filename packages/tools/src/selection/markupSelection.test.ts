/*
 * Checks who may edit a markup, how edits reach the store as one change, how groups form and
 * dissolve, and how a selection keeps up with all that. Each test builds a small store and acts on
 * it through the exported functions or a selection. It then reads back the records, or the events
 * gathered by a listener that was attached beforehand. Order matters in many expectations: group
 * members come head first, and selected ids come in the order in which they were chosen.
 */
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, DEFAULT_FLAGS } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { describe, expect, test } from "vitest";
import { countMarker, squareAt, storeOf } from "../testMarkups";
import {
  canEditMarkup,
  groupMarkups,
  groupMembers,
  MarkupSelection,
  runStoreChange,
  type SelectionChange,
  ungroupMarkups,
} from "./markupSelection";

const locked = { flags: { ...DEFAULT_FLAGS, locked: true } };
const hidden = { flags: { ...DEFAULT_FLAGS, hidden: true } };
/**
 * `as const` keeps "group" a literal type; as a plain string it would not fit the reply type of a
 * markup.
 */
const memberOf = (inReplyTo: string) => ({ inReplyTo, replyType: "group" }) as const;

const grouped = () =>
  storeOf(squareAt("H"), squareAt("A", 0, 0, memberOf("H")), squareAt("B", 0, 0, memberOf("H")), squareAt("free"));

function listen(store: AnnotationStore): StoreChange[] {
  const changes: StoreChange[] = [];
  store.events.on("change", (change) => changes.push(change));
  return changes;
}

const ids = (markups: readonly Annotation[]) => markups.map(({ id }) => id);

// Each row gives the markup's fields, whether the user "ann" is an admin, and the expected answer.
// Being an admin lifts only the author rule, so the locked markup stays closed even then.
test.each([
  ["one's own", { author: "ann" }, false, true],
  ["one without an author", { author: "" }, false, true],
  ["another's", { author: "bob" }, false, false],
  ["another's, as an admin", { author: "bob" }, true, true],
  ["a locked one, as an admin", locked, true, false],
  ["a read-only one", { flags: { ...DEFAULT_FLAGS, readOnly: true } }, false, false],
])("editing %s", (_, fields, admin, allowed) => {
  expect(canEditMarkup(squareAt("a", 0, 0, fields), { user: "ann", admin })).toBe(allowed);
});

describe("writing to the store", () => {
  test("gives the change that the store announced, whatever its listeners did about it", () => {
    const store = storeOf();
    // This listener was attached before the one inside `runStoreChange`, so its nested "echo"
    // change is announced first. Taking the first event to arrive would return "echo"; sorting by
    // sequence finds "create". The count of 1 at the end is this listener alone, as the inner one
    // has been detached.
    store.events.on("change", ({ source }) => {
      if (source === "create") store.add(squareAt("echo"), { source: "echo" });
    });
    const change = runStoreChange(store, { source: "create" }, () => ({ added: store.add(squareAt("a")) }));
    expect(change).toMatchObject({ source: "create", added: [{ id: "a" }] });
    expect(store.events.listenerCount()).toBe(1);
  });

  test("within a transaction the work's own word counts", () => {
    const store = storeOf();
    const changes = listen(store);
    store.transaction(
      () => {
        const work = () => ({ added: store.add(squareAt("a")) });
        // The outer transaction holds its event back until it ends, so no event is there to
        // return. The result is then made from what the work reports, with -1 as its sequence, and
        // an empty report gives null.
        expect(runStoreChange(store, { source: "move" }, work)).toMatchObject({ source: "move", sequence: -1 });
        expect(runStoreChange(store, { source: "move" }, () => ({}))).toBeNull();
      },
      { source: "outer" },
    );
    expect(changes).toMatchObject([{ source: "outer" }]);
  });

  test("work that fails leaves the store and its listeners as they were", () => {
    const store = storeOf(squareAt("a"));
    const work = () => {
      store.remove("a");
      throw new Error("stop");
    };
    expect(() => runStoreChange(store, { source: "delete" }, work)).toThrow("stop");
    expect([store.size, store.events.listenerCount()]).toEqual([1, 0]);
  });
});

describe("groups", () => {
  // "A" leads to its head "H". "H2" brings "C" along and "free" joins by itself, while "B" is
  // already a member and "gone" isn't in the store. That leaves three modified records, which the
  // three empty objects count, since the array lengths must match.
  test("joining by a member joins its head's group, and a group that joins brings its members", () => {
    const store = storeOf(...grouped().all(), squareAt("H2"), squareAt("C", 0, 0, memberOf("H2")));
    const changes = listen(store);
    groupMarkups(store, "A", ["H2", "free", "B", "gone"]);
    expect(ids(groupMembers(store, "C"))).toEqual(["H", "A", "B", "free", "H2", "C"]);
    expect(changes).toMatchObject([{ source: "group", modified: [{}, {}, {}] }]);
  });

  test("what may not be changed stays out, and in the group that it is in", () => {
    const store = storeOf(
      squareAt("H"),
      squareAt("theirs", 0, 0, { author: "bob" }),
      squareAt("fast", 0, 0, { ...locked, ...memberOf("H") }),
      squareAt("mine", 0, 0, memberOf("H")),
    );
    const changes = listen(store);
    groupMarkups(store, "H", ["theirs"]);
    expect(changes).toEqual([]);
    // Naming one member frees the whole group as far as rights allow: "mine" leaves, but "fast" is
    // locked and stays with "H".
    ungroupMarkups(store, ["mine"]);
    expect(ids(groupMembers(store, "H"))).toEqual(["H", "fast"]);
    expect(store.get("mine")).toMatchObject({ inReplyTo: null, replyType: null });
  });
});

// "second" has no comment of its own, so it takes the head's comment and price when it leaves.
// "lamp" gets neither, because its head "room" is a square and values pass on only between two
// count markers.
test("markers that leave their count keep its price and its comment; the parts of another group keep what is their own", () => {
  const priced = { contents: "IP44", data: { [MARKUP_DATA_KEYS.columns]: { price: 10 } } };
  const store = storeOf(
    countMarker("first", priced),
    countMarker("second", memberOf("first")),
    squareAt("room", 0, 0, priced),
    countMarker("lamp", memberOf("room")),
  );
  ungroupMarkups(store, ["first", "room"]);
  expect(store.get("second")).toMatchObject({ inReplyTo: null, ...priced });
  expect(store.get("lamp")).toMatchObject({ contents: "", data: {} });
});

describe("the selection", () => {
  function selectionOf(store: AnnotationStore) {
    const selection = new MarkupSelection(store);
    const events: SelectionChange[] = [];
    selection.events.on("selection-changed", (event) => events.push(event));
    return { selection, events };
  }

  test("takes whole groups, the chosen markup first, and lets go of them whole", () => {
    const { selection, events } = selectionOf(grouped());
    // Replacing an empty selection with an empty one changes nothing, so it emits no event and the
    // expected list starts with the group of "A".
    selection.set([]);
    selection.set(["A"]);
    selection.add(["free"]);
    expect(selection.ids).toEqual(["A", "H", "B", "free"]);
    // "B" was never chosen by itself, yet toggling it takes out its whole group, since it came in
    // with that group.
    selection.toggle("B");
    expect(selection.ids).toEqual(["free"]);
    selection.clear();
    expect(events.map(({ added, removed }) => [added, removed])).toEqual([
      [["A", "H", "B"], []],
      [["free"], []],
      [[], ["A", "H", "B"]],
      [[], ["free"]],
    ]);
  });

  test("leaves out what can't be seen or reached", () => {
    const store = storeOf(
      squareAt("H"),
      squareAt("hidden", 0, 0, { ...hidden, ...memberOf("H") }),
      squareAt("layer", 0, 0, memberOf("H")),
      squareAt("comment", 0, 0, { inReplyTo: "H", replyType: "reply" }),
    );
    // The drawing's owner filters its page lists by layer.
    const all = store.onPage.bind(store);
    // `all` has to be bound before the method is replaced, or the new one would call itself. Only
    // the page list loses "layer"; `store.get` still finds it, so the selection must check the
    // list to leave it out.
    store.onPage = (page) => all(page).filter(({ id }) => id !== "layer");
    const { selection } = selectionOf(store);
    selection.set(["H", "comment", "hidden", "layer", "unknown"]);
    expect(selection.ids).toEqual(["H"]);
  });

  // Locking "a" keeps it selected, as locked markups can still be chosen, while hiding "b" and
  // removing "c" each emit one event. `slice(1)` skips the event of `set`. After `dispose` the
  // store is no longer followed, so the id of "a" remains even though its markup is gone.
  test("follows the store", () => {
    const store = storeOf(squareAt("a"), squareAt("b"), squareAt("c"));
    const { selection, events } = selectionOf(store);
    selection.set(["a", "b", "c"]);
    store.update("a", locked);
    store.update("b", hidden);
    store.remove("c");
    expect(events.slice(1).map(({ removed }) => removed)).toEqual([["b"], ["c"]]);
    expect(selection.annotations).toEqual([store.get("a")]);
    selection.dispose();
    store.remove("a");
    expect(selection.ids).toEqual(["a"]);
  });
});
