/*
 * Cuts painted paths and clipping paths so that they hold less inside the redaction areas. A
 * painted path is flattened and moved to page space, where the areas are, cut there by one area
 * after another, and written back through the inverse matrix as straight lines. Fill and stroke
 * are cut apart, because a line paints beyond its points. Clips are not cut: their subpaths are
 * dropped whole or kept as they were.
 */
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { inflateRect, rectContainsRect, rectFromPoints, rectsOverlap } from "@quorvel/core/geometry/rect";
import { flattenSegments, invertIfRegular, polygonMinusRect, polylineOutsideRect } from "../../geometry/pathCutting";
import { exactOperation } from "../../stream/exactOperations";
import type { PlacedPath } from "../../stream/interpreter";
import { type ContentOp, finiteOr } from "../../stream/operations/contentOp";

const FILLING: readonly string[] = ["f", "F", "f*", "B", "B*", "b", "b*"];
const STROKING: readonly string[] = ["S", "s", "B", "B*", "b", "b*"];
const CLOSING: readonly string[] = ["s", "b", "b*"];
const CLIPPING: readonly string[] = ["W", "W*"];
const LEAST_MARGIN = 0.5;

/**
 * `pieces` can be empty, when cutting leaves nothing to fill or stroke.
 */
export type PathCut = { readonly kind: "removed" } | { readonly kind: "cut"; readonly pieces: readonly ContentOp[] };

/** What is left of a path; null for one that no area touches. */
export function cutPath(path: PlacedPath, areas: readonly Rect[]): PathCut | null {
  const { paint, bounds, ctm } = path;
  if (paint === "n") return null;
  const strokes = STROKING.includes(paint);
  const grown = areas.map((area) => inflateRect(area, strokeMargin(path)));
  // The areas grow by half the line width, so that a line running just beside one is still found
  // and its paint stays out after the cut.
  const judged = strokes ? grown : areas;
  if (!judged.some((area) => rectsOverlap(bounds, area))) return null;
  const inverse = invertIfRegular(ctm);
  // Without an inverse, cut points could not be written back in the path's space, so the whole
  // path goes.
  if (!inverse || areas.some((area) => rectContainsRect(area, bounds))) return { kind: "removed" };
  const subpaths = flattenSegments(path.segments).map(({ points, closed }) => ({
    points: points.map((point) => transformPoint(ctm, point)),
    closed,
  }));
  const pieces: ContentOp[] = [];
  if (FILLING.includes(paint)) {
    const polygons = subpaths.map(({ points }) => points).filter((points) => points.length >= 3);
    const left = cutAll(polygons, areas, polygonMinusRect);
    for (const polygon of left) pieces.push(...lineOps(polygon, inverse), { op: "h", args: [] });
    // All polygons share one painting operation, so that holes still count against their outlines
    // under the same fill rule. Filling ends the path, which is why the stroke below builds its
    // own, and it comes second to lie on top.
    if (left.length > 0) pieces.push({ op: paint.includes("*") ? "f*" : "f", args: [] });
  }
  if (strokes) {
    // The closing edge becomes a real segment, three points turning into four, because the pieces
    // are open lines and are not closed again.
    const lines = subpaths.map(({ points, closed }) =>
      (closed || CLOSING.includes(paint)) && points.length > 1 ? [...points, points[0]] : points,
    );
    const left = cutAll(lines, grown, polylineOutsideRect).filter((line) => line.length >= 2);
    for (const line of left) pieces.push(...lineOps(line, inverse));
    if (left.length > 0) pieces.push({ op: "S", args: [] });
  }
  return { kind: "cut", pieces };
}

/** Half the width of the line on the page. */
function strokeMargin({ lineWidth, ctm: [a, b, c, d] }: PlacedPath): number {
  // A width of 4 under a scale of 3 gives 6. A result of zero, as for a hairline, falls back to
  // the least margin.
  return (Math.max(0, lineWidth) / 2) * Math.sqrt(Math.abs(a * d - b * c)) || LEAST_MARGIN;
}

type Cutter = (shape: readonly Point[], area: Rect) => Point[][];

function cutAll(shapes: readonly (readonly Point[])[], areas: readonly Rect[], cut: Cutter): (readonly Point[])[] {
  let left = [...shapes];
  for (const area of areas) {
    // Each area cuts what the earlier ones left, so a line that crosses two separate areas ends up
    // as three pieces.
    left = left.flatMap((shape) => (rectsOverlap(rectFromPoints(shape), area) ? cut(shape, area) : [shape]));
  }
  return left;
}

function lineOps(points: readonly Point[], toPath: Matrix): ContentOp[] {
  return points.map((point, index) => {
    const { x, y } = transformPoint(toPath, point);
    return exactOperation(index === 0 ? "m" : "l", x, y);
  });
}

/**
 * The operations of a path that clips, without its parts inside the areas: outlines of letters are often drawn as a clip.
 * Nothing outside the areas changes by it. Null when no part lies inside them.
 */
export function clipOutsideAreas(
  construction: readonly ContentOp[],
  ctm: Matrix,
  areas: readonly Rect[],
): ContentOp[] | null {
  const clips = construction.filter(({ op }) => CLIPPING.includes(op));
  const parts: ContentOp[][] = [];
  for (const operation of construction) {
    if (CLIPPING.includes(operation.op)) continue;
    // A subpath starts at `m` or `re`; whatever follows, such as `l`, `c` or `h`, belongs to it.
    if (operation.op === "m" || operation.op === "re" || parts.length === 0) parts.push([]);
    parts.at(-1)!.push(operation);
  }
  const isInside = (part: readonly ContentOp[]) => {
    const bounds = rectFromPoints(part.flatMap(pointsOf).map((point) => transformPoint(ctm, point)));
    return areas.some((area) => rectContainsRect(area, bounds));
  };
  const left = parts.filter((part) => !isInside(part));
  if (left.length === parts.length) return null;
  // If every part goes, an empty rectangle still clips. Without it, content that the clip kept
  // hidden could appear.
  const nothing: ContentOp = { op: "re", args: [0, 0, 0, 0] };
  return [...(left.length > 0 ? left.flat() : [nothing]), ...clips];
}

/**
 * Control points of curves count as well, so the bounds may be larger than the curve but never
 * smaller. A rectangle gives all four corners, since the matrix may turn it.
 */
function pointsOf({ op, args }: ContentOp): Point[] {
  const numbers = args.map((value) => finiteOr(value));
  if (op === "re") {
    const [x, y, width, height] = numbers;
    return [
      { x, y },
      { x: x + width, y: y + height },
      { x: x + width, y },
      { x, y: y + height },
    ];
  }
  return Array.from({ length: Math.floor(numbers.length / 2) }, (_, index) => ({
    x: numbers[2 * index],
    y: numbers[2 * index + 1],
  }));
}
