import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { PageGeometry, PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import type { ToolManager } from "@quorvel/tools/drawing/toolManager";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";

/** What the measuring of one open drawing works with. */
export interface TakeoffHost {
  readonly store: AnnotationStore;
  readonly tools: Pick<ToolManager, "events">;
  readonly text: Pick<PageTextCache, "get"> | null;
  /** False once the drawing was left. */
  isInFront(): boolean;
  flushHistory(): void;
  /** All pages when it is left out. */
  invalidate(page?: PageIndex): void;
  /** Has the labels and what the tools show painted anew, but not the markups under them. */
  overlayChanged(page: PageIndex): void;
  setCursor(cursor: string): void;
  /** Null outside the drawing. */
  geometry(page: PageIndex): Pick<PageGeometry, "cropBox" | "rotation"> | null;
  /** How the page is shown; undefined while it isn't. */
  shownRotation(page: PageIndex): PageRotation | undefined;
  /** The markups of a page that aren't drawn from the file's own pictures. */
  drawable(page: PageIndex): readonly Annotation[];
  /** Whether anything on the page is measured or counted. */
  hasMeasurements(page: PageIndex): boolean;
  /** The lines of the drawing itself, each with how heavily it is drawn; null for a page that can't be read. */
  pageLines(
    page: PageIndex,
  ): Promise<readonly (readonly [from: Point, to: Point, ink: number, isDashed: boolean])[] | null>;
  /** The markup measures what it does on the ground, whatever the scale. */
  isOnGround(markup: Annotation): boolean;
  selectedIds(): readonly string[];
  activeTool(): string | null;
  /** An edit handle of a selected markup is under the pointer. */
  handleAt(pointer: ViewerPointer): boolean;
  /** What those handles cover. */
  handleBoxes(page: PageIndex, unitsPerPixel: number): readonly Rect[];
  select(id: string, add: boolean): void;
}
