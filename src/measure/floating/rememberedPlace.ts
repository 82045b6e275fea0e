/*
 * Converts a card's position to shares of the room left around it and back, and reads stored
 * shares with a check. Zero is the left or top margin and one is the right or bottom. In a
 * container 1000 wide, a card 200 wide at x 400 has 784 free and a share of 0.5; at 600 wide that
 * share gives 8 + 192 = 200.
 */
import { keptSetting } from "@app/model/keptSetting";
import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { isPlainObject } from "@quorvel/core/plainObject";

/** Where people put a card, as shares of the free room: so it stays in its corner when the window changes. */
export interface PlaceShares {
  readonly fx: number;
  readonly fy: number;
}

interface Sized {
  readonly offsetWidth: number;
  readonly offsetHeight: number;
}

export const FLOAT_MARGIN = 8;

/** Of the card of that name; null while it stands where it likes. */
export const keptCardPlace = (id: string) => keptSetting(`quorvel-markup.float.${id}`, readShares);

function readShares(stored: unknown): PlaceShares | null {
  if (!isPlainObject(stored)) return null;
  const { fx, fy } = stored;
  // The sum is finite only if both numbers are, so one test covers NaN and infinity in either.
  if (typeof fx !== "number" || typeof fy !== "number" || !Number.isFinite(fx + fy)) return null;
  return { fx: clamp(fx, 0, 1), fy: clamp(fy, 0, 1) };
}

function freeRoom(container: Sized, card: Sized) {
  return {
    width: Math.max(0, container.offsetWidth - 2 * FLOAT_MARGIN - card.offsetWidth),
    height: Math.max(0, container.offsetHeight - 2 * FLOAT_MARGIN - card.offsetHeight),
  };
}

export function placeFromShares(container: Sized, card: Sized, { fx, fy }: PlaceShares): Point {
  const { width, height } = freeRoom(container, card);
  return { x: FLOAT_MARGIN + fx * width, y: FLOAT_MARGIN + fy * height };
}

export function sharesOfPlace(container: Sized, card: Sized, { x, y }: Point): PlaceShares {
  const { width, height } = freeRoom(container, card);
  return {
    fx: width > 0 ? clamp((x - FLOAT_MARGIN) / width, 0, 1) : 0,
    fy: height > 0 ? clamp((y - FLOAT_MARGIN) / height, 0, 1) : 0,
  };
}

export function intoContainer(container: Sized, card: Sized, place: Point): Point {
  // Going through the shares clamps the place to the margins; without free room it becomes the
  // margin itself.
  return placeFromShares(container, card, sharesOfPlace(container, card, place));
}
