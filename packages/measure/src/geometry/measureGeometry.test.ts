/*
 * Pins down the curved-edge geometry and the measuring built on it, with figures small enough to
 * check by hand. The first groups call the arc functions directly, without a scale. The later ones
 * share settings of one metre to the point, so that expected values can be read straight from the
 * coordinates, and follow a geometry to its quantity and on to its label.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { describe, expect, test } from "vitest";
import { type MeasureSettings, makeScale } from "../scales/scale";
import { arcFromBulge, arcThroughPoints, bulgedPolygonArea, clampBulge } from "./arcs";
import { formatQuantity, quantityLabel } from "./labels";
import { measureGeometry } from "./measureGeometry";
import type { MeasureGeometry } from "./quantity";

/**
 * Pairs a flat list into points: 0, 0, 10, 0 gives (0, 0) and (10, 0). The numbers must come in
 * twos, since an odd count would leave the last y undefined.
 */
const at = (...coords: number[]): Point[] => coords.flatMap((x, i) => (i % 2 === 0 ? [{ x, y: coords[i + 1] }] : []));

/** One point on the page is one metre. */
const settings: MeasureSettings = { scale: makeScale(1, "pt", 1, "m"), precision: { display: "decimal", places: 2 } };
const arc = (start: Point, through: Point, end: Point): MeasureGeometry => ({ kind: "arc", start, through, end });

describe("arcs", () => {
  test("run from a to b the way their bulge turns", () => {
    const [a, b] = at(0, 0, 10, 0);
    // Both directions, with a half circle (1), a shallow arc (0.3) and one of more than half a
    // circle (4), whose top lies 20 from a chord of only 10.
    for (const bulge of [1, -1, 0.3, -0.3, 4]) {
      const bent = arcFromBulge(a, b, bulge);
      if (!bent) throw new Error("no arc");
      const { centre, radius, startAngle, sweep } = bent;
      expect(centre.x + radius * Math.cos(startAngle + sweep)).toBeCloseTo(b.x, 9);
      expect(centre.y + radius * Math.sin(startAngle + sweep)).toBeCloseTo(b.y, 9);
      // The top of the arc lies a bulge times half the chord from its middle, to the right of a counter-clockwise one.
      expect(centre.y + radius * Math.sin(startAngle + sweep / 2)).toBeCloseTo(-5 * bulge, 9);
    }
    expect(arcFromBulge(a, b, 0)).toBeNull();
    expect(arcFromBulge(a, b, 1e-18)).toBeNull(); // its centre would lie beyond the figures of a number
    expect(arcFromBulge(a, a, 1)).toBeNull();
    // Text and NaN become 0, a straight edge; "1" is not parsed. `map` also hands over an index
    // and the array, which must not change the result.
    expect([250, -250, "1", Number.NaN].map(clampBulge)).toEqual([100, -100, 0, 0]);
  });

  // These points lie on a circle of radius 1 around (1, 0). Only the side of the middle point
  // differs, and it decides the sign of the half turn.
  test.each([
    [at(0, 0, 1, 1, 2, 0), -Math.PI],
    [at(0, 0, 1, -1, 2, 0), Math.PI],
  ])("turn through the middle point", ([start, through, end], sweep) => {
    const found = arcThroughPoints(start, through, end);
    expect(found?.radius).toBeCloseTo(1, 12);
    expect(found?.sweep).toBeCloseTo(sweep, 12);
  });
});

describe("areas with curved edges", () => {
  // With sides of 1, a bulge of 1 adds a half disc of radius 1/2, which is π/8.
  const square = at(0, 0, 1, 0, 1, 1, 0, 1);
  // Edges past the end of the bulge list are straight. In the reversed square the bottom edge
  // comes third and runs the other way, so -1 draws the same curve there. The 10 by 1 ring loses a
  // half disc of radius 5, which leaves 10 - 12.5π, and the area must still come out positive.
  test.each<[what: string, points: Point[], bulges: number[], area: number]>([
    ["a half disc outside", square, [1], 1 + Math.PI / 8],
    ["a half disc inside", square, [-1], 1 - Math.PI / 8],
    ["the same, drawn backwards", square.toReversed(), [0, 0, -1], 1 + Math.PI / 8],
    ["the curve on the closing edge", square, [0, 0, 0, 1], 1 + Math.PI / 8],
    ["a repeated closing point", [...square, square[0]], [1], 1 + Math.PI / 8],
    ["a half disc that outweighs the straight ring", at(0, 0, 10, 0, 10, 1, 0, 1), [-1], 12.5 * Math.PI - 10],
    ["a circle of two halves", at(0, 0, 2, 0), [1, 1], Math.PI],
    ["a circle drawn clockwise", at(0, 0, 2, 0), [-1, -1], Math.PI],
  ])("%s", (_what, points, bulges, area) => expect(bulgedPolygonArea(points, bulges)).toBeCloseTo(area, 12));
});

