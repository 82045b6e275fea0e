import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { subtractPoints } from "@quorvel/core/geometry/point";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { draftStroke } from "../../editing/editingOverlays";
import { pageToScreen, pageViewFor } from "../defaults/pagePoints";
import { MeasuringTool, type MeasuringToolDefaults, type MeasuringToolOptions } from "../measuringTool";
import { CLICK_SIZE, DRAG_PIXELS, hasDragged, isClickSized, shorterSide } from "../pointerDrag";
import { type ArcRole, type PathPoint, roleAfter } from "./pathPoint";

export interface PathToolDefaults extends MeasuringToolDefaults {
  readonly minPoints?: number;
  readonly maxPoints?: number;
  readonly dragBox?: boolean;
  /** Asked at each point: true when the next segment is an arc. */
  readonly arcMode?: () => boolean;
}

/** A path from its first point on. */
export interface RunningPath {
  readonly page: number;
  fixed: readonly PathPoint[];
  /** Those from before the latest press. */
  beforePress: readonly PathPoint[];
  /** The point under the moving pointer. */
  rubber: Point | null;
  /** The latest one on the page. */
  pointer: ViewerPointer;
  /** Where the first press went down, until it is let go. */
  boxPress: Point | null;
  /** The latest press was on the last point and added none. */
  pressWasDuplicate: boolean;
  /** A finger is down, and puts its point where it is let go. */
  fingerPlaces: boolean;
}

/** Screen pixels. */
const DUPLICATE_DISTANCE = 2;
const ARC_DRAG_DISTANCE = 6;

/** The base of the tools that draw a path one click per point; subclasses say what the points make. */
export abstract class PathTool extends MeasuringTool {
  /** With fewer points nothing is made. */
  minPoints: number;
  /** With so many points the path is finished. */
  maxPoints: number;
  /** Dragging from the first point draws a rectangle. */
  dragBox: boolean;
  readonly #arcMode: (() => boolean) | undefined;
  #path: RunningPath | null = null;

  constructor(defaults: PathToolDefaults, options?: MeasuringToolOptions) {
    super(defaults, options);
    this.minPoints = defaults.minPoints ?? 2;
    this.maxPoints = defaults.maxPoints ?? Number.POSITIVE_INFINITY;
    this.dragBox = defaults.dragBox ?? false;
    this.#arcMode = defaults.arcMode;
  }

  // Steps for subclasses

  /** True when the press on the path was for something else than a further point. */
  protected interceptPress(_pointer: ViewerPointer, _point: Point): boolean {
    return false;
  }

  /** What the points make: `final` when the path is finished, a draft before. */
  protected abstract buildPath(
    page: number,
    points: readonly PathPoint[],
    final: boolean,
    pointer: ViewerPointer,
  ): Annotation | null;

  protected complete(markup: Annotation): void {
    this.commit(markup);
  }

  protected isComplete(points: readonly PathPoint[]): boolean {
    return points.length >= this.maxPoints;
  }

  protected isTooSmall(points: readonly Point[], pointer: ViewerPointer): boolean {
    if (points.length < this.minPoints) return true;
    const { x1, y1, x2, y2 } = rectFromPoints(points);
    return isClickSized({ x: x1, y: y1 }, { x: x2, y: y2 }, pointer);
  }

  /** True while a drag from the last point gives the end of an arc, and the press after it the point on the arc. */
  protected get dragEndsArc(): boolean {
    return this.pressWasDuplicate && this.nextRole === "through";
  }

  protected arcEndAt(pointer: ViewerPointer): Point {
    return this.pathPointAt(pointer);
  }

  // The path

  override get inProgress(): boolean {
    return this.#path !== null;
  }

  /** For `resume`, before the tool is put away; null between drawings. */
  get runningPath(): RunningPath | null {
    return this.#path;
  }

  /** Goes on with a path that the active tool was drawing when it was put away. */
  resume(path: RunningPath): void {
    this.#path = { ...path, rubber: null, boxPress: null, fingerPlaces: false };
    this.refreshPath();
  }

  /** The page that is drawn on; null between drawings. */
  get pathPage(): number | null {
    return this.#path?.page ?? null;
  }

  get fixedPoints(): readonly PathPoint[] {
    return this.#path?.fixed ?? [];
  }

  get rubberPoint(): Point | null {
    return this.#path?.rubber ?? null;
  }

  /** The fixed points and the one under the pointer. */
  get currentPoints(): readonly PathPoint[] {
    const rubber = this.rubberPoint;
    return rubber ? [...this.fixedPoints, withRole(rubber, this.nextRole)] : this.fixedPoints;
  }

