import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { takeoffSettingsOf } from "@quorvel/annotations/model/operations/takeoff";
import type { Point } from "@quorvel/core/geometry/geometry";
import { isValidScale, worldPerPoint } from "@quorvel/measure/scales/scale";
import { convertLength, isLengthUnit } from "@quorvel/measure/units/units";
import { replaceMarkups } from "../../selection/markupSelection";
import { withOwnStyle } from "../ownStyle";
import { takeoffMarkupsOn, withTakeoffData } from "../point-by-point/takeoffData";
import { RectangleAreaTool } from "./boxAreaTools";
import type { TwoPointToolOptions } from "./twoPointTool";

export type WallOpeningResult =
  | {
      readonly ok: true;
      readonly targetId: string;
      readonly problem: null;
      /** In the unit of the wall's height, as is the height. */
      readonly width: number;
      readonly height: number;
    }
  | { readonly ok: false; readonly targetId: string | null; readonly problem: "no-wall" | "bad-size" };

export interface WallOpeningToolOptions extends TwoPointToolOptions {
  readonly targetId?: string | null;
  readonly onResult?: (result: WallOpeningResult) => void;
}

/** Takes the area of a drawn door or window off a measured wall. The rectangle itself isn't kept. */
export class WallOpeningTool extends RectangleAreaTool {
  #targetId: string | null;
  readonly #onResult: WallOpeningToolOptions["onResult"];

  constructor({ targetId = null, onResult, ...options }: WallOpeningToolOptions = {}) {
    const style = withOwnStyle({ border: { style: "dashed", dashes: [4] } }, options.style);
    super({ name: "wallOpening", ...options, style });
    this.#targetId = targetId;
    this.#onResult = onResult;
  }

  /** Null takes the topmost wall of the page. */
  setTarget(id: string | null): void {
    this.#targetId = id;
  }

  protected override complete({ page }: Annotation, start: Point, end: Point): void {
    this.setDraft(null);
    this.consumeTap();
    const result = this.#open(page, start, end);
    this.#onResult?.(result);
  }

  #open(page: number, start: Point, end: Point): WallOpeningResult {
    const { store, history } = this.requireContext();
    const wall = this.#wallOn(page);
    if (!wall) return { ok: false, targetId: null, problem: "no-wall" };
    const targetId = wall.id;
    const unit = wallUnitsPerPoint(wall);
    const width = Math.abs(end.x - start.x) * unit;
    const height = Math.abs(end.y - start.y) * unit;
    const area = width * height;
    if (!(area > 0 && Number.isFinite(area))) return { ok: false, targetId, problem: "bad-size" };

    const openings = (takeoffSettingsOf(wall).openings ?? 0) + area;
    replaceMarkups(store, { source: "opening" }, [withTakeoffData(wall, { [TAKEOFF_KEYS.openings]: openings })]);
    history?.flush();
    return { ok: true, targetId, problem: null, width, height };
  }

  #wallOn(page: number): Annotation | undefined {
    const walls = takeoffMarkupsOn(this.requireContext().store, page, "wall");
    return walls.find(({ id }) => id === this.#targetId) ?? walls.at(-1);
  }
}

/** Openings are kept in the unit of the wall's height; 0 for a wall that has no scale. */
function wallUnitsPerPoint(wall: Annotation): number {
  const settings = wall.measure?.settings;
  if (!settings || !isValidScale(settings.scale)) return 0;
  const worldUnit = settings.scale.world.unit;
  const { heightUnit } = takeoffSettingsOf(wall);
  const perPoint = worldPerPoint(settings.scale, settings.userUnit);
  return convertLength(perPoint, worldUnit, isLengthUnit(heightUnit) ? heightUnit : worldUnit);
}
