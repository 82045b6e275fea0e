import type { Matrix, Point } from "@quorvel/core/geometry/geometry";
import { invertMatrix, SingularMatrixError, transformPoint } from "@quorvel/core/geometry/matrix";
import { normaliseRotation, pageToViewMatrix } from "@quorvel/core/geometry/page";
import { pointDistance } from "@quorvel/core/geometry/point";
import { type Crossings, findCrossings, meetingBeside, type NearestCrossing, nearestCrossing } from "./crossings";
import {
  type CollectedGeometry,
  type CollectorOptions,
  GeometryCollector,
  type PageBox,
  roundHalfEven,
  SEGMENT_FLAGS,
  UNITS,
} from "./geometryCollector";
import { type NearestItem, PackedBoxIndex } from "./packedBoxIndex";

/** Bits. */
export const SNAP_MODES = {
  OnLine: 1,
  Midpoint: 2,
  Intersection: 4,
  Endpoint: 8,
  /** Every mode but `OnLine`. */
  Points: 14,
  All: 15,
} as const;

export type SnapKind = "endpoint" | "midpoint" | "intersection" | "online";

/** `points-first`: a point on a line is taken only where no end point, crossing or midpoint is in reach. */
export type SnapPriority = "nearest" | "points-first";

export interface SnapOptions {
  /** `SNAP_MODES` bits; none means `Points`. */
  readonly modes?: number;
  readonly priority?: SnapPriority;
  /** Page units. */
  readonly maxDistance?: number;
}

export interface PixelSnapOptions extends Pick<SnapOptions, "modes" | "priority"> {
  readonly dpi: number;
  readonly radiusPixels?: number;
  readonly roundToPixel?: boolean;
}

export interface SnapResult {
  readonly found: boolean;
  /** The snapped point, or the query's own when nothing was found. */
  readonly x: number;
  readonly y: number;
  /** A bit of `SNAP_MODES`, or 0. */
  readonly mode: number;
  readonly modeName: SnapKind | null;
  readonly distance: number;
  readonly shapeId: number;
  readonly segmentIds: readonly number[];
  /** How far along its segment an `online` point lies, from 0 to 1. */
  readonly t?: number;
}

export interface PageSegment {
  readonly ax: number;
  readonly ay: number;
  readonly bx: number;
  readonly by: number;
  readonly shapeId: number;
  /** Whether the segment is a piece of a curve. */
  readonly curve: boolean;
  /** How heavily it is drawn: width in page units times darkness; 0 where that isn't known. */
  readonly ink: number;
  readonly dashed: boolean;
}

/** What one mode offers; in hundredths of a page unit, as all work in here. */
interface Candidate extends Point {
  readonly mode: number;
  readonly modeName: SnapKind;
  readonly dist2: number;
  readonly shapeId: number;
  readonly segmentIds: readonly number[];
  readonly t?: number;
}

/**
 * One page's line work, ready to be asked for the nearest point to snap to.
 *
 * Sent to another thread, an index arrives as bare data; `revive` makes it an index again.
 */
export class PageGeometryIndex {
  readonly segmentTree: PackedBoxIndex;
  /** Of the vertices that no segment ends in. */
  readonly looseTree: PackedBoxIndex;
  private knownCrossings: { readonly found: Crossings; readonly tree: PackedBoxIndex } | null = null;

  constructor(
    readonly g: CollectedGeometry,
    readonly minMidpointLength = 0.4,
    readonly page?: PageBox,
  ) {
    this.segmentTree = segmentBoxes(g);
    const [looseX, looseY] = [g.vertX, g.vertY].map((column) => g.looseVerts.map((id) => column[id]));
    this.looseTree = new PackedBoxIndex(looseX, looseY, looseX, looseY);
  }

  static build(fill: (collector: GeometryCollector) => void, options?: CollectorOptions): PageGeometryIndex {
    const collector = new GeometryCollector(options);
    fill(collector);
    return PageGeometryIndex.fromBuilder(collector);
  }

  static fromBuilder(collector: GeometryCollector): PageGeometryIndex {
    return new PageGeometryIndex(collector.collect(), collector.minMidpointLength, collector.page);
  }

  static revive(data: PageGeometryIndex): PageGeometryIndex {
    return Object.assign(Object.create(PageGeometryIndex.prototype), data, {
      segmentTree: PackedBoxIndex.revive(data.segmentTree),
      looseTree: PackedBoxIndex.revive(data.looseTree),
      knownCrossings: null,
    });
  }

