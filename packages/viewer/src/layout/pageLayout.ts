import type { PageGeometry, PageView, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { makePageView, viewSize, viewToPageMatrix } from "@quorvel/core/geometry/page";
import {
  rectArea,
  rectContainsPoint,
  rectFromCoords,
  rectHeight,
  rectIntersection,
  rectWidth,
  transformRect,
} from "@quorvel/core/geometry/rect";
import { DEFAULT_MARGIN } from "./fitZoom";
import {
  columnsOf,
  isContinuousMode,
  isGridMode,
  isPage,
  rowCount,
  rowOfPage,
  rowSlots,
  type Slot,
  type ViewMode,
} from "./viewModes";

/** Lengths are pixels of the surface on which all pages lie, y running down. */
export interface LayoutOptions {
  readonly mode: ViewMode;
  /** Pixels per point of paper. */
  readonly zoom: number;
  /** Degrees, added to each page's own. */
  readonly rotation: number;
  /** Round every page. */
  readonly margin?: number;
  /** The first page of a row stands on its right. */
  readonly rtl?: boolean;
  /** The window's width: narrower content is centred in it. */
  readonly minWidth?: number;
  /** What the surface covers at least, seen from where it begins without this: there may be blank room round the pages. */
  readonly reach?: Rect;
  /** Picks the row of the modes that show just one. */
  readonly currentPage?: number;
}

export interface LayoutRow {
  readonly top: number;
  readonly height: number;
  readonly pages: readonly number[];
}

export interface LaidOutPage {
  readonly index: number;
  readonly bounds: Rect;
  readonly view: PageView;
  readonly row: number;
}

export interface VisiblePage {
  readonly page: LaidOutPage;
  /** The share of the page that lies in the viewport itself. */
  readonly visibleFraction: number;
  /** What lies in the grown viewport, in page space. */
  readonly region: Rect;
}

/** Shares of the viewport's width and height. */
export interface ViewportMargin {
  readonly x: number;
  readonly y: number;
}

const HALF_A_VIEWPORT: ViewportMargin = { x: 0.5, y: 0.5 };
const NO_MARGIN: ViewportMargin = { x: 0, y: 0 };
const NO_REACH: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };

/** Where the pages lie. Pages that a one-row mode leaves out have no place. */
export class PageLayout {
  readonly #byIndex: ReadonlyMap<number, LaidOutPage>;
  readonly #byRow: readonly (readonly LaidOutPage[])[];

  constructor(
    readonly options: LayoutOptions & { readonly margin: number },
    readonly width: number,
    readonly height: number,
    readonly rows: readonly LayoutRow[],
    readonly pages: readonly LaidOutPage[],
  ) {
    this.#byIndex = new Map(pages.map((page) => [page.index, page]));
    this.#byRow = rows.map((row) => row.pages.map((index) => this.#byIndex.get(index)!));
  }

  page(index: number): LaidOutPage | null {
    return this.#byIndex.get(index) ?? null;
  }

  /** The row at a height of the surface: the nearest one above or below the rows, 0 without any. */
  rowAt(y: number): number {
    let low = 0;
    let high = this.rows.length - 1;
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (this.rows[middle].top <= y) low = middle;
      else high = middle - 1;
    }
    return low;
  }

  pageAt(point: Point): LaidOutPage | null {
    return this.#byRow[this.rowAt(point.y)]?.find(({ bounds }) => rectContainsPoint(bounds, point)) ?? null;
  }

  /** The pages in the viewport grown by the margin, the one seen most first. */
  visiblePages(viewport: Rect, margin: ViewportMargin = HALF_A_VIEWPORT): VisiblePage[] {
    const dx = rectWidth(viewport) * margin.x;
    const dy = rectHeight(viewport) * margin.y;
    const grown = { x1: viewport.x1 - dx, y1: viewport.y1 - dy, x2: viewport.x2 + dx, y2: viewport.y2 + dy };
    return this.#byRow
      .slice(this.rowAt(grown.y1), this.rowAt(grown.y2) + 1)
      .flat()
      .flatMap((page) => {
        const overlap = rectIntersection(page.bounds, grown);
        if (!overlap || !hasArea(overlap)) return [];
        return { page, visibleFraction: fractionInside(page.bounds, viewport), region: viewRegion(page.view, overlap) };
      })
      .sort((a, b) => b.visibleFraction - a.visibleFraction || a.page.index - b.page.index);
  }
}

function hasArea(rect: Rect): boolean {
  return rect.x2 > rect.x1 && rect.y2 > rect.y1;
}

function fractionInside(bounds: Rect, viewport: Rect): number {
  const seen = rectIntersection(bounds, viewport);
  return seen && hasArea(seen) ? rectArea(seen) / rectArea(bounds) : 0;
}

/** A rectangle of the surface in page space, cut to the crop box; one beside the page has no size. */
export function viewRegion(view: PageView, surfaceRect: Rect): Rect {
  const region = transformRect(viewToPageMatrix(view), surfaceRect);
  return (
    rectIntersection(region, rectFromCoords(...view.box)) ?? {
      x1: region.x1,
      y1: region.y1,
      x2: region.x1,
      y2: region.y1,
    }
  );
}

