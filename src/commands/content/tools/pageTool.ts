/*
 * Gives tools for page content the parts of `Tool` that they share, with style and draft left
 * inert. The context lives from `activate` to `deactivate`, and subclasses reach the page's
 * overlay through `redraw`. What they show comes from their own `overlay`.
 */
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { Tool, ToolContext } from "@quorvel/tools/drawing/base/tool";
import { defaultDrawStyle } from "@quorvel/tools/drawing/defaults/drawStyle";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";

/** A tool that works on what a page shows, and draws no markups. */
export abstract class PageTool implements Tool {
  readonly style = defaultDrawStyle("line");
  readonly draft = null;
  context: ToolContext | null = null;

  abstract readonly name: string;
  abstract cancel(): void;
  abstract pointerDown(pointer: ViewerPointer): void;
  abstract pointerMove(pointer: ViewerPointer): void;
  abstract pointerUp(pointer: ViewerPointer): void;
  abstract overlay(page: PageIndex, unitsPerPixel: number): DrawingItem[];

  setStyle(): void {}

  activate(context: ToolContext): void {
    this.context = context;
  }

  deactivate(): void {
    // Before the context goes, so that a `cancel` that calls `redraw` still gets through.
    this.cancel();
    this.context = null;
  }

  protected redraw(page: PageIndex): void {
    // Does nothing while the tool isn't in hand.
    this.context?.requestRedraw(page);
  }
}
