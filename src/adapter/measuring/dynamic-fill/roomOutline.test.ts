/*
 * Draws a plan of two rooms, adds what usually clutters one, and checks which outline `findRoom`
 * returns for a point in either room. The helpers take metres and give lines in page units; areas
 * are divided by the square of `METRE` to compare them in square metres. The cases share the same
 * walls and differ in weights and additions, so a changed coordinate or weight here shifts the
 * expected areas of several tests. Some cases can be told by the weight of the lines, others only
 * by the shapes of the walls.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { expect, test } from "vitest";
import type { WallSegment } from "./rings";
import { findRoom } from "./roomOutline";

/** Page units per metre at 1:50. */
const METRE = 56.69;
/**
 * The distances between these weights matter. Where 0.5 is taken as a weight of walls, lines count
 * as walls from 0.9 × 0.5 = 0.45 on, and a fifth of that, 0.09, is the least that clearly shows
 * what fills an opening: `FINE` lies above it, `FLOOR` below.
 */
const WALL = 0.5;
const FINE = 0.18;
const FLOOR = 0.05;

/** Lines are told in metres. */
const line = (x1: number, y1: number, x2: number, y2: number, ink: number): WallSegment => [
  { x: x1 * METRE, y: y1 * METRE },
  { x: x2 * METRE, y: y2 * METRE },
  ink,
];
const box = (x1: number, y1: number, x2: number, y2: number, ink: number) => [
  line(x1, y1, x2, y1, ink),
  line(x2, y1, x2, y2, ink),
  line(x2, y2, x1, y2, ink),
  line(x1, y2, x1, y1, ink),
];
const row = (count: number, draw: (index: number) => WallSegment) =>
  Array.from({ length: count }, (_, index) => draw(index));

const sheet = box(-10, -10, 30, 20, 0.7);
const outerWalls = (ink = WALL) => [...box(0, 0, 10, 6, ink), ...box(0.3, 0.3, 9.7, 5.7, ink)];
/** From front to back, with a door left out. */
const innerWall = (ink = WALL) => [...box(6, 0.3, 6.1, 1, ink), ...box(6, 1.9, 6.1, 5.7, ink)];
/**
 * A quarter of a circle round the hinge at 6.1, 1, in twelve chords of 7.5 degrees. Its radius of
 * 0.9 is the width of the doorway, which runs from 1 to 1.9, so `Swing` finds a radius of one
 * width and a length of about 1.57 widths, more than the radius it asks for.
 */
const swing = row(12, (index) => {
  const [from, to] = [index, index + 1].map((step) => (step * Math.PI) / 24);
  return line(
    6.1 + 0.9 * Math.cos(from),
    1 + 0.9 * Math.sin(from),
    6.1 + 0.9 * Math.cos(to),
    1 + 0.9 * Math.sin(to),
    FINE,
  );
});
/**
 * The four lines of the leaf come first: `upperDoor` takes the arc from the fifth on.
 */
const door = [...box(6.1, 1, 7, 1.04, FINE), ...swing];
const tiles = [
  ...row(46, (index) => line(0.3 + index * 0.2, 0.3, 0.3 + index * 0.2, 5.7, FLOOR)),
  ...row(26, (index) => line(0.3, 0.4 + index * 0.2, 9.7, 0.4 + index * 0.2, FLOOR)),
];
const tilesOnTheLeft = [
  ...row(28, (index) => line(0.5 + index * 0.2, 0.3, 0.5 + index * 0.2, 5.7, FLOOR)),
  ...row(26, (index) => line(0.3, 0.5 + index * 0.2, 6, 0.5 + index * 0.2, FLOOR)),
];
const furniture = [...box(2, 2, 3.6, 2.8, FINE), ...box(0.3, 4.9, 3, 5.7, FINE), ...box(7.5, 3, 8.5, 5, FINE)];
const axes = [line(5, -3, 5, 9, 0.13), line(-3, 3.3, 13, 3.3, 0.13)];
const dimension = [
  line(0.3, 1.5, 6, 1.5, 0.13),
  line(0.25, 1.45, 0.35, 1.55, 0.26),
  line(5.95, 1.45, 6.05, 1.55, 0.26),
];
const pillar = box(4.2, 4, 4.5, 4.3, WALL);
const drawn = [...sheet, ...outerWalls(), ...innerWall(), ...door, ...tiles, ...furniture, ...axes, ...dimension];
const threshold = [line(6, 1, 6, 1.9, 0.1), line(6.1, 1, 6.1, 1.9, 0.1)];

const dashed = ([from, to, ink]: WallSegment): WallSegment => [from, to, ink, true];
/** In the doorway, drawn as a body. */
const tick = box(5.98, 1.4, 6.12, 1.41, WALL);
/**
 * Lighter than the walls, at 0.3 and 0.4 against 0.45, and 0.6 and 0.8 deep. Both stay under the
 * 0.85 that `goesOnBehind` is given as the deepest cupboard, so the room must not end at their
 * fronts.
 */
