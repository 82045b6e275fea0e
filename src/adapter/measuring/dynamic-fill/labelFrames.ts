import { midpoint } from "@quorvel/core/geometry/point";
import { distanceToSegment, polygonArea } from "@quorvel/core/geometry/polygon";
import { inflateRect, rectArea, rectCentre, rectContainsPoint, rectFromPoints } from "@quorvel/core/geometry/rect";
import { backedShare } from "./alongOutline";
import type { Filling } from "./filling";
import { type Ring, ringHolds, segmentsOfRing, type WallSegment } from "./rings";
import { finderOf, STRAY, THICKEST_WALL } from "./wallLines";
import type { SheetText } from "./writtenAreas";

/** More of an island than this is covered by its text: it is the frame or the ground of a label, and no column. */
const TEXT_SHARE = 1 / 2;
/** The frames round the numbers of rooms are no wider on paper, in page units, and look smaller than this in square metres. */
const WIDEST_FRAME = 60;
const LARGEST_FRAME = 2;
/** Shafts and toilets have walls behind more of their outline. */
const MOST_BACKED = 0.4;

const textsIn = (ring: Ring, texts: readonly SheetText[]) =>
  texts.filter(({ box }) => {
    const { x, y } = rectCentre(box);
    return ringHolds(ring, x, y);
  });

/** An area of which the frames and grounds of labels aren't cut out. */
export function withoutLabels(found: Filling, texts: readonly SheetText[]): Filling {
  if (!found.ok || !found.islands) return found;
  const isLabel = (island: Ring) =>
    textsIn(island, texts).reduce((sum, { box }) => sum + rectArea(box), 0) > TEXT_SHARE * polygonArea(island);
  return { ...found, islands: found.islands.filter((island) => !isLabel(island)) };
}

/** Whether an outline is so small and has so little wall behind it that it hardly is a room. */
export function isLooseFrame(ring: Ring, lines: readonly WallSegment[], metre: number): boolean {
  const { x1, y1, x2, y2 } = rectFromPoints(ring);
  if (Math.max(x2 - x1, y2 - y1) > WIDEST_FRAME || polygonArea(ring) > LARGEST_FRAME * metre ** 2) return false;
  return backedShare(ring, finderOf(linesRound(ring, lines, THICKEST_WALL * metre)), metre) < MOST_BACKED;
}

/** The lines that may come so near to an outline. */
export function linesRound(ring: Ring, lines: readonly WallSegment[], reach: number): WallSegment[] {
  const { x1, y1, x2, y2 } = inflateRect(rectFromPoints(ring), reach);
  return lines.filter(
    ([a, b]) =>
      Math.max(a.x, b.x) >= x1 && Math.min(a.x, b.x) <= x2 && Math.max(a.y, b.y) >= y1 && Math.min(a.y, b.y) <= y2,
  );
}

/** Whether something is written within an outline, as text or in letters that are drawn as lines. */
export function holdsText(ring: Ring, texts: readonly SheetText[], letters: readonly WallSegment[]): boolean {
  return (
    textsIn(ring, texts).length > 0 ||
    letters.some(([from, to]) => {
      const { x, y } = midpoint(from, to);
      return ringHolds(ring, x, y);
    })
  );
}

/** The lines that don't lie on an outline. */
export function linesBeside(ring: Ring, lines: readonly WallSegment[]): WallSegment[] {
  const box = rectFromPoints(ring);
  const sides = segmentsOfRing(ring);
  return lines.filter(([from, to]) => {
    const middle = midpoint(from, to);
    if (!rectContainsPoint(box, middle, STRAY)) return true;
    return ![from, middle, to].every((place) => sides.some(([a, b]) => distanceToSegment(place, a, b) <= STRAY));
  });
}
