/*
 * Tests which lines of text `linesBetween` keeps for a drag, in level rows and in the same rows
 * turned by a quarter.
 */
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { expect, test } from "vitest";
import { linesBetween } from "./redactTool";

const rows = [0, 1, 2, 3, 4, 5].map((row) => quadFromRect({ x1: 10, y1: 100 - row * 20, x2: 60, y2: 110 - row * 20 }));
const turned = (quad: Quad) => quad.map(({ x, y }) => ({ x: -y, y: x })) as unknown as Quad;
const turnedPoint = ({ x, y }: Point) => ({ x: -y, y: x });

test("a redaction takes the rows that were dragged over, and none above or below, also in turned text", () => {
  const [from, to] = [
    { x: 20, y: 65 },
    { x: 40, y: 45 },
  ];
  // With half a row's height as margin, row 2 reaches from 55 to 75 and row 3 from 35 to 55. Row 1
  // starts at 75 and row 4 ends at 35, both outside 45 to 65.
  expect(linesBetween(rows, from, to)).toEqual([rows[2], rows[3]]);
  expect(linesBetween(rows, to, from)).toEqual([rows[2], rows[3]]);
  const column = rows.map(turned);
  expect(linesBetween(column, turnedPoint(from), turnedPoint(to))).toEqual([column[2], column[3]]);
});