const counters = [...box(0.3, 5.1, 5, 5.7, 0.6 * WALL), ...box(5, 4.9, 5.8, 5.7, 0.8 * WALL)];
/** Each piece between windows and doors is a shape of its own. */
const piecesOfWall = [
  ...box(0, 0, 2, 0.3, WALL),
  ...box(3.2, 0, 10, 0.3, WALL),
  ...box(0, 0.3, 0.3, 6, WALL),
  ...box(0.3, 5.7, 9.7, 6, WALL),
  ...box(9.7, 0.3, 10, 6, WALL),
  ...box(6, 0.3, 6.1, 1, WALL),
  ...box(6, 1.9, 6.1, 5.7, WALL),
  ...box(2, 0.1, 3.2, 0.2, FINE),
];

const inWalls = (lines: readonly WallSegment[]) => lines.map(([from, to]): WallSegment => [from, to, WALL]);

/**
 * Keeps the weight and the dashes of each line. The point has to be turned by the same angle, or
 * it would land in another place of the plan.
 */
const turned = (lines: readonly WallSegment[], radians: number) =>
  lines.map(([from, to, ...drawn]): WallSegment => [rotatePoint(from, radians), rotatePoint(to, radians), ...drawn]);

test.each<[string, readonly WallSegment[], left: number, right: number]>([
  ["under tiles, furniture, axes and dimensions", drawn, 30.78, 19.44],
  ["with thin walls and nothing else", [...sheet, ...outerWalls(FINE), ...innerWall(FINE), ...threshold], 30.78, 19.44],
  ["of single lines", [...sheet, ...box(0, 0, 10, 6, WALL), line(6, 0, 6, 6, WALL)], 36, 24],
  ["parted by a much thinner wall", [...sheet, ...outerWalls(), line(6, 0.3, 6, 5.7, 0.13)], 30.78, 19.98],
  [
    "with tiles and doors of the same pen",
    inWalls([...sheet, ...outerWalls(), ...innerWall(), ...door, ...tilesOnTheLeft]),
    30.78,
    19.44,
  ],
  ["parted by a doorway without a door", [...sheet, ...outerWalls(), ...innerWall()], 30.78, 19.44],
  [
    "with counters, under a ceiling of another height, and with a dimension through the doorway",
    [...sheet, ...outerWalls(), ...innerWall(), ...counters, ...tick, dashed(line(0.3, 3.5, 9.7, 3.5, WALL))],
    30.78,
    19.44,
  ],
  ["of pieces of wall between openings", [...sheet, ...piecesOfWall], 30.78, 19.44],
  ["open to each other", [...sheet, ...outerWalls(), ...box(6, 2.6, 6.1, 5.7, WALL)], 50.45, 50.45],
])("finds rooms %s, also turned", (_, lines, left, right) => {
  for (const radians of [0, 0.3]) {
    for (const [x, y, area] of [
      [1, 3.7, left],
      [8.8, 2.5, right],
    ]) {
      const point: Point = rotatePoint({ x: x * METRE, y: y * METRE }, radians);
      const room = findRoom(turned(lines, radians), point, { gap: 2, unitsPerMetre: METRE, budgetMs: 10_000 });
      // Where no room is found, null is compared and the test fails, too.
      expect(room && polygonArea(room.ring) / METRE ** 2).toBeCloseTo(area, 2);
    }
  }
});

/** Opens into the room on the right, where a shaft stands in the corner beyond it. */
const upperDoor = [...door.slice(4), ...box(6.1, 1, 7, 1.04, FINE)].map(([from, to, ink]): WallSegment => {
  // Mirrors about 1.45, the middle of the doorway: the hinge moves from 1 to 1.9, and the leaf
  // comes to lie between 1.86 and 1.9, within the height of the shaft.
  const mirrored = ({ x, y }: Point) => ({ x, y: 2.9 * METRE - y });
  return [mirrored(from), mirrored(to), ink];
});

/** From wall to wall, lighter than these. */
const brokenLine = [
  line(7, 0.3, 7.2, 0.9, 0.7 * WALL),
  line(7.2, 0.9, 7, 1.5, 0.7 * WALL),
  line(7, 1.5, 7, 4.5, 0.7 * WALL),
  line(7, 4.5, 7.2, 5.1, 0.7 * WALL),
  line(7.2, 5.1, 7, 5.7, 0.7 * WALL),
];
/**
 * Twelve boards of 5 metres make 60 metres within an outline of 18, far more than the half from
 * which on a room is doubtful.
 */
const boards = row(12, (index) => line(6.4 + 0.25 * index, 0.5, 6.4 + 0.25 * index, 5.5, WALL));

