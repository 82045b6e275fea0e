/*
 * Draws the lines that run between a start point and an end point: plain lines, arrows, dimension
 * lines, and a calibration line that is reported instead of stored. The base makes a line draft of
 * each pair of points and notes whether it had to swap them; that note then places the endings,
 * both in the new draft and when a draft is restyled. Subclasses add their own fields to the line
 * or, for calibration, replace the step that would store it.
 */
import type { Annotation, LineMarkup } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { Point } from "@quorvel/core/geometry/geometry";
import { ORIGIN, pointDistance } from "@quorvel/core/geometry/point";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { applyStyle, defaultDrawStyle } from "../defaults/drawStyle";
import { pageToScreen, pageViewFor } from "../defaults/pagePoints";
import { withOwnStyle } from "../ownStyle";
import { type ShiftConstraint, TwoPointTool, type TwoPointToolOptions } from "./twoPointTool";

/** Points of paper. */
const LEADER_LENGTH = 10;

type LineFields = Partial<Pick<LineMarkup, "leader" | "caption" | "measure" | "intent">>;

/** Lines are stored so that they run from left to right on screen; each ending stays where it was drawn. */
export abstract class LineToolBase extends TwoPointTool {
  override shiftConstraint: ShiftConstraint = "angle";
  /**
   * Set anew by each buildShape, so it describes the latest draft and outlasts the drawing.
   */
  #isReversed = false;

  /** The last line was drawn from its end to its start. */
  get isReversed(): boolean {
    return this.#isReversed;
  }

  /** What the tool's lines have beside their points and endings. */
  protected lineFields(_page: number): LineFields {
    return {};
  }

  protected override buildShape(page: number, start: Point, end: Point, pointer: ViewerPointer): Annotation | null {
    const view = pageViewFor(this.requireContext(), page, pointer);
    // Compared on screen, since a turned view can run page x another way. Only a smaller x swaps
    // the points, so a vertical line keeps the order in which it was drawn.
    this.#isReversed = pageToScreen(view, end).x < pageToScreen(view, start).x;
    // The order of the spreads counts: the placed endings go over those of the style, and
    // lineFields comes last so that a subclass can replace the empty leader and caption.
    return this.upsert("line", {
      ...this.styleFields(page),
      page,
      start: this.#isReversed ? end : start,
      end: this.#isReversed ? start : end,
      ...this.#endings(),
      leader: null,
      caption: null,
      ...this.lineFields(page),
    });
  }

  /**
   * The style names its endings in the order of drawing, but a reversed draft holds them the other
   * way round, so they are placed again once the base class has applied the style.
   */
  protected override restyledDraft(draft: Annotation): Annotation {
    const restyled = super.restyledDraft(draft);
    return restyled.type === "line" ? updateAnnotation(restyled, this.#endings()) : restyled;
  }

  #endings(): Pick<LineMarkup, "startEnding" | "endEnding"> {
    const { startEnding, endEnding } = this.style;
    return this.#isReversed ? { startEnding: endEnding, endEnding: startEnding } : { startEnding, endEnding };
  }
}

export interface LineToolOptions extends TwoPointToolOptions {
  readonly arrow?: boolean;
}

export class LineTool extends LineToolBase {
  readonly #isArrow: boolean;

  constructor({ arrow = false, ...options }: LineToolOptions = {}) {
    const style = arrow ? withOwnStyle({ endEnding: "OpenArrow" }, options.style) : options.style;
    super({ name: arrow ? "arrow" : "line" }, { ...options, style });
    this.#isArrow = arrow;
  }

  protected override lineFields(): LineFields {
    return { intent: this.#isArrow ? "LineArrow" : null };
  }
}

export class DistanceTool extends LineToolBase {
  constructor(options: TwoPointToolOptions = {}) {
    super({ name: "distance", measures: true }, options);
  }

  protected override lineFields(page: number): LineFields {
    return {
      intent: "LineDimension",
      leader: { length: this.unitsOn(page, LEADER_LENGTH), extension: 0, offset: 0 },
      caption: { show: true, position: "top", offset: ORIGIN },
      measure: this.newMeasure("distance"),
    };
  }
}

/** Measures a line of known length for a new scale. The line itself isn't kept. */
export class CalibrationTool extends LineToolBase {
  protected override readonly startsAtSnaps = true;

  constructor({ name, style }: Pick<TwoPointToolOptions, "name" | "style"> = {}) {
    // The tool keeps its look under another name.
    const ownStyle = applyStyle(defaultDrawStyle("calibration"), style);
    super({ name: "calibration", drawMode: "two-clicks" }, { name, style: ownStyle });
  }

  /**
   * Stands in for the step that commits, so nothing reaches the store. The finished line has just
   * been set as the draft and has to be taken away here. Start and end are still in the order of
   * drawing, not in that of the line markup.
   */
  protected override complete({ page }: Annotation, start: Point, end: Point): void {
    this.setDraft(null);
    this.consumeTap();
    const lengthPoints = pointDistance(start, end);
    this.events?.emit("calibration-measured", { tool: this, page, start, end, lengthPoints });
  }
}
