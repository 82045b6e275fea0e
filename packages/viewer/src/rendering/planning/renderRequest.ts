import type { Rect } from "@quorvel/core/geometry/geometry";

export interface RenderRequest {
  /** Counted from 0. */
  readonly page: number;
  /** PDF units to CSS pixels. */
  readonly zoom: number;
  /** Degrees: the page's own rotation plus the viewer's. */
  readonly rotation: number;
  /** What to draw, in page space; null for the whole page. */
  readonly region: Rect | null;
  /** Device pixels per CSS pixel, already clamped. */
  readonly devicePixelRatio: number;
  /** A picture at the shown zoom, or a coarse one of the whole page to show beneath it. */
  readonly role: "page" | "backdrop";
  /** The smaller region that a cached picture must cover to count as good enough. */
  readonly coverage?: Rect;
  /** Draws the file's own annotation appearances too. */
  readonly includeAnnotations?: boolean;
  /** The page that the user looks at, when this one is drawn ahead of it. */
  readonly focusPage?: number;
}

export interface RenderResult {
  readonly request: RenderRequest;
  /** In device pixels. */
  readonly width: number;
  readonly height: number;
  readonly pixels: ImageData | HTMLCanvasElement | OffscreenCanvas;
  /** An intermediate picture of a render that goes on. */
  readonly partial: boolean;
}