/** The page seen most. Of two that stand side by side the current one stays, as it does while no page is seen. */
export function currentPageOf(layout: PageLayout, viewport: Rect, current: number): number {
  const seenMost = layout.visiblePages(viewport, NO_MARGIN).find(({ visibleFraction }) => visibleFraction > 0)?.page;
  if (!seenMost) return current;
  const isBeside = columnsOf(layout.options.mode) === 2 && layout.page(current)?.row === seenMost.row;
  return isBeside ? current : seenMost.index;
}

/** The rows in the viewport and so many more on either side; `last` is below `first` when there are no rows. */
export function visibleRowRange(
  layout: PageLayout,
  viewport: Rect,
  overscanRows: number,
): { readonly first: number; readonly last: number } {
  return {
    first: Math.max(layout.rowAt(viewport.y1) - overscanRows, 0),
    last: Math.min(layout.rowAt(viewport.y2) + overscanRows, layout.rows.length - 1),
  };
}

/** Places the pages, given in page order, for one view mode. */
export function layoutPages(geometries: readonly PageGeometry[], options: LayoutOptions): PageLayout {
  const { zoom, rotation, margin = DEFAULT_MARGIN, minWidth = 0, reach = NO_REACH, rtl = false, mode } = options;
  if (!(zoom > 0 && Number.isFinite(zoom))) throw new RangeError(`zoom must be positive, got ${zoom}`);
  if (!(margin >= 0)) throw new RangeError(`margin must not be negative, got ${margin}`);
  const settled = { ...options, margin };
  if (geometries.length === 0) return new PageLayout(settled, minWidth, 0, [], []);

  const viewOf = (geometry: PageGeometry, place = {}) =>
    makePageView(geometry, { zoom: zoom * geometry.userUnit, viewerRotation: rotation, ...place });
  const sizes = geometries.map((geometry) => viewSize(viewOf(geometry)));
  const widest = sizes.reduce((most, { width }) => Math.max(most, width), 0);
  const columns = isGridMode(mode) ? gridColumns(widest + 2 * margin, minWidth, sizes.length) : columnsOf(mode);
  const slotRows = shownRows(sizes.length, columns, options);
  const columnWidths = isGridMode(mode)
    ? Array<number>(columns).fill(widest)
    : Array.from({ length: columns }, (_, column) => columnWidth(slotRows, column, sizes));
  const contentWidth = columnWidths.reduce((sum, width) => sum + width + 2 * margin, 0);
  const surfaceWidth = Math.max(contentWidth, minWidth);
  const lead = { x: Math.max(-reach.x1, 0), y: Math.max(-reach.y1, 0) };
  const lefts = columnLefts(columnWidths, lead.x + (surfaceWidth - contentWidth) / 2, margin, rtl);

  const rows: LayoutRow[] = [];
  const pages: LaidOutPage[] = [];
  let top = lead.y;
  for (const slots of slotRows) {
    const indices = slots.filter(isPage);
    const tallest = indices.reduce((most, index) => Math.max(most, sizes[index].height), 0);
    for (const [column, index] of slots.entries()) {
      if (index === null) continue;
      const { width, height } = sizes[index];
      const x = lefts[column] + (columnWidths[column] - width) * columnShare(column, mode, rtl);
      const y = top + margin + (tallest - height) / 2;
      pages.push({
        index,
        bounds: { x1: x, y1: y, x2: x + width, y2: y + height },
        view: viewOf(geometries[index], { offsetX: x, offsetY: y }),
        row: rows.length,
      });
    }
    const height = tallest + 2 * margin;
    rows.push({ top, height, pages: indices });
    top += height;
  }
  const width = lead.x + Math.max(surfaceWidth, reach.x2);
  return new PageLayout(settled, width, Math.max(top, lead.y + reach.y2), rows, pages);
}

function gridColumns(cell: number, minWidth: number, pageCount: number): number {
  if (!(cell > 0 && minWidth > 0)) return 1;
  // The hair keeps a column that fits exactly.
  return Math.min(Math.max(Math.floor((minWidth + 0.000001) / cell), 1), pageCount);
}

function shownRows(pageCount: number, columns: number, { mode, currentPage = 0 }: LayoutOptions): Slot[][] {
  if (!isContinuousMode(mode)) {
    return [rowSlots(rowOfPage(currentPage, columns, pageCount, mode), columns, pageCount, mode)];
  }
  return Array.from({ length: rowCount(columns, pageCount, mode) }, (_, row) =>
    rowSlots(row, columns, pageCount, mode),
  );
}

/** An empty slot is as wide as the first page on its row. */
function columnWidth(slotRows: readonly Slot[][], column: number, sizes: readonly Size[]): number {
  return slotRows.reduce((most, slots) => {
    const page = slots[column] ?? slots.find(isPage);
    return page === undefined ? most : Math.max(most, sizes[page].width);
  }, 0);
}

function columnLefts(widths: readonly number[], start: number, margin: number, rtl: boolean): number[] {
  const lefts: number[] = [];
  let x = start;
  for (let place = 0; place < widths.length; place++) {
    const column = rtl ? widths.length - 1 - place : place;
    lefts[column] = x + margin;
    x += widths[column] + 2 * margin;
  }
  return lefts;
}

/** The share of a column's spare width that goes left of its page: facing pages meet in the middle. */
function columnShare(column: number, mode: ViewMode, rtl: boolean): number {
  if (columnsOf(mode) === 1) return 0.5;
  const isLeft = (column === 0) !== rtl;
  return isLeft ? 1 : 0;
}
