import type { Annotation, TextAlign, VerticalAlign } from "@quorvel/annotations/model/markupRecord";
import { type Size, viewToPage } from "@quorvel/core/geometry";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/types";
import type { DrawingToolOptions } from "../base";
import { clampToCropBox, pageViewFor } from "../defaults";
import { turnedBox } from "../turnedBox";
import { calloutBoxAt } from "./calloutBox";
import type { PathPoint } from "./pathPoint";
import { PathTool } from "./pathTool";

export interface CalloutToolOptions extends DrawingToolOptions {
  /** Of the text box, in screen pixels. */
  readonly boxSize?: Size;
  readonly leaderSegments?: number;
  readonly initialText?: string;
  readonly align?: TextAlign;
  readonly verticalAlign?: VerticalAlign;
}

/** Screen pixels from which a drag draws a leader of one segment at once. */
const LEADER_DRAG_DISTANCE = 8;

/** Draws a leader from its arrow tip to a text box. */
export class CalloutTool extends PathTool {
  readonly #text: Required<Omit<CalloutToolOptions, keyof DrawingToolOptions | "leaderSegments">>;

  constructor({
    boxSize = { width: 150, height: 30 },
    leaderSegments = 2,
    initialText = "",
    align = "left",
    verticalAlign = "top",
    ...options
  }: CalloutToolOptions = {}) {
    const points = leaderSegments + 1;
    super({ name: "callout", snap: false, minPoints: points, maxPoints: points }, options);
    this.#text = { boxSize, initialText, align, verticalAlign };
  }

  override pointerDown(pointer: ViewerPointer): void {
    super.pointerDown(this.#onOwnPage(pointer));
  }

  override pointerMove(pointer: ViewerPointer): void {
    super.pointerMove(this.#onOwnPage(pointer));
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
    const { boxSize, initialText, align, verticalAlign } = this.#text;
    const shown = calloutBoxAt(points, boxSize, view, geometry);
    return this.upsert("freetext", {
      ...this.styleFields(),
      page,
      box: turnedBox(shown, view.rotation),
      rotation: view.rotation,
      kind: "callout",
      callout: { points, ending: this.style.endEnding },
      font: this.style.font,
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
