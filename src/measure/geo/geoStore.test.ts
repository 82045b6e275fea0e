import { inTurn, makeDrawing, newPageIds, setFrontDrawing } from "@app/state/drawing";
import { setCurrentAdapter } from "@app/state/engine-access";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { GeoRegion } from "@quorvel/measure/geo/regions";
import type { InspectedObject, InspectionResult } from "@quorvel/text/tagging/inspector";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  formatPosition,
  geoMeasure,
  geoStore,
  pickObjectAt,
  readingAt,
  refreshObjectData,
  toggleDms,
} from "./geoStore";

const inspect = vi.hoisted(() => vi.fn<() => Promise<unknown>>());
vi.mock("@quorvel/text/tagging/background", () => ({ tagInBackground: inspect }));

const wall = { id: 1, type: "Figure", page: 0, box: { x0: 0, y0: 0, x1: 50, y1: 50 } } as InspectedObject;
const door = { ...wall, id: 2, box: { x0: 10, y0: 10, x1: 20, y1: 20 } };
const found = (...objects: InspectedObject[]): InspectionResult => ({ objects, pieceInfo: [], truncated: false });

const show = (bytes: Uint8Array) =>
  inTurn(async (turn) => {
    setFrontDrawing(null, turn);
    setFrontDrawing(makeDrawing({ name: "a.pdf", bytes, pageIds: newPageIds(1) }), turn);
  });
beforeEach(() => setCurrentAdapter(fakeAdapter()));
afterEach(() => inspect.mockReset());

test("objects are read once for a drawing, and never land on another one", async () => {
  let finish = (_: InspectionResult) => {};
  inspect.mockImplementationOnce(() => new Promise((resolve) => (finish = resolve)));
  await show(new Uint8Array(1));
  const slow = refreshObjectData();
  expect(geoStore.get().data).toBe("reading");
  await vi.waitFor(() => expect(inspect).toHaveBeenCalledOnce());
  expect(pickObjectAt(0, 15, 15)).toBe(false);

  await show(new Uint8Array(2));
  expect(geoStore.get().data).toBeNull();
  inspect.mockResolvedValueOnce(found(wall, door));
  await refreshObjectData();
  finish(found());
  await slow;
  await refreshObjectData();
  expect(inspect).toHaveBeenCalledTimes(2);
  expect(geoStore.get().data).toEqual(found(wall, door));

  expect([pickObjectAt(0, 15, 15), geoStore.get().selected, pickObjectAt(0, 90, 15)]).toEqual([true, door, false]);
  await show(new Uint8Array(3));
  expect(geoStore.get()).toMatchObject({ data: null, selected: null });
});

test("a map gives positions and true sizes, but not beyond its edge", () => {
  const region = GeoRegion.from({
    ...{ bbox: [0, 0, 100, 100], gpts: [51, 0, 52, 0, 52, 1, 51, 1], lpts: [0, 0, 0, 1, 1, 1, 1, 0] },
    ...{ bounds: null, gcs: null, dcs: null, pcsm: null, name: "" },
  })!;
  geoStore.set({ regions: new Map([[2, [region]]]) });
  const reading = readingAt(2, 0, 50)!;
  expect(formatPosition(reading)).toBe("51.500000N 0.000000E");
  toggleDms();
  expect(formatPosition(reading)).toBe("51°30'00.0\"N 0°00'00.0\"E");
  expect([readingAt(2, 101, 50), readingAt(1, 0, 50)]).toEqual([null, null]);

  const [a, b, c] = [
    { x: 0, y: 0 },
    { x: 0, y: 100 },
    { x: 100, y: 0 },
  ];
  expect(geoMeasure(2, [a, b], false)!.length).toBeCloseTo(111_250, -2);
  expect(geoMeasure(2, [a, b], false)!.area).toBeNull();
  expect(geoMeasure(2, [a, b, c], true)!.area).toBeGreaterThan(3.8e9);
  expect(geoMeasure(2, [a, b, { x: 101, y: 0 }], true)).toBeNull();
  expect(geoMeasure(2, Array(10_001).fill(a), false)).toBeNull();
});
