import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { GeometryLimitError } from "./geometryCollector";
import { type PageGeometryIndex, SNAP_MODES, type SnapKind, type SnapPriority } from "./pageGeometryIndex";

/**
 * Dimension lines, their ticks and extension lines go on a little past the place that they measure to. Within this share
 * of the radius, a few pixels, people can't tell such an end from the place itself, and mean the latter.
 */
const ALIKE = 0.25;

/** Gives the geometry index of a page, counted from 0. */
export type PageIndexLoader = (page: number) => PageGeometryIndex | Promise<PageGeometryIndex>;

export interface PageSnapperOptions {
  /** How many pages' indexes are kept. */
  readonly capacity?: number;
  readonly priority?: SnapPriority;
  /** `SNAP_MODES` bits. */
  readonly modes?: number;
}

export interface SnapHit {
  readonly point: Point;
  readonly kind: SnapKind;
  /** Page units. */
  readonly distance: number;
}

interface Entry {
  /** Null while it loads. */
  index: PageGeometryIndex | null;
  /** Settles with the index, or null when loading failed. */
  loaded: Promise<PageGeometryIndex | null>;
}

/** Snaps points of a drawing's pages. It answers only from indexes that stand already, so no pointer move waits. */
export class PageSnapper {
  private readonly capacity: number;
  private readonly priority: SnapPriority;
  private snapModes: number;
  /** By page, the least recently used first. */
  private readonly entries = new Map<number, Entry>();
  private disposed = false;

  constructor(
    private readonly load: PageIndexLoader,
    options: PageSnapperOptions = {},
  ) {
    const { capacity = 3, priority = "points-first", modes = SNAP_MODES.All } = options;
    if (!Number.isInteger(capacity) || capacity < 1) {
      throw new RangeError(`capacity must be a positive integer, got ${capacity}`);
    }
    this.capacity = capacity;
    this.priority = priority;
    this.snapModes = checkedModes(modes);
  }

  get modes(): number {
    return this.snapModes;
  }

  setModes(modes: number): void {
    this.snapModes = checkedModes(modes);
  }

  /** The pages held, the least recently used first. */
  get pages(): number[] {
    return [...this.entries.keys()];
  }

  /** Null also while the page's index isn't ready; the first call starts loading it. */
  snap(page: number, point: Point, radius: number): SnapHit | null {
    if (this.disposed || this.snapModes === 0 || !(radius > 0)) return null;
    const { index } = this.entry(page);
    if (!index) return null;
    const options = { modes: this.snapModes, maxDistance: radius, priority: this.priority };
    const found = index.snapToNearest(point.x, point.y, options);
    const { x, y, modeName, distance } = found;
    const met = this.snapModes & SNAP_MODES.Intersection ? index.meetingBeside(found, radius * ALIKE) : null;
    if (met) return { point: met, kind: "intersection", distance: pointDistance(point, met) };
    return modeName && { point: { x, y }, kind: modeName, distance };
  }

  /** Settles when the page's index is ready or has failed. */
  async preload(page: number): Promise<void> {
    await this.index(page);
  }

  async index(page: number): Promise<PageGeometryIndex | null> {
    if (this.disposed) return null;
    const index = await this.entry(page).loaded;
    return this.disposed ? null : index;
  }

  /** Forgets the page's index; it is built again on next use. */
  invalidate(page: number): void {
    this.entries.delete(page);
  }

  dispose(): void {
    this.disposed = true;
    this.entries.clear();
  }

  private entry(page: number): Entry {
    const entry = this.entries.get(page) ?? this.startLoading(page);
    this.entries.delete(page);
    this.entries.set(page, entry);
    if (this.entries.size > this.capacity) this.entries.delete(this.pages[0]);
    return entry;
  }

  private startLoading(page: number): Entry {
    const loading = new Promise<PageGeometryIndex>((resolve) => resolve(this.load(page)));
    const entry: Entry = { index: null, loaded: Promise.resolve(null) };
    entry.loaded = loading.then(
      (index) => {
        entry.index = index;
        return index;
      },
      (error) => {
        // A page with too much on it stays without snapping: every pointer move would read it all again.
        const isFinal = error instanceof GeometryLimitError;
        if (!isFinal && this.entries.get(page) === entry) this.entries.delete(page);
        return null;
      },
    );
    return entry;
  }
}

function checkedModes(modes: number): number {
  if (Number.isInteger(modes) && modes >= 0 && modes <= SNAP_MODES.All) return modes;
  throw new RangeError(`snap modes must be an integer 0..15, got ${modes}`);
}
