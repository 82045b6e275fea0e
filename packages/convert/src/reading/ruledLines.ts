/*
 * Replays a page's painting operations in order and collects straight rules and filled boxes, in
 * the coordinates of the page as it is shown. Operations that change the matrix, pen, colours or
 * clip replace the current state; a constructed path is turned into outlines, which are then
 * stroked, filled or used as a clip under that state. Whatever is kept is first cut to the clip
 * box. State carries over from one call of read to the next, so ranges must be passed in order and
 * without overlap. Reading stops once the rules reach their limit.
 */
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { matrixScale, multiplyMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { rectFromCoords, rectFromPoints, rectIntersection } from "@quorvel/core/geometry/rect";
import { LINE_OPERATION, OPERATION, PATH_PAINTING, PATH_STEP } from "@quorvel/viewer/document/renderer/operations";
import type { OperatorList } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { type FillBox, RULE_LIMIT, type RuleLine } from "./pageRecord";

const LIMITS = { operators: 5_000_000, fills: 5000, savedStates: 256 } as const;
/**
 * Caps the width before the matrix scales it, so a rule's final w may be greater.
 */
const MAX_LINE_WIDTH = 1000;
const MAX_OUTLINE_POINTS = 64;
/**
 * Four corners, and the first one again when a path returns to it explicitly.
 */
const MAX_BOX_POINTS = 5;
/** In points. What is filled up to this thickness is a line. */
const MAX_THICKNESS = 2.5;
/**
 * A filled spot of 2 by 2 points is too short for a line and too thin for a box, so it is ignored.
 */
const MIN_FILLED_LENGTH = 4;
const MIN_STROKED_LENGTH = 1;
const MAX_SLOPE = 0.5;
const CORNER_TOLERANCE = 0.01;
const WHITE = "ffffff";
/** Where two clips leave no room between them. */
const NOTHING: Rect = { x1: Number.NEGATIVE_INFINITY, y1: 0, x2: Number.NEGATIVE_INFINITY, y2: 0 };

/**
 * The rest holds every other member of PATH_PAINTING, so one added there counts as both filling
 * and stroking unless it is named here.
 */
const { stroke, closeAndStroke, fill, fillEvenOdd, ...fillsAndStrokes } = PATH_PAINTING;
const STROKING: ReadonlySet<unknown> = new Set([stroke, closeAndStroke, ...Object.values(fillsAndStrokes)]);
const FILLING: ReadonlySet<unknown> = new Set([fill, fillEvenOdd, ...Object.values(fillsAndStrokes)]);
const CLOSING: ReadonlySet<unknown> = new Set([
  closeAndStroke,
  PATH_PAINTING.closeFillAndStroke,
  PATH_PAINTING.closeFillEvenOddAndStroke,
]);
/** How many numbers follow each step of a path. */
const STEP_NUMBERS: Readonly<Record<number, number>> = {
  [PATH_STEP.move]: 2,
  [PATH_STEP.line]: 2,
  [PATH_STEP.curve]: 6,
  [PATH_STEP.quadratic]: 4,
  [PATH_STEP.close]: 0,
};

/**
 * States are replaced, not altered, which lets #save keep a plain reference without copying.
 */
interface PaintState {
  readonly matrix: Matrix;
  readonly lineWidth: number;
  readonly stroke: string;
  readonly fill: string;
  readonly dash: readonly unknown[];
  /** Nothing shows outside of it; as of all clipping paths, only the box counts here. */
  readonly clip: Rect | null;
}

/** Finds the straight lines and the filled boxes in what a page paints. */
export class RuleReader {
  readonly rules: RuleLine[] = [];
  readonly fills: FillBox[] = [];
  readonly #saved: PaintState[] = [];
  #state: PaintState;
  /**
   * Stands outside PaintState: a clip operation comes before the path that it applies to, and the
   * flag waits for that path.
   */
  #clipsNext = false;

  /** `matrix` leads from page space to the page as it is shown. */
  constructor(matrix: Matrix) {
    this.#state = { matrix, lineWidth: 1, stroke: "000000", fill: "000000", dash: [], clip: null };
  }

  get isFull(): boolean {
    return this.rules.length >= RULE_LIMIT;
  }

  /** Takes some of the operations, which come in their order. */
  read({ fnArray, argsArray }: OperatorList, from: number, to: number): void {
    // `to` is exclusive, and the operator limit is a position in the list, not a count for each
    // call.
    const end = Math.min(to, fnArray.length, LIMITS.operators);
    for (let index = from; index < end && !this.isFull; index++)
      this.#operation(fnArray[index], argsArray[index] ?? []);
  }

  #operation(operation: number, operands: readonly unknown[]): void {
    switch (operation) {
      case OPERATION.save:
        this.#save();
        break;
      case OPERATION.restore:
      case OPERATION.endForm:
        this.#restore();
        break;
      case OPERATION.beginForm:
        this.#save();
        this.#transform(operands[0]);
        break;
      case OPERATION.transform:
        this.#transform(operands);
        break;
      case LINE_OPERATION.setWidth: {
        const width = Number(operands[0]);
        // A negative or unreadable width leaves the last one in force; zero is accepted.
        if (width >= 0 && Number.isFinite(width)) this.#change({ lineWidth: Math.min(width, MAX_LINE_WIDTH) });
        break;
      }
      case LINE_OPERATION.setDash:
        this.#change({ dash: Array.isArray(operands[0]) ? operands[0] : [] });
        break;
      case LINE_OPERATION.setStrokeColour:
        this.#change({ stroke: hexOf(operands) ?? this.#state.stroke });
        break;
      case LINE_OPERATION.setFillColour:
        this.#change({ fill: hexOf(operands) ?? this.#state.fill });
        break;
      case OPERATION.clip:
      case OPERATION.clipEvenOdd:
        this.#clipsNext = true;
        break;
      case OPERATION.constructPath:
        this.#path(operands);
    }
  }

  #change(change: Partial<PaintState>): void {
    this.#state = { ...this.#state, ...change };
  }

  #save(): void {
    if (this.#saved.length < LIMITS.savedStates) this.#saved.push(this.#state);
  }

  #restore(): void {
    // A restore without a matching save leaves the state as it is.
    this.#state = this.#saved.pop() ?? this.#state;
  }

  #transform(operands: unknown): void {
    const numbers = Array.from((operands ?? []) as ArrayLike<unknown>).slice(0, 6);
    // A form without a matrix gives no numbers here, and so keeps the current one.
    if (numbers.length < 6 || !numbers.every(Number.isFinite)) return;
    this.#change({ matrix: multiplyMatrices(numbers as unknown as Matrix, this.#state.matrix) });
  }

  #path([painting, paths]: readonly unknown[]): void {
    const steps = (paths as readonly unknown[] | undefined)?.[0];
    const strokes = STROKING.has(painting);
    const fills = FILLING.has(painting);
    const clips = this.#clipsNext;
    // Cleared before the early return, so that an unreadable path uses up its clip and doesn't
    // pass it on to a later one.
    this.#clipsNext = false;
    if (!(steps instanceof Float32Array) || !(strokes || fills || clips)) return;
    const outlines = outlinesOf(steps, this.#state.matrix);
    for (const outline of outlines) {
      if (strokes) this.#strokeOutline(outline, CLOSING.has(painting));
      if (fills) this.#fillOutline(outline.points);
    }
    // Comes after painting: a path that also clips is itself painted under the old clip.
    if (clips) this.#clip(outlines.flatMap(({ points }) => points));
  }

  #clip(points: readonly Point[]): void {
    if (points.length === 0) return;
    const box = rectFromPoints(points);
    const { clip } = this.#state;
    // Clips only narrow each other. When nothing is left, NOTHING must stand in, since null would
    // mean that everything shows.
    this.#change({ clip: clip ? (rectIntersection(box, clip) ?? NOTHING) : box });
  }

  /** What shows of a line or of a box. */
  #shown<Drawn extends Rect>(drawn: Drawn): Drawn | null {
    const { clip } = this.#state;
    if (!clip) return drawn;
    const shown = rectIntersection(rectFromCoords(drawn.x1, drawn.y1, drawn.x2, drawn.y2), clip);
    // The cut coordinates replace the drawn ones, while colour, width and dash stay.
    return shown && { ...drawn, ...shown };
  }

  #addRule(rule: RuleLine): void {
    const shown = this.#shown(rule);
    if (shown) this.rules.push(shown);
  }

  #strokeOutline({ points, curves, isClosed }: Outline, closes: boolean): void {
    const { matrix, lineWidth, stroke: color, dash: pattern } = this.#state;
    const w = roundTo(lineWidth * matrixScale(matrix), 2);
    // Pattern and width are both taken before scaling, so their proportion holds at any scale.
    const dash = dashKind(pattern, lineWidth);
    const last = points.length - 1;
    // Segment `index` ends at point `index + 1`, the number under which `curves` notes a curve's
    // end.
    const segments = points.slice(1).map((end, index) => (curves.has(index + 1) ? null : [points[index], end]));
    if ((isClosed || closes) && last > 0) segments.push([points[last], points[0]]);
    for (const segment of segments) {
      if (!segment || this.isFull) continue;
      const [start, end] = segment;
      const [dx, dy] = [Math.abs(end.x - start.x), Math.abs(end.y - start.y)];
      // A closing segment back to a point already reached has no length and fails here too.
      const isStraight = (dy <= MAX_SLOPE && dx >= MIN_STROKED_LENGTH) || (dx <= MAX_SLOPE && dy >= MIN_STROKED_LENGTH);
      if (isStraight)
        this.#addRule({ x1: start.x, y1: start.y, x2: end.x, y2: end.y, w, color, ...(dash && { dash }) });
    }
  }

  #fillOutline(points: readonly Point[]): void {
    if (points.length < 2 || points.length > MAX_OUTLINE_POINTS || this.isFull) return;
    const { fill: color } = this.#state;
    const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
    const [x1, y1, x2, y2] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
    const [width, height] = [x2 - x1, y2 - y1];
    // One unreadable coordinate makes the extremes NaN, which would slip through the comparisons
    // below as false.
    if (![width, height].every(Number.isFinite)) return;
    if (height <= MAX_THICKNESS && width >= MIN_FILLED_LENGTH) {
      // The box shrinks to its middle line and its thickness becomes the width: from 10 to 10.3
      // gives a rule at 10.15.
      const y = (y1 + y2) / 2;
      this.#addRule({ x1, y1: y, x2, y2: y, w: roundTo(height, 2), color });
    } else if (width <= MAX_THICKNESS && height >= MIN_FILLED_LENGTH) {
      const x = (x1 + x2) / 2;
      this.#addRule({ x1: x, y1, x2: x, y2, w: roundTo(width, 2), color });
    } else if (width > MAX_THICKNESS && height > MAX_THICKNESS && color !== WHITE) {
      const isNear = (value: number, ...ends: number[]) =>
        ends.some((end) => Math.abs(value - end) <= CORNER_TOLERANCE);
      // Each point must lie on a corner of the bounds, which turns away slanted shapes and those
      // with more points.
      const isBox =
        points.length <= MAX_BOX_POINTS && points.every(({ x, y }) => isNear(x, x1, x2) && isNear(y, y1, y2));
      const shown = isBox && this.fills.length < LIMITS.fills && this.#shown({ x1, y1, x2, y2, color });
      if (shown) this.fills.push(shown);
    }
  }
}

