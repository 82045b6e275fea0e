import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { makeScale } from "@quorvel/measure/scales/scale";
import { expect, test } from "vitest";
import { islandRows } from "./islands";

/** A room of 100 m², with squares cut out of it. */
function room(...cutouts: readonly (readonly [x: number, y: number, side: number])[]) {
  const square = (x: number, y: number, side: number) => [x, y, x + side, y, x + side, y + side, x, y + side];
  const settings = { scale: makeScale(1, "pt", 1, "m"), precision: { display: "decimal", places: 2 } } as const;
  return createAnnotation("polygon", {
    ...{ page: 0, points: [0, 10, 10, 0].map((x, index) => ({ x, y: index < 2 ? 0 : 10 })) },
    ...{ shape: "free", cloudArcs: "equal", measure: { kind: "area", settings, label: "" } },
    data: { "takeoff.cutouts": cutouts.map((cutout) => square(...cutout)) },
  });
}
const told = (markup: ReturnType<typeof room>) => islandRows(markup).map(({ label, text }) => `${label} ${text}`);

test("islands tell how the net area comes about, by what still lies inside", () => {
  expect(islandRows(room())).toEqual([]);
  expect(told(room([1, 1, 2]))).toEqual(["Outer area 100.0 sq m", "Island 4.0 sq m", "Net area 96.0 sq m"]);
  expect(told(room([1, 1, 2], [9, 5, 2]))).toEqual([
    ...["Outer area 100.0 sq m", "Island 1 4.0 sq m", "Island 2 2.0 sq m", "Net area 94.0 sq m"],
  ]);
  const many = room(
    ...Array.from({ length: 22 }, (_, index) => [index % 10, 2 * Math.floor(index / 10), 0.5] as const),
  );
  expect(told(many).slice(-2)).toEqual(["2 more islands 0.5 sq m", "Net area 94.5 sq m"]);
});
