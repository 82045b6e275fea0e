/*
 * Drives the editing operations on small in-memory stores and checks both what they return and
 * what the store holds afterwards. A store is filled with a few markups, an operation runs, and
 * its result is compared with ids, boxes and data worked out by hand. Places and ids can be
 * foretold because offsets, and where needed id generators and clocks, are handed in. Pure
 * helpers, such as the one that finds where a vertex would go, are checked without a store.
 */
import { BULGE_KEY, MARKUP_DATA_KEYS, RISE_KEY } from "@quorvel/annotations/model/dataKeys";
import { DEFAULT_FLAGS } from "@quorvel/annotations/model/markupRecord";
import { countNumbers } from "@quorvel/annotations/model/quantities/countSummary";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { Point } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import { countMarker, markupOf, squareAt, storeOf } from "../testMarkups";
import {
  deleteMarkups,
  duplicateMarkups,
  insertVertex,
  pasteCopied,
  pasteMarkups,
  rotateMarkups,
  vertexInsertPoint,
} from "./markupOperations";

const locked = { flags: { ...DEFAULT_FLAGS, locked: true } };
/**
 * A group member goes, turns and is copied with its head, while a reply is left out of copies;
 * both hang on inReplyTo, so replyType alone tells them apart.
 */
const memberOf = (inReplyTo: string) => ({ inReplyTo, replyType: "group" }) as const;
const replyTo = (inReplyTo: string) => ({ inReplyTo, replyType: "reply" }) as const;
/**
 * The user unit of 2 matters only to measured markups; placing works with the crop box of 200 by
 * 100.
 */
const geometry = makePageGeometry(1, { x1: 0, y1: 0, x2: 200, y2: 100 }, { userUnit: 2 });
const at = (x: number, y: number): Point => ({ x, y });

test("deleting takes replies and groups along, and spares what is closed, with the rest of its group", () => {
  const store = storeOf(
    squareAt("H"),
    squareAt("fast", 0, 0, { ...memberOf("H"), ...locked }),
    squareAt("free", 0, 0, memberOf("H")),
    squareAt("answer", 0, 0, replyTo("free")),
    squareAt("theirs", 0, 0, { author: "bob" }),
    squareAt("outer"),
    squareAt("inner", 0, 0, memberOf("outer")),
    squareAt("innermost", 0, 0, { ...memberOf("inner"), ...locked }),
    squareAt("mine"),
    squareAt("bobs", 0, 0, { ...memberOf("mine"), author: "bob", modifiedAt: 7 }),
    squareAt("bobs too", 0, 0, { ...memberOf("mine"), author: "bob" }),
    squareAt("remark", 0, 0, replyTo("mine")),
  );
  const changes: StoreChange[] = [];
  store.events.on("change", (change) => changes.push(change));
  // A locked markup, someone else's and an unknown id all drop out at the start, so the call
  // returns before it opens a store change and no event is sent.
  expect(deleteMarkups(store, ["fast", "theirs", "gone"])).toEqual([]);
  expect(changes).toEqual([]);
  // The walk adds "free" and "inner" to the two given ids. "answer" is never added by it: it goes
  // when the store removes the markup it replies to. "fast" and "innermost" are locked, so each
  // loses its parent and stands alone.
  expect(deleteMarkups(store, ["H", "outer"])).toEqual(["H", "outer", "free", "inner", "answer"]);
  // "bobs" may not go, so it becomes the head in place of "mine", and "bobs too" and "remark" are
  // hung on it. These records are put before the removal, or they would still hang on the markup
  // that goes.
  expect(deleteMarkups(store, ["mine", "bobs"])).toEqual(["mine"]);
  expect(store.all().map(({ id, inReplyTo }) => [id, inReplyTo])).toEqual([
    ["fast", null],
    ["theirs", null],
    ["innermost", null],
    ["bobs", null],
    ["bobs too", "bobs"],
    ["remark", "bobs"],
  ]);
  // Becoming the head rewrites the record of "bobs", but the change keeps dates, so it doesn't
  // look edited by its author.
  expect(store.get("bobs")?.modifiedAt).toBe(7);
  expect(deleteMarkups(store, ["theirs"], { admin: true })).toEqual(["theirs"]);
  expect(changes.map(({ source }) => source)).toEqual(["delete", "delete", "delete"]);
});