describe("measuring", () => {
  const corner = at(0, 0, 10, 0, 10, 5);
  test.each<[geometry: MeasureGeometry, value: number, label: string]>([
    [{ kind: "distance", start: { x: 0, y: 0 }, end: { x: 3, y: 4 } }, 5, "5.0 m"],
    [{ kind: "perimeter", points: corner, bulges: [0, 0] }, 15, "15.0 m"],
    [{ kind: "perimeter", points: corner, bulges: [1] }, 5 * Math.PI + 5, "20.71 m"],
    [{ kind: "area", points: corner }, 25, "25.0 sq m"],
    [{ kind: "ellipse", width: -4, height: 2 }, 2 * Math.PI, "6.28 sq m"],
  ])("%o", (geometry, value, label) => {
    const quantity = measureGeometry(geometry, settings);
    expect(quantity.value).toBeCloseTo(value, 9);
    expect(quantity.label).toBe(label);
    // The user unit stretches both axes, so lengths double while areas grow fourfold.
    const doubled = measureGeometry(geometry, { ...settings, userUnit: 2 });
    expect(doubled.value).toBeCloseTo(value * (quantity.quantity === "area" ? 4 : 2), 9);
  });

  test("a run that climbs is as long as its slopes", () => {
    // The single rise holds for both segments: each runs 4 and climbs 3, so its slope is 5. `raw`
    // stays the plan length.
    const quantity = measureGeometry({ kind: "perimeter", points: at(0, 0, 4, 0, 4, 4), rises: [3] }, settings);
    expect(quantity).toMatchObject({ raw: 8, value: 10, label: "10.0 m", rise: { run: 8, total: 6 } });
    // Zero and NaN both count as level, so there is no rise record at all.
    const flat = measureGeometry({ kind: "perimeter", points: at(0, 0, 4, 0), rises: [0, Number.NaN] }, settings);
    expect(flat.rise).toBeUndefined();
  });

  test("an arc tells length, radius and angle, also in other units", () => {
    const [start, through, end] = at(0, 0, 1, 1, 2, 0);
    const quantity = measureGeometry(arc(start, through, end), settings);
    expect(quantity.label).toBe("Length: 3.14 m\nRadius: 1.0 m\nAngle: 180.0°");
    const arcLabels = { length: "Länge", radius: "Radius", angle: "Winkel" };
    // The finished quantity is only written anew: lengths turn into centimetres, while the angle
    // has no unit to convert.
    expect(quantityLabel(quantity, { unit: "cm" }, { ...settings, arcLabels, style: { decimalSymbol: "," } })).toBe(
      "Länge: 314,16 cm\nRadius: 100,0 cm\nWinkel: 180,0°",
    );
  });

  test("refuses what cannot be measured", () => {
    const message = "cannot measure an arc through collinear or coincident points";
    for (const [a, b, c] of [at(0, 0, 1, 1, 2, 2), at(0, 0, 0, 0, 2, 2)]) {
      expect(() => measureGeometry(arc(a, b, c), settings)).toThrow(message);
    }
    // The cast gets a kind past the type checker that only data from outside could bring.
    const unknown = { kind: "volume" } as unknown as MeasureGeometry;
    expect(() => measureGeometry(unknown, settings)).toThrow("unknown measurement kind: volume");
  });
});

test("label units may name a second set in brackets, and a land unit for areas", () => {
  const feet = { unit: "ft-in", precision: { display: "fraction", denominator: 16 } } as const;
  // 1.0287 m is 40.5 inches, hence 3 feet and 4 1/2 inches.
  expect(formatQuantity(1.0287, "length", "m", { unit: "m", also: feet }, settings)).toBe(`1.03 m (3'-4 1/2")`);
  expect(formatQuantity(25000, "area", "m", { unit: "m", areaUnit: "ha" }, settings)).toBe("2.5 ha");
});
