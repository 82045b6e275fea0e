import type { Point } from "@quorvel/core/geometry/geometry";
import { scalePoint } from "@quorvel/core/geometry/point";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { expect, test } from "vitest";
import { findFilling } from "./filling";
import type { WallSegment } from "./rings";

const path = (ink: number, ...corners: readonly (readonly [x: number, y: number])[]) =>
  corners.map(([x, y], index): WallSegment => {
    const [nextX, nextY] = corners[(index + 1) % corners.length];
    return [{ x, y }, { x: nextX, y: nextY }, ink];
  });
const box = (x1: number, y1: number, x2: number, y2: number, ink = 0.5) =>
  path(ink, [x1, y1], [x2, y1], [x2, y2], [x1, y2]);

function fill(lines: readonly WallSegment[], x: number, y: number) {
  const found = fillWithUnit(lines, { x, y }, 1);
  expect(fillWithUnit(lines, { x, y }, 16), "on a page with a user unit").toEqual(found);
  return found;
}

/** The same lines on paper, on a page whose units are so many points. */
function fillWithUnit(lines: readonly WallSegment[], at: Point, userUnit: number) {
  const unit = 1 / userUnit;
  const search = {
    ...{ userUnit, rings: [], shape: { ok: false, problem: "none" } as const },
    point: scalePoint(at, unit),
    lines: lines.map(([from, to, ...pen]): WallSegment => [scalePoint(from, unit), scalePoint(to, unit), ...pen]),
    gap: 2 * unit,
    unitsPerMetre: 28.35 * unit,
  };
  const found = findFilling(search, { room: 10_000, outline: 10_000 });
  if (!found.ok) return found.problem;
  return [Math.round(polygonArea(found.ring) * userUnit ** 2), found.islands?.length, !!found.isDoubtful];
}

const sheet = box(-300, -300, 600, 600, 0.7);
const room = [...sheet, ...box(0, 0, 150, 100), ...box(-9, -9, 159, 109)];

test("a press on the name of a room fills the room, also where letters are drawn as lines", () => {
  const [top, bottom, left] = [56, 48, 60];
  const letterL = path(
    1,
    [left, bottom],
    [left + 5, bottom],
    [left + 5, 49],
    [left + 1, 49],
    [left + 1, top],
    [left, top],
  );
  const letterI = box(67, bottom, 68, top, 1);
  expect(fill([...room, ...letterL, ...letterI], 60.5, 52)).toEqual([15_000, 0, false]);
});

test("tables of thick lines are closed where these stop short of each other", () => {
  const bars = [box(0.6, 0, 99.4, 0.5), box(0.6, 40, 99.4, 40.5), box(0, 0.6, 0.5, 39.9), box(99.5, 0.6, 100, 39.9)];
  expect(fill([...sheet, ...bars.flat()], 50, 20)).toEqual([3911, 0, false]);
});

test("a place open to the sheet isn't filled up to its frame, and what is no room is told", () => {
  const details = Array.from({ length: 8 }, (_, index) => box(100 * index - 280, 300, 100 * index - 220, 360)).flat();
  expect(fill([...sheet, ...details], 0, 0)).toBe("none");
  expect(
    fill(
      [...room, ...box(70, 40, 80, 50, 0.1)].filter(([, , ink]) => ink !== 0.5),
      75,
      45,
    ),
  ).toEqual([100, 0, true]);
});
