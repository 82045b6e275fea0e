import type { Size } from "@quorvel/core/geometry/geometry";

/** In points: programs round the sizes of sheets differently. */
const TOLERANCE = 3;

export function isSameSheetSize(a: Size, b: Size): boolean {
  return Math.abs(a.width - b.width) <= TOLERANCE && Math.abs(a.height - b.height) <= TOLERANCE;
}
