import type { ClientRect } from "@app/state/engine-access/operations/paging";

interface BoxPlace {
  readonly left: number;
  readonly top: number;
  /** Puts the bottom edge where the top is. */
  readonly translate?: string;
}

interface BoxPlaceWishes {
  readonly left: number;
  /** Kept free between its left edge and the right end of the window. */
  readonly room: number;
  /** Boxes that begin higher have no room above them. */
  readonly leastTop: number;
  readonly gap: number;
}

const MARGIN = 8;

/** Above a box of the window, or below one at its top. */
export function placeAtBox(
  { y, height }: ClientRect,
  { left, room, leastTop, gap }: BoxPlaceWishes,
  windowWidth = window.innerWidth,
): BoxPlace {
  const inside = Math.max(MARGIN, Math.min(left, windowWidth - room));
  if (y > leastTop) return { left: inside, top: y - gap, translate: "0 -100%" };
  return { left: inside, top: y + height + gap };
}
