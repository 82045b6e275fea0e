/*
 * Checks the overlays of the editing tools through the path items they return, without drawing
 * anything. Most cases compare the sequence of path steps, the bounds or the stroke, at a chosen
 * number of page units per screen pixel. The later tests cover draft strokes and the cloud bumps
 * these are built from.
 */
import type { PathItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { pathBounds } from "@quorvel/annotations/geometry/paths/path";
import type { PathOp } from "@quorvel/annotations/geometry/paths/pathOp";
import type { Point } from "@quorvel/core/geometry/geometry";
import { expect, test } from "vitest";
import { markupOf, squareAt } from "../testMarkups";
import { draftCloudPath } from "./draftCloudPath";
import {
  areaSelectionItems,
  closeMarker,
  draftStroke,
  handleItems,
  selectionOutline,
  snapIndicator,
} from "./editingOverlays";

const at = (x: number, y: number): Point => ({ x, y });
/**
 * Gives a path's form as a string: "MLLLZ" is a closed figure of four corners, "MCCCCZ" a closed
 * one of four curves.
 */
const stepsOf = (path: readonly PathOp[]) => path.map(({ op }) => op).join("");
const boundsOf = ({ path }: PathItem) => pathBounds(path);
const fallback = { colour: { r: 1, g: 2, b: 3, a: 1 }, width: 3, opacity: 0.5 };

test("what may be edited has a dashed outline, what may not a red one", () => {
  const markup = squareAt("a", 10, 10, { strokeWidth: 0 });
  const outline = selectionOutline(markup, { unitsPerPixel: 0.5 });
  // At 0.5 units per pixel the 4 and 2 pixel dashes become 2 and 1 units.
  expect(outline.stroke).toMatchObject({ colour: { b: 215 }, width: 0.5, dashes: [2, 1] });
  expect(boundsOf(outline)).toEqual(markup.rect);
  expect(selectionOutline(markup, { unitsPerPixel: 0.5 }, false).stroke).toMatchObject({
    colour: { r: 255 },
    dashes: null,
  });
});

test("handles keep their size on the screen", () => {
  const handle = { annotationId: "a", index: 0, position: at(0, 0), cursor: "move" } as const;
  const bar = [at(0, 0), at(0, 9)] as const;
  const items = handleItems(
    [
      { ...handle, kind: "vertex" },
      { ...handle, kind: "rotate" },
      { ...handle, kind: "text-end", bar },
    ],
    0.5,
  );
  // Three handles give four items, because the bar of a text handle is drawn as its own line
  // before the grip.
  expect(items.map(({ path }) => stepsOf(path))).toEqual(["MLLLZ", "MCCCCZ", "ML", "MCCCCZ"]);
  // The grip is 5 units wide here, which is 10 screen pixels at 0.5 units each.
  expect(boundsOf(items[0])).toEqual({ x1: -2.5, y1: -2.5, x2: 2.5, y2: 2.5 });
  expect(items[0].stroke?.width).toBe(0.5);
});

test.each([
  ["endpoint", "MLLLZ"],
  ["midpoint", "MLLZ"],
  ["intersection", "MLML"],
  ["online", "MCCCCZ"],
])("a snap of the kind %s", (kind, steps) => {
  const item = snapIndicator({ kind, point: at(5, 5) }, 1);
  expect(stepsOf(item.path)).toBe(steps);
  // The mark is 18 pixels high, so it reaches 9 above the point: 5 + 9 = 14.
  expect(boundsOf(item)?.y2).toBe(14);
  // Only the triangle can tell the turn: its tip moves to 5 - 9 = -4, where an unturned one would
  // reach only about -2.8. The other forms extend 9 to each side anyway.
  expect(boundsOf(snapIndicator({ kind, point: at(5, 5) }, 1, 90))?.x1).toBe(-4); // up on a page that is turned by 90
});

test("marks of the select tool and of the path tools", () => {
  const rect = { x1: 0, y1: 0, x2: 9, y2: 9 };
  expect(areaSelectionItems(rect, "window", 1)).toMatchObject([{ stroke: { dashes: null }, fill: { a: 0.08 } }]);
  // The 4 and 3 pixel dashes double at 2 units per pixel.
  expect(areaSelectionItems(rect, "crossing", 2)).toMatchObject([{ stroke: { dashes: [8, 6] } }]);
  expect(closeMarker(at(0, 0), 1, 20, false)).toMatchObject({ fill: null, stroke: { colour: { b: 0 } } });
  expect(boundsOf(closeMarker(at(0, 0), 1, 20, true))).toEqual({ x1: -10, y1: -10, x2: 10, y2: 10 });
});

test("a draft is drawn in its own style, however thin it is", () => {
  const points = [at(0, 0), at(26, 0)];
  const path = (fields: object) =>
    markupOf("polyline", "p", { points, startEnding: "None", endEnding: "None", ...fields });
  expect(draftStroke([at(0, 0)], null, fallback, 1)).toBeNull();
  expect(draftStroke(points, null, fallback, 1)).toMatchObject({ opacity: 0.5, stroke: { width: 3, dashes: null } });
  // A width of 0 falls back to one screen pixel, so the draft stays visible.
  expect(draftStroke(points, path({ strokeWidth: 0 }), fallback, 0.5)?.stroke?.width).toBe(0.5);
  const dashed = draftStroke(points, path({ border: { style: "dashed" } }), fallback, 1);
  // Without dashes of its own the border takes the default ones; they stay in the stroke and the
  // path remains whole.
  expect(dashed).toMatchObject({ path: [{ op: "M" }, { op: "L" }], stroke: { dashes: [3] } });
  expect(stepsOf(draftStroke(points, null, fallback, 1, [1])!.path)).toBe("MCC");
  const cloudy = draftStroke(points, path({ border: { style: "cloudy", dashes: [2] } }), fallback, 1)!;
  // Here the dashes are cut into the path instead, so the stroke must not dash it again and each
  // piece begins with its own M.
  expect(cloudy.stroke).toMatchObject({ join: "round", dashes: null });
  expect(stepsOf(cloudy.path)).toMatch(/^(MC+)+$/);
  // Two points pass the check on their number, but in one place they leave no length for bumps,
  // hence null.
  expect(draftStroke([at(1, 1), at(1, 1)], path({ border: { style: "cloudy" } }), fallback, 1)).toBeNull();
});

test("the bumps of a draft cloud fill its segments and lie outside", () => {
  const bumps = draftCloudPath([at(0, 0), at(26, 0), at(26, 12)], 2, { closed: false });
  // Two curves make a bump: the 26 units of the first segment hold two bumps of 13, the 12 of the
  // second hold one, so six curves in all.
  expect(stepsOf(bumps)).toBe("MCCCCCC");
  expect(bumps[2]).toEqual({
    op: "C",
    x1: expect.any(Number),
    y1: expect.any(Number),
    x2: expect.any(Number),
    y2: expect.any(Number),
    x: expect.closeTo(13),
    y: expect.closeTo(0),
  });
  // Each bump stands out by half its width: 13 / 2 = 6.5 below the first segment, and 26 + 12 / 2
  // = 32 beside the second.
  expect(pathBounds(bumps)).toMatchObject({ y1: expect.closeTo(-6.5), x2: expect.closeTo(32) });
  // These corners run the other way round, yet the bumps must still point outwards: 6 to the left
  // of x = 0 and 6 above y = 12.
  const clockwise = draftCloudPath([at(0, 0), at(0, 12), at(12, 12)], 2, { closed: true });
  expect(stepsOf(clockwise)).toMatch(/^MC+Z$/);
  expect(pathBounds(clockwise)).toMatchObject({ x1: expect.closeTo(-6), y2: expect.closeTo(18) });
});

// An open path that returns to its start must keep its last segment, although both ends are the
// same point.
test("the cloud of a path reaches a last point that lies on the first", () => {
  const cloud = draftCloudPath([at(0, 0), at(12, 0), at(12, 12), at(0, 0)], 2, { closed: false });
  expect(cloud.at(-1)).toMatchObject({ x: expect.closeTo(0), y: expect.closeTo(0) });
});

// The seed alone decides the random sizes, so a draft that is redrawn while the pointer moves
// keeps its bumps. draftStroke passes the markup's id for this.
test("random bumps are the same on every redraw, and end at the points", () => {
  const points = [at(0, 0), at(200, 0)];
  const cloud = (randomSeed: string) => draftCloudPath(points, 2, { closed: false, randomSeed });
  expect(cloud("a")).toEqual(cloud("a"));
  expect(cloud("a")).not.toEqual(cloud("b"));
  // Whatever sizes are drawn, together they must fill the segment exactly.
  expect(cloud("a").at(-1)).toMatchObject({ x: expect.closeTo(200), y: expect.closeTo(0) });
});
