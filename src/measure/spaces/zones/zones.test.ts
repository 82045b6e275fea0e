/*
 * Checks the parting of measurements between zones and the summary made from it. Small rectangles
 * serve for cases that can be worked out by hand. Harder shapes are held against a second way of
 * reckoning: the net areas from prepareSpaces, or a count of sample points. The last tests cover
 * outlines too big to cut, the totals in the CSV, and a floor with many rooms.
 */
import { seededRandom } from "@quorvel/annotations/geometry/paths/randomSource";
import type { Point } from "@quorvel/core/geometry/geometry";
import { expect, test } from "vitest";
import { prepareSpaces } from "../analysis/prepareSpaces";
import type { SpaceShape } from "../analysis/spaceAnalysis";
import { placeInOutline } from "../analysis/spaceOutlines";
import { type ZoneGeometry, type ZoneItem, zoneShares } from "./zoneShares";
import { zoneShareText, zoneSummaryCsv, zoneSummaryRows } from "./zoneSummary";

const box = (x1: number, y1: number, x2: number, y2: number): Point[] => [
  { x: x1, y: y1 },
  { x: x2, y: y1 },
  { x: x2, y: y2 },
  { x: x1, y: y2 },
];
/**
 * The id is the name, so that the tests can look for shares by name. The empty number leaves just
 * the name in the texts.
 */
const zone = (name: string, polygon: readonly Point[], ...cutouts: Point[][]): SpaceShape => ({
  ...{ id: name, page: 0, polygon, cutouts },
  info: { name, number: "" },
});
const path = (...coords: readonly (readonly [number, number])[]): ZoneGeometry => ({
  kind: "path",
  points: coords.map(([x, y]) => ({ x, y })),
});
const area = (...rings: readonly [Point[], ...Point[][]]): ZoneGeometry => ({ kind: "area", rings });
/**
 * With the usual value of 100, each share reads as a percentage.
 */
const measured = (geometry: ZoneGeometry, value = 100, measureLabel = "Area"): ZoneItem => ({
  ...{ id: "item", page: 0, subject: "Wall", measureLabel, scale: "1:100", unit: "m", value, geometry },
});

/**
 * A and B meet at x = 50. The third zone lies wholly inside A, and the last covers the right half
 * of A and the first quarter of B.
 */
const A = zone("A", box(0, 0, 50, 50));
const B = zone("B", box(50, 0, 150, 50));
const inA = zone("in A", box(10, 10, 30, 30));
const overA = zone("over A", box(25, 0, 75, 50));

// The line from 40 to 140 is 100 long, with 10 in A and 90 in B. The area with a hole keeps 5,000
// - 1,250 = 3,750, of which A has 2,500, or 66.67 percent. Where zones overlap, the shares may
// pass 100, as in A 100 and over A 50. The hair's breadth must leave no share for B at all: even a
// tiny one would show up in the text as "B 0".
test.each<readonly [what: string, zones: readonly SpaceShape[], geometry: ZoneGeometry, text: string]>([
  ["a line across", [A, B], path([40, 10], [140, 10]), "A 10, B 90"],
  ["a line that leaves", [A, B], path([-50, 10], [50, 10]), "A 50, No zone 50"],
  ["a line on a shared edge", [A, B], path([50, 0], [50, 50]), "A 100"],
  ["an area across", [A, B], area(box(25, -50, 75, 50)), "A 25, B 25, No zone 50"],
  ["an area in a room of a zone", [A, inA], area(box(10, 10, 30, 30)), "in A 100"],
  ["an area round a room of a zone", [A, inA], area(box(0, 0, 40, 20)), "A 75, in A 25"],
  ["an area in two zones at once", [A, overA], area(box(0, 0, 50, 50)), "A 100, over A 50"],
  ["an area with a hole", [A, B], area(box(0, 0, 100, 50), box(50, 0, 75, 50)), "A 66.67, B 33.33"],
  ["a hair's breadth of the next room", [A, B], area(box(0, 0, 50.00001, 50)), "A 100"],
  ["a point", [A, B], { kind: "point", point: { x: 60, y: 5 } }, "B 100"],
  ["a path without length", [A], path([5, 5], [5, 5]), "A 100"],
])("%s", (_, zones, geometry, text) => {
  const { items, zones: known, limited } = zoneShares(zones, [measured(geometry)]);
  // The plus turns the fixed text back into a number, which drops needless zeros: "10.00" becomes
  // "10", while "66.67" stays.
  expect(zoneShareText(items[0], known, (value) => String(+value.toFixed(2)))).toBe(text);
  expect(limited).toBe(false);
});

test("an area over a whole floor gives each zone its net area", () => {
  // A triangle, so that the net area also depends on slanted edges.
  const column = [
    { x: 30, y: 5 },
    { x: 40, y: 10 },
    { x: 30, y: 15 },
  ];
  const zones = [
    zone("floor", box(0, 0, 100, 50), box(80, 10, 90, 20)),
    // One cut-out lies free, one under a room inside, one reaches into that room, and one out of its own.
    zone("hall", box(0, 0, 60, 50), column, box(12, 32, 16, 36), box(25, 25, 45, 45), box(55, 40, 65, 45)),
    zone("room", [
      { x: 10, y: 30 },
      { x: 30, y: 30 },
      { x: 40, y: 48 },
      { x: 10, y: 48 },
    ]),
    zone("next door", box(100, 0, 120, 50), box(100, 0, 105, 5)),
  ];
  const net = prepareSpaces(zones, []).rows.map(({ id, netPt2 }) => [id, expect.closeTo(netPt2, 6)]);
  // The box measures 140 by 70 and its value is that same product, so each share comes out as an
  // area and can be compared with netPt2 directly.
  const { items } = zoneShares(zones, [measured(area(box(-10, -10, 130, 60)), 140 * 70)]);
  expect(items[0].shares.map(({ zoneId, value }) => [zoneId, value])).toEqual(net);
});

