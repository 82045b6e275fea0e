import type { PageView, Rect } from "@quorvel/core/geometry/geometry";

/** Something drawn on every page that the viewer has built: markups, highlights, links, tool previews. */
export interface ViewerLayer {
  readonly id: string;
  /** Layers with a higher figure lie on top. */
  readonly zIndex: number;
  /** `region` is what may be seen, in the viewer's content coordinates. */
  mount(page: number, pageElement: HTMLElement, view: PageView, region: Rect): void;
  update(page: number, view: PageView, region: Rect): void;
  unmount(page: number): void;
  /** True when the layer keeps its picture while the page turns; without it the layer is mounted anew. */
  turnHold?(page: number, view: PageView, region: Rect): boolean;
  markMoved?(pages: readonly number[]): void;
  /** Follows pages to their new places; without it the layer is mounted anew. */
  remapPages?(oldToNew: ReadonlyMap<number, number>): void;
  /** The page's own picture has come onto the screen. */
  bitmapShown?(page: number): void;
}