interface Outline {
  readonly points: Point[];
  /** The points that a curve leads to. */
  readonly curves: Set<number>;
  isClosed: boolean;
}

/** A path that can't be read any further ends there. */
function outlinesOf(steps: Float32Array, matrix: Matrix): Outline[] {
  const outlines: Outline[] = [];
  for (let at = 0; at < steps.length; ) {
    const step = steps[at];
    const count = STEP_NUMBERS[step];
    // Stops at an unknown step, or at one whose numbers are cut off by the end of the array.
    if (count === undefined || at + count >= steps.length) break;
    at += 1 + count;
    const outline = outlines.at(-1);
    if (step === PATH_STEP.close) {
      if (outline) outline.isClosed = true;
      continue;
    }
    // `at` has already moved past the step, so the two numbers before it are the end point; a
    // curve's control points are skipped.
    const point = transformPoint(matrix, { x: steps[at - 2], y: steps[at - 1] });
    if (step === PATH_STEP.move || !outline) {
      outlines.push(outlineFrom(point));
      continue;
    }
    // What follows a closed outline begins where that one began.
    const current = outline.isClosed ? outlineFrom(outline.points[0]) : outline;
    if (current !== outline) outlines.push(current);
    // Must run before the push, while the length is still the index that the new point will get.
    if (step !== PATH_STEP.line) current.curves.add(current.points.length);
    current.points.push(point);
  }
  return outlines;
}

function outlineFrom(start: Point): Outline {
  return { points: [start], curves: new Set(), isClosed: false };
}

/** A dash no longer than the line is thick shows as a dot. */
function dashKind(pattern: readonly unknown[], width: number): "dotted" | "dashed" | undefined {
  const first = Number(pattern[0]);
  // An empty pattern gives NaN, which fails the comparison and means a solid line, as zero does.
  if (!(first > 0) || !Number.isFinite(first)) return undefined;
  // At a width of 1 a dash of 1.2 is dotted and one of 3 dashed; the floor of 1.1 serves
  // hairlines.
  return first <= Math.max(1.2 * width, 1.1) ? "dotted" : "dashed";
}

/** The renderer gives colours as "#rrggbb". */
function hexOf([colour]: readonly unknown[]): string | null {
  return typeof colour === "string" && /^#[\da-f]{6}$/i.test(colour) ? colour.slice(1).toLowerCase() : null;
}
