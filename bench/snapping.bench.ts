import type { GeometryCollector } from "@quorvel/tools/snapping/geometryCollector";
import { PageGeometryIndex, SNAP_MODES } from "@quorvel/tools/snapping/pageGeometryIndex";
import { type Result, timeOf } from "./timing";

const FEW = 10_000;
const MANY = 1_000_000;
const ROUNDS = 15;
const MOVES = 2000;

/** Page units: the side of a room, and how far a pointer goes between two moves. */
const ROOM = 50;
const STEP = 3;
const SEGMENTS_PER_ROOM = 10;

/**
 * Snapping a moving pointer on a sheet of 1,000,000 segments, against the same on one of 10,000 times the growth of the
 * logarithm, in milliseconds.
 */
export function run(): Result {
  const snapOnMany = snapping(MANY);
  const snapOnFew = snapping(FEW);
  let [ours, few] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round++) {
    ours = Math.min(ours, timeOf(snapOnMany));
    few = Math.min(few, timeOf(snapOnFew));
  }
  const reference = few * (Math.log(MANY) / Math.log(FEW));
  return { name: "Snap 2,000 pointer moves among 1,000,000 segments", ours, reference };
}

/** The pointer wanders over the middle of a sheet, as far on a small one as on a large one. */
function snapping(segments: number): () => void {
  const rooms = Math.round(Math.sqrt(segments / SEGMENTS_PER_ROOM));
  const index = PageGeometryIndex.build((collector) => drawRooms(collector, rooms));
  const middle = (rooms * ROOM) / 2;
  const options = { modes: SNAP_MODES.All, priority: "points-first", maxDistance: 15 } as const;
  return () => {
    for (let move = 0; move < MOVES; move++) {
      const turn = move / 40;
      const radius = (STEP * move) / 10;
      index.snapToNearest(middle + radius * Math.cos(turn), middle + radius * Math.sin(turn), options);
    }
  };
}

/** Square rooms side by side, each with two walls, a table, a cross and a door that stands ajar. */
function drawRooms(collector: GeometryCollector, rooms: number): void {
  for (let room = 0; room < rooms * rooms; room++) {
    const x = ROOM * (room % rooms);
    const y = ROOM * Math.floor(room / rooms);
    const swing = 4 + (room % 7);
    collector.addPath([
      ["M", x, y + ROOM],
      ["L", x, y],
      ["L", x + ROOM, y],
      ["R", x + 10, y + 12, 18, 9],
      ["M", x + 32, y + 30],
      ["L", x + 44, y + 42],
      ["M", x + 44, y + 30],
      ["L", x + 32, y + 42],
      ["M", x + 8, y + 40],
      ["L", x + 8 + swing, y + 46],
      ["L", x + 20, y + 40],
    ]);
  }
}
