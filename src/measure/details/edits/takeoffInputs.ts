import { MAX_THICKNESS } from "@app/model/measuring/quantity-units/volumes";
import { storeInFront } from "@app/state/engine-access/adapterAccess";
import { MEASURING_KEYS, RISE_KEY, TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, PlainValue } from "@quorvel/annotations/model/markupRecord";
import { takeoffKindOf, takeoffSettingsOf } from "@quorvel/annotations/model/operations/takeoff";
import { isImperialUnit, metresPerUnit } from "@quorvel/measure/units/units";
import { dataChange, editMeasurement } from "./editMeasurement";

/**
 * What people type for drawn measurements: the width and depth of a length, the height and openings of a wall, the depth
 * of a volume, the rise of a slope. Each edit tells whether it was taken; a refused one changes nothing. Labels follow by
 * themselves.
 */

export interface TakeoffDetails {
  readonly kind: "wall" | "slope" | "volume" | null;
  /** The height of a wall or the depth of a volume, in `unit`. */
  readonly size: number | null;
  /** In the square of the wall's own unit. */
  readonly openings: number | null;
  /** In the slope's own unit; negative for a fall. */
  readonly rise: number | null;
  readonly unit: "ft" | "m";
  readonly labelVolume: boolean;
}

/** Null for a markup that isn't there. */
export function takeoffDetails(id: string): TakeoffDetails | null {
  const markup = storeInFront()?.get(id);
  if (!markup) return null;
  const { openings, rise, height, depth, heightUnit, riseUnit, depthUnit } = takeoffSettingsOf(markup);
  const kind = takeoffKindOf(markup);
  const units = { wall: heightUnit, slope: riseUnit, volume: depthUnit };
  const isKnown = kind === "wall" || kind === "slope" || kind === "volume";
  const ownUnit = isKnown ? units[kind] : null;
  const hasOwnUnit = ownUnit === "m" || ownUnit === "ft";
  return {
    kind: isKnown ? kind : null,
    size: !hasOwnUnit ? null : kind === "wall" ? height : kind === "volume" ? depth : null,
    openings,
    rise,
    unit: isImperialUnit(ownUnit ?? markup.measure?.settings.scale.world.unit) ? "ft" : "m",
    labelVolume: markup.data[MEASURING_KEYS.labelVolume] === true,
  };
}

/** Whether the markup is a length that a width and a depth make a volume of. */
export function canCarryThickness(id: string): boolean {
  const markup = storeInFront()?.get(id);
  return !!markup && isThickenable(markup);
}

function isThickenable(markup: Annotation): boolean {
  const { measure, type } = markup;
  if (!measure) return false;
  if (type === "line") return true;
  const kind = takeoffKindOf(markup);
  if (kind === "wall" || kind === "slope") return false;
  if (type === "polyline") return measure.kind === "perimeter";
  if (kind === "closed-perimeter") return type === "polygon" || type === "circle";
  return measure.kind === "arc";
}

/** In metres. What isn't given stays, and null takes it away. */
export interface ThicknessEdit {
  readonly width?: number | null;
  readonly depth?: number | null;
}

export function setThickness(id: string, { width, depth }: ThicknessEdit): boolean {
  const isSound = [width, depth].every((value) => value == null || (value > 0 && value <= MAX_THICKNESS));
  const change = {
    ...(width !== undefined && { [MEASURING_KEYS.width]: width }),
    ...(depth !== undefined && { [MEASURING_KEYS.depth]: depth }),
  };
  return isSound && editData(id, isThickenable, change);
}

export function setLabelVolume(id: string, isOn: boolean): boolean {
  return editData(id, isThickenable, { [MEASURING_KEYS.labelVolume]: isOn || null });
}

/** Null or 0 for none. */
export function setWallOpenings(id: string, area: number | null): boolean {
  const isSound = area === null || (area >= 0 && Number.isFinite(area));
  return (
    isSound && editData(id, (markup) => takeoffKindOf(markup) === "wall", { [TAKEOFF_KEYS.openings]: area || null })
  );
}

/** Gives each of these walls the same openings, as one step. */
export function setOpeningsOfWalls(ids: readonly string[], area: number | null): boolean {
  const setAll = () => ids.map((id) => setWallOpenings(id, area)).every(Boolean);
  return storeInFront()?.transaction(setAll, { source: "measure-detail" }) ?? false;
}

