/*
 * Turns a guide line into filled quads in page units whose thickness on the screen doesn't depend
 * on the zoom. At zoom 2 half the width is 1.25 / 2 = 0.625 units.
 */
import type { GuideLine } from "@app/state/engine-access/operations/selectionAndSearch";
import {
  addPoints,
  type Colour,
  perpendicular,
  pointDistance,
  type Quad,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry";

export const GUIDE_COLOUR: Colour = { r: 232, g: 120, b: 0, a: 1 };
/** Half the line's width in screen pixels. */
const HALF_WIDTH = 1.25;
/**
 * Keeps the division finite at zoom 0.
 */
const MIN_ZOOM = 0.01;

/** A band along the line, in two parts where it has a gap. */
export function guideBands({ start, end, gap }: GuideLine, zoom: number): Quad[] {
  const length = pointDistance(start, end);
  const along = unitVector(subtractPoints(end, start));
  const across = scalePoint(perpendicular(along), HALF_WIDTH / Math.max(MIN_ZOOM, zoom));
  const back = scalePoint(across, -1);
  const band = (from: number, to: number): Quad => {
    const [a, b] = [addPoints(start, scalePoint(along, from)), addPoints(start, scalePoint(along, to))];
    return [addPoints(a, back), addPoints(b, back), addPoints(b, across), addPoints(a, across)];
  };
  // A gap counts only strictly inside the line. With length 100, a gap from 40 to 60 leaves bands
  // 0–40 and 60–100; one starting at 0 is ignored.
  const isOpen = gap && 0 < gap.from && gap.from < gap.to && gap.to < length;
  return isOpen ? [band(0, gap.from), band(gap.to, length)] : [band(0, length)];
}
