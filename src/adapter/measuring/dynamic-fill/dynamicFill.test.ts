/*
 * Tests the outline search alone, the choice among closed markups, and the tool that brings both
 * together. The search is judged by area and number of islands, the tool by what it adds to a
 * store and which callbacks it calls. Lines and texts come from stubs. The tool fills
 * asynchronously, so a test has to wait after a press before it looks at the store.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { makeScale } from "@quorvel/measure/scales/scale";
import { defaultPrecision } from "@quorvel/measure/units/precision";
import { pointerAt, toolSurroundings } from "@quorvel/tools/drawing/testTools";
import { squareAt, storeOf } from "@quorvel/tools/testMarkups";
import { expect, test, vi } from "vitest";
import { findClosedOutline } from "./closedOutline";
import { DynamicFillTool } from "./dynamicFillTool";
import { type Ring, segmentsOfRing, smallestRingAround, type WallSegment } from "./rings";

const at = (x: number, y: number): Point => ({ x, y });
const box = (x1: number, y1: number, x2: number, y2: number): Ring => [at(x1, y1), at(x2, y1), at(x2, y2), at(x1, y2)];
const wall = (x1: number, y1: number, x2: number, y2: number): WallSegment => [at(x1, y1), at(x2, y2)];
/**
 * The wall at y = 0 has to come first, because the cases with an opening replace it through
 * slice(1).
 */
const room = segmentsOfRing(box(0, 0, 100, 60));
/** A room whose door stands open over 1.5 units. */
const open = [wall(0, 0, 40, 0), wall(41.5, 0, 100, 0), ...room.slice(1)];

/**
 * Gives the rounded area of the ring with its islands not taken off, and their number, or else the
 * problem.
 */
const areaAt = (lines: readonly WallSegment[], x: number, y: number, options = {}) => {
  const found = findClosedOutline(lines, x, y, options);
  return found.ok ? [Math.round(polygonArea(found.ring)), found.islands.length] : found.problem;
};

// All cases press at (20, 20), so a wall at x = 50 leaves the left half of the room: 50 * 60 =
// 3000.
test.each([
  ["a room", room, {}, [6000, 0]],
  ["a stub into the room", [...room, wall(50, 0, 50, 30)], {}, [6000, 0]],
  ["a wall that crosses the room", [...room, wall(50, -5, 50, 65)], {}, [3000, 0]],
  [
    "lines that end short of their corner by less than can be seen",
    [...room, wall(50, 0.01, 50, 59.99)],
    {},
    [3000, 0],
  ],
  ["an open door", open, {}, "none"],
  ["a door that is closed", open, { gap: 2 }, [6000, 0]],
  ["a wall that stops short of another", [...room, wall(50, 0, 50, 58.5)], { gap: 2 }, [3000, 0]],
  ["a wide gap, at most 20", [wall(0, 0, 25, 0), wall(50, 0, 100, 0), ...room.slice(1)], { gap: 30 }, "none"],
  [
    "columns, and what stands in them",
    [...room, ...segmentsOfRing(box(60, 10, 80, 30)), ...segmentsOfRing(box(65, 15, 70, 20))],
    {},
    [6000, 1],
  ],
  ["no lines", [], {}, "none"],
] as const)("finds the outline of %s", (_, lines, options, found) => {
  expect(areaAt(lines, 20, 20, options)).toEqual(found);
});

test("a press outside finds nothing, and a search that takes too long gives up", () => {
  expect(areaAt(room, 200, 20)).toBe("none");
  const hatch = Array.from({ length: 400 }, (_, index) => wall(index, -900, 400 - index, 900));
  let time = 0;
  // The clock moves on by 100 at each reading. The fourth look is the first to find more than the
  // 300 allowed, so the hatch has to cause at least 1024 steps.
  expect(areaAt([...room, ...hatch], 20, 20, { now: () => (time += 100) })).toBe("too-complex");
});

test("a full sheet is searched in time", () => {
  // 10,000 cells with two lines each make 20,000 lines, just the default maximum, so none is left
  // out. The point is in the middle of a cell of 10 by 10.
  const grid = Array.from({ length: 10_000 }, (_, index) => {
    const [x, y] = [(index % 100) * 10, Math.floor(index / 100) * 10];
    return [wall(x, y, x + 10, y), wall(x, y, x, y + 10)];
  }).flat();
  // Ten times as long as people wait, for busy machines.
  expect(areaAt(grid, 505, 505, { budgetMs: 3000 })).toEqual([100, 0]);
});