/** Those of these walls, in the unit that they share; null for any others. */
export function sharedOpeningsOf(ids: readonly string[]): Omit<SharedSize, "kind"> | null {
  let shared: Omit<SharedSize, "kind"> | null = null;
  for (const id of ids) {
    const { kind, openings, unit } = takeoffDetails(id) ?? {};
    if (kind !== "wall" || !unit || (shared && shared.unit !== unit)) return null;
    const size = openings ?? 0;
    shared = { unit, size: shared && shared.size !== size ? null : size };
  }
  return shared;
}

interface SharedSize {
  readonly kind: "wall" | "volume";
  /** Null where they differ. */
  readonly size: number | null;
  readonly unit: "m" | "ft";
}

/** The height of these walls or the depth of these volumes; null for any others. */
export function sharedSizeOf(ids: readonly string[]): SharedSize | null {
  let shared: SharedSize | null = null;
  for (const id of ids) {
    const { kind, size, unit } = takeoffDetails(id) ?? {};
    if ((kind !== "wall" && kind !== "volume") || size == null || !unit) return null;
    if (shared && (shared.kind !== kind || shared.unit !== unit)) return null;
    shared = { kind, unit, size: shared && shared.size !== size ? null : size };
  }
  return shared;
}

/** The height of walls or the depth of volumes, in their own unit, as one step. */
export function setWallOrVolumeSize(ids: readonly string[], size: number): boolean {
  const store = storeInFront();
  if (!store || !(size > 0 && Number.isFinite(size))) return false;
  const setOne = (id: string) =>
    editMeasurement(id, (markup) => {
      const kind = takeoffKindOf(markup);
      if (kind !== "wall" && kind !== "volume") return null;
      return dataChange(markup, { [kind === "wall" ? TAKEOFF_KEYS.height : TAKEOFF_KEYS.depth]: size });
    });
  return store.transaction(() => ids.map(setOne).every(Boolean), { source: "measure-detail" });
}

export function setSlopeRise(id: string, rise: number): boolean {
  const isSlope = (markup: Annotation) => takeoffKindOf(markup) === "slope";
  return Number.isFinite(rise) && editData(id, isSlope, { [TAKEOFF_KEYS.rise]: rise });
}

/** More segments than these are neither shown nor changed. */
const MAX_SEGMENT_RISES = 500;

export interface SegmentRises {
  /** Of the first segments, in `unit`. */
  readonly rises: readonly number[];
  readonly unit: "ft" | "m";
  /** How many the run has. */
  readonly segments: number;
}

/** Null for a markup that isn't a measured run. */
export function segmentRisesOf(id: string): SegmentRises | null {
  const markup = storeInFront()?.get(id);
  if (!markup || !isRun(markup)) return null;
  const unit = worldUnitOf(markup);
  const rises = storedRises(markup).map((metres) => metres / metresPerUnit[unit]);
  return { rises: rises.slice(0, MAX_SEGMENT_RISES), unit, segments: rises.length };
}

/** Takes the rises of the first segments, in the unit of `segmentRisesOf`. The others keep theirs. */
export function setSegmentRises(id: string, rises: readonly number[]): boolean {
  const markup = storeInFront()?.get(id);
  if (!markup || rises.length > MAX_SEGMENT_RISES || !rises.every(Number.isFinite)) return false;
  const unit = worldUnitOf(markup);
  const metres = [...rises.map((rise) => rise * metresPerUnit[unit]), ...storedRises(markup).slice(rises.length)];
  return editData(id, isRun, { [RISE_KEY]: metres.some((rise) => rise !== 0) ? metres : null });
}

function isRun(markup: Annotation): boolean {
  return markup.type === "polyline" && markup.points.length > 1 && isThickenable(markup);
}

function worldUnitOf({ measure }: Annotation): "ft" | "m" {
  return isImperialUnit(measure?.settings.scale.world.unit) ? "ft" : "m";
}

/** In metres, one for each segment. A single stored one holds for all of them. */
function storedRises(markup: Annotation): number[] {
  const stored = markup.data[RISE_KEY];
  const rises: readonly unknown[] = Array.isArray(stored) ? stored : [];
  const segments = markup.type === "polyline" ? markup.points.length - 1 : 0;
  return Array.from({ length: segments }, (_, place) => {
    const rise = rises.length === 1 ? rises[0] : rises[place];
    return typeof rise === "number" && Number.isFinite(rise) ? rise : 0;
  });
}

function editData(
  id: string,
  isRightKind: (markup: Annotation) => boolean,
  change: { readonly [key: string]: PlainValue },
): boolean {
  return editMeasurement(id, (markup) => (isRightKind(markup) ? dataChange(markup, change) : null));
}
