import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { transformVector } from "@quorvel/core/geometry/matrix";
import { inflateRect, moveRect, rectIntersection, rectsOverlap, transformRect } from "@quorvel/core/geometry/rect";
import { invertIfRegular } from "../../geometry/pathCutting";

/** What a pattern repeats. */
export interface RepeatedCell {
  readonly box: Rect;
  /** From the cell to the page, for the copy that isn't moved. */
  readonly matrix: Matrix;
  readonly across: number;
  readonly up: number;
}

/** How far a path may paint beyond its points. */
const PAINT_MARGIN = 1;
const MAX_COPIES = 10_000;
/** Beyond this many, pieces are no longer told apart, and more is hidden than needed. */
const MAX_PIECES = 500;

/**
 * The parts of a cell, where its unmoved copy stands on the page, that no copy shows outside the areas. `painted` are the
 * boxes that are filled with the pattern. Empty when the areas touch none of them.
 */
export function hiddenInCell(
  { box, matrix, across, up }: RepeatedCell,
  painted: readonly Rect[],
  areas: readonly Rect[],
): Rect[] {
  const inverse = invertIfRegular(matrix);
  const touching = painted.some((shown) => areas.some((area) => rectsOverlap(shown, area)));
  if (!inverse || !touching) return [];
  const cell = transformRect(matrix, box);
  let hidden: readonly Rect[] = [cell];
  const covered: Rect[] = [];
  let copies = 0;
  for (const shown of painted) {
    const { x1, y1, x2, y2 } = transformRect(inverse, shown);
    for (let column = Math.ceil((x1 - box.x2) / across); column <= (x2 - box.x1) / across; column++) {
      for (let row = Math.ceil((y1 - box.y2) / up); row <= (y2 - box.y1) / up; row++) {
        if (++copies > MAX_COPIES) return [...hidden];
        const { x, y } = transformVector(matrix, { x: column * across, y: row * up });
        const [here, unpainted] = [areas, aroundRect(inflateRect(shown, PAINT_MARGIN))].map((rects) =>
          rects.map((rect) => moveRect(rect, -x, -y)),
        );
        const left = overlaps(hidden, [...here, ...unpainted]);
        if (left.length === 0) return [];
        if (left.length <= MAX_PIECES) hidden = left;
        covered.push(...here.filter((area) => rectsOverlap(area, cell)));
      }
    }
  }
  return overlaps(hidden, covered);
}

/** Everything outside a rectangle. */
function aroundRect({ x1, y1, x2, y2 }: Rect): Rect[] {
  const [least, most] = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY];
  return [
    { x1: least, y1: least, x2: x1, y2: most },
    { x1: x2, y1: least, x2: most, y2: most },
    { x1, y1: least, x2, y2: y1 },
    { x1, y1: y2, x2, y2: most },
  ];
}

function overlaps(some: readonly Rect[], others: readonly Rect[]): Rect[] {
  return some.flatMap((a) => others.flatMap((b) => (rectsOverlap(a, b) ? (rectIntersection(a, b) ?? []) : [])));
}
