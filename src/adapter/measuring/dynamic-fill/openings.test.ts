/*
 * Draws two walls whose short ends run aslant towards each other across a corner, and checks that
 * `possibleOpenings` joins both faces of one to those of the other.
 */
import { expect, test } from "vitest";
import { possibleOpenings } from "./openings";
import type { WallSegment } from "./rings";
import { wallsOf } from "./wallLines";

/** At 1:192. */
const METRE = 14.76;
const SIZES = { widest: 5 * METRE, widestDoor: 1.3 * METRE, thickestWall: 0.6 * METRE, clearInk: 0.2 };

const path = (...places: readonly (readonly [number, number])[]) =>
  places.slice(1).map(([x, y], index): WallSegment => {
    const [fromX, fromY] = places[index];
    return [{ x: fromX, y: fromY }, { x, y }, 1];
  });

test("a doorway is found between two short ends of walls that rounding has turned", () => {
  // The piece that ends at 6.24 -12.6 rises 1.32 over 1.2, so its line passes 12.6 -6.24 about
  // 0.43 units aside; what runs aslant may stray by up to 0.6.
  const lower = path([0, -13.92], [5.04, -13.92], [6.24, -12.6], [7.56, -13.92], [5.88, -15.72], [0, -15.72]);
  const upper = path([13.92, 0], [13.92, -5.04], [12.6, -6.24], [13.92, -7.56], [15.72, -5.88], [15.72, 0]);
  const walls = wallsOf([...lower, ...upper, ...path([60, 0], [0, 0], [0, -60])], { x: 40, y: -25 }, METRE);
  const openings = possibleOpenings(walls, new Set(), SIZES, () => {});
  // Either end may come first, so each pair is sorted as text.
  const ends = openings.map((opening) => opening.map(({ x, y }) => `${x} ${y}`).sort());
  expect(ends).toContainEqual(["12.6 -6.24", "6.24 -12.6"]);
  expect(ends).toContainEqual(["13.92 -7.56", "7.56 -13.92"]);
});