test("copies keep their group when its head is copied too", () => {
  const store = storeOf(
    squareAt("H", 0, 0, { author: "bob" }),
    squareAt("A", 0, 0, memberOf("H")),
    squareAt("answer", 0, 0, replyTo("H")),
  );
  let count = 0;
  const options = { idGenerator: () => `copy ${++count}`, clock: () => 5 };
  // The repeated "H" is copied once and the reply not at all, so ids are drawn for two markups
  // only. The given clock wins over the date of the change.
  const group = duplicateMarkups(store, ["H", "A", "answer", "H"], () => at(12, -12), options);
  expect(group).toMatchObject([
    { id: "copy 1", author: "ann", createdAt: 5, box: { x1: 12, y1: -12 }, inReplyTo: null },
    { id: "copy 2", inReplyTo: "copy 1", replyType: "group" },
  ]);
  // Without its head in the selection the copy of "A" must not join the old group, so its parent
  // is cleared.
  expect(duplicateMarkups(store, ["A"], () => at(0, 0), options)).toMatchObject([{ inReplyTo: null, replyType: null }]);
  expect(store.size).toBe(6);
});

test("a second copy of the same markup doesn't hide the first one", () => {
  const store = storeOf(squareAt("a", 0, 0));
  // Each call tries one offset, then two, and so on, until the first copy lies on no markup of its
  // type: 12, then 24, then 36.
  const copies = [1, 2, 3].flatMap(() => duplicateMarkups(store, ["a"], () => at(12, -12)));
  expect(copies).toMatchObject([{ box: { x1: 12, y1: -12 } }, { box: { x1: 24 } }, { box: { x1: 36, y1: -36 } }]);
});

test("a copy is nobody's decision, no part of a run, and free to be changed", () => {
  const { status, history, run, comment } = MARKUP_DATA_KEYS;
  const decided = [{ status: "accepted", author: "bob", date: "2026-05-03T10:00:00.000Z" }];
  const data = { [status]: "accepted", [history]: decided, [run]: "run-1:2", [comment]: "as built" };
  const store = storeOf(squareAt("a", 0, 0, { data, flags: { ...DEFAULT_FLAGS, readOnly: true } }));
  // With no offset all places tried are taken, and the copy falls back to a single step, which
  // here is the original's own place.
  const [copy] = duplicateMarkups(store, ["a"], () => at(0, 0), { idGenerator: () => "copy" });
  expect(copy.data).toEqual({ [status]: "open", [run]: "copy:1", [comment]: "as built" });
  expect(copy.flags).toEqual(DEFAULT_FLAGS);
});

test("copied count markers keep the order of their numbers", () => {
  const marker = (id: string, createdAt: number) => countMarker(id, { createdAt });
  const ids = ["z", "x", "y"];
  // The ids are popped from the end, so "a", "b" and "c" first draw "y", "x" and "z".
  const options = { idGenerator: () => ids.pop()! };
  const copies = duplicateMarkups(
    storeOf(marker("a", 3), marker("b", 1), marker("c", 2)),
    ["a", "b", "c"],
    () => at(0, 0),
    options,
  );
  const numbers = countNumbers(copies);
  // Copies share one creation date, so their ids decide the numbers. Left as drawn, they would
  // count 2, 1, 3. Sorted ids are dealt out in the old order b, c, a instead, which gives "a" the
  // last one, "z", and so 3 again.
  expect(copies.map(({ id }) => numbers.get(id))).toEqual([3, 1, 2]);
});

