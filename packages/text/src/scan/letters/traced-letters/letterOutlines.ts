/** Smooth outlines of ink, and how they are filled again. */

import type { Point } from "@quorvel/core/geometry/geometry";
import { midpoint } from "@quorvel/core/geometry/point";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import type { PixelMap } from "../../pixelMaps";
import type { CoverageMask } from "../../scanPixels";

/** A straight line, or a curve with one control point. */
export interface OutlineSegment {
  readonly from: Point;
  readonly control?: Point;
  readonly to: Point;
}

const MOST_STEPS = 1_000_000;
/** How far an outline may leave the edges of its pixels. */
const TOLERANCE = 0.75;
/** In radians: sharper turns stay corners. */
const LEAST_CORNER = 1.2;

/** The outlines of all ink and of the holes in it. */
export function traceOutlines(map: PixelMap): OutlineSegment[] {
  return edgeLoops(map).flatMap((loop) => smoothed(simplifiedLoop(loop)));
}

/** Right, down, left, up. */
const DIRECTIONS = [
  { x: 1, y: 0 },
  { x: 0, y: 1 },
  { x: -1, y: 0 },
  { x: 0, y: -1 },
] as const;

/** Walks along the edges between ink and paper, with the ink on the right; gives the corners of each closed way. */
function edgeLoops({ width, height, on }: PixelMap): Point[][] {
  const isInk = (x: number, y: number) => x >= 0 && y >= 0 && x < width && y < height && on[y * width + x] === 1;
  const stride = width + 1;
  /** For each crossing of the grid the directions in which an edge leaves it, one bit each. */
  const leaving = new Uint8Array(stride * (height + 1));
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!isInk(x, y)) continue;
      if (!isInk(x, y - 1)) leaving[y * stride + x]! |= 1;
      if (!isInk(x + 1, y)) leaving[y * stride + x + 1]! |= 2;
      if (!isInk(x, y + 1)) leaving[(y + 1) * stride + x + 1]! |= 4;
      if (!isInk(x - 1, y)) leaving[(y + 1) * stride + x]! |= 8;
    }
  }
  const loops: Point[][] = [];
  let steps = 0;
  for (let start = 0; start < leaving.length; start++) {
    while (leaving[start] && steps < MOST_STEPS) {
      const loop: Point[] = [];
      let at = start;
      let heading = -1;
      while (leaving[at] && steps++ < MOST_STEPS) {
        // Where two ways cross, the left one keeps ink together that touches at a corner.
        const turns = heading < 0 ? [0, 1, 2, 3] : [heading + 3, heading, heading + 1].map((turn) => turn % 4);
        const next = turns.find((direction) => leaving[at]! & (1 << direction));
        if (next === undefined) break;
        if (next !== heading) loop.push({ x: at % stride, y: Math.floor(at / stride) });
        leaving[at]! &= ~(1 << next);
        at += DIRECTIONS[next]!.x + DIRECTIONS[next]!.y * stride;
        heading = next;
      }
      if (loop.length >= 4) loops.push(loop);
    }
  }
  return loops;
}

/** Leaves out corners that lie nearly on the way between others. */
function simplifiedLoop(loop: readonly Point[]): Point[] {
  const [first] = loop as [Point];
  const distance = (point: Point) => Math.hypot(point.x - first.x, point.y - first.y);
  const farthest = loop.reduce((best, point, index) => (distance(point) > distance(loop[best]!) ? index : best), 0);
  return [
    ...simplifiedLine(loop.slice(0, farthest + 1)).slice(0, -1),
    ...simplifiedLine([...loop.slice(farthest), first]).slice(0, -1),
  ];
}

function simplifiedLine(points: readonly Point[]): Point[] {
  const [first, last] = [points[0]!, points.at(-1)!];
  let farthest = { index: 0, distance: 0 };
  for (let index = 1; index < points.length - 1; index++) {
    const distance = distanceToSegment(points[index]!, first, last);
    if (distance > farthest.distance) farthest = { index, distance };
  }
  if (farthest.distance <= TOLERANCE) return [first, last];
  return [
    ...simplifiedLine(points.slice(0, farthest.index + 1)).slice(0, -1),
    ...simplifiedLine(points.slice(farthest.index)),
  ];
}

/** Rounds all turns but the sharp ones: each goes from the middle of one side to the middle of the next. */
function smoothed(corners: readonly Point[]): OutlineSegment[] {
  if (corners.length < 3) return [];
  return corners.flatMap((corner, index) => {
    const [before, after] = [corners.at(index - 1)!, corners[(index + 1) % corners.length]!];
    const [from, to] = [midpoint(before, corner), midpoint(corner, after)];
    const turn =
      Math.atan2(after.y - corner.y, after.x - corner.x) - Math.atan2(corner.y - before.y, corner.x - before.x);
    const isSharp = Math.abs(Math.atan2(Math.sin(turn), Math.cos(turn))) > LEAST_CORNER;
    return isSharp
      ? [
          { from, to: corner },
          { from: corner, to },
        ]
      : { from, control: corner, to };
  });
}

const CURVE_STEPS = 6;
const ROWS_A_PIXEL = 4;

/** Fills the outline after `place` took its points to the mask; what is filled already stays. */
export function fillOutline(
  mask: CoverageMask,
  outline: readonly OutlineSegment[],
  place: (point: Point) => Point,
): void {
  const lines = outline.flatMap((segment) => flattened(segment, place));
  const { width, height, coverage } = mask;
  const ys = lines.flatMap(([from, to]) => [from.y, to.y]);
  const [first, end] = [Math.max(0, Math.floor(Math.min(...ys))), Math.min(height, Math.ceil(Math.max(...ys)))];
  const row = new Float32Array(width);
  for (let y = first; y < end; y++) {
    row.fill(0);
    for (let part = 0; part < ROWS_A_PIXEL; part++) {
      const crossings = crossingsAt(lines, y + (part + 0.5) / ROWS_A_PIXEL);
      for (let i = 0; i + 1 < crossings.length; i += 2) addSpan(row, crossings[i]!, crossings[i + 1]!);
    }
    for (let x = 0; x < width; x++) {
      coverage[y * width + x] = Math.max(coverage[y * width + x]!, Math.min(1, row[x]! / ROWS_A_PIXEL));
    }
  }
}

function flattened({ from, control, to }: OutlineSegment, place: (point: Point) => Point): [Point, Point][] {
  if (!control) return [[place(from), place(to)]];
  const points = Array.from({ length: CURVE_STEPS + 1 }, (_, step) => {
    const t = step / CURVE_STEPS;
    const weigh = (a: number, b: number, c: number) => (1 - t) ** 2 * a + 2 * t * (1 - t) * b + t ** 2 * c;
    return place({ x: weigh(from.x, control.x, to.x), y: weigh(from.y, control.y, to.y) });
  });
  return points.slice(1).map((point, index) => [points[index]!, point]);
}

/** Where the lines cross a height, from left to right. */
function crossingsAt(lines: readonly (readonly [Point, Point])[], y: number): number[] {
  const crossings: number[] = [];
  for (const [from, to] of lines) {
    if (from.y <= y === to.y <= y) continue;
    crossings.push(from.x + ((y - from.y) / (to.y - from.y)) * (to.x - from.x));
  }
  return crossings.sort((a, b) => a - b);
}

/** Adds how much of each pixel lies between two places. */
function addSpan(row: Float32Array, start: number, end: number): void {
  const [first, last] = [Math.max(0, start), Math.min(row.length, end)];
  for (let x = Math.floor(first); x < last; x++) row[x]! += Math.min(last, x + 1) - Math.max(first, x);
}
