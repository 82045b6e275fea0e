import type { Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { PageMap } from "@quorvel/editing/pages/sequence/pagePlan";
import type { EdgeScrollDrag } from "@quorvel/viewer/viewer/input/edgeScroll";
import type { EdgeScrollOptions } from "@quorvel/viewer/viewer/input/runningEdgeScroll";
import type { FitKind } from "@quorvel/viewer/viewer/pdf-viewer/viewerOptions";

/** Where pages go when they are removed, moved or put in. */
export type PageMoves = Pick<PageMap, "oldToNew" | "newToOld">;

declare const setAside: unique symbol;

/** Stands for pages that were set aside to be put back. Dropping it frees them. */
export interface SetAsidePages {
  readonly [setAside]: true;
}

/** A point of a page. */
export interface PagePosition extends Point {
  readonly page: PageNumber;
}

/** Moving through the pages of the drawing in front, moving the pages themselves, and points on the screen. */
export interface PagingOperations {
  /**
   * Moves markups, page scales, viewports and matchlines with their pages, and drops those of pages that go. The first
   * half of every page command, before the drawing is shown again or its pages are moved in place.
   */
  moveMarkupPages(map: PageMoves): void;
  /** Protected, signed and big drawings, and those with form fields, have to be shown again from their new bytes. */
  canMovePagesInPlace(): boolean;
  /** Null when the pages can't be set aside. */
  setAsidePages(pages: readonly PageIndex[]): SetAsidePages | null;
  /**
   * Shows the pages in their new order without opening the drawing again; markups move along. With false nothing
   * happened, and the drawing has to be shown again from its new bytes. New pages are blank and of the given size.
   */
  remapPagesInPlace(map: PageMoves, bytes: Uint8Array, blank?: Size | null, aside?: SetAsidePages | null): boolean;

  goTo(pageNumber: PageNumber): void;
  /** Brings a point into view; the page is seen from its upper left corner where x or y is missing. */
  goToPoint(pageNumber: PageNumber, x?: number | null, y?: number | null): void;
  /** From 0.05 to 32. */
  setZoom(zoom: number): void;
  zoomBy(factor: number): void;
  fit(kind: FitKind): void;

  /** Client points are those of the browser's window. Null outside the pages. */
  clientToPdf(clientX: number, clientY: number): PagePosition | null;
  /** Null while the page isn't laid out. */
  pdfToClient(pageIndex: PageIndex, x: number, y: number): Point | null;
  pdfSpanClientRect(pageIndex: PageIndex, start: Point, end: Point): ClientRect | null;
  /** Scrolls while a drag that the caller follows is near the edge of the view; null without a drawing. */
  edgeScrollDrag(clientX: number, clientY: number, onStep?: EdgeScrollOptions["onStep"]): EdgeScrollDrag | null;

  /** The words inside the rectangle, joined by blanks. */
  textInRect(pageNumber: PageNumber, rect: Rect): Promise<string>;
}

/** In the browser's window; never of negative size. */
export interface ClientRect extends Point, Size {}