  protected get lastInput(): ViewerPointer | null {
    return this.#path?.pointer ?? null;
  }

  protected get pressWasDuplicate(): boolean {
    return this.#path?.pressWasDuplicate ?? false;
  }

  protected get arcNext(): boolean {
    return this.#arcMode?.() ?? false;
  }

  protected get nextRole(): ArcRole | undefined {
    return roleAfter(this.fixedPoints.at(-1), this.arcNext);
  }

  protected override startPress(pointer: ViewerPointer): void {
    const { page, pdf, viewer } = pointer;
    if (page === null || !pdf || !this.beforeStart(pointer, page)) return;
    this.#path = {
      page,
      fixed: [this.placePoint(pointer, page)],
      beforePress: [],
      rubber: null,
      pointer,
      boxPress: this.dragBox ? viewer : null,
      pressWasDuplicate: false,
      fingerPlaces: false,
    };
    this.refreshPath();
  }

  override pointerDown(pointer: ViewerPointer): void {
    if (this.#path) this.#path.beforePress = this.#path.fixed; // also for a press beside its page, which adds nothing
    super.pointerDown(pointer);
  }

  protected override continuePress(pointer: ViewerPointer): void {
    const path = this.#follow(pointer);
    if (!path) return;
    path.pressWasDuplicate = this.#isOnLastPoint(this.pathPointAt(pointer));
    // A finger may be the first of two that zoom: only its release is a click.
    path.fingerPlaces = pointer.pointerKind === "touch" && !path.pressWasDuplicate;
    if (path.fingerPlaces) this.drag(pointer);
    else this.#place(path, pointer);
  }

  /** Does what a click at the pointer does: it adds a point, unless it was for something else or on the last one. */
  #place(path: RunningPath, pointer: ViewerPointer): void {
    const point = this.pathPointAt(pointer);
    if (this.interceptPress(pointer, point)) return;
    if (!this.#isOnLastPoint(point)) {
      this.addPoint(point);
      return;
    }
    path.rubber = null;
    this.refreshPath();
  }

  #isOnLastPoint(point: Point): boolean {
    return this.screenDistance(this.fixedPoints[this.fixedPoints.length - 1], point) <= DUPLICATE_DISTANCE;
  }

  protected override drag(pointer: ViewerPointer): void {
    const path = this.#follow(pointer);
    if (!path) return;
    path.rubber = this.pathPointAt(pointer);
    this.refreshPath();
  }

  protected override release(pointer: ViewerPointer): void {
    if (!this.#path) return;
    const { boxPress, fingerPlaces } = this.#path;
    this.#path.boxPress = null;
    this.#path.fingerPlaces = false;
    const path = this.#follow(pointer);
    if (!path) return;
    if (fingerPlaces) this.#place(path, pointer);
    else if (boxPress && hasDragged(boxPress, pointer)) this.#finishBox(path, this.pathPointAt(pointer));
    else if (this.dragEndsArc) this.#dragArcEnd(path, this.arcEndAt(pointer));
  }

  #finishBox(path: RunningPath, corner: Point): void {
    const [first] = path.fixed;
    const isFlat = shorterSide(first, corner) <= this.unitsOn(path.page, CLICK_SIZE);
    if (isFlat) return;
    path.fixed = [first, { x: corner.x, y: first.y }, corner, { x: first.x, y: corner.y }];
    this.finishPath();
  }

  #dragArcEnd({ fixed }: RunningPath, end: Point): void {
    if (this.screenDistance(fixed[fixed.length - 1], end) > ARC_DRAG_DISTANCE) this.addPoint(end, "endFirst");
  }

  protected override resetDrawing(): void {
    const page = this.#path?.page;
    const endsUnseen = this.#path !== null && !this.draft;
    this.#path = null;
    if (endsUnseen) this.events?.emit("draft-changed", { tool: this, draft: null }); // others wait for its end
    // The line through too few points for a draft has to go too.
    this.redraw(page);
  }

  /** The path whose page the pointer is on. */
  #follow(pointer: ViewerPointer): RunningPath | null {
    const path = this.#path;
    if (!path || pointer.page !== path.page || !pointer.pdf) return null;
    path.pointer = pointer;
    return path;
  }

  /** Where the pointer would put the next point. */
  protected pathPointAt(pointer: ViewerPointer): Point {
    return this.placePoint(pointer, pointer.page!, { from: this.fixedPoints.at(-1) });
  }

  protected appendFixed(point: Point, role: ArcRole | undefined = this.nextRole): void {
    const path = this.#path;
    if (!path) return;
    path.fixed = [...path.fixed, withRole(point, role)];
    path.rubber = null;
  }

  /** Adds a point, which may be the last. */
  protected addPoint(point: Point, role?: ArcRole): void {
    this.appendFixed(point, role);
    if (this.isComplete(this.fixedPoints)) this.finishPath();
    else this.refreshPath();
  }

  /** Builds the draft anew. */
  protected refreshPath(): void {
    if (!this.#path) return;
    const { page, pointer } = this.#path;
    const points = this.currentPoints;
    this.setDraft(points.length < this.minPoints ? null : this.buildPath(page, points, false, pointer));
    if (!this.draft) this.redraw(page);
  }

  /** Makes the markup of the fixed points, or nothing when they are too few. */
  finishPath(): void {
    if (!this.#path) return;
    const { page, fixed, pointer } = this.#path;
    const markup = this.isTooSmall(fixed, pointer) ? null : this.buildPath(page, fixed, true, pointer);
    this.resetDrawing();
    this.setSnap(null);
    this.consumeTap();
    if (markup) this.complete(markup);
    else this.setDraft(null);
  }

  // Finishing

  doubleClick(): void {
    if (this.#path) this.#dropSecondClick(this.#path);
    this.finishPath();
  }

  /** The second click of a double click is for no point, but seldom quite where the first one was. */
  #dropSecondClick(path: RunningPath): void {
    const { fixed, beforePress, pointer } = path;
    const [before, last] = fixed.slice(-2);
    if (fixed.length <= beforePress.length || !last) return;
    if (this.screenDistance(before, last) < DRAG_PIXELS[pointer.pointerKind]) path.fixed = beforePress;
  }

  contextMenu(): void {
    // A finger that rests on the last point asks for the menu before it is let go.
    if (this.#path?.fingerPlaces) this.#place(this.#path, this.#path.pointer);
    this.finishPath();
  }

  override keyDown(key: ViewerKey): boolean {
    const isForPath = this.inProgress && key.phase === "down" && !key.inEditable;
    return (isForPath && this.#pathKey(key.key)) || super.keyDown(key);
  }

  #pathKey(key: string): boolean {
    switch (key) {
      case "Backspace":
        return this.undoPoint();
      case "Delete":
        return true;
      case "Enter":
        this.finishPath();
        return true;
      case "Escape":
        if (this.fixedPoints.length < 2) return false;
        this.finishPath();
        return true;
      default:
        return false;
    }
  }

  override undoPoint(): boolean {
    if (!this.#path) return false;
    this.#keepPoints(this.#path, this.#path.fixed.slice(0, -1));
    return true;
  }

  takeBackPress(): void {
    if (!this.#path) {
      this.cancel();
      return;
    }
    this.#path.rubber = null;
    this.#path.fingerPlaces = false;
    this.#keepPoints(this.#path, this.#path.beforePress);
  }

  #keepPoints(path: RunningPath, points: readonly PathPoint[]): void {
    path.fixed = points;
    if (points.length === 0) this.cancel();
    else this.refreshPath();
  }

  // Drawing

  protected override extraOverlay(page: number, unitsPerPixel: number): DrawingItem[] {
    if (page !== this.pathPage || this.draft) return [];
    return this.pathStroke(this.currentPoints, null, unitsPerPixel);
  }

  /** An open line through the points, in the draft's look or the tool's. */
  protected pathStroke(
    points: readonly Point[],
    draft: Annotation | null,
    unitsPerPixel: number,
    bulges?: readonly number[],
  ): DrawingItem[] {
    const { colour, strokeWidth: width, opacity } = this.styleOn(this.pathPage ?? 0);
    const stroke = draftStroke(points, draft, { colour, width, opacity }, unitsPerPixel, bulges);
    return stroke ? [stroke] : [];
  }

  /** From one page point to another on the screen, in pixels. */
  protected screenOffset(from: Point, to: Point): Point {
    const page = this.pathPage;
    const view = page === null ? null : pageViewFor(this.requireContext(), page, this.lastInput);
    return subtractPoints(pageToScreen(view, to), pageToScreen(view, from));
  }

  protected screenDistance(from: Point, to: Point): number {
    const { x, y } = this.screenOffset(from, to);
    return Math.hypot(x, y);
  }
}

function withRole({ x, y }: Point, role: ArcRole | undefined): PathPoint {
  return role ? { x, y, role } : { x, y };
}
