import { type Cubic, cubicAt } from "@quorvel/annotations/geometry/paths/path";
import type { Matrix, Point } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, transformPoint } from "@quorvel/core/geometry/matrix";
import { pointBetween } from "@quorvel/core/geometry/point";
import { DistinctPoints, DistinctRows, hashPoint, IntList } from "./distinctItems";

/** Coordinates are kept as whole hundredths of a page unit. */
export const UNITS = 100;

/** The bits of `segFlags`. Where a curve's chords meet, the line goes on: no corner is there to snap to. */
export const SEGMENT_FLAGS = { chord: 1, startsInsideCurve: 2, endsInsideCurve: 4, dashed: 8 } as const;

const MAX_COORDINATE = 0x7fffffff;
const NO_SHAPE = -1;
const MAX_INK = 255;

export interface PaintStyle {
  readonly stroked: boolean;
  readonly filled: boolean;
  readonly strokeAlpha?: number;
  readonly fillAlpha?: number;
  /** How heavily it is drawn: the width of its lines in page units times their darkness from 0 to 1. */
  readonly ink?: number;
  readonly dashed?: boolean;
}

/** What a reader of a page's paths calls: `beginPath`, the path's commands, `endPath`, path after path. */
export interface PathReceiver {
  beginPath(style: PaintStyle, matrix: Matrix): void;
  moveTo(x: number, y: number): void;
  lineTo(x: number, y: number): void;
  curveTo(x1: number, y1: number, x2: number, y2: number, x3: number, y3: number): void;
  quadTo(x1: number, y1: number, x2: number, y2: number): void;
  closePath(): void;
  endPath(): void;
}

export type PathCommand =
  | readonly ["M" | "L", x: number, y: number]
  | readonly ["C", x1: number, y1: number, x2: number, y2: number, x3: number, y3: number]
  | readonly ["Q", x1: number, y1: number, x2: number, y2: number]
  | readonly ["R", x: number, y: number, width: number, height: number]
  | readonly ["Z"];

const COMMAND_METHODS = {
  M: "moveTo",
  L: "lineTo",
  C: "curveTo",
  Q: "quadTo",
  R: "rect",
  Z: "closePath",
} as const;

/** The page as device pixels see it. */
export interface PageBox {
  readonly box: readonly [number, number, number, number];
  readonly rotation: number;
  readonly offsetX?: number;
  readonly offsetY?: number;
}

export interface CollectorOptions {
  /** The collector refuses to go on when this many items (segments and vertices) were offered. */
  readonly shapeLimit?: number;
  /** Anything but `flatten` keeps only the end points of curves. */
  readonly curves?: string;
  /** How far a chord may stray from its curve, in page units. */
  readonly curveTolerance?: number;
  readonly maxChordsPerCurve?: number;
  /** Segments up to this length, in page units, get no midpoint. */
  readonly minMidpointLength?: number;
  readonly page?: PageBox;
}

/** Parallel columns: one row for each segment, one for each vertex. Coordinates are hundredths of a page unit. */
export interface CollectedGeometry {
  readonly segAx: Int32Array<ArrayBuffer>;
  readonly segAy: Int32Array<ArrayBuffer>;
  readonly segBx: Int32Array<ArrayBuffer>;
  readonly segBy: Int32Array<ArrayBuffer>;
  readonly segShape: Int32Array<ArrayBuffer>;
  readonly segFlags: Uint8Array<ArrayBuffer>;
  /** How heavily each segment is drawn, in hundredths of a page unit; where several lie on each other, the heaviest. */
  readonly segInk: Uint8Array<ArrayBuffer>;
  readonly vertX: Int32Array<ArrayBuffer>;
  readonly vertY: Int32Array<ArrayBuffer>;
  readonly vertShape: Int32Array<ArrayBuffer>;
  /** The vertices that no segment ends in, such as dots. */
  readonly looseVerts: Int32Array<ArrayBuffer>;
  readonly shapeCount: number;
  /** The items offered, duplicates included. */
  readonly rawCount: number;
}

export class GeometryLimitError extends Error {
  override readonly name = "GeometryLimitError";

  constructor(readonly limit: number) {
    super(`page geometry exceeds the limit of ${limit} items (segments plus vertices)`);
  }
}

/** Keeps the distinct segments and vertices of the paths that a page paints. */
export class GeometryCollector implements PathReceiver {
  readonly minMidpointLength: number;
  readonly page: PageBox | undefined;
  private readonly shapeLimit: number;
  private readonly flattensCurves: boolean;
  private readonly tolerance: number;
  private readonly maxChords: number;

  private readonly vertices = new DistinctPoints();
  private readonly vertexShapes = new IntList();
  private readonly looseVertices = new IntList();
  private readonly ax = new IntList();
  private readonly ay = new IntList();
  private readonly bx = new IntList();
  private readonly by = new IntList();
  private readonly segmentShapes = new IntList();
  private readonly flags = new IntList();
  private readonly inks = new IntList();
  private readonly segments = new DistinctRows(
    (row) => hashPoint(this.ax.at(row), this.ay.at(row)) + hashPoint(this.bx.at(row), this.by.at(row)),
    (a, b) => this.joinsSamePoints(a, b),
  );
  private shapeCount = 0;
  private rawCount = 0;