  get stats() {
    return { segments: this.segmentTree.size, endpoints: this.g.vertX.length, shapes: this.g.shapeCount };
  }

  /** Every crossing of the page. Large sheets have a million of them, which takes seconds: snapping does without. */
  get crossings(): Crossings {
    return this.allCrossings().found;
  }

  private allCrossings() {
    if (!this.knownCrossings) {
      const found = findCrossings(this.g, this.segmentTree);
      this.knownCrossings = { found, tree: new PackedBoxIndex(found.x, found.y, found.x, found.y) };
    }
    return this.knownCrossings;
  }

  segment(id: number): PageSegment {
    const { segAx, segAy, segBx, segBy, segShape, segFlags, segInk } = this.g;
    if (!(id in segAx)) throw new RangeError(`no segment ${id}`);
    return {
      ax: segAx[id] / UNITS,
      ay: segAy[id] / UNITS,
      bx: segBx[id] / UNITS,
      by: segBy[id] / UNITS,
      shapeId: segShape[id],
      curve: (segFlags[id] & SEGMENT_FLAGS.chord) !== 0,
      ink: segInk[id] / UNITS,
      dashed: (segFlags[id] & SEGMENT_FLAGS.dashed) !== 0,
    };
  }

  snapToNearest(x: number, y: number, options: SnapOptions = {}): SnapResult {
    const { priority = "nearest", maxDistance = Number.POSITIVE_INFINITY } = options;
    if (!(maxDistance > 0)) return notFound(x, y);
    const modes = (options.modes ?? 0) & SNAP_MODES.All || SNAP_MODES.Points;
    const best = this.bestCandidate({ x: x * UNITS, y: y * UNITS }, modes, priority, (maxDistance * UNITS) ** 2);
    if (!best) return notFound(x, y);
    const { dist2, ...answer } = best;
    return { ...answer, found: true, x: best.x / UNITS, y: best.y / UNITS, distance: Math.sqrt(dist2) / UNITS };
  }

  /**
   * Where lines meet within `reach` of the end of a line, or of the middle of a very short one. Null where nothing else is
   * met, and for all other points.
   */
  meetingBeside({ x, y, modeName, segmentIds }: SnapResult, reach: number): Point | null {
    const isShort = () => {
      const { ax, ay, bx, by } = this.segment(segmentIds[0]);
      return Math.hypot(bx - ax, by - ay) <= reach;
    };
    if (modeName !== "endpoint" && !(modeName === "midpoint" && isShort())) return null;
    const met = meetingBeside(this.g, this.segmentTree, { x: x * UNITS, y: y * UNITS }, reach * UNITS);
    return met && { x: met.x / UNITS, y: met.y / UNITS };
  }

  /** Like `snapToNearest`, in the device pixels of the page drawn at a resolution. */
  snapToNearestPixel(x: number, y: number, options: PixelSnapOptions): SnapResult {
    const { dpi, modes, priority, radiusPixels, roundToPixel = true } = options;
    if (!(dpi > 0)) throw new RangeError("dpi must be positive");
    if (!this.page) throw new Error("snapToNearestPixel needs the page box: pass `page` when building");
    const zoom = dpi / 72;
    const toPixels = pixelMatrix(this.page, zoom);
    const toPage = inverseOf(toPixels);
    if (!toPage) return notFound(x, y);
    const query = transformPoint(toPage, { x, y });
    const maxDistance = radiusPixels === undefined ? undefined : radiusPixels / zoom;
    const snap = this.snapToNearest(query.x, query.y, { modes, priority, maxDistance });
    if (!snap.found) return notFound(x, y);
    const exact = transformPoint(toPixels, snap);
    const pixel = roundToPixel ? { x: roundHalfAway(exact.x), y: roundHalfAway(exact.y) } : exact;
    return { ...snap, ...pixel, distance: pointDistance({ x, y }, pixel) };
  }

