import { Emitter } from "@quorvel/core/events/emitter";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectArea, rectContainsPoint, rectFromArray, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { isValidScale, type Scale } from "@quorvel/measure/scales/scale";
import { parseScaleText, scaleText } from "@quorvel/measure/scales/scaleText";

/** A rectangle of a page that carries a drawing scale of its own. */
export interface Viewport {
  readonly id: string;
  /** Counted from 0. */
  readonly page: number;
  readonly name: string;
  readonly box: Rect;
  readonly scale: Scale;
}

/** A viewport as it is saved. */
export interface SavedViewport {
  readonly id: string;
  readonly page: number;
  readonly name: string;
  /** x1, y1, x2, y2 */
  readonly box: readonly number[];
  readonly scale: string;
}

export interface ViewportEvents {
  "viewports-changed": { readonly pages: readonly number[] };
}

/** Far more than sets of thousands of sheets have: what isn't read is lost with the next save. */
const MAX_VIEWPORTS = 100_000;
const MAX_ID_LENGTH = 100;
const MAX_NAME_LENGTH = 120;
const MAX_SCALE_TEXT = 200;
const EDGE_TOLERANCE = 1e-6;

/** The viewports of one open document, in the order they were added. */
export class ViewportSet {
  readonly events = new Emitter<ViewportEvents>();
  readonly #viewports = new Map<string, Viewport>();

  get size(): number {
    return this.#viewports.size;
  }

  all(): Viewport[] {
    return [...this.#viewports.values()];
  }

  onPage(page: number): Viewport[] {
    return this.all().filter((viewport) => viewport.page === page);
  }

  get(id: string): Viewport | null {
    return this.#viewports.get(id) ?? null;
  }

  /** Adds a viewport, or replaces the one with its id; gives the copy that is kept. */
  put(viewport: Viewport): Viewport {
    const kept = checkedViewport(viewport);
    const former = this.#viewports.get(kept.id);
    this.#viewports.set(kept.id, kept);
    this.#announce(former ? [former.page, kept.page] : [kept.page]);
    return kept;
  }

  update(id: string, patch: Partial<Omit<Viewport, "id">>): Viewport | null {
    const viewport = this.#viewports.get(id);
    return viewport ? this.put({ ...viewport, ...patch, id }) : null;
  }

  remove(id: string): boolean {
    const viewport = this.#viewports.get(id);
    if (!viewport) return false;
    this.#viewports.delete(id);
    this.#announce([viewport.page]);
    return true;
  }

  clear(): void {
    if (this.size === 0) return;
    const pages = this.#pages();
    this.#viewports.clear();
    this.#announce(pages);
  }

  /** The smallest viewport of the page under a point. */
  at(page: number, point: Point): Viewport | null {
    return this.containing(page, [point]);
  }

  /** The smallest viewport of the page that holds all the points. */
  containing(page: number, points: readonly Point[]): Viewport | null {
    if (points.length === 0) return null;
    let smallest: Viewport | null = null;
    for (const viewport of this.onPage(page)) {
      if (!points.every((point) => rectContainsPoint(viewport.box, point, EDGE_TOLERANCE))) continue;
      if (!smallest || rectArea(viewport.box) < rectArea(smallest.box)) smallest = viewport;
    }
    return smallest;
  }

  /** The scale that holds for these points: that of their viewport, or else the fallback. */
  scaleFor<Fallback>(
    page: number,
    points: readonly Point[],
    fallback: Fallback,
  ): { readonly scale: Scale | Fallback; readonly viewport: Viewport | null } {
    const viewport = this.containing(page, points);
    return { scale: viewport ? viewport.scale : fallback, viewport };
  }

  toJSON(): SavedViewport[] {
    return this.all().map(savedViewport);
  }

  /** Replaces all viewports with those of a saved list; what is unusable or beyond the limit counts as skipped. */
  load(list: unknown, pageCount: number): { readonly loaded: number; readonly skipped: number } {
    this.clear();
    const entries: readonly unknown[] = Array.isArray(list) ? list : [];
    let loaded = 0;
    for (const entry of entries.slice(0, MAX_VIEWPORTS)) {
      const viewport = parseViewport(entry, pageCount);
      if (!viewport) continue;
      this.#viewports.set(viewport.id, viewport);
      loaded++;
    }
    this.#announce(this.#pages());
    return { loaded, skipped: entries.length - loaded };
  }

  #pages(): number[] {
    return this.all().map(({ page }) => page);
  }

  #announce(pages: readonly number[]): void {
    this.events.emit("viewports-changed", { pages: [...new Set(pages)] });
  }
}

function checkedViewport({ id, page, name, box, scale }: Viewport): Viewport {
  const whole = soundBox([box.x1, box.y1, box.x2, box.y2]);
  if (!whole) throw new RangeError("a viewport needs a box with width and height");
  if (!isValidScale(scale)) throw new RangeError("a viewport needs a valid scale");
  return { id, page, name: cleanViewportName(name), box: whole, scale };
}

function soundBox(numbers: readonly unknown[]): Rect | null {
  if (numbers.length !== 4 || !numbers.every(Number.isFinite)) return null;
  const box = rectFromArray(numbers as readonly number[]);
  return rectWidth(box) > 0 && rectHeight(box) > 0 ? box : null;
}

export function cleanViewportName(name: string): string {
  return name.trim().slice(0, MAX_NAME_LENGTH);
}

export function savedViewport({ id, page, name, box, scale }: Viewport): SavedViewport {
  return { id, page, name, box: [box.x1, box.y1, box.x2, box.y2], scale: scaleText(scale) };
}

/** Reads a saved viewport; null when anything but its name is unusable. */
export function parseViewport(value: unknown, pageCount: number): Viewport | null {
  if (typeof value !== "object" || value === null) return null;
  const { id, page, name, box, scale } = value as { readonly [field in keyof SavedViewport]?: unknown };
  if (typeof id !== "string" || id.length === 0 || id.length > MAX_ID_LENGTH) return null;
  if (typeof page !== "number" || !Number.isInteger(page) || page < 0 || page >= pageCount) return null;
  const whole = Array.isArray(box) ? soundBox(box) : null;
  const parsed = typeof scale === "string" ? parseScaleText(scale.slice(0, MAX_SCALE_TEXT)) : null;
  if (!whole || !parsed) return null;
  return { id, page, name: typeof name === "string" ? cleanViewportName(name) : "", box: whole, scale: parsed };
}