// The bathtub is not cut out, though it covers 0.8 × 1.7 = 1.36; its lines away from the walls
// come to 6.9 metres at most, 0.38 of the outline, so the room isn't doubtful. The shaft is cut
// out: 19.44 − 1.6 × 1.7 = 16.72.
test.each<[string, readonly WallSegment[], area: number, isDoubtful: boolean]>([
  [
    "a bathtub as heavy as the walls",
    [...door, ...box(8.9, 0.3, 9.7, 2, WALL), ...box(8.95, 0.4, 9.65, 1.9, WALL)],
    19.44,
    false,
  ],
  ["the leaf of an open door in line with a shaft", [...upperDoor, ...box(8.1, 0.3, 9.7, 2, WALL)], 16.72, true],
  ["the broken line of stairs, which may be a thin wall", [...door, ...brokenLine], 19.44, true],
  ["boards drawn like the walls", [...door, ...boards], 19.44, true],
])("a room doesn't end at %s; where it may do so all the same, it is to be checked", (_, lines, area, isDoubtful) => {
  const point = { x: 8 * METRE, y: 3.5 * METRE };
  const walls = [...sheet, ...outerWalls(), ...innerWall()];
  const room = findRoom([...walls, ...lines], point, { unitsPerMetre: METRE, budgetMs: 10_000 });
  expect(room && polygonArea(room.ring) / METRE ** 2).toBeCloseTo(area, 1);
  expect(room?.isDoubtful).toBe(isDoubtful);
});

test("pillars are cut out of a room, furniture isn't, and drawings without weights tell no rooms", () => {
  const point = { x: METRE, y: 3.7 * METRE };
  const options = { unitsPerMetre: METRE, budgetMs: 10_000 };
  const room = findRoom([...drawn, ...pillar], point, options);
  // A single island is expected, the pillar of 0.3 × 0.3. The table at 2, 2 is larger but drawn
  // with `FINE`, too light against the walls to count as one.
  expect(room?.islands.map((island) => polygonArea(island) / METRE ** 2)).toEqual([expect.closeTo(0.09, 2)]);
  const weightless = drawn.map(([from, to]): WallSegment => [from, to, 0]);
  expect(findRoom(weightless, point, options)).toBeNull();
});

/** The walls first. */
const house = [
  ...outerWalls(1),
  ...innerWall(1),
  ...swing,
  ...door,
  ...box(0.3, 4, 0.9, 5.2, 1),
  ...box(2, 2, 3.6, 2.8, 1),
  ...box(2.1, 2.1, 3.5, 2.7, 1),
  line(0.3, 1.5, 6, 1.5, 1),
  line(0.25, 1.45, 0.35, 1.55, 1),
  line(5.95, 1.45, 6.05, 1.55, 1),
];
/**
 * Two boxes of four lines each for the outer walls and two for the inner one. `inPens` tells walls
 * by their index alone, so this must change with them.
 */
const WALL_LINES = 16;
const inPens = (wall: number, other: number) =>
  house.map(([from, to], index): WallSegment => [from, to, index < WALL_LINES ? wall : other]);

test.each<[string, readonly WallSegment[]]>([
  ["one pen for all", inPens(FINE, FINE)],
  ["walls in a pale colour", inPens(0.15, WALL)],
  ["axes heavier than the walls", [...inPens(FINE, FINE), line(6.05, -3, 6.05, 9, 0.9), line(-3, 3.3, 13, 3.3, 0.9)]],
])("where pens don't tell the walls, their shapes do: %s", (_, lines) => {
  for (const [x, y, area] of [
    [1, 3.7, 30.78],
    [8.8, 2.5, 19.44],
  ]) {
    const room = findRoom(
      [...sheet, ...lines],
      { x: x * METRE, y: y * METRE },
      { unitsPerMetre: METRE, budgetMs: 10_000 },
    );
    // A share of the expected area, so the outline may be off by half a percent: about 0.15 square
    // metres on the left.
    expect(room && polygonArea(room.ring) / METRE ** 2 / area).toBeCloseTo(1, 2);
  }
});

// The basin is half an ellipse on the inner face of the wall, 0.6 wide and 0.4 deep, and covers
// about 0.19 square metres. One decimal allows for 0.05 only, so the test fails if the basin is
// cut out of the room.
test("round furniture at a wall belongs to the room where it is drawn with the pen of the walls", () => {
  const basin = row(12, (index) => {
    const [from, to] = [index, index + 1].map((step) => (step * Math.PI) / 12);
    const [x, y] = [8, 0.3];
    return line(
      x + 0.3 * Math.cos(from),
      y + 0.4 * Math.sin(from),
      x + 0.3 * Math.cos(to),
      y + 0.4 * Math.sin(to),
      FINE,
    );
  });
  const point = { x: 8.8 * METRE, y: 2.5 * METRE };
  const options = { unitsPerMetre: METRE, budgetMs: 10_000 };
  const room = findRoom([...sheet, ...inPens(FINE, FINE), ...basin], point, options);
  expect(room && polygonArea(room.ring) / METRE ** 2).toBeCloseTo(19.44, 1);
});
