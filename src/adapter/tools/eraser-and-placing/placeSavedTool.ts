import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { markupDrawingList } from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { DrawingTool } from "@quorvel/tools/drawing/base/drawingTool";
import { placeCopies } from "@quorvel/tools/editing/markupOperations";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { ghostLook } from "./rescaleMarkups";

export const PLACING_TOOL = "placeSaved";

export interface SavedShape {
  /** As it lies at a place of a page. */
  markupsAt(page: PageIndex, point: Point): readonly Annotation[];
  place(page: PageIndex, point: Point): void;
}

/** Places a saved shape at each click, and shows it under the pointer before. */
export class PlaceSavedTool extends DrawingTool {
  override idleCursor = "copy";
  override editingEnabled = false;
  #ghost: { readonly page: PageIndex; readonly point: Point } | null = null;

  constructor(private readonly shape: SavedShape) {
    super({ name: "stamp", snap: false }, { name: PLACING_TOOL, createOverAnnotations: true });
  }

  protected override startPress({ page, pdf }: ViewerPointer): void {
    if (page === null || !pdf) return;
    this.consumeTap();
    this.#moveGhost(null);
    this.shape.place(page, pdf);
  }

  protected override hover(pointer: ViewerPointer): void {
    super.hover(pointer);
    const { page, pdf } = pointer;
    this.#moveGhost(page === null || !pdf ? null : { page, point: pdf });
  }

  override cancel(): void {
    this.#moveGhost(null);
    super.cancel();
  }

  #moveGhost(ghost: { readonly page: PageIndex; readonly point: Point } | null): void {
    const before = this.#ghost;
    this.#ghost = ghost;
    this.redraw(before?.page, ghost?.page);
  }

  protected override extraOverlay(page: PageIndex, unitsPerPixel: number): DrawingItem[] {
    const ghost = this.#ghost;
    if (ghost?.page !== page) return [];
    const { point } = ghost;
    const geometry = this.context?.page(page);
    const copies = placeCopies(this.shape.markupsAt(page, point), page, point, {
      idGenerator: () => "ghost",
      geometry,
    });
    return copies.flatMap((copy) => markupDrawingList(ghostLook(copy), { unitsPerPixel }));
  }
}
