import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { pointDistance } from "@quorvel/core/geometry/point";
import { clampPointToRect, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { LaidOutPage, PageLayout } from "@quorvel/viewer/layout/pageLayout";

export type PaneLayout = Pick<PageLayout, "pages" | "width" | "height" | "page" | "pageAt">;

/** Where a pane scrolls to so that it shows the same place as another one; null when one of them has no pages. */
export function syncPaneScroll(
  source: PaneLayout,
  target: PaneLayout,
  scrolled: Point,
  viewport: Size,
  /** The matching sheet on the other side; null when there is none. */
  partnerOf: (page: PageIndex) => PageIndex | null = (page) => page,
): Point | null {
  if (source.pages.length === 0 || target.pages.length === 0) return null;
  const centre = { x: scrolled.x + viewport.width / 2, y: scrolled.y + viewport.height / 2 };
  const page =
    source.pageAt(centre) ??
    nearest(source.pages, ({ bounds }) => pointDistance(centre, clampPointToRect(centre, bounds)));
  const across = (centre.x - page.bounds.x1) / Math.max(1, rectWidth(page.bounds));
  const down = (centre.y - page.bounds.y1) / Math.max(1, rectHeight(page.bounds));
  const partner = partnerOf(page.index);
  const wanted = partner ?? page.index;
  const { bounds } =
    (partner === null ? null : target.page(partner)) ?? nearest(target.pages, ({ index }) => Math.abs(index - wanted));
  return {
    x: clamp(
      bounds.x1 + across * rectWidth(bounds) - viewport.width / 2,
      0,
      Math.max(0, target.width - viewport.width),
    ),
    y: clamp(
      bounds.y1 + down * rectHeight(bounds) - viewport.height / 2,
      0,
      Math.max(0, target.height - viewport.height),
    ),
  };
}

/** The first of the nearest. */
function nearest(pages: readonly LaidOutPage[], distanceOf: (page: LaidOutPage) => number): LaidOutPage {
  return pages.reduce((best, page) => (distanceOf(page) < distanceOf(best) ? page : best));
}

type Scroller = Pick<Element, "scrollLeft" | "scrollTop">;

/** Two panes that follow each other would send scrolls back and forth: this tells which the program made itself. */
export class ScrollEchoGuard {
  readonly #expected = new WeakMap<Scroller, Point>();

  place(element: Scroller, x: number, y: number): void {
    const before = placeOf(element);
    element.scrollLeft = x;
    element.scrollTop = y;
    this.moved(element, before);
  }

  /** Expects an echo when the element has moved since. */
  moved(element: Scroller, before: Point): void {
    const { x, y } = placeOf(element);
    if (x !== before.x || y !== before.y) this.mark(element);
  }

  mark(element: Scroller): void {
    this.#expected.set(element, placeOf(element));
  }

  isEcho(element: Scroller): boolean {
    const expected = this.#expected.get(element);
    const { x, y } = placeOf(element);
    if (expected && Math.abs(expected.x - x) <= 0.5 && Math.abs(expected.y - y) <= 0.5) return true;
    this.#expected.delete(element);
    return false;
  }
}

function placeOf({ scrollLeft, scrollTop }: Scroller): Point {
  return { x: scrollLeft, y: scrollTop };
}
