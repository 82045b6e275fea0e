/*
 * Arithmetic on boxes given by corner and size; the results are new values.
 */
import type { ClientRect } from "./engine-access/operations/paging";

export function grownRect({ x, y, width, height }: ClientRect, margin: number): ClientRect {
  return { x: x - margin, y: y - margin, width: width + 2 * margin, height: height + 2 * margin };
}

/** The area that two boxes share, in square pixels. */
export function sharedArea(a: ClientRect, b: ClientRect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  // Boxes that lie apart give negative sides, and two of those would multiply to a positive area.
  return Math.max(0, width) * Math.max(0, height);
}
