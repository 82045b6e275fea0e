import type { OverlaySettings } from "../../layers/pageOverlays";
import type { PageLayout } from "../../layout/pageLayout";
import type { ViewMode } from "../../layout/viewModes";
import type { PageRendererOptions } from "../../rendering/pageRenderer";
import type { RenderPlanOptions } from "../../rendering/planning/planRenders";
import type { ViewerKey, ViewerPointer } from "../input/pointerAndKey";

/** How pictures of pages are planned, drawn and kept. */
export interface RenderSettings extends RenderPlanOptions, PageRendererOptions {}

export interface ViewerOptions {
  /** Round every page, in pixels. */
  readonly margin?: number;
  /** Rows of pages that stand ready above and below those in view. */
  readonly overscanRows?: number;
  /** Puts work off to the next frame. */
  readonly scheduleFrame?: (work: () => void) => void;
  /** The first zoom; without it a drawing opens with its first page fitted to the window. */
  readonly zoom?: number;
  readonly mode?: ViewMode;
  readonly dragAutoScroll?: DragAutoScroll;
  readonly devicePixelRatio?: number;
  readonly render?: RenderSettings;
  readonly layerOptions?: OverlaySettings;
  /** False leaves the wheel to scrolling alone. */
  readonly wheelZoom?: boolean;
  /** Pages run from right to left. */
  readonly rtl?: boolean;
  /** Taller than this, a continuous mode shows one row at a time. */
  readonly maxContentHeight?: number;
}

/** Whether a drag near the edge of the window scrolls it; a function is asked at every step. */
export type DragAutoScroll = boolean | (() => boolean);

export type FitKind = "page" | "width";

export interface ViewerEvents {
  "document-opened": { readonly pageCount: number };
  "document-closed": undefined;
  "layout-changed": { readonly layout: PageLayout };
  "zoom-changed": { readonly zoom: number; readonly previous: number };
  "rotation-changed": { readonly rotation: number; readonly previous: number };
  "page-changed": { readonly page: number; readonly previous: number };
  /** The pages on the screen, in order. */
  "visible-pages-changed": { readonly pages: readonly number[] };
  /** The finished picture of a page has come onto the screen. */
  "page-shown": { readonly page: number };
  /** The page looked at can't be drawn. It is tried again whenever the view changes. */
  "page-failed": { readonly page: number; readonly error: unknown };
  "pages-remapped": { readonly newToOld: readonly (number | null)[]; readonly pageCount: number };
  pointer: ViewerPointer;
  "double-click": ViewerPointer;
  "context-menu": ViewerPointer;
  key: ViewerKey;
}
