import type { Annotation, TextAlign, VerticalAlign } from "@quorvel/annotations/model/markupRecord";
import type { PageGeometry, PageView, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { pageToView, viewToPage } from "@quorvel/core/geometry/page";
import { segmentsIntersect } from "@quorvel/core/geometry/polygon";
import { rectContainsPoint, rectCorners } from "@quorvel/core/geometry/rect";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { DrawingToolOptions } from "../base/drawingTool";
import { clampToCropBox, pageViewFor } from "../defaults/pagePoints";
import { boxOnPage, turnedBox } from "../turnedBox";
import type { PathPoint } from "./pathPoint";
import { PathTool } from "./pathTool";

/** View pixels: the leader ends beside the box, not in it. */
const GAP = 0.001;

export interface CalloutToolOptions extends DrawingToolOptions {
  /** Of the text box, in screen pixels. Without it there is room for a few words, however near people are. */
  readonly boxSize?: Size;
  readonly leaderSegments?: number;
  readonly initialText?: string;
  readonly align?: TextAlign;
  readonly verticalAlign?: VerticalAlign;
}

/** In screen pixels. */
const LEAST_BOX: Size = { width: 150, height: 30 };
/** As shares of the size of the letters. */
const FEW_WORDS: Size = { width: 10, height: 2 };

/** Screen pixels from which a drag draws a leader of one segment at once. */
const LEADER_DRAG_DISTANCE = 8;

/** Draws a leader from its arrow tip to a text box. */
export class CalloutTool extends PathTool {
  readonly #boxSize: Size | undefined;
  readonly #text: Required<Pick<CalloutToolOptions, "initialText" | "align" | "verticalAlign">>;

  constructor({
    boxSize,
    leaderSegments = 2,
    initialText = "",
    align = "left",
    verticalAlign = "top",
    ...options
  }: CalloutToolOptions = {}) {
    const points = leaderSegments + 1;
    super({ name: "callout", snap: false, minPoints: points, maxPoints: points }, options);
    this.#boxSize = boxSize;
    this.#text = { initialText, align, verticalAlign };
  }

  override pointerDown(pointer: ViewerPointer): void {
    super.pointerDown(this.#onOwnPage(pointer));
  }

  override pointerMove(pointer: ViewerPointer): void {
    super.pointerMove(this.#onOwnPage(pointer));
  }

  override pointerUp(pointer: ViewerPointer): void {
    super.pointerUp(this.#onOwnPage(pointer));
  }

  /** Beside the pages the pointer stays on the callout's page, at its edge. */
  #onOwnPage(pointer: ViewerPointer): ViewerPointer {
    const page = this.pathPage;
    const view = this.lastInput?.view;
    if (pointer.page !== null || page === null || !view) return pointer;
    const pdf = clampToCropBox(this.requireContext().page(page), viewToPage(view, pointer.viewer));
    return { ...pointer, page, view, pdf };
  }

  protected override release(pointer: ViewerPointer): void {
    super.release(pointer);
    const [tip] = this.fixedPoints;
    if (this.maxPoints > 2 || pointer.page !== this.pathPage || !pointer.pdf) return;
    const end = this.pathPointAt(pointer);
    if (this.screenDistance(tip, end) >= LEADER_DRAG_DISTANCE) this.addPoint(end);
  }

  protected override buildPath(
    page: number,
    points: readonly PathPoint[],
    _final: boolean,
    pointer: ViewerPointer,
  ): Annotation | null {
    const context = this.requireContext();
    const geometry = context.page(page);
    const view = pageViewFor(context, page, pointer);
    if (!geometry || !view) return null;
    const { initialText, align, verticalAlign } = this.#text;
    const { font } = this.styleOn(page);
    const letter = font.size * view.zoom;
    const usualSize = {
      width: Math.max(LEAST_BOX.width, FEW_WORDS.width * letter),
      height: Math.max(LEAST_BOX.height, FEW_WORDS.height * letter),
    };
    const shown = calloutBoxAt(points, this.#boxSize ?? usualSize, view, geometry);
    return this.upsert("freetext", {
      ...this.styleFields(page),
      page,
      box: turnedBox(shown, view.rotation),
      rotation: view.rotation,
      kind: "callout",
      callout: { points, ending: this.style.endEnding },
      font,
      align,
      verticalAlign,
      autoSize: "none",
      contents: initialText,
      intent: "FreeTextCallout",
    });
  }

  override doubleClick(): void {}

  override contextMenu(): void {
    this.cancel();
    this.consumeTap();
  }
}

/** The place of a callout's text beside the end of its leader, clear of the leader where possible; sized in view pixels. */
function calloutBoxAt(leader: readonly Point[], size: Size, view: PageView, page: PageGeometry): Rect {
  const boxes = boxesBeside(pageToView(view, leader[leader.length - 1]), size).map((box) => boxOnPage(box, view, page));
  return boxes.find((box) => !touchesLeader(box, leader)) ?? boxes[0];
}

/** To the right, to the left, above and below, in view pixels. */
function boxesBeside({ x, y }: Point, { width, height }: Size): Rect[] {
  const level = { y1: y - height / 2, y2: y + height / 2 };
  const upright = { x1: x - width / 2, x2: x + width / 2 };
  return [
    { x1: x + GAP, x2: x + GAP + width, ...level },
    { x1: x - GAP - width, x2: x - GAP, ...level },
    { ...upright, y1: y - GAP - height, y2: y - GAP },
    { ...upright, y1: y + GAP, y2: y + GAP + height },
  ];
}

function touchesLeader(box: Rect, leader: readonly Point[]): boolean {
  const corners = rectCorners(box);
  const crosses = (from: Point, to: Point) =>
    corners.some((corner, index) => segmentsIntersect(from, to, corner, corners[(index + 1) % 4]));
  return leader.some(
    (point, index) => rectContainsPoint(box, point) || (index > 0 && crosses(leader[index - 1], point)),
  );
}
