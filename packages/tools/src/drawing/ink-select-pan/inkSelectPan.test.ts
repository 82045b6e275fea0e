/*
 * Drives the ink, select and pan tools with made-up pointers and keys, and checks what ends up in
 * the store, the selection, the overlay and the scroll position. Most tests get their tool from
 * `activated`, which gives it a store and a context of its own, so no markup passes from one test
 * to the next. The tests of joining strokes run on fake timers, because a finished stroke waits
 * there before it is stored.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { afterEach, describe, expect, test, vi } from "vitest";
import { squareAt, storeOf } from "../../testMarkups";
import type { DrawingTool } from "../base/drawingTool";
import type { ToolContext } from "../base/tool";
import { clickAt, dragAlong, keyPress, pointerAt, toolSurroundings } from "../testTools";
import { InkTool, type InkToolOptions } from "./inkTool";
import { PanTool } from "./panTool";
import { simplifyStroke } from "./penSimplification";
import { SelectTool } from "./selectTool";

const at = (x: number, y: number): Point => ({ x, y });

function activated<Tool extends DrawingTool>(tool: Tool, store = storeOf(), more: Partial<ToolContext> = {}) {
  const surroundings = toolSurroundings(store, {}, more);
  tool.activate(surroundings.context, surroundings.events);
  return { tool, store, selection: surroundings.context.selection, ...surroundings };
}

describe("ink", () => {
  // `joining` installs fake timers; without this they would stay for the tests that follow.
  afterEach(() => vi.useRealTimers());

  test("each stroke is a markup of its own, a click a dot", () => {
    const { tool, store } = activated(new InkTool());
    // The repeated first point is dropped, and the last one, at x 500, is clamped to the page's
    // edge at 400.
    dragAlong(tool, [at(10, 10), at(10, 10), at(20, 15), at(500, 20)]);
    clickAt(tool, 30, 30);
    expect(store.all()).toMatchObject([
      { type: "ink", toolName: "freehand", intent: null, strokes: [[at(10, 10), at(20, 15), at(400, 20)]] },
      { strokes: [[at(30, 30)]] },
    ]);
  });

  // The first three rows stay within 30 points of a line and take the mean: y 10 and 16 become 13.
  // The short upright stroke is within 30 both ways, but it is 4 wide and 25 high, so its x is
  // levelled. The slanting one strays by 50 both ways and is left as drawn.
  test.each([
    ["level", [at(10, 10), at(200, 16)], [at(10, 13), at(200, 13)]],
    ["upright", [at(10, 10), at(14, 200)], [at(12, 10), at(12, 200)]],
    ["short upright", [at(10, 10), at(14, 35)], [at(12, 10), at(12, 35)]],
    ["slanting", [at(10, 10), at(60, 60)], [at(10, 10), at(60, 60)]],
  ])("a %s highlighter stroke", (_, drawn, stored) => {
    const { tool, store } = activated(new InkTool({ highlighter: true }));
    dragAlong(tool, drawn);
    expect(store.all()).toMatchObject([{ intent: "InkHighlight", highlighter: true, strokes: [stored] }]);
  });

  test("a pen's stroke keeps only the points that shape it, and those that keep its corners from being drawn as arcs", () => {
    const wave = Array.from({ length: 101 }, (_, x) => at(x, x <= 50 ? x : 100 - x));
    // The points at 49 and 51 lie on the straight sides and shape nothing; they are there to hold
    // the corner at 50 sharp.
    expect(simplifyStroke(wave, 0.75)).toEqual([at(0, 0), at(49, 49), at(50, 50), at(51, 49), at(100, 0)]);
    const bow = Array.from({ length: 101 }, (_, x) => at(x, (x * (100 - x)) / 250));
    expect(simplifyStroke(bow, 0.75).length).toBeLessThan(12);
    const { tool, store } = activated(new InkTool({ simplifyPen: true, createOverAnnotations: true }));
    dragAlong(tool, wave);
    // Of two equal drags only the one with a pen is simplified, from 101 points to 5.
    dragAlong(tool, wave, { pointerKind: "pen" });
    expect(store.all().map((markup) => markup.type === "ink" && markup.strokes[0].length)).toEqual([101, 5]);
  });

  function joining(options: InkToolOptions = {}) {
    vi.useFakeTimers();
    return activated(new InkTool({ joinWithinMs: 500, ...options }));
  }
  const strokeCounts = (store: ReturnType<typeof storeOf>) =>
    store.all().map((markup) => markup.type === "ink" && markup.strokes.length);

  test("strokes that follow at once join, on one page", () => {
    const { tool, store } = joining();
    dragAlong(tool, [at(10, 10), at(20, 20)]);
    vi.advanceTimersByTime(300);
    dragAlong(tool, [at(30, 10), at(40, 20)]);
    // The second press stopped the first timer, so the 500 milliseconds count from the second
    // release and are not over yet.
    vi.advanceTimersByTime(499);
    expect(store.size).toBe(0);
    // A stroke on another page can't join: the press stores the two waiting strokes at once, and
    // its own stroke waits for a timer of its own.
    dragAlong(tool, [at(30, 10), at(40, 20)], { page: 1 });
    expect(strokeCounts(store)).toEqual([2]);
    vi.advanceTimersByTime(500);
    expect(strokeCounts(store)).toEqual([2, 1]);
  });

  test("waiting strokes are kept when the tool is put away, the one being drawn isn't", () => {
    const { tool, store } = joining();
    dragAlong(tool, [at(10, 10), at(20, 20)]);
    tool.pointerDown(pointerAt("down", 30, 30));
    // Nothing is stored here, because a stroke is being drawn; the finished one goes on waiting.
    tool.completePending();
    expect(store.size).toBe(0);
    // Putting the tool away drops the stroke begun at 30, 30, stores the finished one and leaves
    // no timer behind.
    tool.deactivate();
    expect([strokeCounts(store), vi.getTimerCount()]).toEqual([[1], 0]);
  });
});

describe("select", () => {
  const setUp = (more?: Partial<ToolContext>) =>
    activated(new SelectTool(), storeOf(squareAt("a", 100, 100), squareAt("b", 150, 100)), more);

  test("a press selects a markup and moves it, with Ctrl or Shift it adds or takes it away", () => {
    const { tool, store, selection } = setUp();
    // The press lands on the square and the drag ends 20 further both ways, so its corner goes
    // from 100 to 120.
    dragAlong(tool, [at(100, 105), at(110, 115), at(120, 125)]);
    expect([selection.ids, store.get("a")]).toMatchObject([["a"], { box: { x1: 120, y1: 120 } }]);
    clickAt(tool, 150, 105, { ctrl: true });
    expect(selection.ids).toEqual(["a", "b"]);
    clickAt(tool, 150, 105, { meta: true });
    expect(selection.ids).toEqual(["a"]);
    clickAt(tool, 150, 105, { shift: true });
    expect(selection.ids).toEqual(["a", "b"]);
    clickAt(tool, 150, 105, { shift: true });
    expect(selection.ids).toEqual(["a"]);
    // With Ctrl held, a click on empty paper keeps the selection; the plain click after it clears
    // it.
    clickAt(tool, 10, 10, { ctrl: true });
    expect(selection.ids).toEqual(["a"]);
    clickAt(tool, 10, 10);
    expect(selection.ids).toEqual([]);
  });

  // The direction decides the rule: rightwards, "b" is only touched and stays out, leftwards,
  // touching is enough. The last rectangle overlaps a corner of "a" and still selects nothing.
  test.each([
    ["rightwards, what lies inside", at(95, 95), at(155, 115), ["a"]],
    ["leftwards, all that it touches", at(155, 120), at(95, 95), ["a", "b"]],
    ["hardly at all, nothing", at(95, 95), at(104, 104), []],
  ])("a rectangle dragged %s", (_, from, to, ids) => {
    const { tool, selection } = setUp();
    tool.pointerDown(pointerAt("down", from.x, from.y));
    tool.pointerMove(pointerAt("move", to.x, to.y));
    // The rectangle is drawn on the page of the drag alone, and is gone after the release.
    expect([tool.overlay(0, 1).length > 0, tool.overlay(1, 1)]).toEqual([true, []]);
    tool.pointerUp(pointerAt("up", to.x, to.y));
    expect([selection.ids, tool.overlay(0, 1)]).toEqual([ids, []]);
  });

  test("with Ctrl held a rectangle adds to the selection", () => {
    const { tool, selection } = setUp();
    selection.set(["b"]);
    dragAlong(tool, [at(95, 95), at(115, 115)], { ctrl: true });
    // What was selected before stays in front, and the new markup follows it.
    expect(selection.ids).toEqual(["b", "a"]);
  });

  test("arrow keys move the selection as they point on screen", () => {
    const { tool, store, selection } = setUp({ viewerRotation: 90 });
    // Nothing is selected yet, so the key is left unused for others to handle.
    expect(tool.keyDown(keyPress("ArrowUp"))).toBe(false);
    selection.set(["a"]); // the pointer was nowhere near since the view was turned
    expect(tool.keyDown(keyPress("ArrowUp", { inEditable: true }))).toBe(false);
    expect(tool.keyDown(keyPress("ArrowLeft", { ctrl: true, alt: true }))).toBe(false);
    expect(tool.keyDown(keyPress("ArrowUp"))).toBe(true);
    expect(tool.keyDown(keyPress("ArrowRight", { shift: true }))).toBe(true);
    const moved = store.get("a");
    // In a view turned by 90 degrees, up on screen is towards smaller x on the page, and right is
    // towards larger y. The plain key moves by 1, from 100 to 99, and the one with Shift by 10,
    // from 100 to 110.
    expect(moved?.type === "square" && [moved.box.x1, moved.box.y1].map(Math.round)).toEqual([99, 110]);
    // The first Escape clears the selection and counts as used; the second finds nothing to do.
    expect([tool.keyDown(keyPress("Escape")), selection.size, tool.keyDown(keyPress("Escape"))]).toEqual([
      true,
      0,
      false,
    ]);
  });
});

test("whoever pushes or drags what has to stay is told, and who clicks it or is at the page's edge isn't", () => {
  const notMoved = vi.fn();
  const wall = squareAt("wall", 100, 100);
  const store = storeOf({ ...wall, flags: { ...wall.flags, locked: true } }, squareAt("door", 2, 2));
  const { tool, selection } = activated(new SelectTool(), store, { notMoved });
  clickAt(tool, 100, 105);
  selection.set(["door"]);
  tool.keyDown(keyPress("ArrowLeft"));
  expect(notMoved).not.toHaveBeenCalled();
  // Three moves of one drag give a single notice, and the locked markup is selected all the same.
  dragAlong(tool, [at(100, 105), at(110, 115), at(130, 125), at(150, 125)]);
  expect([selection.ids, notMoved.mock.calls.length]).toEqual([["wall"], 1]);
  tool.keyDown(keyPress("ArrowLeft"));
  // A key that repeats while it is held down gives no further notice, so the count goes from 1 to
  // 2.
  tool.keyDown(keyPress("ArrowLeft", { repeat: true }));
  expect(notMoved).toHaveBeenCalledTimes(2);
});

test("the page stays under the hand that pans it, also at the end of the drawing", () => {
  // A window that can't be scrolled further left than 0.
  let left = 20;
  const scrollBy = (dx: number) => {
    left = Math.max(0, left + dx);
  };
  const { tool, cursors } = activated(new PanTool(), storeOf(), { scrollBy });
  // The pointer's place is told relative to the scrolled content, so it depends on `left` as well
  // as on x. It has to be worked out anew for each event, after the scrolling of the one before.
  const pointer = (phase: "down" | "move" | "up", x: number) =>
    pointerAt(phase, 0, 0, { page: null, viewer: at(x + left, 0), button: 1 });
  tool.pointerDown(pointer("down", 100));
  const places = [110, 150, 150, 145, 125, 100].map((x) => {
    tool.pointerMove(pointer("move", x));
    return left;
  });
  // The press was at 100 with 20 scrolled, so the hand holds content at 120, and `left` should be
  // 120 - x but not below 0. At 150 that would be -30, so it stops at 0, and it stays there until
  // the hand is back left of 120; at 100 it is 20 again.
  expect(places).toEqual([10, 0, 0, 0, 0, 20]);
  tool.pointerUp(pointer("up", 90));
  tool.pointerMove(pointer("move", 50));
  // The release at 90 still scrolls, to 30; the move after it no longer does.
  expect([left, cursors]).toEqual([30, ["grab", "grabbing", "grab"]]);
});