describe("pasting", () => {
  test.each([
    ["on a point", 10, at(50, 50), at(45, 45)],
    ["near the corner", 10, at(199, 1), at(190, 0)],
    ["wider than the page", 300, at(100, 50), at(-50, 45)],
  ])("copies %s", (_, width, point, corner) => {
    const store = storeOf();
    const markup = squareAt("a", 0, 0, { strokeWidth: 0 });
    // Both rectangles are widened, since placing measures rect while the expectation reads box.
    const wide = { ...markup, box: { ...markup.box, x2: width }, rect: { ...markup.rect, x2: width } };
    // Near the corner the wanted shift of 194 is held back to 190, as 190 + 10 reaches the page's
    // edge at 200. A markup 300 wide can't fit, so its shift of 100 - 150 = -50 stays.
    const [copy] = pasteMarkups(store, [wide], 1, point, { geometry });
    expect(copy).toMatchObject({ page: 1, author: "ann", box: { x1: corner.x, y1: corner.y } });
  });

  test.each([
    ["on its old place of another page", 20, 0, null, at(20, 20)],
    ["a little beside the old place", 20, 1, null, at(30, 10)],
    ["round a point", 20, 1, at(100, 50), at(95, 45)],
    ["inside the page", 190, 1, null, at(188, 10)],
  ])("what was copied %s", (_, x, from, point, corner) => {
    const copied = [squareAt("a", x, 20, { strokeWidth: 0, page: from })];
    const store = storeOf(...copied);
    // The old place is tried first and is free only if the copied markup is on another page.
    // Otherwise the offset of 10 and -10 applies, within a margin of 2: from 190 the copy may
    // reach 198 at most, so it starts at 188.
    const [copy] = pasteCopied(store, copied, { page: 1, sheet: readerSpace({ ...geometry, userUnit: 1 }), at: point });
    expect(copy).toMatchObject({ page: 1, author: "ann", box: { x1: corner.x, y1: corner.y } });
  });

  test("no copy lies on the one before it, though their layer is locked meanwhile", () => {
    const store = storeOf();
    store.onPage = () => []; // as its owner leaves them out
    const copied = [squareAt("a", 20, 50, { strokeWidth: 0 })];
    const paste = () => pasteCopied(store, copied, { page: 1, sheet: readerSpace({ ...geometry, userUnit: 1 }) });
    // The search for a free place reads all markups of the store, not those of onPage. The first
    // paste takes the old place, the next ones 10 and 20 beside it.
    expect([paste(), paste(), paste()].map(([copy]) => copy.rect.x1)).toEqual([20, 30, 40]);
  });

  test("text markups give nothing", () => {
    const store = storeOf();
    const copied = [markupOf("highlight", "h", { quads: [quadFromRect(geometry.cropBox)] })];
    expect(pasteCopied(store, copied, { page: 1, sheet: readerSpace(geometry) })).toEqual([]);
    expect(store.size).toBe(0);
  });

  test.each([0, 1])("a measured markup from page %i measures in the user unit of its new page", (page) => {
    const settings = { scale: makeScale(1, "pt", 1, "m"), precision: { display: "decimal", places: 0 } } as const;
    const markup = markupOf("line", "a", {
      page,
      ...{ start: at(0, 0), end: at(10, 0), startEnding: "None", endEnding: "None", leader: null, caption: null },
      measure: { kind: "distance", settings, label: "" },
    });
    expect(markup.measure?.label).toBe("10 m");
    // The user unit is taken over even when the page number stays the same, because page 1 may be
    // one of another drawing. Ten points at 1 m each then read 20 m.
    const [copy] = pasteMarkups(storeOf(), [markup], 1, at(50, 50), { geometry });
    expect(copy.measure).toMatchObject({ label: "20 m", settings: { userUnit: 2 } });
  });
});

