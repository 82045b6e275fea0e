import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";

/** What the markup layer paints. `unitsPerPixel` is the size of a CSS pixel on the page. */
export interface MarkupSource {
  /** From the bottom to the top. */
  annotationsOn(page: number, unitsPerPixel: number): readonly Annotation[];
  /** What is being edited on the page; null for nothing. */
  liveOn?(page: number, unitsPerPixel: number): LivePreview | null;
  /** Painted over everything: handles, drafts, snap marks. */
  overlayOn?(page: number, unitsPerPixel: number): readonly DrawingItem[];
  /** While it stays the same, so do the markups of the page, as long as nobody has them painted anew. */
  keyOn?(page: number): unknown;
}

export interface LivePreview {
  /** The markups that are being edited. */
  readonly ids: ReadonlySet<string>;
  /** What they look like by now. */
  readonly annotations: readonly Annotation[];
  /** While these values stay the same, so do all other markups of the page. */
  readonly key: readonly unknown[];
  /** Set for those that are moved as one: `annotations` stand where they were before. */
  readonly shift?: {
    readonly by: Point;
    /** What goes along with them. */
    readonly overlay: readonly DrawingItem[];
  };
}

export interface OwnLook {
  readonly image: CanvasImageSource;
  /** In page space. */
  readonly rect: Rect;
  /** From there to where the markup now is. */
  readonly move?: Matrix;
}

/** A markup's own look at so many pixels per page unit: null while it has to stay unpainted, undefined to draw it. */
export type MarkupPictures = (markup: Annotation, scale: number) => OwnLook | null | undefined;
