import { sharedArea } from "@app/state/clientRects";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { ScreenSegment } from "../model/screenPlaces";

export type PopupSide = "below" | "above" | "right" | "left";

/** A side of the frame, and how far along it from the frame's corner. */
export interface PopupSpot {
  readonly side: PopupSide;
  readonly shift: number;
}

export interface PopupPlace extends PopupSpot, ClientRect {
  /** It lies over something that it should have left free. */
  readonly covers: boolean;
}

interface PopupSurroundings {
  readonly area: ClientRect;
  /** What the popup belongs to. */
  readonly frame: ClientRect;
  readonly size: Size;
  readonly others: readonly ClientRect[];
  /** The line that leads from the frame to something else. */
  readonly own: readonly ScreenSegment[];
  readonly ownWidth: number;
  /** Where it stood last: it stays there while that is free. */
  readonly keep: PopupSpot | null;
  readonly gap: number;
  readonly margin: number;
  /** Whether the sheet is drawn on there. */
  readonly ink: (rect: ClientRect) => boolean;
}

const SIDES: readonly PopupSide[] = ["below", "above", "right", "left"];
const MAX_SEGMENTS = 64;
const SHIFT_STEP = 32;
const MAX_SHIFTS = 16;

/** Puts a popup beside its frame, over as little as possible of what else is to be seen. */
export function placeTextPopup(around: PopupSurroundings): PopupPlace {
  const { keep, others, own, ownWidth, ink } = around;
  const taken = [...others, ...own.slice(0, MAX_SEGMENTS).map((segment) => segmentBox(segment, ownWidth))];
  const isFree = (place: ClientRect) => !taken.some((rect) => sharedArea(place, rect) > 0);

  const kept = keep && at(around, keep);
  if (kept && fits(around, kept) && isFree(kept)) return { ...kept, covers: false };

  const fitting = SIDES.flatMap((side) => shiftsAlong(around, side).map((shift) => at(around, { side, shift }))).filter(
    (place) => fits(around, place),
  );
  const free = fitting.filter(isFree);
  const best = free.find((place) => !ink(place)) ?? free[0];
  if (best) return { ...best, covers: false };

  const all = [...fitting, ...SIDES.map((side) => intoArea(around, at(around, { side, shift: 0 })))];
  const covered = (place: ClientRect) =>
    taken.reduce((sum, rect) => sum + sharedArea(place, rect), 4 * sharedArea(place, around.frame));
  const least = all.reduce((best, place) => (covered(place) < covered(best) ? place : best));
  return { ...least, covers: covered(least) > 0 };
}

/** Five rows: the rest is scrolled to. */
const LEAST_LIST = 120;

/** Where the lists of a popup open, and how high they may be. They go away from the text while there is room. */
export function listPlace(
  { side, y, height }: Pick<PopupPlace, "side" | "y" | "height">,
  area: ClientRect,
  gap: number,
  wanted: number,
): { readonly opens: "up" | "down"; readonly room: number } {
  const rooms = { up: y - area.y - 2 * gap, down: area.y + area.height - (y + height) - 2 * gap };
  const [first, second] = side === "above" ? (["up", "down"] as const) : (["down", "up"] as const);
  const opens = rooms[first] >= LEAST_LIST || rooms[first] >= rooms[second] ? first : second;
  return { opens, room: Math.min(wanted, rooms[opens]) };
}

type Spot = PopupSpot & ClientRect;

function at({ frame, size, gap }: PopupSurroundings, { side, shift }: PopupSpot): Spot {
  const { width, height } = size;
  const [alongX, alongY] = [frame.x + shift, frame.y + shift];
  switch (side) {
    case "below":
      return { side, shift, x: alongX, y: frame.y + frame.height + gap, width, height };
    case "above":
      return { side, shift, x: alongX, y: frame.y - gap - height, width, height };
    case "right":
      return { side, shift, x: frame.x + frame.width + gap, y: alongY, width, height };
    case "left":
      return { side, shift, x: frame.x - gap - width, y: alongY, width, height };
  }
}

/** From the frame's corner on, as far as the popup still touches the frame's side. The nearest that fits comes first. */
function shiftsAlong({ area, frame, size, margin }: PopupSurroundings, side: PopupSide): number[] {
  const isBeside = side === "right" || side === "left";
  const [start, extent, popup] = isBeside ? [frame.y, frame.height, size.height] : [frame.x, frame.width, size.width];
  const [first, length] = isBeside ? [area.y, area.height] : [area.x, area.width];
  const least = Math.max(-popup, first + margin - start);
  const most = Math.min(extent, first + length - margin - popup - start);
  if (most < least) return [];
  const steps = Array.from({ length: MAX_SHIFTS }, (_, index) => (index % 2 ? 1 : -1) * Math.ceil(index / 2));
  return [...new Set(steps.map((step) => clamp(clamp(0, least, most) + step * SHIFT_STEP, least, most)))];
}

function fits({ area, margin }: PopupSurroundings, { x, y, width, height }: ClientRect): boolean {
  const isBeside = x >= area.x + margin && x + width <= area.x + area.width - margin;
  return isBeside && y >= area.y + margin && y + height <= area.y + area.height - margin;
}

/** Where the area is too small, its start wins. */
function intoArea({ area, margin }: PopupSurroundings, spot: Spot): Spot {
  const inside = (value: number, start: number, length: number, own: number) =>
    Math.max(start + margin, Math.min(value, start + length - margin - own));
  const x = inside(spot.x, area.x, area.width, spot.width);
  const y = inside(spot.y, area.y, area.height, spot.height);
  return { ...spot, x, y };
}

function segmentBox({ start, end }: ScreenSegment, width: number): ClientRect {
  const [x, y] = [Math.min(start.x, end.x) - width / 2, Math.min(start.y, end.y) - width / 2];
  return { x, y, width: Math.abs(end.x - start.x) + width, height: Math.abs(end.y - start.y) + width };
}
