/*
 * Checks page indexes from the outside: paths go in through a collector, and the crossings or the
 * snapped point that come out are compared. Paths and snapped points are in page units, while
 * `crossings` and the columns of `g` hold hundredths, so a meeting at (5, 5) is expected there as
 * 500, 500. A snap to crossings with a distance limit takes another way through the index than one
 * without, and both are held to the same answer. `frame` is built once and shared by its group,
 * and it keeps its list of crossings after the first query that needs it.
 */
import { describe, expect, test } from "vitest";
import { findCrossings } from "./crossings";
import type { CollectorOptions, PathCommand } from "./geometryCollector";
import { PageGeometryIndex, SNAP_MODES } from "./pageGeometryIndex";

type Line = readonly [number, number, number, number];

/**
 * Gives each line a path of its own, so a line's position in the list is both its segment id and
 * its shape id. The expected ids below rest on that.
 */
function indexOf(lines: readonly Line[], options?: CollectorOptions): PageGeometryIndex {
  return PageGeometryIndex.build((collector) => {
    for (const [x1, y1, x2, y2] of lines) {
      collector.addPath([
        ["M", x1, y1],
        ["L", x2, y2],
      ]);
    }
  }, options);
}

describe("crossings", () => {
  // 2e9 in hundredths. The product of two such numbers, 4e18, is far above 2 ** 53 (about 9e15),
  // up to which doubles hold every whole number.
  const far = 20_000_000;

  test.each<[string, Line[], number[][]]>([
    [
      "an X",
      [
        [0, 0, 10, 10],
        [0, 10, 10, 0],
      ],
      [[500, 500]],
    ],
    [
      "a corner",
      [
        [0, 0, 10, 0],
        [10, 0, 10, 10],
      ],
      [],
    ],
    [
      "a line that ends on another",
      [
        [0, 0, 10, 0],
        [5, 0, 5, 10],
      ],
      [],
    ],
    [
      "parallel lines",
      [
        [0, 0, 10, 10],
        [1, 0, 11, 10],
      ],
      [],
    ],
    [
      "lines on each other",
      [
        [0, 0, 10, 10],
        [5, 5, 15, 15],
      ],
      [],
    ],
    [
      "three lines through one point",
      [
        [0, 0, 10, 10],
        [0, 10, 10, 0],
        [5, 0, 5, 10],
      ],
      [[500, 500]],
    ],
    // In doubles these products lose the hundredth that parts the end from the line.
    [
      "a line that ends on another, far out",
      [
        [-far, -far, far, far - 0.01],
        [0, -0.01, 9, -50],
      ],
      [],
    ],
    [
      "a line that ends just past another, far out",
      [
        [-far, -far, far, far],
        [0, 0.01, 9, -50],
      ],
      [[0, 0]],
    ],
  ])("%s", (_, lines, expected) => {
    const { x: columns, y: rows } = indexOf(lines).crossings;
    expect([...columns].map((x, at) => [x, rows[at]])).toEqual(expected);
  });

  // Halfway along, the arch is at x = (3 * 40 + 40) / 8 = 20 and y = (3 * 20 + 3 * 20) / 8 = 15,
  // right on the upright line.
  test("a curve is crossed also where two of its chords meet", () => {
    const arch: PathCommand[] = [
      ["M", 0, 0],
      ["C", 0, 20, 40, 20, 40, 0],
    ];
    const index = PageGeometryIndex.build((collector) => {
      collector.addPath(arch);
      collector.addPath([
        ["M", 20, 0],
        ["L", 20, 30],
      ]);
    });
    const { segBx, segFlags } = index.g;
    // Makes sure that a chord really ends at x = 20. Otherwise the crossing could lie in the
    // middle of a chord and the next check would prove nothing about joints.
    expect([...segBx].some((x, id) => x === 2000 && segFlags[id] === 7)).toBe(true);
    expect([[...index.crossings.x], [...index.crossings.y]]).toEqual([[2000], [1500]]);
  });

  test("stop at their limit, the first segments' first", () => {
    // Ten level lines at y = 0.5 to 18.5 and ten upright ones at x = 1 to 19. Each pair meets away
    // from its ends, which gives 100 crossings.
    const grid = Array.from({ length: 20 }, (_, at): Line => (at % 2 ? [at, 0, at, 30] : [0, at + 0.5, 30, at + 0.5]));
    const { g, segmentTree, crossings } = indexOf(grid);
    expect(crossings.segA.length).toBe(100);
    // Segment 0 has only ten crossings, so a limit of 12 has to cut within those of later
    // segments.
    const few = findCrossings(g, segmentTree, 12);
    expect([few.x.length, few.segA, few.segB]).toEqual([12, crossings.segA.slice(0, 12), crossings.segB.slice(0, 12)]);
  });
});

