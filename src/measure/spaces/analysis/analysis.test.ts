/*
 * Checks the analysis of spaces on a page: how they nest and overlap, which items fall in which
 * space, and the records, label places and texts made from them. Most tests feed small rectangles
 * and point items to prepareSpaces and read its rows; the last one passes such rows on to the text
 * functions. Lengths and areas stay in points until a ScaleInfo turns them into metres or feet.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { describe, expect, test } from "vitest";
import { prepareSpaces, type SpaceItem } from "./prepareSpaces";
import type { ScaleInfo, SpaceShape } from "./spaceAnalysis";
import { placeInOutline, spaceLabelPoint } from "./spaceOutlines";
import { nextNumber, spaceOf, withSpace } from "./spaceRecord";
import { spaceLabelText, spaceQuantityRows } from "./spaceTexts";

/**
 * Four corners in order around the rectangle, without repeating the first.
 */
const box = (x1: number, y1: number, x2: number, y2: number): Point[] => [
  { x: x1, y: y1 },
  { x: x2, y: y1 },
  { x: x2, y: y2 },
  { x: x1, y: y2 },
];
const space = (id: string, polygon: readonly Point[], page = 0): SpaceShape => ({
  ...{ id, page, polygon },
  info: { name: id, number: "" },
});
/**
 * The id is made of group and place, so items alike in both share an id. They still count one by
 * one, as the two windows at 10, 10 show.
 */
const item = (group: string, x: number, y: number, value?: number, unit = "m"): SpaceItem => ({
  ...{ id: `${group} ${x} ${y}`, page: 0, group, point: { x, y } },
  ...(value !== undefined && { measures: [{ label: "Length", unit, value }] }),
});
/**
 * At 0.1 m per point, a square point is 0.01 m², so 100 pt² make 1 m².
 */
const METRIC: ScaleInfo = { metresPerPoint: 0.1, system: "metric", scale: "1:283" };

describe("spaces", () => {
  test("lie in each other, and have what lies in them", () => {
    // This outline repeats its first corner at the end, which must not add to the perimeter of
    // 400.
    const floor = space("Floor", [...box(0, 0, 100, 100), { x: 0, y: 0 }]);
    const { rows, unassigned, limited } = prepareSpaces(
      [
        space("Room", box(50, 10, 90, 50)),
        floor,
        space("Shaft", box(60, 20, 70, 30)),
        space("Room 2", box(200, 0, 210, 10)),
      ],
      [
        item("Door", 55, 15, 2),
        item(" door ", 50, 20, 1, "km"),
        item("Window", 10, 10, 3, "ea"),
        item("Window", 10, 10, Number.NaN),
        item("Door", 150, 10),
      ],
    );
    const shown = rows.map(({ id, depth, parentId, grossPt2, netPt2, count }) => [
      id,
      depth,
      parentId,
      grossPt2,
      netPt2,
      count,
    ]);
    // Parents come before what lies in them, whatever the order given. Net takes off the spaces
    // directly inside: 10,000 - 1600 = 8400 for Floor, and 1600 - 100 = 1500 for Room. Items count
    // only for the innermost space, so Floor has just the two windows.
    expect(shown).toEqual([
      ["Floor", 0, null, 10_000, 8400, 2],
      ["Room", 1, "Floor", 1600, 1500, 2],
      ["Shaft", 2, "Room", 100, 100, 0],
      ["Room 2", 0, null, 100, 100, 0],
    ]);
    expect(rows[0].perimeterPt).toBe(400);
    // " door " joins "Door" despite its spaces and small letter, and 1 km is added to 2 m as 1000
    // m.
    expect(rows[1]).toMatchObject({
      groups: [{ group: "Door", count: 2 }],
      totals: [{ label: "Length", unit: "m", value: 1002 }],
    });
    expect([unassigned.count, limited]).toEqual([1, false]);
  });

  // The notes stand in the order of the rows. Neighbours that only share an edge don't overlap. In
  // the cross neither shape has a corner inside the other, so looking at corners alone would miss
  // it. The bow tie is uneven on purpose: its signed area is 3.5 and not zero, so it is the
  // crossing that gets noted.
  test.each<readonly [what: string, shapes: readonly SpaceShape[], notes: readonly string[][]]>([
    [
      "the same outline twice",
      [space("a", box(0, 0, 9, 9)), space("b", box(0, 0, 9, 9))],
      [["Overlaps b"], ["Overlaps a"]],
    ],
    ["neighbours", [space("a", box(0, 0, 9, 9)), space("b", box(9, 0, 20, 9))], [[], []]],
    ["a cross", [space("a", box(0, 4, 9, 5)), space("b", box(4, 0, 5, 9))], [["Overlaps a"], ["Overlaps b"]]],
    [
      "a bow tie",
      [
        space(
          "a",
          [0, 9, 0, 8].map((x, i) => ({ x, y: [0, 9, 7, 0][i] })),
        ),
      ],
      [["Outline crosses itself"]],
    ],
    ["a line", [space("a", box(0, 0, 9, 0))], [["No area"]]],
    [
      "four on one place",
      ["a", "b", "c", "d"].map((id) => space(id, box(0, 0, 9, 9))),
      [
        ["Overlaps b and c and 1 more"],
        ["Overlaps a and c and 1 more"],
        ["Overlaps a and b and 1 more"],
        ["Overlaps a and b and 1 more"],
      ],
    ],
  ])("notes of %s", (_, shapes, notes) => {
    expect(prepareSpaces(shapes, []).rows.map((row) => row.notes)).toEqual(notes);
  });

  // The door at x = 50 lies on the edge of both, and Bath with 100 pt² wins over Hall with 500
  // pt².
  test("on a shared edge the smaller space has it", () => {
    const { rows } = prepareSpaces(
      [space("Hall", box(0, 0, 50, 10)), space("Bath", box(50, 0, 60, 10))],
      [item("Door", 50, 5)],
    );
    expect(rows.map(({ count }) => count)).toEqual([0, 1]);
  });

  test("what reads as long as on paper adds nothing to lengths on the site", () => {
    const onPaper = { ...item("Route", 5, 5, 0.07), noScale: true };
    // Both items count, but the total stays at 4 and doesn't become 4.07.
    const { unassigned } = prepareSpaces([], [onPaper, item("Route", 5, 5, 4)]);
    expect(unassigned).toMatchObject({ count: 2, totals: [{ value: 4 }] });
  });

  test("too many are told", () => {
    // The boxes are 5 wide and 10 apart, so none touches another. Only the first holds the point
    // 1, 1 used for the doors below.
    const many = Array.from({ length: 5001 }, (_, i) => space(`${i}`, box(i * 10, 0, i * 10 + 5, 5)));
    const { rows, limited } = prepareSpaces(many, []);
    expect([rows.length, limited]).toEqual([5000, true]);
    const items = Array.from({ length: 20_001 }, () => item("Door", 1, 1));
    expect(prepareSpaces(many.slice(0, 1), items)).toMatchObject({ limited: true, rows: [{ count: 20_000 }] });
  });
});

