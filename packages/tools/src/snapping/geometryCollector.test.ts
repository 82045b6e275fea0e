/*
 * Feeds small paths to a GeometryCollector and compares the columns it returns, in hundredths of a
 * page unit, with expected values. The `collect` helper gives all its paths to one fresh
 * collector, so duplicates are dropped across paths as well as within one. The counts tell what
 * was offered from what was kept, and the curve cases read the flag bits to see where chords meet.
 * Tests that need a paint style, a matrix or a throw drive the collector directly.
 */
import { cubicAt } from "@quorvel/annotations/geometry/paths/path";
import { pointDistance } from "@quorvel/core/geometry/point";
import { describe, expect, test } from "vitest";
import {
  type CollectorOptions,
  GeometryCollector,
  GeometryLimitError,
  type PathCommand,
  roundHalfEven,
} from "./geometryCollector";

function collect(paths: readonly (readonly PathCommand[])[], options?: CollectorOptions) {
  const collector = new GeometryCollector(options);
  for (const path of paths) collector.addPath(path);
  return collector.collect();
}

const square: PathCommand[] = [["R", 10, 10, 5, 5]];
const corner: PathCommand[] = [
  ["M", 0, 0],
  ["L", 1, 0],
  ["L", 1, 1],
];

// A rectangle offers its start, then a segment and an end for each of four sides: 1 + 4 * 2 = 9,
// though the last end repeats the start. A line drawn back equals the first, since direction
// doesn't count. 1e9 becomes 1e11 hundredths, too large for the 32-bit columns, and NaN fails the
// same range check, so segments touching either are neither stored nor counted.
test.each<[string, PathCommand[][], { segments: number; vertices: number; shapes: number; offered: number }]>([
  ["a rectangle", [square], { segments: 4, vertices: 4, shapes: 1, offered: 9 }],
  ["the same rectangle twice", [square, square], { segments: 4, vertices: 4, shapes: 2, offered: 18 }],
  ["a line drawn back", [[...corner, ["L", 1, 0]]], { segments: 2, vertices: 3, shapes: 1, offered: 7 }],
  [
    "a line without length",
    [
      [
        ["M", 1, 1],
        ["L", 1, 1],
      ],
    ],
    { segments: 0, vertices: 1, shapes: 1, offered: 1 },
  ],
  ["a start alone", [[["M", 1, 1]]], { segments: 0, vertices: 0, shapes: 0, offered: 0 }],
  ["a line from nowhere", [[["L", 1, 1]]], { segments: 0, vertices: 0, shapes: 0, offered: 0 }],
  ["a close from nowhere", [[["Z"]]], { segments: 0, vertices: 0, shapes: 0, offered: 0 }],
  [
    "a line out of all bounds",
    [
      [
        ["M", 0, 0],
        ["L", 1e9, 0],
        ["L", Number.NaN, 0],
        ["L", 5, 5],
        ["L", 6, 5],
      ],
    ],
    { segments: 1, vertices: 3, shapes: 1, offered: 4 },
  ],
])("%s", (_, paths, expected) => {
  const { segAx, vertX, shapeCount, rawCount } = collect(paths);
  expect({ segments: segAx.length, vertices: vertX.length, shapes: shapeCount, offered: rawCount }).toEqual(expected);
});

test("places paths on the page in hundredths", () => {
  const collector = new GeometryCollector();
  // The matrix sends (x, y) to (10 - 2y, 2x + 0.125). The y values 12.5 and 212.5 are halves,
  // which go to the even 12 and 212.
  collector.addPath(corner, { stroked: false, filled: true }, [0, 2, -2, 0, 10, 0.125]);
  const { segAx, segAy, segBx, segBy } = collector.collect();
  expect([segAx, segAy, segBx, segBy].map((column) => [...column])).toEqual([
    [1000, 1000],
    [12, 212],
    [1000, 800],
    [212, 212],
  ]);
});