  private inPath = false;
  private matrix: Matrix = IDENTITY_MATRIX;
  private shape = NO_SHAPE;
  private ink = 0;
  private dashed = false;
  private current: Point | null = null;
  private start: Point = { x: 0, y: 0 };
  /** The subpath's start becomes a vertex only when something follows it. */
  private pending = false;

  constructor(options: CollectorOptions = {}) {
    const { shapeLimit = 1e7, curves = "flatten", curveTolerance = 0.05, maxChordsPerCurve = 64 } = options;
    if (!(shapeLimit > 0)) throw new RangeError("shapeLimit must be positive");
    if (!(curveTolerance > 0)) throw new RangeError("curveTolerance must be positive");
    this.shapeLimit = shapeLimit;
    this.flattensCurves = curves === "flatten";
    this.tolerance = curveTolerance * UNITS;
    this.maxChords = maxChordsPerCurve;
    this.minMidpointLength = options.minMidpointLength ?? 0.4;
    this.page = options.page;
  }

  beginPath(style: PaintStyle, matrix: Matrix): void {
    this.inPath = isVisible(style);
    this.matrix = copyMatrix(matrix);
    this.shape = NO_SHAPE;
    this.ink = Math.min(Math.round((style.ink ?? 0) * UNITS), MAX_INK);
    this.dashed = style.dashed ?? false;
    this.current = null;
    this.pending = false;
  }

  moveTo(x: number, y: number): void {
    if (!this.inPath) return;
    this.start = this.map(x, y);
    this.current = this.start;
    this.pending = true;
  }

  lineTo(x: number, y: number): void {
    if (!this.inPath) return;
    if (this.current) this.addLine(this.current, this.map(x, y));
    else this.moveTo(x, y);
  }

  curveTo(x1: number, y1: number, x2: number, y2: number, x3: number, y3: number): void {
    if (!this.inPath) return;
    if (!this.current) this.moveTo(x1, y1);
    this.addCurve([this.current!, this.mapRaw(x1, y1), this.mapRaw(x2, y2), this.mapRaw(x3, y3)]);
  }

  quadTo(x1: number, y1: number, x2: number, y2: number): void {
    if (!this.inPath) return;
    if (!this.current) this.moveTo(x1, y1);
    const start = this.current!;
    const control = this.mapRaw(x1, y1);
    const end = this.mapRaw(x2, y2);
    this.addCurve([start, pointBetween(start, control, 2 / 3), pointBetween(end, control, 2 / 3), end]);
  }

  rect(x: number, y: number, width: number, height: number): void {
    this.moveTo(x, y);
    this.lineTo(x + width, y);
    this.lineTo(x + width, y + height);
    this.lineTo(x, y + height);
    this.closePath();
  }

  closePath(): void {
    if (this.inPath && this.current) this.addLine(this.current, this.start);
  }

  endPath(): void {
    this.inPath = false;
  }

  addPath(
    commands: Iterable<PathCommand>,
    style: PaintStyle = { stroked: true, filled: false },
    matrix: Matrix = IDENTITY_MATRIX,
  ): void {
    this.beginPath(style, matrix);
    for (const command of commands) this.addCommand(command);
    this.endPath();
  }

  collect(): CollectedGeometry {
    return {
      segAx: this.ax.toArray(),
      segAy: this.ay.toArray(),
      segBx: this.bx.toArray(),
      segBy: this.by.toArray(),
      segShape: this.segmentShapes.toArray(),
      segFlags: new Uint8Array(this.flags.toArray()),
      segInk: new Uint8Array(this.inks.toArray()),
      vertX: this.vertices.x.toArray(),
      vertY: this.vertices.y.toArray(),
      vertShape: this.vertexShapes.toArray(),
      looseVerts: this.looseVertices.toArray(),
      shapeCount: this.shapeCount,
      rawCount: this.rawCount,
    };
  }

  /** The point on the page in whole hundredths. */
  map(x: number, y: number): Point {
    return rounded(this.mapRaw(x, y));
  }

  /** The point on the page in hundredths, unrounded. */
  mapRaw(x: number, y: number): Point {
    const point = transformPoint(this.matrix, { x, y });
    return { x: point.x * UNITS, y: point.y * UNITS };
  }

  private addCommand([op, ...numbers]: PathCommand): void {
    const method: (...numbers: number[]) => void = this[COMMAND_METHODS[op]];
    method.apply(this, numbers);
  }

  private addLine(from: Point, to: Point): void {
    this.addPendingStart(samePoint(from, to));
    this.current = to;
    if (samePoint(from, to)) return;
    this.addSegment(from, to, 0);
    this.addVertex(to);
  }

