/*
 * Turns a drag between two corners into a rectangle, an ellipse or the box of a viewport. BoxTool
 * sets the rules that all of them share, and each drawing tool supplies a buildShape that makes
 * the markup from the two points. ViewportTool reuses the rectangle's shape while drawing but
 * hands the finished box to a callback.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { DrawStylePatch } from "../defaults/drawStyle";
import { type CloudOption, withCloudyBorder, withOwnStyle } from "../ownStyle";
import { shorterSide } from "../pointerDrag";
import { type ShiftConstraint, TwoPointTool, type TwoPointToolOptions } from "./twoPointTool";

/** Points of paper. */
const MIN_SIDE = 0.5;

/** The base of the tools that draw into a box from corner to corner. */
export abstract class BoxTool extends TwoPointTool {
  /**
   * Subclasses inherit this. As a field it is set after the base constructor has run, so that
   * constructor can't see the value.
   */
  override shiftConstraint: ShiftConstraint = "square";

  /**
   * Adds a limit on the shorter side to the inherited check. Where a page unit equals a point, a
   * drag 100 wide and 0.2 high is too small, because 0.2 is below 0.5. A pointer beside the pages
   * has no page and is measured with the units of page 0.
   */
  protected override isTooSmall(start: Point, end: Point, pointer: ViewerPointer): boolean {
    const least = this.unitsOn(pointer.page ?? 0, MIN_SIDE);
    return super.isTooSmall(start, end, pointer) || shorterSide(start, end) < least;
  }
}

export interface RectangleToolOptions extends TwoPointToolOptions {
  readonly cloudy?: CloudOption;
}

export class RectangleTool extends BoxTool {
  /**
   * The style is put in last, so the one with the cloudy border replaces the style in the options.
   */
  constructor({ cloudy, ...options }: RectangleToolOptions = {}) {
    const style = cloudy ? withCloudyBorder(cloudy, options.style) : options.style;
    super({ name: cloudy ? "cloudy-rectangle" : "rectangle" }, { ...options, style });
  }

  protected override buildShape(page: number, start: Point, end: Point): Annotation | null {
    return this.upsert("square", {
      ...this.styleFields(page),
      page,
      box: rectFromTwoPoints(start, end),
      rotation: 0,
    });
  }
}

export class EllipseTool extends BoxTool {
  constructor(options: TwoPointToolOptions = {}) {
    super({ name: "ellipse" }, options);
  }

  protected override buildShape(page: number, start: Point, end: Point): Annotation | null {
    return this.upsert("circle", {
      ...this.styleFields(page),
      page,
      box: rectFromTwoPoints(start, end),
      rotation: 0,
    });
  }
}

const VIEWPORT_STYLE: DrawStylePatch = {
  colour: { r: 15, g: 103, b: 224, a: 1 },
  fillColour: { r: 15, g: 103, b: 224, a: 0.06 },
  strokeWidth: 1,
  border: { style: "dashed", dashes: [6, 4] },
};

export interface ViewportToolOptions extends TwoPointToolOptions {
  readonly onDrawn: (page: number, box: Rect) => void;
}

/** Draws the box of a new viewport. The box itself isn't kept. */
export class ViewportTool extends RectangleTool {
  readonly #onDrawn: ViewportToolOptions["onDrawn"];

  constructor({ onDrawn, ...options }: ViewportToolOptions) {
    // The name stands before the options, so a caller can give another one and register several
    // such tools.
    super({ name: "viewport", ...options, style: withOwnStyle(VIEWPORT_STYLE, options.style) });
    this.#onDrawn = onDrawn;
  }

  /**
   * Replaces the inherited completion without calling it, and takes just the page from the markup.
   * The draft is cleared before the callback runs, so the callback finds the tool without a
   * drawing.
   */
  protected override complete(markup: Annotation, start: Point, end: Point): void {
    this.setDraft(null);
    this.consumeTap();
    this.#onDrawn(markup.page, rectFromTwoPoints(start, end));
  }
}