// The first line is exactly 0.4 long and gets no midpoint, so its start snaps to the second
// line's. That one's middle, 20.5 hundredths, is rounded half to even: 20, or 0.2.
test("only lines longer than the least length have a midpoint", () => {
  const lines: Line[] = [
    [0, 0, 0.4, 0],
    [0, 5, 0.41, 5],
    [9, 9, 9, 7],
  ];
  const index = indexOf(lines);
  const middles = lines.map(([x, y]) => index.snapToNearest(x, y, { modes: SNAP_MODES.Midpoint }));
  expect(middles.map(({ x, y }) => [x, y])).toEqual([
    [0.2, 5],
    [0.2, 5],
    [9, 8],
  ]);
});

test("crossings worked out near a point are those of the whole page", () => {
  // Repeatable, and between -1 and 1, as the remainder keeps the sine's sign.
  const random = (seed: number) => (Math.sin(seed) * 1e4) % 1;
  const lines = Array.from({ length: 300 }, (_, at): Line => {
    const [x, y] = [50 * random(at), 50 * random(at + 0.5)];
    return [x, y, x + 12 * random(at + 0.2), y + 12 * random(at + 0.7)];
  });
  const index = indexOf(lines);
  const modes = SNAP_MODES.Intersection;
  for (let at = 0; at < 200; at++) {
    const [x, y] = [50 * random(3 * at), 50 * random(7 * at)];
    // Without a distance limit the answer comes from the tree over all crossings of the page.
    const nearest = index.snapToNearest(x, y, { modes });
    // A finite limit makes the index work out crossings around the point instead. Points lie
    // within 50 of the origin on each axis and lines within 62, so 200 leaves no crossing out.
    expect(index.snapToNearest(x, y, { modes, maxDistance: 200 })).toEqual(nearest);
    // A reach just short of the nearest crossing must find none, not one that lies beyond it.
    expect(index.snapToNearest(x, y, { modes, maxDistance: 0.999 * nearest.distance }).found).toBe(false);
  }
});

test("dots are snapped to, too", () => {
  const index = PageGeometryIndex.build((collector) => {
    collector.addPath([
      ["M", 5, 5],
      ["L", 5, 5],
    ]);
    collector.addPath([
      ["M", 0, 0],
      ["L", 3, 0],
    ]);
  });
  // The dot is 0.4 away, the other line's nearer end more than 5.
  expect(index.snapToNearest(4.6, 5)).toMatchObject({ modeName: "endpoint", x: 5, y: 5, shapeId: 0 });
});

