import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { takeoffSettingsOf } from "@quorvel/annotations/model/operations/takeoff";
import type { Point } from "@quorvel/core/geometry/geometry";
import { isValidScale, type MeasureSettings, withUserUnit, worldPerPoint } from "@quorvel/measure/scales/scale";
import { convertLength, isLengthUnit } from "@quorvel/measure/units/units";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { markupsInArea } from "../../selection/markupHitTest";
import { replaceMarkups } from "../../selection/markupSelection";
import { withOwnStyle } from "../ownStyle";
import { fixedTakeoffOn, takeoffMarkupsOn, withTakeoffData } from "../point-by-point/takeoffData";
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
  | { readonly ok: false; readonly targetId: string | null; readonly problem: "no-wall" | "fixed" | "bad-size" };

export interface WallOpeningToolOptions extends TwoPointToolOptions {
  readonly targetId?: string | null;
  /** The settings that hold where the opening is drawn: elevations have other scales than plans. */
  readonly settingsAt?: (opening: Annotation) => MeasureSettings | null;
  readonly onResult?: (result: WallOpeningResult) => void;
}

/** Takes the area of a drawn door or window off a measured wall. The rectangle itself isn't kept. */
export class WallOpeningTool extends RectangleAreaTool {
  /** The corners of an opening are often those of the wall that it is for. */
  override editingEnabled = false;
  #targetId: string | null;
  readonly #settingsAt: WallOpeningToolOptions["settingsAt"];
  readonly #onResult: WallOpeningToolOptions["onResult"];

  constructor({ targetId = null, settingsAt, onResult, ...options }: WallOpeningToolOptions = {}) {
    const style = withOwnStyle({ border: { style: "dashed", dashes: [4] } }, options.style);
    super({ name: "wallOpening", ...options, style, createOverAnnotations: true }); // it lies on its wall
    this.#targetId = targetId;
    this.#settingsAt = settingsAt;
    this.#onResult = onResult;
  }

  /** Null takes the selected wall, else the one that the opening lies on, else the topmost of the page. */
  setTarget(id: string | null): void {
    this.#targetId = id;
  }

  /** The selected wall stays so: several openings may be for it. */
  protected override beginDrawing(pointer: ViewerPointer): void {
    const { selection } = this.requireContext();
    const { ids } = selection;
    super.beginDrawing(pointer);
    selection.set(ids);
  }

  protected override complete(opening: Annotation, start: Point, end: Point): void {
    this.setDraft(null);
    this.consumeTap();
    const result = this.#open(opening, start, end);
    this.#onResult?.(result);
  }

  #open(opening: Annotation, start: Point, end: Point): WallOpeningResult {
    const context = this.requireContext();
    const { store, history } = context;
    const wall = this.#wallOf(opening);
    if (wall === "fixed" || !wall) return { ok: false, targetId: null, problem: wall ?? "no-wall" };
    const targetId = wall.id;
    const here = this.#settingsAt?.(opening);
    const settings = here ? withUserUnit(here, context.page(opening.page)?.userUnit) : wall.measure?.settings;
    const unit = wallUnitsPerPoint(wall, settings);
    const width = Math.abs(end.x - start.x) * unit;
    const height = Math.abs(end.y - start.y) * unit;
    const area = width * height;
    if (!(area > 0 && Number.isFinite(area))) return { ok: false, targetId, problem: "bad-size" };

    const openings = (takeoffSettingsOf(wall).openings ?? 0) + area;
    replaceMarkups(store, { source: "opening" }, [withTakeoffData(wall, { [TAKEOFF_KEYS.openings]: openings })]);
    history?.flush();
    return { ok: true, targetId, problem: null, width, height };
  }

  /** An opening in a wall that the user may not change isn't taken off another one. */
  #wallOf({ page, rect }: Annotation): Annotation | "fixed" | undefined {
    const { store, selection } = this.requireContext();
    const walls = takeoffMarkupsOn(store, page, "wall");
    const selected = walls.filter(({ id }) => selection.has(id));
    return (
      walls.find(({ id }) => id === this.#targetId) ??
      (selected.length === 1 ? selected[0] : undefined) ??
      markupsInArea(walls, page, rect, "crossing").at(-1) ??
      (markupsInArea(fixedTakeoffOn(store, page, "wall"), page, rect, "crossing").length > 0 ? "fixed" : walls.at(-1))
    );
  }
}

/** Openings are kept in the unit of the wall's height; 0 for a wall that has no scale. */
function wallUnitsPerPoint(wall: Annotation, settings: MeasureSettings | undefined): number {
  if (!settings || !isValidScale(settings.scale) || !wall.measure) return 0;
  const worldUnit = settings.scale.world.unit;
  const { heightUnit } = takeoffSettingsOf(wall);
  const perPoint = worldPerPoint(settings.scale, settings.userUnit);
  return convertLength(perPoint, worldUnit, isLengthUnit(heightUnit) ? heightUnit : worldUnit);
}
