import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectsIntersect, rectUnion, rectWidth } from "@quorvel/core/geometry/rect";
import type { ContentOp } from "../../stream/operations/contentOp";
import { formatOperand } from "../../stream/operations/serializeContent";
import { type DrawnPath, drawnPathAt, FILLING, rawBox } from "../drawnPaths";

export interface LightenLimits {
  /** Longer content is left alone. */
  readonly maxOps?: number;
  /** Paths that are joined into one. */
  readonly maxJoin?: number;
  /** Paths that are remembered to find repeats. */
  readonly maxSeen?: number;
}

export interface LightenedOps {
  readonly ops: readonly ContentOp[];
  /** Paths that were added to the one before them. */
  readonly pathsJoined: number;
  readonly duplicates: number;
  /** Paths that paint nothing, and clips that end at once. */
  readonly noOps: number;
  readonly skipped: boolean;
}

const MAX_LIGHTENED_OPS = 5_000_000;
const MAX_JOIN = 2000;
const MAX_SEEN = 50_000;
/** How many times longer than wide a filled box is that people take for a line. */
const LINE_SHAPE = 10;
const ONLY_FILLING: readonly string[] = ["f", "F", "f*"];

/** Neighbouring paths that are painted alike. */
interface Run {
  readonly paint: string;
  readonly seen: Set<string>;
  /** Those in the path that is written last; 0 when it can't be added to. */
  paths: number;
  box: Rect | null;
}

/** Joins and drops paths where that changes nothing that is seen. */
export function lightenOps(ops: readonly ContentOp[], limits: LightenLimits = {}): LightenedOps {
  const { maxOps = MAX_LIGHTENED_OPS, maxJoin = MAX_JOIN, maxSeen = MAX_SEEN } = limits;
  if (ops.length > maxOps) return { ops, pathsJoined: 0, duplicates: 0, noOps: 0, skipped: true };
  const light: ContentOp[] = [];
  const copy = (from: number, to: number) => {
    for (let at = from; at <= to; at++) light.push(ops[at]);
  };
  let [pathsJoined, duplicates, noOps] = [0, 0, 0];
  let run = null as Run | null;
  // From its first "gs" on, content may be see-through: each path counts then.
  let isPlain = true;
  for (let at = 0; at < ops.length; at++) {
    if (isPlain && ops[at].op === "q") {
      const clip = drawnPathAt(ops, at + 1);
      if (clip?.clips && ops[clip.paint].op === "n" && ops[clip.paint + 1]?.op === "Q") {
        noOps++;
        at = clip.paint + 1;
        continue;
      }
    }
    const path = drawnPathAt(ops, at);
    if (!path || path.clips || !isPlain) {
      if (ops[at].op === "gs") isPlain = false;
      copy(at, path?.paint ?? at);
      run = null;
      at = path?.paint ?? at;
      continue;
    }
    at = path.paint;
    const paint = ops[path.paint].op;
    if (paint === "n") {
      noOps++;
      continue;
    }
    if (run?.paint !== paint) run = { paint, seen: new Set(), paths: 0, box: null };
    const key = pathKey(ops, path);
    if (run.seen.has(key)) {
      duplicates++;
      continue;
    }
    const strokesAndFills = paint !== "S" && FILLING.has(paint) && !ONLY_FILLING.includes(paint);
    if (strokesAndFills) run.seen.clear();
    if (run.seen.size < maxSeen) run.seen.add(key);
    const box = rawBox(ops, path);
    const isApart = paint === "S" || (box !== null && run.box !== null && !rectsIntersect(box, run.box));
    const isLine = paint !== "S" && box !== null && isLong(box);
    if (run.paths > 0 && run.paths < maxJoin && isApart && !isLine) {
      const painting = light.pop()!;
      copy(path.start, path.paint - 1);
      light.push(painting);
      run.paths++;
      run.box = box && run.box && rectUnion(run.box, box);
      pathsJoined++;
    } else {
      copy(path.start, path.paint);
      run.paths = !isLine && (paint === "S" || ONLY_FILLING.includes(paint)) ? 1 : 0;
      run.box = box;
    }
  }
  return { ops: light, pathsJoined, duplicates, noOps, skipped: false };
}

/** Lines of tables are often filled boxes. Readers draw them crisp only while each is a path by itself. */
function isLong(box: Rect): boolean {
  const [width, height] = [rectWidth(box), rectHeight(box)];
  return Math.max(width, height) > LINE_SHAPE * Math.min(width, height);
}

function pathKey(ops: readonly ContentOp[], { start, paint }: DrawnPath): string {
  return (
    ops
      .slice(start, paint + 1)
      // Numbers in full: rounded ones would make one of paths that a large scale sets apart.
      .map(({ op, args }) => [...args.map((arg) => (typeof arg === "number" ? arg : formatOperand(arg))), op].join(" "))
      .join(" ")
  );
}
