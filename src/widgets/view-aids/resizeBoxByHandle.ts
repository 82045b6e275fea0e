import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";

/** The corners, and the middle of the right edge of text boxes, which changes only the width. */
export type BoxHandle = "nw" | "ne" | "se" | "sw" | "e";

/** In page units. No box gets smaller. */
const LEAST_SIDE = 4;

/** A box after one of its handles moved, in page units with y upwards. The opposite corner stays. */
export function resizeBoxByHandle(
  box: Rect,
  handle: BoxHandle,
  move: { readonly dx: number; readonly dy: number },
  { keepsAspect = false }: { readonly keepsAspect?: boolean } = {},
): Rect {
  const oldWidth = rectWidth(box);
  const oldHeight = rectHeight(box);
  if (handle === "e") return { ...box, x2: box.x1 + Math.max(LEAST_SIDE, oldWidth + move.dx) };

  const isEast = handle === "ne" || handle === "se";
  const isNorth = handle === "nw" || handle === "ne";
  let width = Math.max(LEAST_SIDE, oldWidth + (isEast ? move.dx : -move.dx));
  let height = Math.max(LEAST_SIDE, oldHeight + (isNorth ? move.dy : -move.dy));
  if (keepsAspect && oldWidth > 0 && oldHeight > 0) {
    const growth = Math.max(width / oldWidth, height / oldHeight);
    width = Math.max(LEAST_SIDE, oldWidth * growth);
    height = Math.max(LEAST_SIDE, oldHeight * growth);
  }
  return {
    x1: isEast ? box.x1 : box.x2 - width,
    x2: isEast ? box.x1 + width : box.x2,
    y1: isNorth ? box.y1 : box.y2 - height,
    y2: isNorth ? box.y1 + height : box.y2,
  };
}