describe("snapping", () => {
  // A post at (0, 0) to (0, 20); a floor from (10, 0) to (40, 0); a brace that crosses the floor at (20, 0).
  const frame = indexOf([
    [0, 0, 0, 20],
    [10, 0, 40, 0],
    [15, -5, 25, 5],
  ]);
  const { All, Endpoint, Intersection, Midpoint, OnLine } = SNAP_MODES;

  // Each row holds the query, its options, and the expected mode and point. From (13, 1) the
  // corner (10, 0) is about 3.16 away and the floor 1, so only `points-first` or leaving out
  // `OnLine` picks the corner. At (20, 0) the crossing and the brace's midpoint are equally near,
  // and the crossing wins because it is offered first. Limits are exclusive: (0, 23) is exactly 3
  // from the post's end.
  test.each([
    [
      "a corner before a nearer line",
      13,
      1,
      { modes: All, maxDistance: 5, priority: "points-first" },
      "endpoint",
      10,
      0,
    ],
    ["the nearer line", 13, 1, { modes: All, maxDistance: 5 }, "online", 13, 0],
    [
      "a line where no point is in reach",
      33,
      1,
      { modes: All, maxDistance: 5, priority: "points-first" },
      "online",
      33,
      0,
    ],
    ["points alone unless told otherwise", 13, 1, {}, "endpoint", 10, 0],
    ["no mode as the points", 13, 1, { modes: 0 }, "endpoint", 10, 0],
    ["a crossing before the midpoint on it", 20, 1, { modes: Intersection | Midpoint }, "intersection", 20, 0],
    ["a midpoint", 26, 1, {}, "midpoint", 25, 0],
    ["no foot past a line's end", 45, 1, { modes: OnLine, maxDistance: 6 }, null, 45, 1],
    ["nothing at the very limit", 0, 23, { modes: Endpoint, maxDistance: 3 }, null, 0, 23],
    ["nothing without a distance", 0, 0, { maxDistance: 0 }, null, 0, 0],
    ["nothing from nowhere", Number.NaN, 0, { modes: All }, null, Number.NaN, 0],
  ] as const)("%s", (_, x, y, options, modeName, toX, toY) => {
    const snap = frame.snapToNearest(x, y, options);
    expect(snap).toMatchObject({ found: modeName !== null, modeName, x: toX, y: toY });
    expect(snap.distance).toBeCloseTo(modeName ? Math.hypot(x - toX, y - toY) : Number.POSITIVE_INFINITY);
  });

  test("says what it snapped to", () => {
    expect(frame.snapToNearest(20, 1, { modes: Intersection })).toMatchObject({
      shapeId: 1,
      segmentIds: [1, 2],
      mode: 4,
    });
    // The foot is at (0, 5), a quarter of the way up the post of 20.
    expect(frame.snapToNearest(1, 5, { modes: OnLine })).toMatchObject({ shapeId: 0, segmentIds: [0], t: 0.25 });
    expect(frame.segment(1)).toEqual({ ax: 10, ay: 0, bx: 40, by: 0, shapeId: 1, curve: false, ink: 0, dashed: false });
    expect(() => frame.segment(3)).toThrow(new RangeError("no segment 3"));
  });

  test("of lines on each other the last drawn wins, but none out of reach", () => {
    const index = indexOf([
      [0, 0, 30, 10],
      [3, 1, 27, 9],
      [0, 50, 30, 50],
    ]);
    // The first two lines both lie on y = x / 3. The third has the highest id but is almost 43
    // away, so it would win if the drawing order alone decided.
    expect(index.snapToNearest(14.303, 7.117, { modes: OnLine }).segmentIds).toEqual([1]);
    // Rounded to hundredths this point lies before the line's start.
    const short = indexOf([
      [10, 0, 20, 0],
      [0, 900, 90, 900],
    ]);
    // 1000.1 hundredths round to 1000, where the foot falls on the line's start and its distance
    // counts as infinite. Taken as the reach, that would let in the later line at y = 900.
    expect(short.snapToNearest(10.001, 3, { modes: OnLine })).toMatchObject({ segmentIds: [0], y: 0 });
  });

  test("an index that was sent elsewhere answers the same", () => {
    // A structured clone loses the prototype, and with it methods and getters such as `stats`. The
    // revived index also starts without known crossings and has to work them out again.
    const sent = PageGeometryIndex.revive(structuredClone(frame));
    expect(sent.snapToNearest(20, 1)).toEqual(frame.snapToNearest(20, 1));
    expect(sent.stats).toEqual({ segments: 3, endpoints: 6, shapes: 3 });
  });
});

describe("snapping in pixels", () => {
  // At 144 dpi the turned page is 400 pixels wide and 200 high.
  const page = { box: [0, 0, 100, 200], rotation: 90 } as const;
  // Turned by 90 degrees at two pixels a unit, page (x, y) is drawn at pixel (2y, 2x), so the
  // line's ends are at (40, 20) and (40, 60.4).
  const index = indexOf([[10, 20, 30.2, 20]], { page });

  test("follows the page's turn and resolution", () => {
    expect(index.snapToNearestPixel(43, 59, { dpi: 144 })).toMatchObject({ modeName: "endpoint", x: 40, y: 60 });
    const exact = index.snapToNearestPixel(43, 59, { dpi: 144, roundToPixel: false });
    expect([exact.x, exact.y]).toEqual([40, expect.closeTo(60.4)]);
    // The end is about 3.3 pixels away. When nothing is found, the query's own pixel comes back.
    expect(index.snapToNearestPixel(43, 59, { dpi: 144, radiusPixels: 3 })).toMatchObject({
      found: false,
      x: 43,
      y: 59,
    });
  });

  test("refuses what it can't work with", () => {
    expect(() => index.snapToNearestPixel(0, 0, { dpi: 0 })).toThrow("dpi must be positive");
    expect(() => indexOf([]).snapToNearestPixel(0, 0, { dpi: 72 })).toThrow("needs the page box");
    // Building accepts the odd rotation; it is refused only when pixels are asked for.
    const crooked = indexOf([], { page: { ...page, rotation: 45 } });
    expect(() => crooked.snapToNearestPixel(0, 0, { dpi: 72 })).toThrow("rotation must be a multiple of 90, got 45");
    // Positive, so it passes the check, but the square of its scale, about 2e-404, underflows to
    // 0. A page matrix without an inverse means nothing found, not an error.
    expect(index.snapToNearestPixel(7, 8, { dpi: 1e-200 })).toMatchObject({ found: false, x: 7, y: 8 });
  });
});
