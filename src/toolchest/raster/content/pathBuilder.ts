/*
 * Collects path operations as subpaths of points. Each point goes through the matrix given with
 * its call, so a later change of matrix leaves earlier points where they are. The operations share
 * the subpath being extended and the present point, from which a curve starts.
 */
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { curvePoints } from "../fonts/rasterFont";
import { SAMPLES, type Subpath } from "./rasterCanvas";

const CURVE_PARTS = 12;

interface OpenSubpath {
  readonly points: Point[];
  isClosed: boolean;
}

/** Collects the path of a content stream, in samples. */
export class PathBuilder {
  private subpaths: OpenSubpath[] = [];
  /**
   * Also an element of `subpaths`; null when the next operation has to start a new one.
   */
  private open: OpenSubpath | null = null;
  private current: Point = { x: 0, y: 0 };

  get all(): readonly Subpath[] {
    return this.subpaths;
  }

  /** Around every point, in pixels; null for an empty path. */
  get bounds(): Rect | null {
    const points = this.subpaths.flatMap((subpath) => subpath.points);
    if (points.length === 0) return null;
    const { x1, y1, x2, y2 } = rectFromPoints(points);
    return { x1: x1 / SAMPLES, y1: y1 / SAMPLES, x2: x2 / SAMPLES, y2: y2 / SAMPLES };
  }

  clear(): void {
    this.subpaths = [];
    this.open = null;
  }

  move(matrix: Matrix, [x, y]: readonly number[]): void {
    this.begin(placed(matrix, x, y));
  }

  line(matrix: Matrix, [x, y]: readonly number[]): void {
    const point = placed(matrix, x, y);
    if (this.open) this.open.points.push(point);
    else this.begin(point);
    this.current = point;
  }

  /** Control points that are missing are the ends of the curve. */
  curve(matrix: Matrix, numbers: readonly number[], missing: "none" | "first" | "second"): void {
    // After a close or a rectangle no subpath is open, so the curve begins one at the present
    // point.
    if (!this.open) this.begin(this.current);
    // Four numbers give two points: the second control point and the end when the first is
    // missing, or the first control point and the end when the second is missing. Six give all
    // three.
    const given = [0, 2, 4].slice(0, numbers.length / 2).map((i) => placed(matrix, numbers[i], numbers[i + 1]));
    const end = given.at(-1)!;
    const first = missing === "first" ? this.current : given[0];
    // A missing second control point falls on the end, a missing first one on the present point.
    const second = missing === "none" ? given[1] : missing === "first" ? given[0] : end;
    const coordinates = [first.x, first.y, second.x, second.y, end.x, end.y];
    this.open!.points.push(...curvePoints(this.current, coordinates, CURVE_PARTS));
    this.current = end;
  }

  rectangle(matrix: Matrix, [x, y, width, height]: readonly number[]): void {
    const corners = [
      [x, y],
      [x + width, y],
      [x + width, y + height],
      [x, y + height],
    ];
    // Every corner is placed on its own, so a rotated or skewed rectangle keeps its true shape.
    const points = corners.map((corner) => placed(matrix, corner[0], corner[1]));
    this.subpaths.push({ points, isClosed: true });
    this.open = null;
    this.current = points[0];
  }

  close(): void {
    if (!this.open) return;
    this.open.isClosed = true;
    // The present point returns to the start of the subpath, as PDF wants after closing.
    this.current = this.open.points[0];
    this.open = null;
  }

  private begin(point: Point): void {
    this.open = { points: [point], isClosed: false };
    // Listed at once, so points added to `open` later appear in `subpaths` too.
    this.subpaths.push(this.open);
    this.current = point;
  }
}

/**
 * From the content's space to pixels by the matrix, then to the finer grid of samples.
 */
function placed(matrix: Matrix, x: number, y: number): Point {
  const point = transformPoint(matrix, { x, y });
  return { x: point.x * SAMPLES, y: point.y * SAMPLES };
}
