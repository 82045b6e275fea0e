import { degToRad, normaliseDegrees, type Point, radToDeg, roundTo } from "@quorvel/core/geometry";

/** From the edge of what is turned to the middle of its handle, in pixels. */
const HANDLE_DISTANCE = 22;
const SNAP_STEP = 15;

/** Degrees from 0 up to 360, without the crumbs of sums. */
export function normaliseAngle(degrees: number): number {
  return roundTo(normaliseDegrees(degrees), 2) % 360;
}

/** The angle of a point seen from the centre: 0 straight above, 90 on the left. */
export function pointerAngle(dx: number, dy: number, snaps: boolean): number {
  if (dx === 0 && dy === 0) return 0;
  const degrees = radToDeg(Math.atan2(-dx, -dy));
  const step = snaps ? SNAP_STEP : 1;
  return normaliseAngle(Math.round(degrees / step) * step);
}

/** Where the handle stands, seen from the centre. */
export function handleOffset(degrees: number, size: number): Point {
  const angle = degToRad(degrees);
  const distance = size + HANDLE_DISTANCE;
  return { x: -Math.sin(angle) * distance, y: -Math.cos(angle) * distance };
}

/** How far a key turns, in degrees; 0 for other keys. */
export function keyTurn(key: string, isLarge: boolean): number {
  const step = isLarge ? SNAP_STEP : 5;
  if (key === "ArrowLeft" || key === "ArrowUp") return step;
  return key === "ArrowRight" || key === "ArrowDown" ? -step : 0;
}