test("the smallest closed markup round the point is taken, the first of equal ones", () => {
  const rings = [box(0, 0, 50, 50), box(10, 10, 30, 30), box(10, 10, 30, 30), box(40, 40, 45, 45)];
  // Three rings hold the point, with areas of 2500, 400 and 400. The one of 25 is smaller but lies
  // elsewhere.
  expect(smallestRingAround(rings, 20, 20)).toEqual({ ok: true, ring: rings[1] });
  expect(smallestRingAround(rings, 60, 20)).toEqual({ ok: false, problem: "none" });
  expect(smallestRingAround(Array(2001).fill(rings[0]), 20, 20)).toEqual({ ok: false, problem: "too-many" });
});

test("the tool fills the smaller of both outlines, with its islands cut out, and none twice", async () => {
  const store = storeOf(squareAt("small", 10, 10));
  const told = { onMiss: vi.fn(), onIslands: vi.fn() };
  const settings = { scale: makeScale(1, "mm", 1, "mm"), precision: defaultPrecision };
  // A column, and the frame round the number of a door, which stays in the area.
  const lines = [...room, ...segmentsOfRing(box(60, 10, 80, 30)), ...segmentsOfRing(box(60, 40, 80, 50))];
  let isOpen = true;
  const tool = new DynamicFillTool({
    settings,
    markups: () => store.all(),
    pageLines: async () => lines,
    pageTexts: async () => [{ text: "D 4", box: { x1: 62, y1: 41, x2: 78, y2: 49 } }],
    isOpen: () => isOpen,
    ...told,
  });
  const { context, events } = toolSurroundings(store);
  tool.activate(context, events);
  const press = async (x: number, y: number) => {
    // A selected markup on top would be taken hold of for editing, and the press would fill
    // nothing.
    context.selection.clear();
    tool.pointerDown(pointerAt("down", x, y));
    tool.pointerUp(pointerAt("up", x, y));
    await new Promise((resolve) => setTimeout(resolve));
    await vi.dynamicImportSettled(); // the search is loaded with the first press
    await new Promise((resolve) => setTimeout(resolve));
  };
  await press(15, 15);
  await press(40, 40);
  const areas = store.all().flatMap((markup) => (markup.type === "polygon" ? [polygonArea(markup.points)] : []));
  // Cutouts are stored beside the points, so the room's polygon still measures 100 * 60.
  expect(areas).toEqual([100, 6000]);
  expect(told.onIslands).toHaveBeenCalledWith(2);

  await press(50, 50);
  // The same outline and kind is there already, so it is selected instead of added: the square and
  // two areas remain.
  expect([store.size, context.selection.ids]).toEqual([3, [store.all().at(-1)!.id]]);
  // The subject is part of what makes two areas the same kind; with another one, the next press
  // adds an area.
  store.update(context.selection.ids[0], { subject: "Ceiling" });
  await press(50, 50);
  expect(store.size).toBe(4);

  await press(300, 300);
  expect(told.onMiss).toHaveBeenCalledWith("none");
  isOpen = false;
  await press(40, 50);
  expect(store.size).toBe(4);
});

test("a room in a detail has the size that the detail's scale gives it", async () => {
  const settingsOf = (ratio: number) => ({ scale: makeScale(1, "mm", ratio, "mm"), precision: defaultPrecision });
  const onDoubt = vi.fn();
  const store = storeOf();
  const tool = new DynamicFillTool({
    settings: settingsOf(100),
    // 200 by 150 points at 1:50 are about 3.53 by 2.65 m, which is the 9.3 m² written in the room.
    // At the plan's 1:100 it would be 37.3 m².
    settingsAt: () => settingsOf(50),
    markups: () => [],
    pageLines: async () => segmentsOfRing(box(0, 0, 200, 150)),
    pageTexts: async () => [{ text: "9.3 m²", box: { x1: 80, y1: 70, x2: 110, y2: 80 } }],
    onDoubt,
  });
  const { context, events } = toolSurroundings(store);
  tool.activate(context, events);
  tool.pointerDown(pointerAt("down", 50, 50));
  await vi.waitFor(() => expect(store.size).toBe(1));
  // The tool tells of a doubt in the same run that adds the area, so once the store has it, a call
  // would have been made.
  expect(onDoubt).not.toHaveBeenCalled();
});
