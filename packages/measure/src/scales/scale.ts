import type { NumberStyle, Precision } from "../units/precision";
import { significantText } from "../units/significant";
import { convertLength, isLengthUnit, type LengthUnit } from "../units/units";

export interface ScaleSide {
  readonly value: number;
  readonly unit: LengthUnit;
}

/** A length on the page and the length in the world that it stands for. */
export interface Scale {
  readonly page: ScaleSide;
  /** "ft-in" counts in feet and shows as feet and inches. */
  readonly world: ScaleSide;
}

/** The words in the three-line label of a measured arc. */
export interface ArcLabels {
  readonly length: string;
  readonly radius: string;
  readonly angle: string;
}

/** How a markup measures: its scale, and how the result is written. */
export interface MeasureSettings {
  readonly scale: Scale;
  readonly precision: Precision;
  readonly style?: NumberStyle;
  /** The page's PDF user unit; present only when it isn't 1. */
  readonly userUnit?: number;
  readonly arcLabels?: ArcLabels;
}

export function makeScale(pageValue: number, pageUnit: LengthUnit, worldValue: number, worldUnit: LengthUnit): Scale {
  return { page: { value: pageValue, unit: pageUnit }, world: { value: worldValue, unit: worldUnit } };
}

export function isValidScale(value: unknown): value is Scale {
  const { page, world } = (value ?? {}) as Partial<Scale>;
  // Sides from a file can be so far apart that no ratio is left to measure with.
  return isValidSide(page) && isValidSide(world) && isPositive(world.value / page.value);
}

function isValidSide(side: unknown): side is ScaleSide {
  const { value, unit } = (side ?? {}) as Partial<ScaleSide>;
  return isPositive(value) && isLengthUnit(unit);
}

export function isPositive(value: unknown): value is number {
  return typeof value === "number" && value > 0 && value < Number.POSITIVE_INFINITY;
}

export function checkScale(scale: Scale): void {
  if (!isValidScale(scale)) {
    throw new RangeError("invalid scale: both sides need a positive finite value and a known unit");
  }
}

/** World units per unit of the page's user space, which is a PDF point times the page's user unit. */
export function worldPerPoint(scale: Scale, userUnit = 1): number {
  checkScale(scale);
  if (!isPositive(userUnit)) throw new RangeError(`invalid /UserUnit: ${userUnit}`);
  return (scale.world.value / convertLength(scale.page.value, scale.page.unit, "pt")) * userUnit;
}

/** `worldPerPoint` in metres, by which scales of different units compare. */
export function worldMetresPerPoint(scale: Scale): number {
  return convertLength(worldPerPoint(scale), scale.world.unit, "m");
}

/** Scales of equal ratio and units have equal keys: 2 mm = 200 mm gives "mm=mm:100" too. */
export function scaleKey(scale: Scale): string {
  checkScale(scale);
  const { page, world } = scale;
  return `${page.unit}=${world.unit}:${significantText(world.value / page.value)}`;
}

/** The scale of a sheet that is printed so many times as large. */
export function printedScale(scale: Scale, factor: number): Scale {
  return factor === 1 ? scale : { ...scale, world: { ...scale.world, value: scale.world.value / factor } };
}

/** The settings for a page with this user unit; anything but a positive number other than 1 leaves none. */
export function withUserUnit(settings: MeasureSettings, userUnit: unknown): MeasureSettings {
  const wanted = isPositive(userUnit) && userUnit !== 1 ? userUnit : undefined;
  if (settings.userUnit === wanted) return settings;
  const { userUnit: _former, ...rest } = settings;
  return wanted === undefined ? rest : { ...rest, userUnit: wanted };
}
