/*
 * Lets the user drag out a cloud and then place a text callout whose leader points to it. The
 * drawing record carries the state through both phases: while its cloud is null, a drag shapes the
 * square; once the cloud is set, the draft is the callout and follows the pointer. The release of
 * a placing press hands both markups to addWithHead, with the callout as head of the group.
 * Nothing is stored before that, so cancelling in either phase leaves no markup behind.
 */
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { annotationOutline } from "@quorvel/annotations/geometry/bounds/outline";
import {
  type Annotation,
  type FreeTextMarkup,
  type MarkupBorder,
  SOLID_BORDER,
  type SquareMarkup,
} from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { PageView, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { pageToView } from "@quorvel/core/geometry/page";
import { pointDistance } from "@quorvel/core/geometry/point";
import { clampPointToRect, rectCentre, rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { DrawingTool, type DrawingToolOptions } from "../base/drawingTool";
import type { DrawStylePatch } from "../defaults/drawStyle";
import { pageViewFor } from "../defaults/pagePoints";
import { boxOnPage, turnedBox } from "../turnedBox";
import { addWithHead } from "./groupedPair";

export interface CloudPlusToolOptions extends DrawingToolOptions {
  /** Of the cloud's bumps. */
  readonly intensity?: number;
  /** Of the text box, in points of paper. */
  readonly boxSize?: Size;
  readonly initialText?: string;
}

interface CloudPlusDrawing {
  readonly page: number;
  readonly start: Point;
  /** The finished cloud, while its callout is being placed. */
  cloud: SquareMarkup | null;
  /** The press that places the callout is down. */
  isPlacing: boolean;
}

/** Points of paper. */
const MIN_SIDE = 2;

/** Draws a cloud by a drag, then places a callout that points to it by a click. */
export class CloudPlusTool extends DrawingTool {
  readonly #intensity: number;
  readonly #boxSize: Size;
  readonly #initialText: string;
  #drawing: CloudPlusDrawing | null = null;

  constructor(options: CloudPlusToolOptions = {}) {
    super({ name: "cloud-plus", snap: false }, options);
    this.#intensity = options.intensity ?? 2;
    this.#boxSize = options.boxSize ?? { width: 150, height: 30 };
    this.#initialText = options.initialText ?? "";
  }

  /** The finished cloud, while its callout is being placed. */
  get pendingCloud(): SquareMarkup | null {
    return this.#drawing?.cloud ?? null;
  }

  /**
   * Stays true between the two presses, when no button is down and the callout follows the
   * pointer.
   */
  override get inProgress(): boolean {
    return this.#drawing !== null;
  }

  contextMenu(): void {
    if (this.inProgress) this.cancel();
  }

  protected override startPress(pointer: ViewerPointer): void {
    const { page } = pointer;
    if (page === null) return;
    this.#drawing = { page, start: this.clampedPoint(pointer, page), cloud: null, isPlacing: false };
    this.consumeTap();
  }

  protected override continuePress(pointer: ViewerPointer): void {
    // A press on another page, or before the cloud is finished, leaves isPlacing false, so its
    // release places nothing.
    if (!this.#drawing?.cloud || pointer.page !== this.#drawing.page) return;
    this.#drawing.isPlacing = true;
    this.drag(pointer);
  }

  takeBackPress(): void {
    // With a finished cloud only the press is undone and the callout can still be placed. Without
    // one the whole drawing ends.
    if (this.#drawing?.cloud) this.#drawing.isPlacing = false;
    else this.cancel();
  }

  protected override drag(pointer: ViewerPointer): void {
    const drawing = this.#drawing;
    // Away from the drawing's page the draft stays as it was.
    if (!drawing || pointer.page !== drawing.page || !pointer.pdf) return;
    const point = this.clampedPoint(pointer, drawing.page);
    this.setDraft(drawing.cloud ? this.#calloutAt(point, drawing.cloud, pointer) : this.#cloudTo(point, drawing));
  }

  protected override release(pointer: ViewerPointer): void {
    const drawing = this.#drawing;
    if (!drawing) return;
    // Brings the draft up to the point of release before it is judged or stored.
    this.drag(pointer);
    this.consumeTap();
    if (!drawing.cloud) this.#fixCloud(drawing, pointer);
    else if (drawing.isPlacing) this.#finish(drawing.cloud);
  }

  protected override resetDrawing(): void {
    // Read before the state is dropped, since the redraw needs the page to wipe the pending cloud.
    const page = this.#drawing?.page;
    this.#drawing = null;
    this.redraw(page);
  }

  #fixCloud(drawing: CloudPlusDrawing, pointer: ViewerPointer): void {
    const { draft } = this;
    const isDrawn = pointer.page === drawing.page && draft?.type === "square";
    const least = this.unitsOn(drawing.page, MIN_SIDE);
    // The shorter side decides: a drag from (50, 50) to (100, 51) is 1 high, less than the 2
    // points asked for where a unit is a point, and is cancelled. So is one let go on another
    // page.
    if (!isDrawn || Math.min(rectWidth(draft.box), rectHeight(draft.box)) < least) {
      this.cancel();
      return;
    }
    drawing.cloud = draft;
    // Now that the cloud is set, the same call takes the other branch, and the draft changes from
    // the cloud to its callout.
    this.drag(pointer);
  }

  #finish(cloud: SquareMarkup): void {
    // Held here because setDraft(null) below clears it.
    const callout = this.draft;
    this.resetDrawing();
    this.setDraft(null);
    // The cloud is asked about first: if it is refused, nothing is stored and the callout isn't
    // offered. If only the callout is refused, the cloud is stored alone, without a group.
    const accepted = this.beforeAdd(cloud);
    if (accepted) addWithHead(this, accepted, callout && this.beforeAdd(callout));
  }

  #cloudTo(point: Point, { page, start }: CloudPlusDrawing): Annotation {
    return this.upsert("square", {
      ...this.styleFields(page),
      border: this.#cloudBorder(page),
      page,
      box: rectFromTwoPoints(start, point),
      rotation: 0,
      intent: "SquareCloud",
    });
  }

  #cloudBorder(page: number): MarkupBorder {
    const { dashes } = this.styleOn(page).border;
    // Divided by the page's user unit, so an intensity of 2 becomes 1 on a page whose user unit is
    // 2.
    const cloudIntensity = this.#intensity / (this.context?.page(page)?.userUnit ?? 1);
    return { style: "cloudy", cloudIntensity, ...(dashes && { dashes }) };
  }

  #calloutAt(point: Point, cloud: SquareMarkup, pointer: ViewerPointer): Annotation | null {
    const { page } = cloud;
    const view = pageViewFor(this.requireContext(), page, pointer);
    if (!view) return null;
    const shown = this.#textBoxAt(point, cloud, view);
    // The leader is found from the box outwards: first the point of the box's edge nearest the
    // pointer, then the point of the cloud's outline nearest to that.
    const boxPoint = nearestOnEdge(shown, point);
    const cloudPoint = nearestOf(annotationOutline(cloud).flat(), boxPoint);
    return this.upsert("freetext", {
      ...this.styleFields(page),
      ...this.#calloutStyle(page, [cloudPoint, boxPoint]),
      page,
      box: turnedBox(shown, view.rotation),
      rotation: view.rotation,
      kind: "callout",
      align: "left",
      verticalAlign: "top",
      autoSize: "none",
      contents: this.#initialText,
      intent: "FreeTextCallout",
    });
  }

  /**
   * Used for new callouts and restyled ones alike, so that neither takes a fill or a cloudy border
   * from the tool's style. The first of the points is the one at the cloud.
   */
  #calloutStyle(
    page: number,
    points: readonly Point[],
  ): Pick<FreeTextMarkup, "fillColour" | "border" | "font" | "callout"> {
    const { font, endEnding: ending } = this.styleOn(page);
    return { fillColour: TRANSPARENT, border: SOLID_BORDER, font, callout: { points, ending } };
  }

  /** On screen it stands on the side of the point that looks away from the cloud. */
  #textBoxAt(point: Point, cloud: SquareMarkup, view: PageView): Rect {
    const { x, y } = pageToView(view, point);
    const geometry = this.requireContext().page(cloud.page);
    // The layout is done in pixels, so that left and right are those the user sees. The box size
    // is in points of paper: at zoom 2 and a user unit of 1, a width of 60 takes 120 pixels.
    const pixelsPerPoint = view.zoom / (geometry?.userUnit ?? 1);
    const width = this.#boxSize.width * pixelsPerPoint;
    const height = this.#boxSize.height * pixelsPerPoint;
    const left = x > pageToView(view, rectCentre(cloud.box)).x ? x : x - width;
    const shown = { x1: left, y1: y - height / 2, x2: left + width, y2: y + height / 2 };
    return boxOnPage(shown, view, geometry);
  }

  override restyle(patch: DrawStylePatch): void {
    super.restyle(patch);
    const drawing = this.#drawing;
    if (!drawing?.cloud) return;
    // The finished cloud is no longer the draft, so it has to be restyled and redrawn here. The
    // cast relies on a restyle keeping the type.
    drawing.cloud = this.restyledDraft(drawing.cloud) as SquareMarkup;
    this.redraw(drawing.page);
  }

  protected override restyledDraft(draft: Annotation): Annotation {
    const restyled = super.restyledDraft(draft);
    // After the general restyle, each part gets back what it keeps to itself: the cloud its bumps,
    // the callout its plain border, empty fill and present points.
    if (restyled.type !== "freetext") return updateAnnotation(restyled, { border: this.#cloudBorder(draft.page) });
    return updateAnnotation(restyled, this.#calloutStyle(draft.page, restyled.callout?.points ?? []));
  }

  protected override extraOverlay(page: number, unitsPerPixel: number): DrawingItem[] {
    const cloud = this.pendingCloud;
    // The draft is the callout by then, so the cloud needs drawing of its own.
    return cloud?.page === page ? this.draftOps(cloud, unitsPerPixel) : [];
  }
}

function nearestOf(points: readonly Point[], to: Point): Point {
  // Without a starting value an empty list would throw. Of points equally near, the first is kept.
  return points.reduce((nearest, point) => (pointDistance(point, to) < pointDistance(nearest, to) ? point : nearest));
}

function nearestOnEdge(box: Rect, point: Point): Point {
  // Clamping leaves a point inside the box where it is, so it is carried to each of the four edges
  // and the nearest result wins.
  const { x, y } = clampPointToRect(point, box);
  return nearestOf(
    [
      { x: box.x1, y },
      { x: box.x2, y },
      { x, y: box.y1 },
      { x, y: box.y2 },
    ],
    point,
  );
}
