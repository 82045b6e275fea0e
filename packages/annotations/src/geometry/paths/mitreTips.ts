import type { Point } from "@quorvel/core/geometry/geometry";
import {
  addPoints,
  dotProduct,
  pointDistance,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import type { PathOp } from "./pathOp";

/** Of a sharper corner the tip is cut off, in PDF files as on a canvas: it would be this many times the line's width. */
const MITRE_LIMIT = 10;

/** One step of a path, with the points that tell in which direction it leaves and arrives. */
interface Segment {
  readonly from: Point;
  readonly leave: Point;
  readonly arrive: Point;
  readonly to: Point;
}

/** How far the pointed corners of a stroked path reach. */
export function mitreTips(path: readonly PathOp[], width: number): Point[] {
  return subpaths(path).flatMap(({ segments, closed }) =>
    segments.flatMap((segment, index) => {
      const before = segments[index - 1] ?? (closed ? segments[segments.length - 1] : undefined);
      return before ? mitreTip(before, segment, width) : [];
    }),
  );
}

function mitreTip(before: Segment, after: Segment, width: number): Point[] {
  const coming = unitVector(subtractPoints(before.to, before.arrive));
  const going = unitVector(subtractPoints(after.leave, after.from));
  const sharpness = 1 / Math.sqrt((1 + dotProduct(coming, going)) / 2);
  if (!(sharpness <= MITRE_LIMIT)) return [];
  const outwards = unitVector(subtractPoints(coming, going));
  return [addPoints(after.from, scalePoint(outwards, (sharpness * width) / 2))];
}

function subpaths(path: readonly PathOp[]): { segments: Segment[]; closed: boolean }[] {
  const found: { start: Point; segments: Segment[]; closed: boolean }[] = [];
  let from: Point = { x: 0, y: 0 };
  for (const step of path) {
    const current = found.at(-1);
    if (step.op === "M") found.push({ start: step, segments: [], closed: false });
    const to = step.op === "Z" ? (current?.start ?? from) : step;
    if (step.op === "Z" && current) current.closed = true;
    // A step without length has no direction.
    if (step.op !== "M" && (step.op === "C" || pointDistance(from, to) > 0)) {
      const [leave, arrive] = step.op === "C" ? curveHandles(from, step) : [to, from];
      current?.segments.push({ from, leave, arrive, to });
    }
    from = to;
  }
  return found;
}

/** The control points nearest to the ends that don't lie on them. */
function curveHandles(from: Point, step: Extract<PathOp, { op: "C" }>): [leave: Point, arrive: Point] {
  const first = { x: step.x1, y: step.y1 };
  const second = { x: step.x2, y: step.y2 };
  const apart = (place: Point) => (point: Point) => pointDistance(place, point) > 1e-9;
  return [[first, second, step].find(apart(from)) ?? step, [second, first, from].find(apart(step)) ?? from];
}
