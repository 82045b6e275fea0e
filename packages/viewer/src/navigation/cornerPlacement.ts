import type { Rect, Size } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectOverlapArea, rectWidth } from "@quorvel/core/geometry/rect";

const CORNER_ANCHORS = ["top-right", "top-left", "top-centre", "bottom-right", "bottom-left", "bottom-centre"] as const;

export type CornerAnchor = (typeof CORNER_ANCHORS)[number];

export interface Obstacle extends Rect {
  /** How bad it is to cover it; 1 when not given. */
  readonly weight?: number;
}

export interface CornerOptions {
  /** In the order in which they are preferred. */
  readonly anchors?: readonly CornerAnchor[];
  readonly margin?: number;
  /** The share of the box that a later anchor must cover less to be taken. */
  readonly tolerance?: number;
}

export interface CornerPlace extends Rect {
  readonly anchor: CornerAnchor;
  /** The weighted area of the obstacles beneath. */
  readonly cover: number;
}

/** Where a floating panel covers the least; all in screen pixels, y running down. */
export function placeInCorner(
  container: Rect,
  size: Size,
  obstacles: readonly Obstacle[],
  { anchors = CORNER_ANCHORS, margin = 12, tolerance = 0.1 }: CornerOptions = {},
): CornerPlace {
  const width = Math.max(Math.min(size.width, rectWidth(container) - 2 * margin), 0);
  const height = Math.max(Math.min(size.height, rectHeight(container) - 2 * margin), 0);
  const worthMoving = Math.max(tolerance * width * height, 0.5);
  const [first, ...others] = (anchors.length > 0 ? anchors : CORNER_ANCHORS).map((anchor): CornerPlace => {
    const x1 = leftEdge(anchor, container, width, margin);
    const y1 = anchor.startsWith("top") ? container.y1 + margin : container.y2 - margin - height;
    const box = { x1, y1, x2: x1 + width, y2: y1 + height };
    return { ...box, anchor, cover: coverOf(box, obstacles) };
  });
  return others.reduce((best, place) => (best.cover - place.cover > worthMoving ? place : best), first);
}

function leftEdge(anchor: CornerAnchor, container: Rect, width: number, margin: number): number {
  if (anchor.endsWith("left")) return container.x1 + margin;
  if (anchor.endsWith("right")) return container.x2 - margin - width;
  return (container.x1 + container.x2 - width) / 2;
}

function coverOf(box: Rect, obstacles: readonly Obstacle[]): number {
  return obstacles.reduce((sum, obstacle) => sum + rectOverlapArea(box, obstacle) * (obstacle.weight ?? 1), 0);
}
