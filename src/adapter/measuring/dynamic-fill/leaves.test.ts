/*
 * Checks which lines `leavesAmong` takes for the long sides of a door leaf. Wall and leaf are the
 * same in each case and only the lines beside them change; sets are compared, so order doesn't
 * count.
 */
import { expect, test } from "vitest";
import { leavesAmong } from "./leaves";
import type { WallSegment } from "./rings";
import { finderOf } from "./wallLines";

/** In metres, as heavy as the walls. */
const path = (...places: readonly (readonly [number, number])[]) =>
  places.slice(1).map(([x, y], index): WallSegment => {
    const [fromX, fromY] = places[index];
    return [{ x: METRE * fromX, y: METRE * fromY }, { x: METRE * x, y: METRE * y }, 1];
  });
/**
 * `path` reads it when called, so it must stand above the first call.
 */
const METRE = 56.69;

/** Stands open, square to the wall, with its hinge at 0, 0. */
const leaf = path([0, 0], [0, 0.9], [0.04, 0.9], [0.04, 0], [0, 0]);
const LONG_SIDES = [leaf[0], leaf[2]];
const arcFrom = (start: number) =>
  path(
    ...Array.from({ length: 13 }, (_, step) => {
      // Twelve steps of 7.5° make a quarter circle: with a start of 0 it runs from the leaf's free
      // end at 0, 0.9 to 0.9, 0.
      const turn = start + (step * Math.PI) / 24;
      return [0.9 * Math.sin(turn), 0.9 * Math.cos(turn)] as const;
    }),
  );
const wall = path([-2, 0], [0, 0], [0, -0.1], [-2, -0.1]);

test.each<[string, readonly WallSegment[], readonly WallSegment[]]>([
  ["an open door", arcFrom(0), LONG_SIDES],
  ["no door without the arc that it swings along", [], []],
  ["the end of a wall as long as the door beside it", arcFrom(Math.PI / 2), []],
  ["a closed door, with a frame at both ends", [...arcFrom(0), ...path([-0.4, 0.91], [0.4, 0.91])], []],
])("tells the leaf of a door: %s", (_, others, leaves) => {
  const lines = [...wall, ...leaf, ...others];
  expect(new Set(leavesAmong(lines, finderOf(lines), METRE))).toEqual(new Set(leaves));
});
