/** Where a line lies, measured along and across the direction in which it is read. */
export interface LineExtent {
  /** Its place across the reading direction; larger is higher on the page. */
  readonly base: number;
  /** Where it begins and ends along the reading direction. */
  readonly lo: number;
  readonly hi: number;
  readonly height: number;
}

/** How far two extents share the reading direction; negative when they lie apart. */
export function overlapOf(a: Pick<LineExtent, "lo" | "hi">, b: Pick<LineExtent, "lo" | "hi">): number {
  return Math.min(a.hi, b.hi) - Math.max(a.lo, b.lo);
}
