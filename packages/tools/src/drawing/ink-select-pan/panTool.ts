import type { Point } from "@quorvel/core/geometry/geometry";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { DrawingTool, type DrawingToolOptions } from "../base/drawingTool";

/** Scrolls the view, with any button and also from beside the pages. */
export class PanTool extends DrawingTool {
  readonly autoScroll = false;
  /** The point of the viewer's content that stays under the pointer. Scrolling moves the content, so this never drifts. */
  #grabbed: Point | null = null;

  constructor(options: DrawingToolOptions = {}) {
    super({ name: "pan", snap: false }, options);
    this.idleCursor = "grab";
    this.editingEnabled = false;
  }

  override get inProgress(): boolean {
    return this.#grabbed !== null;
  }

  override pointerDown({ viewer }: ViewerPointer): void {
    if (!this.context) return;
    this.#grabbed = viewer;
    this.context.setCursor("grabbing");
  }

  override pointerMove({ viewer }: ViewerPointer): void {
    if (!this.#grabbed) return;
    const dx = this.#grabbed.x - viewer.x;
    const dy = this.#grabbed.y - viewer.y;
    if (dx !== 0 || dy !== 0) this.context?.scrollBy?.(dx, dy);
  }

  override pointerUp(pointer: ViewerPointer): void {
    this.pointerMove(pointer);
    this.resetDrawing();
  }

  override tap(): void {}

  protected override resetDrawing(): void {
    if (!this.#grabbed) return;
    this.#grabbed = null;
    this.restoreCursor();
  }
}
