/*
 * Plays whole drags through beginMove, nudgeMarkups and dragHandle against a store filled for each
 * case, and compares the stored markups with coordinates worked out by hand. A gesture gets its
 * start point on creation, update feeds it pointer positions, preview shows the result so far, and
 * the store holds the old markup until commit. Commit answers with the change, or with null when
 * there was nothing to store. The handle cases go through dragged and handleOf, which find a
 * handle by kind and index and run one complete drag. Page list, options and modifiers are shared
 * constants, so cases vary them by spreading into new objects.
 */
import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import { BULGE_KEY, TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, DEFAULT_FLAGS, type MarkupOf } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { PageGeometry, Point, Quad } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { pointDistance } from "@quorvel/core/geometry/point";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectCorners, rectHeight } from "@quorvel/core/geometry/rect";
import { makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import { markupOf, squareAt, storeOf } from "../../testMarkups";
import { editHandles } from "../edit-handles/editHandles";
import type { EditHandle, HandleKind } from "../edit-handles/handleKinds";
import type { GestureOptions } from "./gestureOptions";
import { dragHandle } from "./handleGesture";
import { beginMove, nudgeMarkups } from "./moveGesture";
import { resizeBoxFromHandle } from "./resizeBox";

/**
 * Small and oblong, so that a result clamped to 200 across can't be mistaken for one clamped to
 * 100 up.
 */
const sheet = { x1: 0, y1: 0, x2: 200, y2: 100 };
/**
 * Pages 0 and 2 are alike, which leaves clamping as the only effect of a move between them. Page 1
 * is turned, and one of its units is two points, so a length carried there from page 0 must halve
 * and a direction must turn.
 */
const PAGES: readonly PageGeometry[] = [
  makePageGeometry(0, sheet),
  makePageGeometry(1, sheet, { rotation: 90, userUnit: 2 }),
  makePageGeometry(2, sheet),
];
/**
 * An index past the list gives null, which is how the cases ask for a page that isn't there. With
 * a padding of 2, a moved markup can reach 198 across on page 0, its stroke included.
 */
const options: GestureOptions = { pages: (index) => PAGES[index] ?? null, threshold: 3, pagePadding: 2 };
const none = { shift: false };
const shift = { shift: true };
const at = (x: number, y: number): Point => ({ x, y });
const ends = { startEnding: "None", endEnding: "None" } as const;
/**
 * One point counts as one metre and labels have no decimals, so a label can be read straight off
 * the coordinates.
 */
const settings = { scale: makeScale(1, "pt", 1, "m"), precision: { display: "decimal", places: 0 } } as const;
/**
 * Its frame is 40 by 40 with the lower left corner at (20, 20), which keeps scale factors easy to
 * follow.
 */
const zigzag = [at(20, 20), at(60, 20), at(60, 60)];

/**
 * The list goes on filling after it is returned. Only changes made after the call are in it, so
 * the moment of the call decides what a case sees.
 */
function changesOf(store: AnnotationStore): StoreChange[] {
  const changes: StoreChange[] = [];
  store.events.on("change", (change) => changes.push(change));
  return changes;
}

describe("moving", () => {
  // Each row gives the pointer's travel, the modifiers and the lower left corner expected for a
  // square of side 10 that began at (50, 40). Shift keeps the larger part of the travel: (10, 4)
  // becomes (10, 0). In the last row the outline adds half a unit to the square, so its corner
  // stops at 200 - 2 - 0.5 - 10 = 187.5.
  test.each([
    ["freely", at(10, 4), none, at(60, 44)],
    ["level with Shift", at(10, 4), shift, at(60, 40)],
    ["upright with Shift", at(4, 10), shift, at(50, 50)],
    ["up to the edge of the page", at(500, 0), none, at(187.5, 40)],
  ])("%s", (_, by, modifiers, corner) => {
    const store = storeOf(squareAt("a", 50, 40));
    // The id given twice and the id that isn't in the store must both drop out, or the preview
    // would hold more than one markup.
    const gesture = beginMove(store, ["a", "a", "gone"], at(55, 45), options);
    gesture.update(at(55 + by.x, 45 + by.y), modifiers);
    expect(gesture.preview).toMatchObject([{ box: { x1: corner.x, y1: corner.y } }]);
    // The store still has the old place while the preview shows the new one; only the commit below
    // writes it.
    expect(store.get("a")).toMatchObject({ box: { x1: 50, y1: 40 } });
    expect(gesture.commit()).toMatchObject({ source: "move", modified: [{ before: { id: "a" } }] });
    expect(store.get("a")).toMatchObject({ box: { x1: corner.x, y1: corner.y }, modifiedAt: 1000 });
  });

  test("a click, a cancelled drag and one that ends where it began store nothing", () => {
    const store = storeOf(squareAt("a", 50, 40));
    const changes = changesOf(store);
    const click = beginMove(store, ["a"], at(0, 0), options);
    // The pointer has gone about 2.8 units, just short of the threshold of 3, so this is still a
    // click.
    click.update(at(2, 2), none);
    expect(click.started).toBe(false);
    expect(click.commit()).toBeNull();
    const cancelled = beginMove(store, ["a"], at(0, 0), options);
    cancelled.update(at(9, 9), none);
    expect(cancelled.started).toBe(true);
    cancelled.cancel();
    // Cancelling takes the preview back to the stored markup, and a commit that follows must not
    // bring the move back.
    expect(cancelled.preview).toEqual([store.get("a")]);
    expect(cancelled.commit()).toBeNull();
    const back = beginMove(store, ["a"], at(0, 0), options);
    // This drag did begin, as its first step passed the threshold, but the travel adds up to
    // nothing. That must not leave an empty change behind for listeners.
    back.update(at(9, 9), none);
    back.update(at(0, 0), none);
    expect(back.commit()).toBeNull();
    expect(changes).toEqual([]);
  });

  // The locked square stays put even for an admin, while somebody else's square is released by
  // that option. The highlight lies on the text of the page, so it can't be moved by anybody here.
  test("leaves closed markups and those of the text where they are", () => {
    const store = storeOf(
      squareAt("a"),
      squareAt("locked", 0, 0, { flags: { ...DEFAULT_FLAGS, locked: true } }),
      squareAt("theirs", 0, 0, { author: "bob" }),
      markupOf("highlight", "text", { quads: [quadFromRect(sheet)] }),
    );
    const ids = store.all().map(({ id }) => id);
    expect(beginMove(store, ids, at(0, 0), options).ids).toEqual(["a"]);
    expect(beginMove(store, ids, at(0, 0), { ...options, admin: true }).ids).toEqual(["a", "theirs"]);
  });

  // The commit applies the travel to the markups as they are in the store by then, not to copies
  // from the start. Writing the copies back would undo the new stroke width, move a markup that
  // has been locked and bring back one that was removed.
  test("keeps what others did to the markups meanwhile", () => {
    const store = storeOf(squareAt("a", 50, 40), squareAt("b", 50, 40), squareAt("c", 50, 40));
    const gesture = beginMove(store, ["a", "b", "c"], at(0, 0), options);
    gesture.update(at(10, 10), none);
    store.update("a", { strokeWidth: 7 }, { origin: "remote" });
    store.update("b", { flags: { ...DEFAULT_FLAGS, locked: true } }, { origin: "remote" });
    store.remove("c", { origin: "remote" });
    expect(gesture.commit()?.modified).toHaveLength(1);
    // The bounds follow from both edits at once: the box moved to 60, less half of the new stroke
    // width of 7, gives 56.5.
    expect(store.get("a")).toMatchObject({ strokeWidth: 7, box: { x1: 60 }, rect: { x1: 56.5 } });
    expect(store.get("b")).toMatchObject({ box: { x1: 50 } });
  });

  // The chord is 40 long and its handle is pulled 20 away, which makes a half circle of radius 20,
  // about 62.8 points long. At the new scale of 2 metres to the point the label has to read 126 m.
  // A label of 63 m would mean that the old scale was written back, and a missing status that the
  // data was replaced as a whole.
  test("a segment that is bent while others decide on the run, and rescale it, keeps both", () => {
    const measure = { kind: "perimeter", settings, label: "" } as const;
    const run = markupOf("polyline", "a", { points: [at(20, 20), at(60, 20)], ...ends, measure });
    const store = storeOf(run);
    const handle = handleOf(run, "bulge", 0);
    const gesture = dragHandle(store, handle, handle.position, { ...options, threshold: 0 });
    gesture.update(at(handle.position.x, handle.position.y + 20), none);
    const rescaled = { ...measure, settings: { ...settings, scale: makeScale(1, "pt", 2, "m") } };
    store.update("a", { data: { status: "accepted" }, measure: rescaled }, { origin: "remote" });
    gesture.commit();
    expect(store.get("a")).toMatchObject({
      data: { status: "accepted", [BULGE_KEY]: [expect.any(Number)] },
      measure: { label: "126 m", settings: rescaled.settings },
    });
  });

  // The line is 20 points long, so it takes 10 units on the turned page, and its label stays at 20
  // m because the user unit goes into the settings. The note was 10 above the grabbed point; up on
  // the screen is to the left there, so it lands 5 to the left of (100, 20).
  test("onto a page that is turned keeps the look on the screen, and takes the answers along", () => {
    const reply = { inReplyTo: "a", replyType: "reply" } as const;
    const store = storeOf(
      markupOf("line", "a", {
        ...{ start: at(50, 50), end: at(70, 50), ...ends, leader: null, caption: null },
        measure: { kind: "distance", settings, label: "" },
      }),
      markupOf("text", "note", {
        position: at(50, 60),
        icon: "Comment",
        open: false,
        state: null,
        stateModel: null,
        count: null,
      }),
      squareAt("top", 0, 0, { page: 1 }),
      squareAt("answer", 0, 0, reply),
      squareAt("answer to that", 0, 0, { ...reply, inReplyTo: "answer" }),
    );
    const gesture = beginMove(store, ["a", "note"], at(50, 50), options);
    // The third argument takes over from the first: the first point is where the pointer was
    // grabbed, yet the markups still go to the other page.
    gesture.update(at(50, 50), none, { page: 1, point: at(100, 20) });
    const change = gesture.commit();
    // To the right on the screen is up on a page that is turned clockwise by 90 degrees, and whose unit is two points.
    const line = store.get("a") as MarkupOf<"line">;
    expect(line).toMatchObject({ page: 1, start: at(100, 20), end: at(100, 30) });
    expect(line.measure).toMatchObject({ label: "20 m", settings: { userUnit: 2 } });
    expect(store.get("note")).toMatchObject({ page: 1, position: at(95, 20) });
    // What arrives is put after what was on the page already. The answers follow the markup they
    // belong to, also the answer to an answer, though none of their ids was passed in.
    expect(store.onPage(1).map(({ id }) => id)).toEqual(["top", "a", "note", "answer", "answer to that"]);
    expect(change?.modified).toHaveLength(4);
  });

  // The ellipse was 20 wide and 10 high. On the turned page its box becomes 5 wide and 10 high, so
  // the sides are exchanged while the rotation stays 0. Storing a rotation of 90 instead would
  // draw the same outline but tip the label over.
  test("onto a page that is turned keeps the label of an ellipse level", () => {
    const measure = { kind: "ellipse" as const, settings, label: "" };
    const ellipse = markupOf("circle", "a", { box: { x1: 50, y1: 50, x2: 70, y2: 60 }, rotation: 0, measure });
    const store = storeOf(ellipse);
    const gesture = beginMove(store, ["a"], at(50, 50), options);
    gesture.update(at(50, 50), none, { page: 1, point: at(100, 20) });
    expect(gesture.preview).toMatchObject([{ rotation: 0, box: { x1: 95, y1: 20, x2: 100, y2: 30 } }]);
  });

  // The square is held by its corner, so that corner would land at (199, 0). The padding pushes it
  // back to 200 - 2 - 10 = 188 across and up to 2.
  test("onto another page ends inside it", () => {
    const store = storeOf(squareAt("a", 50, 40, { strokeWidth: 0 }));
    const gesture = beginMove(store, ["a"], at(50, 40), options);
    gesture.update(at(50, 40), none, { page: 2, point: at(199, 0) });
    expect(gesture.preview).toMatchObject([{ page: 2, box: { x1: 188, y1: 2 } }]);
    // There is no page 9, so the move falls back to the markup's own page and to the first point,
    // which is 4 higher than at the start.
    gesture.update(at(50, 44), none, { page: 9, point: at(0, 0) });
    expect(gesture.preview).toMatchObject([{ page: 0, box: { x1: 50, y1: 44 } }]);
  });

  // The step is asked for per page, as one direction on the screen is a different one on a turned
  // page. On page 0 the square stops at 200 - 2 - 10 = 188. On page 1 the padding of two points is
  // one unit, so the limit is 100 - 1 - 10 = 89.
  test("by a step goes the way of each page, and stops at its edge", () => {
    const store = storeOf(
      squareAt("a", 186, 40, { strokeWidth: 0 }),
      squareAt("b", 20, 86, { page: 1, strokeWidth: 0 }),
    );
    const nudge = () => nudgeMarkups(store, ["a", "b"], (page) => (page === 1 ? at(0, 5) : at(10, 0)), options);
    const changes = changesOf(store);
    expect(nudge()).toMatchObject({ source: "nudge" });
    expect([store.get("a"), store.get("b")]).toMatchObject([{ box: { x1: 188, y1: 40 } }, { box: { x1: 20, y1: 89 } }]);
    // Both squares are at their edges by now, so the second step has nothing to store: it gives
    // null and no second change is sent.
    expect([nudge(), changes.length]).toEqual([null, 1]);
  });
});

/** Drags the first handle of a kind and gives the markup as stored. */
function dragged(
  markup: Annotation,
  kind: HandleKind,
  index: number,
  by: Point,
  modifiers = none,
  more: Partial<GestureOptions> = {},
): Annotation {
  // Each call has a store of its own, so a result can be passed in again as the markup of the next
  // drag without traces of the first.
  const store = storeOf(markup);
  const handle = handleOf(markup, kind, index);
  const { x, y } = handle.position;
  // With a threshold of 0 even a small travel counts as a drag. The extra options are spread last,
  // so a case can put its own threshold in place of it.
  const gesture = dragHandle(store, handle, at(x, y), { ...options, threshold: 0, ...more });
  gesture.update(at(x + by.x, y + by.y), modifiers);
  gesture.commit();
  return store.get(markup.id)!;
}

function handleOf(markup: Annotation, kind: HandleKind, index: number): EditHandle {
  // The markup's own page is passed along, so a markup on a page missing from the list would get
  // undefined here. The kind and index asked for must exist for the markup; the exclamation mark
  // only quiets the type checker, and dragged would throw on reading the position.
  const handles = editHandles(markup, { zoom: 10, viewRotation: 0, page: PAGES[markup.page] });
  return handles.find((handle) => handle.kind === kind && handle.index === index)!;
}

describe("resizing", () => {
  const box = { x1: 50, y1: 40, x2: 70, y2: 50 };
  const square = squareAt("a", 0, 0, { box });

  // Corners count from the lower left one counter-clockwise, and edges from the lower one. A
  // corner dragged past its opposite stops one unit short of it, instead of turning the box inside
  // out. In proportion, going 20 to the left doubles the width to 40, so the height doubles to 20.
  // The upper edge reaches 100, since the padding for moves doesn't hold for resizing.
  test.each([
    ["a corner", "corner", 2, at(10, 20), none, { x1: 50, y1: 40, x2: 80, y2: 70 }],
    ["a corner past the one opposite", "corner", 0, at(99, 99), none, { x1: 69, y1: 49, x2: 70, y2: 50 }],
    ["a corner in proportion", "corner", 0, at(-20, 0), shift, { x1: 30, y1: 30, x2: 70, y2: 50 }],
    ["an edge", "edge", 3, at(-10, 20), none, { x1: 40, y1: 40, x2: 70, y2: 50 }],
    ["an edge off the page", "edge", 2, at(0, 99), none, { x1: 50, y1: 40, x2: 70, y2: 100 }],
  ] as const)("by %s", (_, kind, index, by, modifiers, expected) => {
    expect(dragged(square, kind, index, by, modifiers)).toMatchObject({ box: expected });
  });

  test("a turned box keeps the corner opposite", () => {
    const turned = squareAt("a", 0, 0, { box, rotation: 30 });
    // The fixed corner is read from the handles, as the box of a turned markup is stored unturned
    // and its x1 and y1 don't show where the corner is drawn.
    const fixed = handleOf(turned, "corner", 0).position;
    const resized = dragged(turned, "corner", 2, at(7, 9));
    const { x, y } = handleOf(resized, "corner", 0).position;
    expect([x, y]).toEqual([expect.closeTo(fixed.x), expect.closeTo(fixed.y)]);
    expect(resized).toMatchObject({ rotation: 30 });
  });

  // The vertex is pulled along the first side, so its neighbour at (60, 60) has to go the same
  // (10, 10). The other two corners stay, and all angles remain right.
  test("a turned rectangle of points stays one", () => {
    const points = [at(50, 30), at(70, 50), at(60, 60), at(40, 40)];
    const area = markupOf("polygon", "a", { points, shape: "rectangle", cloudArcs: "equal" });
    expect(dragged(area, "vertex", 1, at(10, 10))).toMatchObject({
      points: [at(50, 30), at(80, 60), at(70, 70), at(40, 40)].map(({ x, y }) =>
        at(expect.closeTo(x), expect.closeTo(y)),
      ),
    });
  });

  // The pointer asks for less than nothing in both directions. The width stops at the least side
  // of 1, but the height was 0.5 already and keeps that, as raising it to 1 would make the box
  // jump when it is touched.
  test("a box thinner than the least side may stay so", () => {
    const frame = { box: { x1: 0, y1: 0, x2: 10, y2: 0.5 }, rotation: 0 };
    expect(resizeBoxFromHandle(frame, at(1, 1), at(-5, -5), false)).toEqual({ x1: 0, y1: 0, x2: 1, y2: 0.5 });
  });

  // The snapper answers (90, 90) whatever it is asked. With Shift the width goes from 20 to 40, so
  // the height must go from 10 to 20 and end at 60; snapping would give 90 and break the
  // proportion.
  test("a corner snaps, unless Shift is held", () => {
    const snapper = { snap: () => ({ point: at(90, 90) }) };
    expect(dragged(square, "corner", 2, at(10, 20), none, { snapper })).toMatchObject({ box: { x2: 90, y2: 90 } });
    expect(dragged(square, "corner", 2, at(20, 10), shift, { snapper })).toMatchObject({ box: { x2: 90, y2: 60 } });
  });

  test("a path scales with its frame, a text box no longer fits itself to its text", () => {
    const path = markupOf("polyline", "p", { points: zigzag, ...ends });
    // The frame grows from 40 by 40 to 80 by 60, so distances from its lower left corner are
    // multiplied by 2 across and 1.5 up: (60, 60) becomes (100, 80).
    expect(dragged(path, "corner", 2, at(40, 20))).toMatchObject({ points: [at(20, 20), at(100, 20), at(100, 80)] });
    const text = markupOf("freetext", "t", {
      ...{ box, rotation: 0, kind: "plain", callout: null, align: "left", verticalAlign: "top", autoSize: "auto" },
      font: { family: "Helvetica", size: 12, colour: { r: 0, g: 0, b: 0, a: 1 } },
    });
    expect(dragged(text, "edge", 1, at(5, 0))).toMatchObject({ autoSize: "none", box: { x2: 75 } });
  });

  // The box is 70 high and each drag leaves only 10, too little for two lines at size 12. In the
  // last row the box is turned by 90 degrees, so its upper side faces left and a drag to the right
  // pushes it inwards.
  test.each([
    ["lower side", 0, 0, at(0, 60)],
    ["upper side", 0, 2, at(0, -60)],
    ["upper side of a turned one", 90, 2, at(60, 0)],
  ])("a text box stays high enough for its text when its %s is dragged", (_, rotation, side, move) => {
    const text = markupOf("freetext", "t", {
      ...{ box: { x1: 50, y1: 20, x2: 120, y2: 90 }, rotation, contents: "Two\nlines" },
      ...{ kind: "plain", callout: null, align: "left", verticalAlign: "top", autoSize: "none" },
      font: { family: "Helvetica", size: 12, colour: { r: 0, g: 0, b: 0, a: 1 } },
    });
    const { box: resized } = dragged(text, "edge", side, move) as typeof text;
    expect(rectHeight(resized)).toBeGreaterThan(24);
    expect(rectHeight(resized)).toBeLessThan(40);
    // The corner compared belongs to the side that wasn't dragged. It must not move when the box
    // grows back to fit its text, whichever side was pulled.
    const [still, before] = [resized, text.box].map((shape) => boxCorners(shape, rotation)[side === 0 ? 3 : 0]);
    expect(pointDistance(still!, before!)).toBeCloseTo(0);
  });
});

test("a vertex moves, in steps of 45 degrees with Shift", () => {
  const path = markupOf("polyline", "p", { points: zigzag, ...ends });
  expect(dragged(path, "vertex", 2, at(5, 7))).toMatchObject({ points: [{}, {}, at(65, 67)] });
  // The pointer reaches (98, 60), which is 38 across and 40 up from the vertex before it. The
  // nearest step is 45 degrees, so both distances must come out equal.
  const [, , corner] = (dragged(path, "vertex", 2, at(38, 0), shift) as typeof path).points;
  expect(corner.x - 60).toBeCloseTo(corner.y - 20);
});

// The ends are 1 apart, within the threshold of 3 that is passed here; the helper's own threshold
// of 0 would treat them as two corners. Dragging either end has to put both on exactly the same
// point and leave the vertices between them alone.
test("the corner at which a run ends where it began moves as one", () => {
  const run = markupOf("polyline", "p", { points: [...zigzag, at(20, 21)], ...ends });
  for (const index of [0, 3]) {
    const { points } = dragged(run, "vertex", index, at(-10, 5), none, { threshold: 3 }) as typeof run;
    expect(points[0]).toEqual(points[3]);
    expect(points.slice(1, 3)).toEqual(zigzag.slice(1));
  }
});

test("a measured rectangle grows, and what is cut out of it stays", () => {
  // A triangle as a flat list of x and y in turn, with an area of 50.
  const cutouts = [[60, 45, 70, 45, 70, 55]];
  const area = markupOf("polygon", "p", {
    ...{ points: rectCorners({ x1: 50, y1: 40, x2: 90, y2: 60 }), shape: "rectangle", cloudArcs: "equal" },
    measure: { kind: "area", settings, label: "" },
    data: { [TAKEOFF_KEYS.cutouts]: cutouts },
  });
  const grown = dragged(area, "corner", 2, at(40, 20));
  expect(grown).toMatchObject({
    points: rectCorners({ x1: 50, y1: 40, x2: 130, y2: 80 }),
    data: { [TAKEOFF_KEYS.cutouts]: cutouts },
  });
  // The rectangle is now 80 by 40, which is 3,200, less the 50 that is cut out. Had the triangle
  // been scaled along, it would take away 200.
  expect(grown.contents).toMatch(/^3,150 /);
});

test("the caption of a line past its end stays there while the line grows", () => {
  const line = markupOf("line", "l", {
    ...{ start: at(20, 50), end: at(60, 50), ...ends, contents: "12 m", leader: null },
    caption: { show: true, position: "inline", offset: at(50, 0) },
  });
  // The offset counts from the middle of the line. Half the length goes from 20 to 30, so the
  // offset must go from 50 to 60 for the caption to stay 30 past the end.
  expect(dragged(line, "vertex", 1, at(20, 0))).toMatchObject({ end: at(80, 50), caption: { offset: at(60, 0) } });
});

// The lower side is 40 long. Pulled out by 10 it gets a bulge of 2 x 10 / 40 = 0.5. The second
// drag starts from the top of that arc and ends 20 on the inner side, which gives -1. On the
// sliver the same sum would give about 800, so the limit of 100 takes over.
test("a side is pulled into an arc, which frees a rectangle", () => {
  const rectangle = markupOf("polygon", "p", {
    ...{ points: rectCorners({ x1: 50, y1: 40, x2: 90, y2: 60 }), shape: "rectangle", cloudArcs: "equal" },
    measure: { kind: "area", settings, label: "" },
  });
  const bent = dragged(rectangle, "bulge", 0, at(0, -10));
  expect(bent).toMatchObject({ shape: "free", data: { [BULGE_KEY]: [0.5, 0, 0, 0] } });
  expect(dragged(bent, "bulge", 0, at(0, 30))).toMatchObject({ data: { [BULGE_KEY]: [-1, 0, 0, 0] } });
  const sliver = markupOf("polyline", "p", { points: [at(50, 50), at(50.1, 50)], ...ends, data: { [BULGE_KEY]: [1] } });
  expect(dragged(sliver, "bulge", 0, at(0, -40))).toMatchObject({ data: { [BULGE_KEY]: [100] } });
});

describe("turning", () => {
  const tilted = squareAt("a", 100, 50, { rotation: 10 });
  const turn = (markup: Annotation, degrees: number, modifiers = none, rotationStep: number | null = null) => {
    const store = storeOf(markup);
    const centre = at(105, 55);
    const angle = (degrees * Math.PI) / 180;
    // The pointer starts straight to the right of the centre, at angle 0, so the angle it goes to
    // is also the angle it has swept. It doesn't start on the handle itself, and turning must not
    // depend on that.
    const gesture = dragHandle(store, handleOf(markup, "rotate", 0), at(155, 55), { ...options, rotationStep });
    gesture.update(at(centre.x + 50 * Math.cos(angle), centre.y + 50 * Math.sin(angle)), modifiers);
    gesture.commit();
    return (store.get(markup.id) as typeof tilted).rotation;
  };

  // The square begins at 10 degrees. Steps count for the rotation it ends with, not for the angle
  // swept: 33 more makes 43, which goes to 40 in steps of 20. A swept 79.7 ends at 89.7, near
  // enough to be taken as 90, and -30 ends at -20, stored as 340.
  test.each([
    ["freely", 33, none, null, 43],
    ["onto level", 79.7, none, null, 90],
    ["to a multiple of 45 degrees with Shift", 40, shift, null, 45],
    ["in the steps that are set", 33, none, 20, 40],
    ["freely with Shift where steps are set", 33, shift, 20, 43],
    ["clockwise", -30, none, null, 340],
  ] as const)("%s", (_, degrees, modifiers, step, rotation) => {
    expect(turn(tilted, degrees, modifiers, step)).toBeCloseTo(rotation);
  });

  // A path keeps no rotation, so the steps count for the angle swept. The pointer is at about 86
  // degrees, which goes to 90, and the end that was 10 to the right of the centre comes to lie 10
  // above it.
  test("a path turns by steps of its own", () => {
    const path = markupOf("polyline", "p", { points: [at(95, 55), at(115, 55)], ...ends });
    const store = storeOf(path);
    const gesture = dragHandle(store, handleOf(path, "rotate", 0), at(155, 55), options);
    gesture.update(at(108, 99), shift);
    const [{ points }] = gesture.preview as (typeof path)[];
    expect(points[1]).toEqual({ x: expect.closeTo(105), y: expect.closeTo(65) });
  });
});

test("the caption of an area moves inside the area's bounds", () => {
  const area = markupOf("circle", "c", {
    ...{ box: { x1: 50, y1: 30, x2: 90, y2: 70 }, rotation: 0, strokeWidth: 0 },
    measure: { kind: "ellipse", settings, label: "" },
  });
  expect(dragged(area, "caption", 0, at(10, -5))).toMatchObject({ measure: { captionOffset: at(10, -5) } });
  // Without a stroke the bounds are the box itself, and the caption starts in its middle at 70. It
  // stops at the right side, 90, which leaves an offset of 20.
  expect(dragged(area, "caption", 0, at(99, 0))).toMatchObject({ measure: { captionOffset: at(20, 0) } });
});

// The line is level, so only the upward 10 lengthens the leader and the 3 along the line are
// ignored. In the second drag the pointer goes 62 along from the middle, past the half length of
// 50, and the caption jumps beyond the end.
test("a leader takes its caption along, past an end where the pointer goes there", () => {
  const line = markupOf("line", "l", {
    ...{ start: at(20, 20), end: at(120, 20), ...ends, contents: "12 m" },
    leader: { length: 20, extension: 0, offset: 0 },
    caption: { show: true, position: "inline", offset: at(0, 0) },
  });
  expect(dragged(line, "leader", 0, at(3, 10))).toMatchObject({
    leader: { length: 30 },
    caption: { offset: at(0, 0) },
  });
  const pastEnd = dragged(line, "leader", 0, at(62, 10)) as typeof line;
  expect(pastEnd.caption?.offset.x).toBeGreaterThan(50);
});

describe("the end of a text range", () => {
  const quad = quadFromRect({ x1: 50, y1: 40, x2: 90, y2: 50 });
  const longer = quadFromRect({ x1: 50, y1: 40, x2: 120, y2: 50 });
  const highlight = markupOf("highlight", "h", { quads: [quad] });

  test("follows the page's text", () => {
    const asked: unknown[] = [];
    const markupRange = (_: Annotation, end: string, point: Point): Quad[] => {
      asked.push([end, point]);
      return [longer];
    };
    expect(dragged(highlight, "text-end", 1, at(30, 1), none, { markupRange })).toMatchObject({ quads: [longer] });
    // The range is asked for once in the whole drag, with the handle's place plus the travel: (90,
    // 45) and (30, 1) give (120, 46).
    expect(asked).toEqual([["end", at(120, 46)]]);
    expect(dragged(highlight, "text-end", 1, at(30, 1))).toEqual(highlight);
  });

  // While the text is loading there is no range to store, so the commit gives null and the edit
  // waits. It is stored later only if the text arrives and the markup is still what it was when
  // the drag ended.
  test.each([
    ["is stored when the text arrives", true, false, [longer]],
    ["is dropped when the text doesn't come", false, false, [quad]],
    ["is dropped when the markup has changed meanwhile", true, true, [quad]],
  ])("%s", async (_, arrives, changes, quads) => {
    const store = storeOf(highlight);
    let range: readonly Quad[] | null = null;
    const textLoaded = arrives ? Promise.resolve() : Promise.reject(new Error("no text"));
    const late = { ...options, markupRange: () => range, markupRangePending: () => textLoaded };
    const gesture = dragHandle(store, handleOf(highlight, "text-end", 1), at(90, 40), late);
    gesture.update(at(120, 40), none);
    expect(gesture.commit()).toBeNull();
    const stored = changesOf(store);
    if (changes) store.update("h", { opacity: 0.5 });
    // Set before the promise is waited for, so the gesture finds the range when it asks again. The
    // timer below lets the reactions to the promise run first.
    range = [longer];
    await new Promise((done) => setTimeout(done));
    expect(store.get("h")).toMatchObject({ quads });
    if (arrives && !changes) expect(stored).toMatchObject([{ source: "text-range" }]);
  });
});

test("a handle of a markup that is closed or gone drags nothing", () => {
  const store = storeOf(squareAt("a", 0, 0, { author: "bob" }));
  // Taken from a markup that may be edited, since the handle only has to look right; the ids put
  // in below decide what the drag finds in the store.
  const handle = handleOf(squareAt("a"), "corner", 0);
  for (const annotationId of ["a", "gone"]) {
    const gesture = dragHandle(store, { ...handle, annotationId }, at(0, 0), options);
    gesture.update(at(50, 50), none);
    expect(gesture).toMatchObject({ kind: "handle", ids: [], started: false, preview: [] });
    expect(gesture.commit()).toBeNull();
  }
});
