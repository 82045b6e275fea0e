/*
 * Places a box beside an anchor within a container, all in the same coordinates. The container
 * shrinks by the margin to a room, and the sides are tried in order of preference; the first box
 * wholly inside the room wins. Failing that, each box is pushed into the room and the one covering
 * least of the anchor is kept, and the room's corners are tried only if even that one covers some
 * of it. Each path ends by recording whether the anchor stays clear.
 */
import { sharedArea } from "@app/state/clientRects";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";

export type Side = "above" | "below" | "right" | "left";

export interface FloatingPlace extends ClientRect {
  readonly side: Side;
  /** Nothing of the anchor is covered. */
  readonly clear: boolean;
}

interface FloatingOptions {
  /** The best first. */
  readonly sides?: readonly Side[];
  /** To the anchor. */
  readonly gap?: number;
  /** To the container's edge. */
  readonly margin?: number;
}

const SIDES: readonly Side[] = ["above", "below", "right", "left"];

/** Puts a box beside an anchor: on the first side with room, else where it covers least of it. */
export function placeFloating(
  container: ClientRect,
  anchor: ClientRect,
  size: Size,
  { sides = SIDES, gap = 8, margin = 8 }: FloatingOptions = {},
): FloatingPlace {
  const room = inner(container, margin);
  // The position along the side is already clamped, so a box no larger than the room can only fail
  // on the axis that leads away from the anchor.
  const fitting = sides.map((side) => besideAnchor(side, anchor, size, gap, room)).find((box) => isInside(box, room));
  if (fitting) return withClearance(fitting, anchor);

  const clamped = sides.map((side) => intoRoom(besideAnchor(side, anchor, size, gap, room), room));
  const best = leastOverlap(clamped, anchor);
  if (sharedArea(best, anchor) === 0) return withClearance(best, anchor);
  // Lies before room.x when the box is wider than the room; intoRoom then brings the corner back
  // to the start.
  const right = room.x + room.width - size.width;
  const bottom = room.y + room.height - size.height;
  const corners = [
    { x: room.x, y: room.y },
    { x: right, y: room.y },
    { x: room.x, y: bottom },
    { x: right, y: bottom },
  ].map((corner) => intoRoom({ ...best, ...corner }, room));
  // The best side goes first, so a corner must cover strictly less to replace it. Corners keep the
  // side of that best box, though they no longer stand beside the anchor there.
  return withClearance(leastOverlap([best, ...corners], anchor), anchor);
}

type SidedBox = ClientRect & { readonly side: Side };

/** The gap away from that side, and centred along it as far as the room lets it. */
function besideAnchor(side: Side, anchor: ClientRect, { width, height }: Size, gap: number, room: ClientRect) {
  // With a room from x 8, an anchor at 10 that is 20 wide and a box 100 wide, centring gives 10 -
  // 40 = -30, which becomes 8.
  const x = clampStart(anchor.x + (anchor.width - width) / 2, room.x, room.x + room.width - width);
  const y = clampStart(anchor.y + (anchor.height - height) / 2, room.y, room.y + room.height - height);
  const box: SidedBox = { side, x, y, width, height };
  switch (side) {
    case "above":
      return { ...box, y: anchor.y - gap - height };
    case "below":
      return { ...box, y: anchor.y + anchor.height + gap };
    case "right":
      return { ...box, x: anchor.x + anchor.width + gap };
    case "left":
      return { ...box, x: anchor.x - gap - width };
  }
}

function inner({ x, y, width, height }: ClientRect, margin: number): ClientRect {
  return { x: x + margin, y: y + margin, width: width - 2 * margin, height: height - 2 * margin };
}

function isInside(box: ClientRect, room: ClientRect): boolean {
  const isBeside = box.x >= room.x && box.x + box.width <= room.x + room.width;
  return isBeside && box.y >= room.y && box.y + box.height <= room.y + room.height;
}

export function intoRoom<Box extends ClientRect>(box: Box, room: ClientRect): Box {
  const x = clampStart(box.x, room.x, room.x + room.width - box.width);
  const y = clampStart(box.y, room.y, room.y + room.height - box.height);
  return { ...box, x, y };
}

/** Where there is too little room the start wins. */
function clampStart(value: number, start: number, end: number): number {
  // Without the max, a box of 100 in a room from 8 that is 84 wide would have its end at -8,
  // before its start.
  return clamp(value, start, Math.max(start, end));
}

/** The first of those that cover least. */
function leastOverlap<Box extends ClientRect>(boxes: readonly Box[], anchor: ClientRect): Box {
  // The strict comparison keeps the earlier box on a tie, so the order of sides still counts.
  // There is no initial value: an empty list throws, and so sides must name at least one.
  return boxes.reduce((best, box) => (sharedArea(box, anchor) < sharedArea(best, anchor) ? box : best));
}

function withClearance(box: SidedBox, anchor: ClientRect): FloatingPlace {
  return { ...box, clear: sharedArea(box, anchor) === 0 };
}
