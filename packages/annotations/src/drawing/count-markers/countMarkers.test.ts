/*
 * Checks how count markers are read, numbered, summed and drawn, all built from markers that one
 * helper makes. A stored style is read into a full style record, numbers and totals are worked out
 * over lists of markups, and a drawing is made from a centre, a colour and a style. The drawing
 * tests pick items by place, so they rely on the symbol being at index 1 and the label's text
 * coming last.
 */
import { makeColour, TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { describe, expect, test, vi } from "vitest";
import { flattenPath, pathBounds } from "../../geometry/paths/path";
import { COUNT_SHAPES, type CountStyle, countStyleOf, DEFAULT_COUNT_STYLE } from "../../model/data-records/countStyle";
import type { NoteMarkup, PlainValue } from "../../model/markupRecord";
import { countAreaTotal, countLengthTotal, countNumbers, countSummary } from "../../model/quantities/countSummary";
import type { PathItem, TextItem } from "../drawing-lists/drawingList";
import { COUNT_DEFAULT_COLOUR, countMarkerDrawing } from "./countMarkerDrawing";
import { countSymbolPath, rotateSymbolPath } from "./symbols";
import { doorMarker } from "./testMarkers";

const GREEN = makeColour(0, 128, 0);
const AT: Point = { x: 100, y: 100 };

/**
 * The id comes after the spread fields, so it wins over an id in them. Without a style no data key
 * is added, as spreading false adds nothing.
 */
function marker(id: string, fields: Partial<NoteMarkup> = {}, style?: PlainValue): NoteMarkup {
  return doorMarker({
    position: AT,
    count: { group: "Sockets" },
    createdAt: 1,
    ...fields,
    id,
    ...(style !== undefined && { data: { "takeoff.countStyle": style } }),
  });
}

describe("count styles", () => {
  // Each row pairs a stored record with the fields that should differ from the default style.
  // Numbers out of range are clamped (size 60 becomes 48) or dropped (lengthEach 0 and 2e6), sizes
  // are rounded (7.6 becomes 8) and rotations wrap into one turn (-90 becomes 270).
  test.each<[PlainValue, Partial<CountStyle>]>([
    [{ size: 60, shape: "heart", label: 5, numbered: "yes" }, { size: 48 }],
    [{ size: 7.6 }, { size: 8 }],
    [{ rotation: -720, scale: 1.004 }, {}],
    [{ rotation: -90 }, { rotation: 270 }],
    [{ lengthEach: 0, lengthUnit: "ft" }, {}],
    [
      { lengthEach: 2e6, areaEach: 2, areaUnit: "acre" },
      { areaEach: 2, areaUnit: "acre" },
    ],
    [
      { lengthEach: 2, lengthUnit: "ft-in" },
      { lengthEach: 2, lengthUnit: "m" },
    ],
    [
      { label: "x".repeat(40), pageSize: 1000 },
      { label: "x".repeat(32), pageSize: 200 },
    ],
  ])("read %o", (stored, read) => {
    expect(countStyleOf(marker("a", {}, stored))).toStrictEqual({ ...DEFAULT_COUNT_STYLE, ...read });
  });

  test("are the default one without a record", () => {
    // An array is an object too, yet it must not pass for a record. toBe asks for the shared
    // default object itself, not an equal copy.
    expect(countStyleOf(marker("a", {}, [1]))).toBe(DEFAULT_COUNT_STYLE);
  });
});

describe("counts", () => {
  // Subjects that differ only in case and outer spaces count as one, the reply is left out, and
  // the group member counts under "Sockets". The latest marker stands first, so list order can't
  // pass for creation order.
  const markups = [
    marker("late", { subject: " wall", createdAt: 9 }),
    marker("b", { subject: "Wall ", page: 3 }),
    marker("a", { subject: "Wall" }),
    marker("answer", { inReplyTo: "a", replyType: "reply", subject: "Wall" }),
    marker("grouped", { inReplyTo: "a", replyType: "group", subject: "" }),
  ];

  test("number markers by subject in the order they were made", () => {
    expect([...countNumbers(markups)]).toEqual([
      ["a", 1],
      ["b", 2],
      ["grouped", 1],
      ["late", 3],
    ]);
  });

  test("have the same numbers in every language", () => {
    const danish = new Intl.Collator("da");
    // Danish sorts "aa" as å, after "ab", so numbering that used localeCompare would give a9, ab,
    // aa here. The copies share one createdAt, which leaves only their ids to decide.
    const compare = vi.spyOn(String.prototype, "localeCompare").mockImplementation(function (this: string, other) {
      return danish.compare(String(this), other);
    });
    const copies = ["ab", "aa", "a9"].map((id) => marker(id));
    expect([...countNumbers(copies).keys()]).toEqual(["a9", "aa", "ab"]);
    compare.mockRestore();
  });

  test("sum up by subject", () => {
    const [wall, sockets] = countSummary(markups);
    expect(wall).toMatchObject({ subject: "wall", count: 3, totalLength: 0, lengthUnit: null });
    expect([...wall.pages]).toEqual([
      [0, 2],
      [3, 1],
    ]);
    expect(sockets).toMatchObject({ subject: "Sockets", count: 1 });
  });

  test("add up what the markers stand for, in one unit", () => {
    // 1.5 m and 150 cm make 3 m, and each is null because the two values differ; three times 2 ft
    // keeps each at 2. bearing counts the markers that have a value.
    const mixed = [marker("a", {}, { lengthEach: 1.5 }), marker("b", {}, { lengthEach: 150, lengthUnit: "cm" })];
    expect(countLengthTotal(mixed)).toEqual({ total: 3, unit: "m", each: null, bearing: 2 });
    const feet = ["a", "b", "c"].map((id) => marker(id, {}, { lengthEach: 2, lengthUnit: "ft" }));
    expect(countLengthTotal(feet)).toEqual({ total: 6, unit: "ft", each: 2, bearing: 3 });
    expect(countAreaTotal(feet)).toEqual({ total: 0, unit: "m", each: null, bearing: 0 });
  });
});

describe("marker drawings", () => {
  const label = (items: ReturnType<typeof countMarkerDrawing>) => items.at(-1) as TextItem;
  const symbol = (items: ReturnType<typeof countMarkerDrawing>) => items[1] as PathItem;

  test("keep every symbol inside its size", () => {
    for (const shape of COUNT_SHAPES) {
      const box = pathBounds(countSymbolPath(shape, AT, 10))!;
      // Negating the right and top sides turns x2 <= 110 into -x2 >= -110, so one comparison
      // serves all four sides.
      expect([box.x1, box.y1, -box.x2, -box.y2].every((side, i) => side >= (i < 2 ? 90 : -110))).toBe(true);
    }
    expect(flattenPath(countSymbolPath("sensor", AT, 10)).map((points) => points.length)).toEqual([33, 5]);
  });

  test("turn symbols counter-clockwise", () => {
    // The circle starts at its rightmost point (110, 100), which a quarter turn takes to (100,
    // 110) because y grows upwards on the page.
    const [start] = rotateSymbolPath(countSymbolPath("circle", AT, 10), AT, 90) as readonly Point[];
    expect(pointDistance(start, { x: 100, y: 110 })).toBeLessThan(1e-9);
  });

  test("hold a page size at every zoom", () => {
    const style = { ...DEFAULT_COUNT_STYLE, pageSize: 20 };
    for (const unitsPerPixel of [0.5, 3]) {
      const items = countMarkerDrawing(AT, TRANSPARENT, style, unitsPerPixel);
      expect(items).toHaveLength(2);
      expect(pathBounds(symbol(items).path)).toMatchObject({ x1: 90, x2: 110 });
      expect(symbol(items).stroke?.colour).toEqual(COUNT_DEFAULT_COLOUR);
    }
  });

  test("put the number and the label beside the symbol, inside the visible area", () => {
    const style = { ...DEFAULT_COUNT_STYLE, numbered: true, label: "Socket" };
    // Between 0 and 300 the text fits on the right, from 110. Between 0 and 120 it doesn't, so it
    // ends at 90 on the left. Between 80 and 130 neither side has room, and it is held 2 inside
    // the left edge, at 82.
    const draw = (x1: number, x2: number) =>
      label(countMarkerDrawing(AT, GREEN, style, 1, 0.5, 7, { x1, y1: 0, x2, y2: 200 }));
    expect(draw(0, 300)).toMatchObject({ text: "7 Socket", box: { x1: 110 }, opacity: 0.5, font: { colour: GREEN } });
    expect(draw(0, 120).box.x2).toBeCloseTo(90, 9);
    expect(draw(80, 130).box.x1).toBe(82);
  });

  test("stand upright on a page that is shown turned", () => {
    const style = { ...DEFAULT_COUNT_STYLE, shape: "check", label: "Socket" } as const;
    const upright = countMarkerDrawing(AT, GREEN, style, 1);
    const turned = countMarkerDrawing(AT, GREEN, style, 1, 1, undefined, null, 90);
    const { box, rotation } = label(turned);
    // The reader's right is up the page here, so the label's distance along x must come back as
    // the same distance along y.
    const distance = rectCentre(label(upright).box).x - AT.x;
    expect(rotation).toBe(90);
    expect(pointDistance(rectCentre(box), { x: AT.x, y: AT.y + distance })).toBeLessThan(1e-9);
    // The end of the long stroke: right above the middle, and so left above it on the page.
    expect(symbol(turned).path[2]).toMatchObject({ x: expect.closeTo(AT.x - 4.9), y: expect.closeTo(AT.y + 5.95) });
  });
});