  /**
   * The squared distance of a point from a segment at right angles, in hundredths; infinity where the foot misses the
   * segment or falls on a corner, which the point modes answer for.
   */
  footDist2(x: number, y: number, segment: number): number {
    const { segAx, segAy, segBx, segBy, segFlags } = this.g;
    const dx = segBx[segment] - segAx[segment];
    const dy = segBy[segment] - segAy[segment];
    const px = x - segAx[segment];
    const py = y - segAy[segment];
    const along = px * dx + py * dy;
    const length2 = dx * dx + dy * dy;
    const hits =
      (along > 0 && along < length2) ||
      (along === 0 && segFlags[segment] & SEGMENT_FLAGS.startsInsideCurve) ||
      (along === length2 && segFlags[segment] & SEGMENT_FLAGS.endsInsideCurve);
    return hits ? (px * dy - py * dx) ** 2 / length2 : Number.POSITIVE_INFINITY;
  }

  /** The foot of the perpendicular on a segment's line, in hundredths, and how far along the segment it lies. */
  foot(x: number, y: number, segment: number): Point & { readonly t: number } {
    const { segAx, segAy, segBx, segBy } = this.g;
    const [ax, ay] = [segAx[segment], segAy[segment]];
    const [dx, dy] = [segBx[segment] - ax, segBy[segment] - ay];
    const t = ((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy);
    return { x: ax + t * dx, y: ay + t * dy, t };
  }

  /** Of equally near candidates the first in this order wins. */
  private bestCandidate(query: Point, modes: number, priority: SnapPriority, limit: number): Candidate | null {
    let best: Candidate | null = null;
    const offer = (candidate: Candidate | null) => {
      if (candidate && (!best || candidate.dist2 < best.dist2)) best = candidate;
    };
    if (modes & SNAP_MODES.Endpoint) offer(this.nearestEndpoint(query, limit));
    if (modes & SNAP_MODES.Intersection) offer(this.nearestIntersection(query, limit));
    if (modes & SNAP_MODES.Midpoint) offer(this.nearestMidpoint(query, limit));
    const wantsLines = !best || priority !== "points-first";
    if (modes & SNAP_MODES.OnLine && wantsLines) offer(this.nearestOnLine(query, limit));
    return best;
  }

  private nearestEndpoint({ x, y }: Point, limit: number): Candidate | null {
    const { segAx, segAy, segBx, segBy, segShape, segFlags, vertX, vertY, vertShape, looseVerts } = this.g;
    const startDist2 = (id: number) =>
      segFlags[id] & SEGMENT_FLAGS.startsInsideCurve
        ? Number.POSITIVE_INFINITY
        : (segAx[id] - x) ** 2 + (segAy[id] - y) ** 2;
    const endDist2 = (id: number) =>
      segFlags[id] & SEGMENT_FLAGS.endsInsideCurve
        ? Number.POSITIVE_INFINITY
        : (segBx[id] - x) ** 2 + (segBy[id] - y) ** 2;
    const endpoint = { mode: SNAP_MODES.Endpoint, modeName: "endpoint", segmentIds: [] } as const;

    const hit = this.segmentTree.nearest(x, y, (id) => Math.min(startDist2(id), endDist2(id)), limit);
    const looseDist2 = (at: number) => (vertX[looseVerts[at]] - x) ** 2 + (vertY[looseVerts[at]] - y) ** 2;
    const loose = this.looseTree.nearest(x, y, looseDist2, hit?.dist2 ?? limit);
    if (loose) {
      const vertex = looseVerts[loose.id];
      return { ...endpoint, dist2: loose.dist2, x: vertX[vertex], y: vertY[vertex], shapeId: vertShape[vertex] };
    }
    if (!hit) return null;
    const { id, dist2 } = hit;
    const point = startDist2(id) <= endDist2(id) ? { x: segAx[id], y: segAy[id] } : { x: segBx[id], y: segBy[id] };
    return { ...endpoint, ...point, dist2, shapeId: segShape[id] };
  }

  private nearestIntersection(query: Point, limit: number): Candidate | null {
    const hit = Number.isFinite(limit)
      ? nearestCrossing(this.g, this.segmentTree, query, limit)
      : this.nearestOfAllCrossings(query);
    if (!hit) return null;
    const { x, y, dist2, segA, segB } = hit;
    const source = { shapeId: this.g.segShape[segA], segmentIds: [segA, segB] };
    return { mode: SNAP_MODES.Intersection, modeName: "intersection", dist2, x, y, ...source };
  }

  private nearestOfAllCrossings({ x, y }: Point): NearestCrossing | null {
    const { found, tree } = this.allCrossings();
    const hit = tree.nearest(x, y, (id) => (found.x[id] - x) ** 2 + (found.y[id] - y) ** 2);
    if (!hit) return null;
    const { id, dist2 } = hit;
    return { x: found.x[id], y: found.y[id], dist2, segA: found.segA[id], segB: found.segB[id] };
  }

  private nearestMidpoint({ x, y }: Point, limit: number): Candidate | null {
    const { segAx, segAy, segBx, segBy, segShape, segFlags } = this.g;
    const shortest2 = (this.minMidpointLength * UNITS) ** 2;
    const middle = (id: number): Point => ({
      x: roundHalfEven((segAx[id] + segBx[id]) / 2),
      y: roundHalfEven((segAy[id] + segBy[id]) / 2),
    });
    const middleDist2 = (id: number) => {
      const length2 = (segBx[id] - segAx[id]) ** 2 + (segBy[id] - segAy[id]) ** 2;
      if (segFlags[id] & SEGMENT_FLAGS.chord || length2 <= shortest2) return Number.POSITIVE_INFINITY;
      const point = middle(id);
      return (point.x - x) ** 2 + (point.y - y) ** 2;
    };
    const hit = this.segmentTree.nearest(x, y, middleDist2, limit);
    if (!hit) return null;
    const { id, dist2 } = hit;
    const source = { shapeId: segShape[id], segmentIds: [id] };
    return { mode: SNAP_MODES.Midpoint, modeName: "midpoint", dist2, ...middle(id), ...source };
  }

  private nearestOnLine({ x, y }: Point, limit: number): Candidate | null {
    const nearest = this.segmentTree.nearest(x, y, (id) => this.footDist2(x, y, id), limit);
    if (!nearest) return null;
    const { id, dist2 } = this.lastDrawnThere(x, y, nearest, limit);
    const source = { shapeId: this.g.segShape[id], segmentIds: [id] };
    return { mode: SNAP_MODES.OnLine, modeName: "online", dist2, ...this.foot(x, y, id), ...source };
  }

  /** Of lines that lie on each other the last drawn wins. Measured from whole hundredths, their distances are equal. */
  private lastDrawnThere(x: number, y: number, nearest: NearestItem, limit: number): NearestItem {
    const [wholeX, wholeY] = [roundHalfEven(x), roundHalfEven(y)];
    const reach2 = this.footDist2(wholeX, wholeY, nearest.id) * (1 + 1e-12) + 1e-9;
    // The rounded point can lie just past the segment's end.
    if (reach2 === Number.POSITIVE_INFINITY) return nearest;
    const reach = Math.sqrt(Math.max(reach2, nearest.dist2)) + 2;
    let last = nearest;
    this.segmentTree.search(x - reach, y - reach, x + reach, y + reach, (id) => {
      if (id <= last.id || this.footDist2(wholeX, wholeY, id) > reach2) return;
      const dist2 = this.footDist2(x, y, id);
      if (dist2 < limit) last = { id, dist2 };
    });
    return last;
  }
}

function segmentBoxes({ segAx, segAy, segBx, segBy }: CollectedGeometry): PackedBoxIndex {
  return new PackedBoxIndex(
    segAx.map((ax, id) => Math.min(ax, segBx[id])),
    segAy.map((ay, id) => Math.min(ay, segBy[id])),
    segAx.map((ax, id) => Math.max(ax, segBx[id])),
    segAy.map((ay, id) => Math.max(ay, segBy[id])),
  );
}

function notFound(x: number, y: number): SnapResult {
  const nothing = { mode: 0, modeName: null, shapeId: -1, segmentIds: [] };
  return { found: false, x, y, distance: Number.POSITIVE_INFINITY, ...nothing };
}

function pixelMatrix({ box, rotation, offsetX = 0, offsetY = 0 }: PageBox, zoom: number): Matrix {
  return pageToViewMatrix({ box, rotation: normaliseRotation(rotation), zoom, offsetX, offsetY });
}

function inverseOf(matrix: Matrix): Matrix | null {
  try {
    return invertMatrix(matrix);
  } catch (error) {
    if (error instanceof SingularMatrixError) return null;
    throw error;
  }
}

function roundHalfAway(value: number): number {
  return Math.sign(value) * Math.round(Math.abs(value)) + 0;
}