test("each page's markups turn about their own middle, closed groups and what marks text not at all", () => {
  const store = storeOf(
    markupOf("highlight", "text", { quads: [[at(50, 0), at(90, 0), at(90, 10), at(50, 10)]] }),
    squareAt("a", 0, 0),
    squareAt("b", 20, 0),
    squareAt("c", 0, 0, { page: 1 }),
    squareAt("H"),
    squareAt("fast", 0, 0, { ...memberOf("H"), ...locked }),
  );
  // "text" is left out before the middle is worked out, so it doesn't pull the centre. One locked
  // member holds back its whole group, "H" included.
  expect(rotateMarkups(store, ["text", "a", "b", "c", "H"], 90)).toEqual(["a", "b", "c"]);
  // "a" and "b" span 0 to 30, so they turn about (15, 5), and the middle of "a" goes from (5, 5)
  // to (15, -5). "c" is alone on its page and turns in place.
  expect(store.get("a")).toMatchObject({ rotation: 90, box: { x1: 10, y1: -10 } });
  expect(store.get("c")).toMatchObject({ rotation: 90, box: { x1: 0, y1: 0 } });
});

describe("inserting a vertex", () => {
  const points = [at(0, 0), at(100, 0), at(100, 100), at(0, 100)];
  const ends = { startEnding: "None", endEnding: "None" } as const;
  const polyline = markupOf("polyline", "p", { points, ...ends });
  // Entry i belongs to the segment that starts at point i, so the second edge is the arc here;
  // missing bulges count as 0.
  const bent = { ...polyline, data: { [BULGE_KEY]: [0, 0.5], [RISE_KEY]: [4, 1, 1] } };

  // The tolerance is 8, so 3 beside an edge hits, 9 misses, and 5 along from a corner counts as on
  // the vertex. The full path has its vertices 99 apart, so its null comes from the limit of 5000
  // points.
  test.each([
    ["beside an edge", polyline, at(50, 3), { edge: 0, point: at(50, 0) }],
    ["too far away", polyline, at(50, 9), null],
    ["on a vertex", polyline, at(95, 0), null],
    ["on an arc", bent, at(98, 50), null],
    ["on the side that only a polygon has", polyline, at(0, 50), null],
    [
      "on that side",
      markupOf("polygon", "p", { points, shape: "free", cloudArcs: "equal" }),
      at(0, 50),
      { edge: 3, point: at(0, 50) },
    ],
    [
      "into a full path",
      { ...polyline, points: Array.from({ length: 5000 }, (_, i) => at(i * 99, 0)) },
      at(50, 0),
      null,
    ],
    ["into a locked path", { ...polyline, ...locked }, at(50, 0), null],
  ])("%s", (_, markup, point, expected) => {
    expect(vertexInsertPoint(markup, point, 8)).toEqual(expected);
  });

  test("keeps bulges and rises with their segments", () => {
    const store = storeOf(bent);
    expect(insertVertex(store, bent, at(25, 0), 8)).toMatchObject({ source: "vertex-insert" });
    // The cut at 25 of 100 shares the rise of 4 as 1 and 3, keeping the sum. A bulge of 0 is
    // slipped in after the first, so the arc moves on with its edge from index 1 to 2.
    expect(store.get("p")).toMatchObject({
      points: [at(0, 0), at(25, 0), at(100, 0), {}, {}],
      data: { [BULGE_KEY]: [0, 0, 0.5], [RISE_KEY]: [1, 3, 1, 1] },
    });
  });

  test("frees a rectangle, and leaves other people's paths alone", () => {
    const rectangle = markupOf("polygon", "p", { points, shape: "rectangle", cloudArcs: "equal" });
    const store = storeOf(rectangle);
    insertVertex(store, rectangle, at(50, 0), 8);
    // With a fifth point the path can't remain a rectangle.
    expect(store.get("p")).toMatchObject({ shape: "free" });
    store.currentUser = "bob";
    // The point is 25 from the nearest vertices and on an edge, so only the change of user turns
    // it down. The record is read anew from the store by id, so the older object will do.
    expect(insertVertex(store, rectangle, at(75, 0), 8)).toBeNull();
  });
});