test("paint that can't be seen collects nothing", () => {
  const collector = new GeometryCollector();
  // 0.001 * 255 rounds to 0, so the path is skipped before anything is counted.
  collector.addPath(square, { stroked: true, filled: false, strokeAlpha: 0.001 });
  collector.addPath(square, { stroked: false, filled: false });
  expect(collector.collect()).toMatchObject({ shapeCount: 0, rawCount: 0 });
  // The fill keeps its default alpha of 1, and one visible paint is enough.
  collector.addPath(square, { stroked: true, filled: true, strokeAlpha: 0 });
  expect(collector.collect().shapeCount).toBe(1);
});

describe("curves", () => {
  const points = [
    { x: 0, y: 0 },
    { x: 0, y: 20 },
    { x: 40, y: 20 },
    { x: 40, y: 0 },
  ] as const;
  const arch: PathCommand[] = [
    ["M", 0, 0],
    ["C", 0, 20, 40, 20, 40, 0],
  ];

  test("become chords whose inner ends are marked", () => {
    const { segFlags, segAx, segAy, segBx, segBy, vertX } = collect([arch]);
    // The arch takes 26 chords, as sqrt(0.75 * 4472 / 5) is about 25.9. The first is 1 + 4, the
    // last 1 + 2, and those between carry all three bits.
    const inner = Array.from({ length: segFlags.length - 2 }, () => 7);
    expect([...segFlags]).toEqual([5, ...inner, 3]);
    expect([...vertX]).toEqual([0, 4000]);
    // Each chord's middle, where it strays furthest, is within the tolerance and the rounding of its ends.
    const onCurve = Array.from({ length: 5000 }, (_, at) => cubicAt(points, at / 5000));
    const strays = Array.from(segAx, (_, chord) => {
      const middle = { x: (segAx[chord] + segBx[chord]) / 200, y: (segAy[chord] + segBy[chord]) / 200 };
      return Math.min(...onCurve.map((point) => pointDistance(point, middle)));
    });
    expect(Math.max(...strays)).toBeLessThan(0.06);
  });

  test("a nearly straight one is one chord", () => {
    const { segFlags, vertX } = collect([
      [
        ["M", 0, 0],
        ["C", 10, 0.01, 20, 0.01, 30, 0],
      ],
    ]);
    expect([[...segFlags], vertX.length]).toEqual([[1], 2]);
  });

  // The tolerance alone would ask for 437 chords; `maxChordsPerCurve` caps them at its default.
  test("a huge one stops at 64 chords", () => {
    expect(
      collect([
        [
          ["M", 0, 0],
          ["C", 0, 9000, 9000, 9000, 9000, 0],
        ],
      ]).segFlags.length,
    ).toBe(64);
  });

  // The cubic's controls lie two thirds of the way from each end to (15, 30): (10, 20) and (20,
  // 20).
  test("a quadratic curve passes where its cubic does", () => {
    const quadratic = collect([
      [
        ["M", 0, 0],
        ["Q", 15, 30, 30, 0],
      ],
    ]);
    expect(quadratic).toEqual(
      collect([
        [
          ["M", 0, 0],
          ["C", 10, 20, 20, 20, 30, 0],
        ],
      ]),
    );
  });

  test("can be left out but for their ends", () => {
    const { segAx, vertX } = collect([arch], { curves: "ends" });
    expect([segAx.length, [...vertX]]).toEqual([0, [0, 4000]]);
  });
});

test("stops at its limit", () => {
  const collector = new GeometryCollector({ shapeLimit: 3 });
  // The start and the first segment are items 1 and 2. The third, the vertex at (1, 0), throws
  // before it is stored, so the segment stays.
  expect(() => collector.addPath(corner)).toThrow(new GeometryLimitError(3));
  expect(collector.collect().segAx.length).toBe(1);
  expect(() => new GeometryCollector({ shapeLimit: 0 })).toThrow("shapeLimit must be positive");
  expect(() => new GeometryCollector({ curveTolerance: -1 })).toThrow("curveTolerance must be positive");
});

// `toBe` tells -0 from 0, so -0.5 and -0.2 also check that no negative zero comes out.
test.each([
  [0.5, 0],
  [1.5, 2],
  [2.5, 2],
  [-0.5, 0],
  [-1.5, -2],
  [2.4999, 2],
  [-0.2, 0],
])("rounds %d to %d", (value, whole) => expect(roundHalfEven(value)).toBe(whole));
