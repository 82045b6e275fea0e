/** Paths in a list of operations, without following how they are placed. */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import type { ContentOp } from "../stream/operations/contentOp";

export interface DrawnPath {
  readonly start: number;
  /** The place of the operation that paints it. */
  readonly paint: number;
  readonly clips: boolean;
}

const CONSTRUCTION: ReadonlySet<string> = new Set(["m", "l", "c", "v", "y", "h", "re"]);
const PAINTING: ReadonlySet<string> = new Set(["S", "s", "f", "F", "f*", "B", "B*", "b", "b*", "n"]);

export const FILLING: ReadonlySet<string> = new Set(["f", "F", "f*", "B", "B*", "b", "b*"]);

/** The path that begins with an operation; null when none does. */
export function drawnPathAt(ops: readonly ContentOp[], start: number): DrawnPath | null {
  let at = start;
  while (at < ops.length && CONSTRUCTION.has(ops[at].op)) at++;
  if (at === start) return null;
  const clips = ops[at]?.op === "W" || ops[at]?.op === "W*";
  if (clips) at++;
  return at < ops.length && PAINTING.has(ops[at].op) ? { start, paint: at, clips } : null;
}

/** Around a path's points in their own coordinates; null for one that has none, or numbers that are none. */
export function rawBox(ops: readonly ContentOp[], { start, paint }: DrawnPath): Rect | null {
  const points: { x: number; y: number }[] = [];
  for (let at = start; at < paint; at++) {
    const { op, args } = ops[at];
    if (!CONSTRUCTION.has(op) || op === "h") continue;
    if (!args.every((value) => typeof value === "number" && Number.isFinite(value))) return null;
    const numbers = args as readonly number[];
    if (op === "re") {
      const [x, y, width, height] = numbers;
      points.push({ x, y }, { x: x + width, y: y + height });
    } else
      for (let pair = 0; pair + 1 < numbers.length; pair += 2) points.push({ x: numbers[pair], y: numbers[pair + 1] });
  }
  const isSound = points.length > 0 && points.every(({ x, y }) => Number.isFinite(x) && Number.isFinite(y));
  return isSound ? rectFromPoints(points) : null;
}