/** A star with its points at random distances. */
function star(random: () => number, centre: Point, size: number): Point[] {
  // The angle grows from point to point, so the outline never crosses itself, however the radius
  // jumps between 0.3 and 1 times the size.
  return Array.from({ length: 9 }, (_, i) => {
    const [angle, radius] = [(i / 9) * 2 * Math.PI, size * (0.3 + 0.7 * random())];
    return { x: centre.x + radius * Math.cos(angle), y: centre.y + radius * Math.sin(angle) };
  });
}

test("areas of any shape agree with counting points", () => {
  const random = seededRandom("zones");
  for (let round = 0; round < 8; round++) {
    // Centres between 30 and 70 with a reach of up to 40 keep the stars between -10 and 110,
    // inside the grid counted below.
    const place = () => ({ x: 30 + 40 * random(), y: 30 + 40 * random() });
    const zones = [zone("one", star(random, place(), 40)), zone("two", star(random, place(), 40))];
    const outline = star(random, place(), 40);
    const { items } = zoneShares(zones, [measured(area(outline), 1)]);
    const counts = { all: 0, one: 0, two: 0, none: 0 };
    for (let x = -20; x < 120; x += 0.5) {
      for (let y = -20; y < 120; y += 0.5) {
        const point = { x: x + 0.123, y: y + 0.321 };
        if (placeInOutline(point, outline) !== "in") continue;
        // A point in both stars counts for each, just as the common part of overlapping zones
        // stands in both shares. The three fractions can therefore add up to more than 1.
        const [one, two] = zones.map(({ polygon }) => placeInOutline(point, polygon) === "in");
        counts.all++;
        if (one) counts.one++;
        if (two) counts.two++;
        if (!one && !two) counts.none++;
      }
    }
    const share = (id: string) => items[0].shares.find(({ zoneId }) => zoneId === id)?.value ?? 0;
    const counted = [counts.one, counts.two, counts.none].map((count) => count / counts.all);
    for (const [index, value] of [share("one"), share("two"), items[0].none].entries()) {
      // The grid has a step of 0.5 and only comes near the true area, hence the tolerance of two
      // hundredths.
      expect(Math.abs(value - counted[index])).toBeLessThan(0.02);
    }
  }
});

test("what is too big to cut goes to the zone at its centre, and is told", () => {
  // The path runs from x = 0 to 124.95, so the centre of its box is at about 62.5, in B, which
  // gets the whole value. The short path after it must still be cut into halves: one item over the
  // limit doesn't stop the others.
  const points = Array.from({ length: 2500 }, (_, i) => [i / 20, 10] as const);
  const { items, limited } = zoneShares([A, B], [measured(path(...points)), measured(path([0, 10], [100, 10]))]);
  expect(limited).toBe(true);
  expect(items.map(({ shares }) => shares.map(({ zoneId, value }) => [zoneId, value]))).toEqual([
    [["B", 100]],
    [
      ["A", 50],
      ["B", 50],
    ],
  ]);
});

test("the summary adds up by zone, without angles", () => {
  // The first line is parted evenly, 1 to A and 1 to B. With the 4 of the second line, A has a
  // total of 5 from 2 items. B is given first, but the rows are sorted by name.
  const shares = zoneShares(
    [B, A],
    [
      measured(path([40, 10], [60, 10]), 2, "Length"),
      measured(path([0, 10], [20, 10]), 4, "Length"),
      measured({ kind: "point", point: { x: 500, y: 0 } }, 1, "Count"),
      measured({ kind: "point", point: { x: 5, y: 5 } }, 90, "Angle"),
    ],
  );
  // The last line ends in a line break, too, so the split leaves an empty text at the end.
  expect(zoneSummaryCsv(zoneSummaryRows(shares)).split("\r\n")).toEqual([
    "Zone,Subject,Measurement,Scale,Items,Total,Unit",
    ...["A,Wall,Length,1:100,2,5,m", "B,Wall,Length,1:100,1,1,m", "No zone,Wall,Count,1:100,1,1,m", ""],
  ]);
});

test("two thousand rooms on one floor are cut at once", () => {
  const random = seededRandom("rooms");
  // Each room is 18 wide in a cell of 20 and is moved by less than 1, so no two rooms touch. Fifty
  // to a row makes 40 rows, which fills the floor of 1,000 by 800.
  const rooms = Array.from({ length: 2000 }, (_, i) => {
    const [x, y] = [(i % 50) * 20 + random(), Math.floor(i / 50) * 20 + random()];
    return zone(`${i}`, box(x, y, x + 18, y + 18));
  });
  const floor = measured(area(box(0, 0, 1000, 800)), 800_000);
  const { items, limited } = zoneShares(rooms, [floor, ...rooms.map(({ polygon }) => measured(area([...polygon]), 1))]);
  expect(limited).toBe(false);
  // 800,000 less 2,000 times 324 leaves 152,000 outside the rooms.
  expect(items[0].none).toBeCloseTo(800_000 - 2000 * 18 ** 2, 0);
  expect(items.slice(1).every(({ shares, none }) => shares.length === 1 && none === 0)).toBe(true);
});
