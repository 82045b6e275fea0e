import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import type { SlopeForm } from "@quorvel/annotations/model/operations/takeoff";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import { isPositive } from "@quorvel/measure/scales/scale";
import type { LengthUnit } from "@quorvel/measure/units/units";
import type { MeasuringToolOptions } from "../measuringTool";
import type { PathPoint } from "../point-by-point/pathPoint";
import { PathTool } from "../point-by-point/pathTool";
import { withTakeoffData } from "../point-by-point/takeoffData";
import { bulgeData, bulgedRun } from "./bulgedPath";

export interface MeasuredPathOptions extends MeasuringToolOptions {
  /** Asked at each point: true when the next segment is an arc. */
  readonly arcMode?: () => boolean;
}

/** Measures an open run: what people know as the polylength tool. */
export class PerimeterTool extends PathTool {
  constructor({ arcMode, ...options }: MeasuredPathOptions = {}) {
    super({ name: "perimeter", measures: true, arcMode }, options);
  }

  protected override buildPath(page: number, points: readonly PathPoint[]): Annotation | null {
    const measure = this.newMeasure("perimeter");
    if (!measure) return null;
    const { startEnding, endEnding } = this.style;
    const { vertices, bulges } = bulgedRun(points);
    return this.upsert("polyline", {
      ...this.styleFields(page),
      fillColour: TRANSPARENT,
      page,
      points: vertices,
      startEnding,
      endEnding,
      intent: "PolyLineDimension",
      measure,
      data: bulgeData(bulges),
    });
  }
}

/** The base of the tools whose quantity follows from the length of a run and a further value. */
abstract class TakeoffRunTool extends PerimeterTool {
  protected override readonly labelsDraft = true;

  protected abstract takeoffData(): MarkupData;

  protected override buildPath(page: number, points: readonly PathPoint[]): Annotation | null {
    const run = super.buildPath(page, points);
    return run && withTakeoffData(run, this.takeoffData());
  }

  /** The units of lengths say nothing about these quantities. */
  protected override displayLabel(): null {
    return null;
  }
}

export interface WallToolOptions extends MeasuredPathOptions {
  readonly height?: number;
  readonly heightUnit?: LengthUnit;
  /** The area of doors and windows, in the unit of the height. */
  readonly openings?: number;
}

/** Measures the area of a wall along a run. */
export class WallTool extends TakeoffRunTool {
  readonly #heightUnit: LengthUnit | undefined;
  readonly #openings: number;
  #height = 1;

  constructor({ height, heightUnit, openings, ...options }: WallToolOptions = {}) {
    super({ ...options, name: options.name ?? "wall" });
    this.#heightUnit = heightUnit;
    this.#openings = isPositive(openings) ? openings : 0;
    this.setHeight(height);
  }

  get height(): number {
    return this.#height;
  }

  /** Ignores what is no positive number. */
  setHeight(height: number | undefined): void {
    if (!isPositive(height)) return;
    this.#height = height;
    this.refreshPath();
  }

  protected override takeoffData(): MarkupData {
    return {
      [TAKEOFF_KEYS.kind]: "wall",
      [TAKEOFF_KEYS.height]: this.#height,
      ...(this.#heightUnit && { [TAKEOFF_KEYS.heightUnit]: this.#heightUnit }),
      ...(this.#openings > 0 && { [TAKEOFF_KEYS.openings]: this.#openings }),
    };
  }
}

export interface SlopeToolOptions extends MeasuredPathOptions {
  readonly rise?: number;
  readonly riseUnit?: LengthUnit;
  readonly slopeAs?: SlopeForm;
}

/** Measures the slope of a run that climbs by a given rise. */
export class SlopeTool extends TakeoffRunTool {
  readonly #rise: number;
  readonly #riseUnit: LengthUnit | undefined;
  readonly #slopeAs: SlopeForm;

  constructor({ rise = 1, riseUnit, slopeAs = "percent", ...options }: SlopeToolOptions = {}) {
    super({ ...options, name: options.name ?? "slope" });
    this.#rise = Number.isFinite(rise) ? rise : 1;
    this.#riseUnit = riseUnit;
    this.#slopeAs = slopeAs;
  }

  protected override takeoffData(): MarkupData {
    return {
      [TAKEOFF_KEYS.kind]: "slope",
      [TAKEOFF_KEYS.rise]: this.#rise,
      [TAKEOFF_KEYS.slopeAs]: this.#slopeAs,
      ...(this.#riseUnit && { [TAKEOFF_KEYS.riseUnit]: this.#riseUnit }),
    };
  }
}
