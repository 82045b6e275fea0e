/*
 * Finds a place for a box next to a line by trying ever weaker demands in turn. With an ink reader
 * it first slides the box away below and then above the line until the paper is white. Next it
 * takes the first side that fits at the plain gap, whatever the ink. Failing that, it pushes the
 * sides back into the room and, if the line's ends are known, keeps those, or corners of the room,
 * that stay far enough from the line itself.
 */
import { grownRect } from "@app/state/clientRects";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import { intoRoom } from "./placeFloating";

type Side = "below" | "above" | "right" | "left";

interface LineOptions {
  /** Between the line and the box. */
  readonly gap?: number;
  /** To the container's edge. */
  readonly margin?: number;
  /** How much of a box the drawing covers, from 0 to 1. */
  readonly inkAt?: (box: ClientRect) => number;
  /** The ends of the line: its box may be far larger than the line is. */
  readonly ends?: readonly [Point, Point];
}

const TOLERANCE = 0.5;
/** How much of the drawing may lie under a box that counts as clear. */
const CLEAR_INK = 0.003;
/** White paper round the box. */
const INK_GAP = 8;
/**
 * With the default gap of 16 the box is tried at distances from 16 to 64, 13 places on a side.
 */
const MAX_SLIDE = 48;
const SLIDE_STEP = 4;

/** Puts a box beside a line: on white paper if there is some, and never over the line or what else is to be seen. */
export function placeBesideLine(
  container: ClientRect,
  line: ClientRect,
  size: Size,
  avoid: readonly ClientRect[],
  { gap = 16, margin = 8, inkAt, ends }: LineOptions = {},
): Point {
  const room = grownRect(container, -margin);
  const at = (side: Side, distance: number) => besideLine(side, line, size, distance, room);
  const isFree = (box: ClientRect) => !avoid.some((other) => overlaps(box, other));
  if (inkAt) {
    for (const side of ["below", "above"] as const) {
      for (let slide = 0; slide <= MAX_SLIDE; slide += SLIDE_STEP) {
        const box = at(side, gap + slide);
        // Sliding on would only take it further out, so the other side is next.
        if (!isInside(box, room)) break;
        // The ink is read last, only for boxes that overlap nothing to be avoided.
        if (isFree(box) && inkAt(grownRect(box, INK_GAP + 1)) <= CLEAR_INK) return box;
      }
    }
  }
  const beside = (["below", "above", "right", "left"] as const).map((side) => at(side, gap));
  const free = beside.find((box) => isInside(box, room) && isFree(box));
  if (free) return free;

  // Pushed back into the room, a box may come to lie on the line, which is why its distance is
  // measured below.
  const ranked = sidesByRoom(line, room).map((side) => intoRoom(at(side, gap), room));
  if (ends) {
    const clear = [...ranked, ...corners(size, room)].filter((box) => distanceToLine(box, ends) >= gap / 2);
    // Keeping off the line counts for more than keeping off the other boxes.
    const best = clear.find(isFree) ?? clear[0];
    if (best) return best;
  }
  return ranked[0]!;
}

function besideLine(side: Side, line: ClientRect, { width, height }: Size, gap: number, room: ClientRect): ClientRect {
  // Only the position along the line's box is kept inside the room. The side then sets the other
  // coordinate, which may lie outside, and callers check or correct that.
  const centred = intoRoom(
    { x: line.x + (line.width - width) / 2, y: line.y + (line.height - height) / 2, width, height },
    room,
  );
  switch (side) {
    case "below":
      return { ...centred, y: line.y + line.height + gap };
    case "above":
      return { ...centred, y: line.y - gap - height };
    case "right":
      return { ...centred, x: line.x + line.width + gap };
    case "left":
      return { ...centred, x: line.x - gap - width };
  }
}

/** The one with the most room first. */
function sidesByRoom(line: ClientRect, room: ClientRect): Side[] {
  const rooms: readonly (readonly [Side, number])[] = [
    ["below", room.y + room.height - line.y - line.height],
    ["above", line.y - room.y],
    ["right", room.x + room.width - line.x - line.width],
    ["left", line.x - room.x],
  ];
  // The sort is stable, so sides with equal room keep the order above.
  return [...rooms].sort((a, b) => b[1] - a[1]).map(([side]) => side);
}

function corners({ width, height }: Size, room: ClientRect): ClientRect[] {
  const [right, bottom] = [room.x + room.width - width, room.y + room.height - height];
  const places: readonly (readonly [number, number])[] = [
    [room.x, bottom],
    [right, bottom],
    [room.x, room.y],
    [right, room.y],
  ];
  return places.map(([x, y]) => ({ x, y, width, height }));
}

function distanceToLine({ x, y, width, height }: ClientRect, [start, end]: readonly [Point, Point]): number {
  const points = [
    { x, y },
    { x: x + width, y },
    { x: x + width, y: y + height },
    { x, y: y + height },
  ];
  const isCrossed = points.some((point, at) => segmentsCross(point, points[(at + 1) % 4]!, start, end));
  const holds = ({ x: px, y: py }: Point) => px >= x && px <= x + width && py >= y && py <= y + height;
  // One end is enough to test: if no edge is crossed, both ends are inside or both are outside.
  if (isCrossed || holds(start)) return 0;
  // Clamping an end to the box gives the box's point nearest to it. When the two are apart, the
  // shortest way starts at an end of the line or at a corner of the box, so these six distances
  // suffice.
  const fromEnds = [start, end].map((point) =>
    Math.hypot(point.x - clamp(point.x, x, x + width), point.y - clamp(point.y, y, y + height)),
  );
  return Math.min(...fromEnds, ...points.map((point) => distanceToSegment(point, start, end)));
}

function segmentsCross(a: Point, b: Point, c: Point, d: Point): boolean {
  // Tells by its sign on which side of the line through p and q the point r lies, 0 being on it.
  // Segments cross when each has its ends on different sides of the other.
  const side = (p: Point, q: Point, r: Point) => Math.sign((q.x - p.x) * (r.y - p.y) - (q.y - p.y) * (r.x - p.x));
  return side(a, b, c) !== side(a, b, d) && side(c, d, a) !== side(c, d, b);
}

function isInside(box: ClientRect, room: ClientRect): boolean {
  // Half a pixel of overhang is let through, so that rounding doesn't rule out a box that just
  // fits.
  const isBeside = box.x >= room.x - TOLERANCE && box.x + box.width <= room.x + room.width + TOLERANCE;
  return isBeside && box.y >= room.y - TOLERANCE && box.y + box.height <= room.y + room.height + TOLERANCE;
}

export function overlaps(a: ClientRect, b: ClientRect): boolean {
  // Strict comparisons: boxes that merely share an edge don't overlap.
  const isBeside = a.x < b.x + b.width && b.x < a.x + a.width;
  return isBeside && a.y < b.y + b.height && b.y < a.y + a.height;
}
