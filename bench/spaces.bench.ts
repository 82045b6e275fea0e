/*
 * Checks how the work on rooms grows with their number, by setting 2,000 rooms against four runs
 * over the first 500. Rooms, doors and floors are made before the clock starts, so only
 * `prepareSpaces` and `zoneShares` are timed.
 */
import { prepareSpaces } from "@app/measure/spaces/analysis/prepareSpaces";
import type { SpaceShape } from "@app/measure/spaces/analysis/spaceAnalysis";
import { type ZoneItem, zoneShares } from "@app/measure/spaces/zones/zoneShares";
import { type Result, timeOf } from "./timing";

const ROUNDS = 8;
const COLUMNS = 50;
const SIZE = 20;

/** Reading 2,000 rooms, and parting their floors between them, against a quarter of them four times. */
export function run(): Result[] {
  const rooms = Array.from({ length: 2000 }, (_, index) => room(index));
  const read = (shapes: readonly SpaceShape[]) => {
    // The ten doors of a room all lie at the same point.
    const items = shapes.flatMap(({ id, polygon }) => Array.from({ length: 10 }, () => door(id, polygon[0])));
    return () => prepareSpaces(shapes, items);
  };
  const part = (shapes: readonly SpaceShape[]) => {
    const items = shapes.map(floor);
    return () => zoneShares(shapes, items);
  };
  return [
    { name: "Read 2,000 rooms with 20,000 doors", ...compared(read(rooms), read(rooms.slice(0, 500))) },
    { name: "Part 2,000 floors between their rooms", ...compared(part(rooms), part(rooms.slice(0, 500))) },
  ];
}

/**
 * Work that grows in step with the rooms gives about equal figures. If it grew with their square,
 * `ours` would be four times the reference: 16 against 4 times 1. The least time of the rounds
 * counts, which keeps out chance delays.
 */
function compared(all: () => unknown, quarter: () => unknown): Pick<Result, "ours" | "reference"> {
  let [ours, reference] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round++) {
    ours = Math.min(ours, timeOf(all));
    reference = Math.min(reference, timeOf(quarter) + timeOf(quarter) + timeOf(quarter) + timeOf(quarter));
  }
  return { ours, reference };
}

/** Wall to wall with its neighbours. */
function room(index: number): SpaceShape {
  // Rows of 50: room 51 has its corner at (20, 20). The first 500 rooms are thus ten full rows,
  // with neighbours like those of the whole.
  const x = SIZE * (index % COLUMNS);
  const y = SIZE * Math.floor(index / COLUMNS);
  const polygon = [
    { x, y },
    { x: x + SIZE, y },
    { x: x + SIZE, y: y + SIZE },
    { x, y: y + SIZE },
  ];
  return { id: `${index}`, page: 0, polygon, info: { name: "Room", number: `${index}` } };
}

function door(room: string, { x, y }: { readonly x: number; readonly y: number }) {
  return { id: `door of ${room}`, page: 0, group: "Door", point: { x: x + 5, y: y + 5 } };
}

/** It reaches into the next room. */
function floor({ id, page, polygon }: SpaceShape): ZoneItem {
  // Of its width of 20, 17 lie in its own room and 3 in the next, so most floors have to be
  // parted. At the end of a row those 3 lie in no room.
  const outline = polygon.map(({ x, y }) => ({ x: x + 3, y }));
  return {
    ...{ id: `floor of ${id}`, page, subject: "Floor", measureLabel: "Area", scale: "1:100", unit: "sq m", value: 12 },
    geometry: { kind: "area", rings: [outline] },
  };
}
