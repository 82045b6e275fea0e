/*
 * Presses on small drawings and checks what `findFilling` makes of them. `fill` searches the lines
 * from `path` and `box` twice, at a user unit of 1 and of 16, and expects the same from both. It
 * gives back the name of the problem, or the area in square points, the number of islands and
 * whether the outline is doubtful.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { scalePoint } from "@quorvel/core/geometry/point";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { transformRect } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { findFilling } from "./filling";
import type { WallSegment } from "./rings";
import type { SheetText } from "./writtenAreas";

/**
 * The last corner leads back to the first. For a single line, two corners are given and the way
 * back is cut off with `slice(0, 1)`.
 */
const path = (ink: number, ...corners: readonly (readonly [x: number, y: number])[]) =>
  corners.map(([x, y], index): WallSegment => {
    const [nextX, nextY] = corners[(index + 1) % corners.length];
    return [{ x, y }, { x: nextX, y: nextY }, ink];
  });
const box = (x1: number, y1: number, x2: number, y2: number, ink = 0.5) =>
  path(ink, [x1, y1], [x2, y1], [x2, y2], [x1, y2]);

function fill(lines: readonly WallSegment[], x: number, y: number, texts: readonly SheetText[] = []) {
  const found = fillWithUnit(lines, { x, y }, 1, texts);
  expect(fillWithUnit(lines, { x, y }, 16, texts), "on a page with a user unit").toEqual(found);
  return found;
}

/** The same lines on paper, on a page whose units are so many points. */
function fillWithUnit(lines: readonly WallSegment[], at: Point, userUnit: number, texts: readonly SheetText[]) {
  const unit = 1 / userUnit;
  const search = {
    ...{ userUnit, rings: [], shape: { ok: false, problem: "none" } as const },
    point: scalePoint(at, unit),
    lines: lines.map(([from, to, ...pen]): WallSegment => [scalePoint(from, unit), scalePoint(to, unit), ...pen]),
    texts: texts.map(({ text, box }) => ({ text, box: transformRect([unit, 0, 0, unit, 0, 0], box) })),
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
  // The press at 60.5, 52 is within the stem, which reaches from 60 to 61, so the letter would be
  // the smallest outline if its lines counted.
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
  // Each corner is open by 0.1 both ways. The inner faces stand 99 by 39.5 apart, and 3910.5 is
  // rounded up.
  expect(fill([...sheet, ...bars.flat()], 50, 20)).toEqual([3911, 0, false]);
});

test("a place open to the sheet isn't filled up to its frame, and what is no room is told", () => {
  const details = Array.from({ length: 8 }, (_, index) => box(100 * index - 280, 300, 100 * index - 220, 360)).flat();
  // Eight separate boxes are eight islands, more than the six that `isFrame` allows in so large an
  // outline.
  expect(fill([...sheet, ...details], 0, 0)).toBe("none");
  expect(
    fill(
      [...room, ...box(70, 40, 80, 50, 0.1)].filter(([, , ink]) => ink !== 0.5),
      75,
      45,
    ),
  ).toEqual([100, 0, true]);
});

/** Across the room as heavily as its walls, with a slanted tick at both ends. */
const dimension = [
  ...path(0.5, [-2, 12], [152, 12]).slice(0, 1),
  ...path(0.5, [-2, 10], [2, 14]).slice(0, 1),
  ...path(0.5, [148, 10], [152, 14]).slice(0, 1),
];
/**
 * Centred on 70, 46, where the cases below press. Its 16 by 8 cover 128 of the 240 within the
 * frame, more than half, which makes that frame a label to `withoutLabels`.
 */
const number = [{ text: "1.04", box: { x1: 62, y1: 42, x2: 78, y2: 50 } }];
const bed = box(90, 0, 150, 30);
/** Sections and axes, which no walls end at. */
const grid = [20, 130].flatMap((at) => [
  ...path(0.5, [at, -200], [at, 250]).slice(0, 1),
  ...path(0.5, [-200, at], [350, at]).slice(0, 1),
]);

test.each<[string, readonly WallSegment[], area: number, isDoubtful: boolean, texts?: readonly SheetText[]]>([
  ["a dimension through it", [...room, ...dimension], 15_000, false],
  ["its number in a frame, on which one presses", [...room, ...box(60, 40, 80, 52)], 15_000, false, number],
  ["its area written in it", room, 15_000, false, [{ text: "18.7 m²", box: number[0].box }]],
  ["another area written in it", room, 15_000, true, [{ text: "24 m²", box: number[0].box }]],
  ["a bed in a corner, as heavy as the walls", [...room, ...bed], 13_200, true],
  ["no walls, but axes that cross each other", [...sheet, ...grid], 12_100, true],
])("a room with %s", (_, lines, area, isDoubtful, texts = []) => {
  expect(fill(lines, 70, 46, texts)).toEqual([area, 0, isDoubtful]);
});
