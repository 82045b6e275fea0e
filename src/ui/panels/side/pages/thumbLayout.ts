import { thumbBox, thumbCellWidth, thumbColumns, thumbPictureWidth } from "@app/state/panel-stores/thumbnailSizes";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { firstIndexInSorted } from "@quorvel/core/sortedList";

// All sizes are pixels of the panel.
export const EDGE = 8;
const GAP = 8;
const CELL_PADDING = 4;
const TEXT_GAP = 12;
/** What a page's name and its buttons need beside the picture, and under it. */
const LEAST_TEXT_WIDTH = 62;
const LEAST_HEIGHT_BESIDE = 68;
const TEXT_HEIGHT = 24;
/** Of the list, while it isn't measured. */
export const FIRST_WIDTH = 299;

export interface ThumbCell extends Size {
  readonly left: number;
  readonly top: number;
  readonly picture: Size;
}

/** Where every thumbnail stands, so that only those near the view need to be there. */
export interface ThumbLayout {
  readonly columns: number;
  /** Names stand beside the pictures instead of under them. */
  readonly namesBeside: boolean;
  /** The square that every picture fits into. */
  readonly square: number;
  readonly cells: readonly ThumbCell[];
  readonly height: number;
}

/** `pages` are the sizes of the sheets, of which only the proportion counts. */
export function layOutThumbs(pages: readonly Size[], panelWidth: number, thumbWidth: number): ThumbLayout {
  const columns = thumbColumns(panelWidth, thumbWidth);
  const width = thumbCellWidth(panelWidth, thumbWidth);
  const square = thumbPictureWidth(panelWidth, thumbWidth);
  const namesBeside = columns === 1 && width - square - 2 * CELL_PADDING - TEXT_GAP >= LEAST_TEXT_WIDTH;
  const cells: ThumbCell[] = [];
  let top = 0;
  for (let first = 0; first < pages.length; first += columns) {
    const pictures = pages.slice(first, first + columns).map((page) => thumbBox(square, page.height / page.width));
    const tallest = Math.max(...pictures.map(({ height }) => height));
    const inner = namesBeside ? Math.max(tallest, LEAST_HEIGHT_BESIDE) : tallest + TEXT_HEIGHT;
    const height = Math.round(inner + 2 * CELL_PADDING);
    for (const [column, picture] of pictures.entries()) {
      cells.push({ left: EDGE + column * (width + GAP), top, width, height, picture });
    }
    top += height + GAP;
  }
  return { columns, namesBeside, square, cells, height: top };
}

/** The cells that reach into this part of the list, as a range without its end. */
export function cellsWithin({ cells }: ThumbLayout, top: number, bottom: number): { start: PageIndex; end: PageIndex } {
  const start = firstIndexInSorted(cells, (cell) => cell.top + cell.height >= top);
  return {
    start,
    end: Math.max(
      start,
      firstIndexInSorted(cells, (cell) => cell.top > bottom),
    ),
  };
}

/** How to scroll so that the cell is wholly in view; null when it is. */
export function scrollToCell({ top, height }: ThumbCell, scrollTop: number, viewHeight: number): number | null {
  if (top < scrollTop) return Math.max(0, top - GAP);
  return top + height > scrollTop + viewHeight ? Math.min(top, top + height + GAP - viewHeight) : null;
}
