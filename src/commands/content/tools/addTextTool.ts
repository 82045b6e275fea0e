/*
 * Lets the user drag or click out a box on one page and hands it to a callback on release. The
 * press is the only state of a drag: pointer down starts it, moves replace its end point, and
 * release clears it before the callback runs. For vertical text, the box is also divided into the
 * columns it would hold, whose number goes to the shared store with a place on the screen. With no
 * press under way, the snip tool draws the stored snip instead.
 */
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectFromTwoPoints, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { ToolContext } from "@quorvel/tools/drawing/base/tool";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { boxFromDrag, boxOnSheet } from "./draggedBoxes";
import { boxItem, lineItem } from "./outlineItems";
import { PageTool } from "./pageTool";

interface Press {
  readonly page: PageIndex;
  readonly from: Point;
  readonly to: Point;
}

/** Draws a box on a page: for a new text or picture, or to snip what is in it. */
export class AddTextTool extends PageTool {
  #press: Press | null = null;

  constructor(
    readonly name: "addText" | "addImage" | "snip",
    /** In points. */
    private readonly tapSize: Size,
    private readonly done: (page: PageIndex, box: Rect) => void,
  ) {
    super();
  }

  override activate(context: ToolContext): void {
    super.activate(context);
    context.setCursor(this.name === "addText" ? "text" : "crosshair");
  }

  cancel(): void {
    const page = this.#press?.page;
    this.#press = null;
    // The store is written only when there is a column count to remove, so an ordinary cancel
    // causes no needless update.
    if (pageEditStore.get().regionColumns) pageEditStore.set({ regionColumns: null });
    if (page !== undefined) this.redraw(page);
  }

  pointerDown({ page, pdf }: ViewerPointer): void {
    if (page === null || !pdf || pageEditStore.get().busy) return;
    this.#press = { page, from: pdf, to: pdf };
  }

  pointerMove({ page, pdf }: ViewerPointer): void {
    const press = this.#press;
    if (!press || page !== press.page || !pdf) return;
    // Must come before #columnEdges, which reads the press from the field and would otherwise
    // count columns for the previous point.
    this.#press = { ...press, to: pdf };
    const edges = this.#columnEdges();
    const at = edges && engineInFront().pdfToClient(page, pdf.x, pdf.y);
    // A box with one column has an empty list of edges, which is still truthy, so n becomes 1.
    // Null, for anything but vertical text, leaves the store alone.
    if (edges && at) pageEditStore.set({ regionColumns: { n: edges.length + 1, ...at } });
    this.redraw(page);
  }

  pointerUp({ page, pdf }: ViewerPointer): void {
    const press = this.#press;
    if (!press) return;
    // A release off the page or on another one ends the box at the last point seen on the page
    // where it began.
    const to = page === press.page && pdf ? pdf : press.to;
    // Clears the field and the column count before the callback; the local press still holds what
    // is needed below.
    this.cancel();
    const geometry = this.context?.page(press.page);
    if (!geometry) return;
    const sheet = readerSpace(geometry, this.context?.viewerRotation);
    const box = boxFromDrag(sheet, press.from, to, this.tapSize);
    this.done(press.page, this.name === "addImage" ? boxOnSheet(sheet, box) : box);
  }

  /** Between the columns that a vertical text would have in the box: lines on the page. Null where it wouldn't be one. */
  #columnEdges(): readonly (readonly [Point, Point])[] | null {
    const { vertical, size, lineSpacing } = pageEditStore.get().textStyle;
    const press = this.#press;
    const geometry = press && this.context?.page(press.page);
    if (!geometry || this.name !== "addText" || !vertical) return null;
    const { fromPage, toPage } = readerSpace(geometry, this.context?.viewerRotation);
    const box = transformRect(fromPage, rectFromTwoPoints(press.from, press.to));
    // A line spacing below 1 counts as 1, so columns are never narrower than the text size.
    const pitch = size * Math.max(1, lineSpacing);
    // With size 20 and spacing 1, a box 110 wide holds 5 columns and has edges 20, 40, 60 and 80
    // in from its right side; the 10 left over stay at the left. A box 15 wide still counts as one
    // column.
    const count = Math.max(1, Math.floor(rectWidth(box) / pitch));
    return Array.from({ length: count - 1 }, (_, index) => {
      const x = box.x2 - (index + 1) * pitch; // columns begin at the right
      return [transformPoint(toPage, { x, y: box.y1 }), transformPoint(toPage, { x, y: box.y2 })];
    });
  }

  overlay(page: PageIndex, unitsPerPixel: number): DrawingItem[] {
    const press = this.#press;
    if (press?.page === page) return this.#drawnBox(press, unitsPerPixel);
    const { snip } = pageEditStore.get();
    // During a press the stored snip stays hidden, so the old box doesn't show beside the new one.
    if (press || this.name !== "snip" || snip?.page !== page) return [];
    return [boxItem(snip.rect, { width: 1.5, dashes: [4, 3], fill: 0.06 }, unitsPerPixel)];
  }

  #drawnBox({ from, to }: Press, unitsPerPixel: number): DrawingItem[] {
    const box = rectFromTwoPoints(from, to);
    const outline = boxItem(box, { width: 1.25, dashes: [4, 3], fill: 0.06 }, unitsPerPixel);
    const dividers = (this.#columnEdges() ?? []).map((ends) =>
      lineItem(ends, { width: 0.75, dashes: [2, 2] }, unitsPerPixel),
    );
    return [outline, ...dividers];
  }
}