test("records are cleaned, and taken away again", () => {
  const data = withSpace({ layer: "x" }, { name: `Ha\nll${"l".repeat(200)}`, number: " 7 " });
  // The line break is dropped and the name cut at 120 characters: "Hall" and 116 more.
  expect(spaceOf(data)).toEqual({ name: `Hall${"l".repeat(116)}`, number: "7" });
  expect(withSpace(data, null)).toEqual({ layer: "x" });
  // The record's own key comes second, after `layer`. Taking it from the data spares the test from
  // knowing its name.
  const key = Object.keys(data)[1];
  expect([[], null, "Hall", { name: 5 }].map((stored) => spaceOf({ [key]: stored }))).toEqual([
    ...[null, null, null],
    { name: "", number: "" },
  ]);
  // "12a" counts as 12 and gives 13, while "x" and "2000000" are passed over. Without any numbers
  // it starts at 1.
  expect([nextNumber(["3", "12a", "x", "2000000"]), nextNumber([])]).toEqual([13, 1]);
});

test("the label stands in the room, whatever its shape", () => {
  // Sorting with a comparison that is always 0 keeps the order, so the indices below follow the
  // list as written.
  const ring = [...box(0, 0, 100, 100), { x: 0, y: 10 }, { x: 90, y: 10 }, { x: 90, y: 90 }, { x: 0, y: 90 }].sort(
    () => 0,
  );
  // A band 10 wide along three sides, open on the left. The middle of its bounds, 50, 50, lies in
  // the gap, so a label placed there would stand outside the room.
  const horseshoe = [ring[0], ring[1], ring[2], ring[3], ring[7], ring[6], ring[5], ring[4]];
  const point = spaceLabelPoint(horseshoe)!;
  expect(placeInOutline(point, horseshoe)).toBe("in");
  expect(spaceLabelPoint(box(0, 0, 10, 20))).toEqual({ x: 5, y: 10 });
  expect([spaceLabelPoint(box(0, 0, 10, 0)), spaceLabelPoint([])]).toEqual([null, null]);
});

test("texts and summary rows in the scale of the page", () => {
  const { rows } = prepareSpaces(
    [space("Floor", box(0, 0, 500, 400)), space("Shaft", box(0, 0, 10, 10))],
    [item("Door", 300, 300, 2.5)],
  );
  // 500 by 400 points are 2000 m², less 1 m² for the shaft. The last argument adds the perimeter
  // line.
  expect(spaceLabelText({ ...rows[0], number: "1" }, METRIC, true)).toBe("1 Floor\n1,999.0 m²\nP 180.0 m");
  const imperial = { ...METRIC, system: "imperial" } as const;
  expect(spaceLabelText(rows[1], imperial, false)).toBe("Shaft\n10.76 sq ft");
  expect(spaceLabelText(rows[1], { ...METRIC, metresPerPoint: null }, true)).toBe("Shaft");
  const told = (scale: ScaleInfo) =>
    spaceQuantityRows({ rows }, () => scale).map(
      ({ subject, total, unit }) => `${subject}: ${+total.toFixed(3)} ${unit}`,
    );
  // Counts and measured lengths of items don't need the page's scale, so these rows remain when
  // metresPerPoint is null and the areas and perimeters drop out.
  const inside = ["Space Floor (Door): 1 ea", "Space Floor (length inside): 2.5 m"];
  // Floor has a gross row because the shaft makes its net area differ; Shaft has nothing inside
  // and gets none.
  expect(told(METRIC)).toEqual([
    ...["Space Floor: 1999 m²", "Space Floor (gross): 2000 m²", "Space Floor (perimeter): 180 m"],
    ...["Space Shaft: 1 m²", "Space Shaft (perimeter): 4 m"],
    ...inside,
  ]);
  expect(told({ ...METRIC, metresPerPoint: null })).toEqual(inside);
});
