import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { inflateRect, rectHeight, rectsIntersect, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { ContentOp } from "../../stream/operations/contentOp";
import { drawnPathAt, FILLING, rawBox } from "../drawnPaths";

/** One of the places where the content is drawn. */
export interface DetailView {
  readonly ctm: Matrix;
  /** Boxes on the page near which everything stays as it is. */
  readonly keepOut: readonly Rect[];
}

export interface SplitDetailOptions {
  /** Paths are small when they are narrower and lower than this on the page. */
  readonly maxSize: number;
  /** Saved states may nest this deeply. */
  readonly maxDepth?: number;
  readonly views: readonly DetailView[];
}

export interface SplitDetail {
  readonly small: readonly ContentOp[];
  readonly rest: readonly ContentOp[];
  /** The paths among the small. */
  readonly count: number;
}

const MAX_DEPTH = 64;
const KEPT_DISTANCE = 2;
export const EVERYWHERE: Rect = {
  x1: Number.NEGATIVE_INFINITY,
  y1: Number.NEGATIVE_INFINITY,
  x2: Number.POSITIVE_INFINITY,
  y2: Number.POSITIVE_INFINITY,
};
const ONLY_IN_REST: ReadonlySet<string> = new Set(["Tj", "TJ", "'", '"', "BMC", "BDC", "EMC", "MP", "DP"]);
const FILL_COLOURS: ReadonlySet<string> = new Set(["g", "rg", "k", "cs", "sc", "scn"]);
const HIDING_ALL: ReadonlySet<string> = new Set(["Do", "sh", "BI"]);

/**
 * Sorts out the small paths that can be drawn before everything else without a difference. Null for content whose states nest
 * too deeply.
 */
export function splitSmallDetail(
  ops: readonly ContentOp[],
  { maxSize, maxDepth = MAX_DEPTH, views }: SplitDetailOptions,
): SplitDetail | null {
  const small: ContentOp[] = [];
  const rest: ContentOp[] = [];
  const covers = new CoverBoxes();
  const follower = new DetailStateFollower();
  let marks = 0;
  let count = 0;
  const isSmall = (box: Rect) =>
    views.every(({ ctm, keepOut }) => {
      const shown = transformRect(ctm, box);
      if (!(rectWidth(shown) < maxSize && rectHeight(shown) < maxSize)) return false;
      const near = inflateRect(shown, KEPT_DISTANCE);
      return !keepOut.some((kept) => rectsIntersect(near, kept));
    });
  for (let at = 0; at < ops.length; at++) {
    const path = drawnPathAt(ops, at);
    if (path) {
      const paint = ops[path.paint].op;
      const raw = rawBox(ops, path);
      const box = raw && follower.ctm && transformRect(follower.ctm, raw);
      const isPlaced = box !== null && Object.values(box).every(Number.isFinite);
      const hides = follower.isWhite && FILLING.has(paint);
      const mayMove = !path.clips && !hides && paint !== "n" && marks === 0;
      const moves = mayMove && isPlaced && !covers.touch(box) && isSmall(box);
      if (moves) count++;
      else if (FILLING.has(paint)) covers.add(isPlaced ? box : EVERYWHERE);
      for (; at <= path.paint; at++) {
        if (!moves) rest.push(ops[at]);
        // What clips does so for the small detail as well, but is painted once.
        if (moves || path.clips) small.push(path.clips && at === path.paint ? { op: "n", args: [] } : ops[at]);
      }
      at = path.paint;
      continue;
    }
    const operation = ops[at];
    if (operation.op === "BMC" || operation.op === "BDC") marks++;
    if (operation.op === "EMC") marks = Math.max(0, marks - 1);
    if (HIDING_ALL.has(operation.op)) covers.add(EVERYWHERE);
    follower.run(operation);
    if (follower.depth > maxDepth) return null;
    rest.push(operation);
    if (!ONLY_IN_REST.has(operation.op) && !HIDING_ALL.has(operation.op)) small.push(operation);
  }
  return { small, rest, count };
}

interface DetailState {
  readonly ctm: Matrix | null;
  /** Whether areas are filled with white, as only those are that hide what lies under them. */
  readonly isWhite: boolean;
}

/** Where content is placed, and what it is filled with; nowhere known from a matrix on that isn't one. */
export class DetailStateFollower {
  readonly #saved: DetailState[] = [];
  #state: DetailState;

  constructor(ctm: Matrix = IDENTITY_MATRIX) {
    this.#state = { ctm, isWhite: false };
  }

  get ctm(): Matrix | null {
    return this.#state.ctm;
  }

  get isWhite(): boolean {
    return this.#state.isWhite;
  }

  get depth(): number {
    return this.#saved.length;
  }

  run({ op, args }: ContentOp): void {
    const { ctm } = this.#state;
    if (op === "q") this.#saved.push(this.#state);
    else if (op === "Q") this.#state = this.#saved.pop() ?? this.#state;
    else if (op === "cm") {
      const isSound = args.length === 6 && args.every((value) => Number.isFinite(value));
      this.#state = {
        ...this.#state,
        ctm: isSound && ctm ? multiplyMatrices(args as unknown as Matrix, ctm) : null,
      };
    } else if (FILL_COLOURS.has(op)) {
      const white = args.length === 4 ? 0 : 1;
      this.#state = { ctm, isWhite: op !== "cs" && args.length > 0 && args.every((value) => value === white) };
    }
  }
}

/** Boxes that were painted, by the squares of a grid that they touch: drawings fill thousands of shapes. */
class CoverBoxes {
  readonly #large: Rect[] = [];
  readonly #cells = new Map<string, Rect[]>();

  add(box: Rect): void {
    const cells = cellsOf(box);
    if (!cells) this.#large.push(box);
    for (const cell of cells ?? []) {
      const boxes = this.#cells.get(cell);
      if (boxes) boxes.push(box);
      else this.#cells.set(cell, [box]);
    }
  }

  touch(box: Rect): boolean {
    if (this.#large.some((cover) => rectsIntersect(cover, box))) return true;
    const cells = cellsOf(box) ?? this.#cells.keys();
    for (const cell of cells) if (this.#cells.get(cell)?.some((cover) => rectsIntersect(cover, box))) return true;
    return false;
  }
}

const CELL_SIDE = 32;
const MAX_CELLS = 64;

/** Null for a box that touches too many. */
function cellsOf({ x1, y1, x2, y2 }: Rect): string[] | null {
  const [left, right, bottom, top] = [x1, x2, y1, y2].map((value) => Math.floor(value / CELL_SIDE));
  if (!((right - left + 1) * (top - bottom + 1) <= MAX_CELLS)) return null;
  const cells: string[] = [];
  for (let column = left; column <= right; column++)
    for (let row = bottom; row <= top; row++) cells.push(`${column},${row}`);
  return cells;
}