  private addCurve(curve: Cubic): void {
    const end = rounded(curve[3]);
    const points = this.flattensCurves ? this.flatten(curve, end) : [];
    const isLoose = points.length < 2;
    this.addPendingStart(isLoose);
    this.addChords(points);
    this.addVertex(end, isLoose);
    this.current = end;
  }

  private addChords(points: readonly Point[]): void {
    const last = points.length - 1;
    for (let at = 1; at <= last; at++) {
      const startsInside = at > 1 ? SEGMENT_FLAGS.startsInsideCurve : 0;
      const endsInside = at < last ? SEGMENT_FLAGS.endsInsideCurve : 0;
      this.addSegment(points[at - 1], points[at], SEGMENT_FLAGS.chord | startsInside | endsInside);
    }
  }

  /** Points along the curve, each different from the one before it. */
  private flatten(curve: Cubic, end: Point): Point[] {
    const chords = this.chordCount(curve);
    const points = [curve[0]];
    for (let chord = 1; chord <= chords; chord++) {
      const point = chord < chords ? rounded(cubicAt(curve, chord / chords)) : end;
      if (!samePoint(point, points[points.length - 1])) points.push(point);
    }
    return points;
  }

  /** Wang's bound: so many chords keep within the tolerance. */
  private chordCount([a, b, c, d]: Cubic): number {
    const bend = Math.max(
      Math.hypot(a.x - 2 * b.x + c.x, a.y - 2 * b.y + c.y),
      Math.hypot(b.x - 2 * c.x + d.x, b.y - 2 * c.y + d.y),
    );
    return Math.max(1, Math.min(Math.ceil(Math.sqrt((0.75 * bend) / this.tolerance)), this.maxChords));
  }

  private addPendingStart(isLoose: boolean): void {
    if (this.pending) this.addVertex(this.start, isLoose);
    this.pending = false;
  }

  private addVertex(point: Point, isLoose = false): void {
    if (!fits(point)) return;
    this.countItem();
    if (!this.vertices.add(point.x, point.y)) return;
    this.vertexShapes.push(this.shape);
    if (isLoose) this.looseVertices.push(this.vertices.size - 1);
  }

  private addSegment(from: Point, to: Point, flags: number): void {
    if (!fits(from) || !fits(to)) return;
    this.countItem();
    this.ax.push(from.x);
    this.ay.push(from.y);
    this.bx.push(to.x);
    this.by.push(to.y);
    const row = this.ax.length - 1;
    if (this.segments.add(row)) {
      this.segmentShapes.push(this.shape);
      this.flags.push(this.dashed ? flags | SEGMENT_FLAGS.dashed : flags);
      this.inks.push(this.ink);
      return;
    }
    const known = this.segments.equalOf(row);
    this.inks.raise(known, this.ink);
    if (!this.dashed) this.flags.clear(known, SEGMENT_FLAGS.dashed);
    for (const column of [this.ax, this.ay, this.bx, this.by]) column.pop();
  }

  private countItem(): void {
    this.rawCount++;
    if (this.rawCount >= this.shapeLimit) throw new GeometryLimitError(this.shapeLimit);
    if (this.shape === NO_SHAPE) this.shape = this.shapeCount++;
  }

  /** Whichever way round the two segments run. */
  private joinsSamePoints(a: number, b: number): boolean {
    const { ax, ay, bx, by } = this;
    const sameStart = ax.at(a) === ax.at(b) && ay.at(a) === ay.at(b);
    if (sameStart && bx.at(a) === bx.at(b) && by.at(a) === by.at(b)) return true;
    return ax.at(a) === bx.at(b) && ay.at(a) === by.at(b) && bx.at(a) === ax.at(b) && by.at(a) === ay.at(b);
  }
}

/** Halves go to the even neighbour; a negative zero becomes zero. */
export function roundHalfEven(value: number): number {
  const nearest = Math.round(value);
  const isOddHalf = nearest - value === 0.5 && nearest % 2 !== 0;
  return (isOddHalf ? nearest - 1 : nearest) + 0;
}

function copyMatrix(m: Matrix): Matrix {
  return [m[0], m[1], m[2], m[3], m[4], m[5]];
}

/** False for paint that is fully transparent once its alpha is a whole number up to 255. */
function isVisible({ stroked, filled, strokeAlpha = 1, fillAlpha = 1 }: PaintStyle): boolean {
  return (stroked && Math.round(strokeAlpha * 255) > 0) || (filled && Math.round(fillAlpha * 255) > 0);
}

function rounded({ x, y }: Point): Point {
  return { x: roundHalfEven(x), y: roundHalfEven(y) };
}

function samePoint(a: Point, b: Point): boolean {
  return a.x === b.x && a.y === b.y;
}

/** A drawing may hold points too far out for the columns; what touches them is left out rather than stored elsewhere. */
function fits({ x, y }: Point): boolean {
  return Math.abs(x) <= MAX_COORDINATE && Math.abs(y) <= MAX_COORDINATE;
}
