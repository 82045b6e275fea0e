/*
 * Reads take-off values out of a markup's loosely typed data and tells what kind of quantity the
 * markup measures. Stored values are checked on the way in, and what doesn't fit turns into null,
 * a default or a ring left out. The kind that is found leads on to a display name and to a
 * dimension. Cut-out rings and label offsets also have writers here, which give the flat lists of
 * numbers that their readers expect.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { type AreaUnit, isLandAreaUnit, isLengthUnit } from "@quorvel/measure/units/units";
import { TAKEOFF_KEYS } from "../dataKeys";
import type { Annotation, MarkupData, PlainValue } from "../markupRecord";

/** Those that the measure of a markup doesn't tell: its data does. */
const STORED_KINDS = ["closed-perimeter", "volume", "wall", "slope", "angle", "radius", "diameter"] as const;
export const SLOPE_FORMS = ["percent", "degrees", "ratio"] as const;
export type SlopeForm = (typeof SLOPE_FORMS)[number];

/**
 * Shared with checkCutout, which refuses a ring beyond this number because cutoutRings would not
 * read it back.
 */
export const MAX_CUTOUTS = 200;
/**
 * Counts single numbers, two to a corner: 10,000 corners at most.
 */
const MAX_RING_NUMBERS = 20_000;
const MAX_LABEL_OFFSET = 14_400;

/**
 * The keys make up TakeoffKind, so a kind without a name here is no kind at all. Names may repeat,
 * as for area and ellipse.
 */
export const MEASURE_KIND_NAMES = {
  distance: "Length",
  perimeter: "Polylength",
  "closed-perimeter": "Perimeter",
  area: "Area",
  ellipse: "Area",
  arc: "Arc",
  volume: "Volume",
  wall: "Wall area",
  slope: "Slope",
  angle: "Angle",
  radius: "Radius",
  diameter: "Diameter",
  count: "Count",
} as const;

/** What a markup measures, as take-offs tell it apart. */
export type TakeoffKind = keyof typeof MEASURE_KIND_NAMES;

/**
 * Null stands for a value that is missing or unusable. Only the form of a slope has a default,
 * percent.
 */
export interface TakeoffSettings {
  readonly depth: number | null;
  readonly depthUnit: AreaUnit | null;
  readonly height: number | null;
  readonly heightUnit: AreaUnit | null;
  readonly openings: number | null;
  /**
   * Unlike depth, height and openings, a rise may be 0 or negative: a slope can be flat or go
   * down.
   */
  readonly rise: number | null;
  readonly riseUnit: AreaUnit | null;
  readonly slopeAs: SlopeForm;
}

export function takeoffSettingsOf({ data }: Annotation): TakeoffSettings {
  return {
    depth: positive(data[TAKEOFF_KEYS.depth]),
    depthUnit: unitId(data[TAKEOFF_KEYS.depthUnit]),
    height: positive(data[TAKEOFF_KEYS.height]),
    heightUnit: unitId(data[TAKEOFF_KEYS.heightUnit]),
    openings: positive(data[TAKEOFF_KEYS.openings]),
    rise: finite(data[TAKEOFF_KEYS.rise]),
    riseUnit: unitId(data[TAKEOFF_KEYS.riseUnit]),
    slopeAs: SLOPE_FORMS.find((form) => form === data[TAKEOFF_KEYS.slopeAs]) ?? "percent",
  };
}

function finite(value: PlainValue | undefined): number | null {
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}

function positive(value: PlainValue | undefined): number | null {
  const number = finite(value);
  return number !== null && number > 0 ? number : null;
}

function unitId(value: PlainValue | undefined): AreaUnit | null {
  return isLengthUnit(value) || isLandAreaUnit(value) ? value : null;
}

/** Told apart more finely than by the measure itself; null for markups that measure nothing. */
export function takeoffKindOf(markup: Annotation): TakeoffKind | null {
  // Only the listed kinds count. Any other word in the data, even "area", is passed over, and the
  // markup itself decides.
  const stored = STORED_KINDS.find((kind) => kind === markup.data[TAKEOFF_KEYS.kind]);
  if (stored) return stored;
  if (markup.type === "text" && markup.count) return "count";
  // A perimeter measured on a polygon or square goes all the way round; on other types it stays an
  // open "perimeter".
  const closed = markup.type === "polygon" || markup.type === "square";
  return closed && markup.measure?.kind === "perimeter" ? "closed-perimeter" : (markup.measure?.kind ?? null);
}

export type TakeoffDimension = "length" | "area" | "volume" | "angle" | "count";

export function dimensionOfKind(kind: TakeoffKind | null): TakeoffDimension {
  switch (kind) {
    case "area":
    case "ellipse":
    case "wall":
      return "area";
    // These two kinds have the same name as their dimension, so the kind itself is the answer.
    case "volume":
    case "count":
      return kind;
    case "angle":
    case "slope":
      return "angle";
    // Null ends here as well, along with distances, perimeters, arcs, radii and diameters.
    default:
      return "length";
  }
}

/** The unit in which quantities of different units are summed up. */
export function unitSystemOf(unit: string): "m" | "mi" | "pt" | "ft-in" {
  if (["mm", "cm", "m", "km"].includes(unit)) return "m";
  // Whatever isn't named above is summed up in feet and inches, an unknown unit included.
  return unit === "mi" || unit === "pt" ? unit : "ft-in";
}

/** The rings cut out of a measured area. */
export function cutoutRings({ data }: { readonly data: MarkupData }): Point[][] {
  const stored = data[TAKEOFF_KEYS.cutouts];
  if (!Array.isArray(stored)) return [];
  // The list is cut before it is filtered, so entries that are no rings use up places too.
  return stored.slice(0, MAX_CUTOUTS).filter(isRingOfNumbers).map(toPoints);
}

/**
 * A ring is kept flat as x, y, x, y. Six numbers are the three corners of the smallest one, and an
 * odd count would leave an x without its y.
 */
function isRingOfNumbers(ring: unknown): ring is number[] {
  return (
    Array.isArray(ring) &&
    ring.length >= 6 &&
    ring.length <= MAX_RING_NUMBERS &&
    ring.length % 2 === 0 &&
    ring.every(Number.isFinite)
  );
}

function toPoints(numbers: readonly number[]): Point[] {
  return Array.from({ length: numbers.length / 2 }, (_, i) => ({ x: numbers[2 * i], y: numbers[2 * i + 1] }));
}

/** Cut-out rings as `data` keeps them. */
export function ringsToNumbers(rings: readonly (readonly Point[])[]): number[][] {
  return rings.map((ring) => ring.flatMap(({ x, y }) => [roundTo(x, 4), roundTo(y, 4)]));
}

/** How far a person moved the label from its place. */
export function labelOffsetOf({ data }: { readonly data: MarkupData }): Point | null {
  const stored = data[TAKEOFF_KEYS.labelOffset];
  if (!Array.isArray(stored) || stored.length !== 2) return null;
  const [x, y] = stored as readonly unknown[];
  // NaN fails the comparison and needs no check of its own. The limit itself is still allowed, in
  // either direction.
  const usable = (value: unknown): value is number => typeof value === "number" && Math.abs(value) <= MAX_LABEL_OFFSET;
  return usable(x) && usable(y) ? { x, y } : null;
}

export function labelOffsetNumbers(offset: Point | null): number[] | null {
  // An offset of 0, 0 is still an object and is written as two zeros; only null stays null.
  return offset && [roundTo(offset.x, 4), roundTo(offset.y, 4)];
}
