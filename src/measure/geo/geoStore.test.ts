/*
 * Checks positions and ground sizes against small made-up maps whose results can be worked out by
 * hand. Each test puts its regions into the shared geoStore and sets an adapter first, because the
 * lookups read both. The first test goes on to add viewports, which can hide the map beneath them;
 * the second compares a plain square with one that has an arc and a hole.
 */
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { MarkupData } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { ViewportSet } from "@quorvel/annotations/model/quantities/viewports";
import { GeoRegion } from "@quorvel/measure/geo/regions/geoRegion";
import { makeScale } from "@quorvel/measure/scales/scale";
import { expect, test } from "vitest";
import { formatPosition, geoMeasure, geoStore, groundSizeOf, readingAt, toggleDms } from "./geoStore";

test("a map gives positions and true sizes, but not beyond its edge", () => {
  // The corners pair latitude and longitude with shares of the box: a hundred units up is one
  // degree north, so y 50 reads 51.5.
  const region = GeoRegion.from({
    ...{ bbox: [0, 0, 100, 100], gpts: [51, 0, 52, 0, 52, 1, 51, 1], lpts: [0, 0, 0, 1, 1, 1, 1, 0] },
    ...{ bounds: null, gcs: null, dcs: null, pcsm: null, name: "" },
  })!;
  const viewports = new ViewportSet();
  // The adapter hands out this same set each time, so viewports put into it later count without a
  // new adapter.
  setCurrentAdapter(fakeAdapter({ currentTakeoff: () => ({ viewports }) as never }));
  geoStore.set({ regions: new Map([[2, [region]]]) });
  const reading = readingAt(2, 0, 50)!;
  expect(formatPosition(reading)).toBe("51.500000N 0.000000E");
  toggleDms();
  // The reading itself holds only numbers; the notation is chosen when it is formatted.
  expect(formatPosition(reading)).toBe("51°30'00.0\"N 0°00'00.0\"E");
  expect([readingAt(2, 101, 50), readingAt(1, 0, 50)]).toEqual([null, null]);

  const [a, b, c] = [
    { x: 0, y: 0 },
    { x: 0, y: 100 },
    { x: 100, y: 0 },
  ];
  // One degree of latitude; the precision of -2 allows a miss of 50 metres.
  expect(geoMeasure(2, [a, b], false)!.length).toBeCloseTo(111_250, -2);
  expect(geoMeasure(2, [a, b], false)!.area).toBeNull();
  expect(geoMeasure(2, [a, b, c], true)!.area).toBeGreaterThan(3.8e9);
  expect(geoMeasure(2, [a, b, { x: 101, y: 0 }], true)).toBeNull();
  // One point above the limit.
  expect(geoMeasure(2, Array(10_001).fill(a), false)).toBeNull();

  // A part as large as the map round it, and a detail.
  const [north, south] = [0.2, 0].map((share) => ({ x1: 0, y1: 100 * share, x2: 10, y2: 100 * share + 10 }));
  // The ground length of one unit eastwards, so the first viewport's scale agrees with the map's
  // own there.
  const east = geoMeasure(2, [a, { x: 1, y: 0 }], false)!.length;
  viewports.put({ id: "as the map", page: 2, name: "", box: north!, scale: makeScale(1, "pt", east, "m") });
  viewports.put({ id: "detail", page: 2, name: "", box: south!, scale: makeScale(1, "mm", 50, "mm") });
  // The line starts in the detail's box, and the first point decides which map is measured on, so
  // it has no size.
  expect([readingAt(2, 5, 25) !== null, readingAt(2, 5, 5), geoMeasure(2, [a, b], false)]).toEqual([true, null, null]);
});

test("the size on the ground counts arcs, and leaves out what is cut out", () => {
  const region = GeoRegion.from({
    ...{ bbox: [0, 0, 100, 100], gpts: [51, 0, 51.01, 0, 51.01, 0.01, 51, 0.01], lpts: [0, 0, 0, 1, 1, 1, 1, 0] },
    ...{ bounds: null, gcs: null, dcs: null, pcsm: null, name: "" },
  })!;
  setCurrentAdapter(fakeAdapter());
  geoStore.set({ regions: new Map([[0, [region]]]) });
  const square = [20, 20, 60, 20, 60, 60, 20, 60];
  const points = [0, 2, 4, 6].map((at) => ({ x: square[at]!, y: square[at + 1]! }));
  const sizeOf = (data: MarkupData) =>
    groundSizeOf(createAnnotation("polygon", { page: 0, points, shape: "free", cloudArcs: "equal", data }))!;
  const plain = sizeOf({});
  const pond = sizeOf({ "quorvel.bulge": [0, 1, 0, 0], "takeoff.cutouts": [[30, 30, 40, 30, 40, 40, 30, 40]] });
  // The square has sides of 40. A bulge of 1 makes a half circle of radius 20 on one side, adding
  // 628.3 to 1600, and the hole takes 100 away: about 1.33 times the plain area.
  expect(pond.area! / plain.area!).toBeCloseTo(1 + (Math.PI * 20 ** 2) / 2 / 40 ** 2 - 10 ** 2 / 40 ** 2, 5);
  // On the page the outline grows from 160 to about 182.8. The bound is looser, since a unit north
  // and a unit east differ in length on the ground.
  expect(pond.length).toBeGreaterThan(1.05 * plain.length);
});
