import type { Size } from "@quorvel/core/geometry/geometry";
import type { OperationBoxes } from "../../document/renderer/rendererLibrary";
import type { PixelRect } from "./renderCanvas";

/** Fractions of the whole page's drawn size. */
export interface CullBox {
  readonly minX: number;
  readonly minY: number;
  readonly maxX: number;
  readonly maxY: number;
}

export interface CullCounter {
  kept: number;
  skipped: number;
}

/** Pixels. */
const PAD = 2;

/** The part of the page that a region's render needs, with a little room round it. */
export function regionCullBox(region: PixelRect, wholeSize: Size): CullBox | null {
  const { width, height } = wholeSize;
  if (!(width > 0 && height > 0)) return null;
  return {
    minX: (region.x - PAD) / width,
    minY: (region.y - PAD) / height,
    maxX: (region.x + region.width + PAD) / width,
    maxY: (region.y + region.height + PAD) / height,
  };
}

/** Tells for each operation whether it is drawn. Operations that were never recorded are. */
export function cullFilter(
  boxes: OperationBoxes,
  cullBox: CullBox,
  counter: CullCounter,
): (operation: number) => boolean {
  const meets = (operation: number) =>
    !boxes.isEmpty(operation) &&
    boxes.minX(operation) <= cullBox.maxX &&
    boxes.maxX(operation) >= cullBox.minX &&
    boxes.minY(operation) <= cullBox.maxY &&
    boxes.maxY(operation) >= cullBox.minY;
  return (operation) => {
    const kept = operation < 0 || operation >= boxes.length || meets(operation);
    counter[kept ? "kept" : "skipped"]++;
    return kept;
  };
}
