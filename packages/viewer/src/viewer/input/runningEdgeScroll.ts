import type { Point } from "@quorvel/core/geometry/geometry";
import type { PointerFacts } from "./viewerPointer";

/** Towards the start of an axis, nowhere, or towards its end. */
export type ScrollDirection = -1 | 0 | 1;

/** A drag that scrolls the window while it is near its edge. */
export interface EdgeScroll {
  readonly pointerId: number;
  /** In the browser's window. */
  readonly start: Point;
  held: PointerFacts;
  isDragging: boolean;
  isStopped: boolean;
  x: ScrollDirection;
  y: ScrollDirection;
  /** Fractions of a pixel for the next step. */
  carry: Point;
  isQueued: boolean;
  readonly options: EdgeScrollOptions;
}

export interface EdgeScrollOptions {
  /** Called after each step in place of the viewer's pointer event. */
  readonly onStep?: () => void;
  /** Asked at every step. */
  readonly allowed?: () => boolean;
}
