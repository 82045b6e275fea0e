/*
 * Turns a geometry in page units into a quantity with a raw figure, a world value and a label. One
 * factor, world units per page unit, is worked out first and handed to the branch for the
 * geometry's kind. Lengths take it once and areas squared, and two shared builders write unit and
 * label. Climbing runs and arcs start from the plain length and then add their own record.
 */
import { clamp, radToDeg } from "@quorvel/core/geometry/numbers";
import { pointDistance } from "@quorvel/core/geometry/point";
import { type MeasureSettings, worldPerPoint } from "../scales/scale";
import { formatArea, formatLength } from "../units/format";
import { arcThroughPoints, bulgedPolygonArea, bulgedRunLength, segmentLengths } from "./arcs";
import { arcLabel } from "./labels";
import { type MeasureGeometry, type Quantity, quantityOfKind, type RiseRecord } from "./quantity";

/**
 * In world units, either way; it keeps one absurd rise from swelling the sums without limit.
 */
const MAX_RISE = 1e9;

type Perimeter = Extract<MeasureGeometry, { kind: "perimeter" }>;
type ThreePointArc = Extract<MeasureGeometry, { kind: "arc" }>;

/** Measures a geometry under a scale; raises a range error for a bad scale and for what cannot be measured. */
export function measureGeometry(
  geometry: MeasureGeometry,
  settings: MeasureSettings,
  userUnit = settings.userUnit ?? 1,
): Quantity {
  // Comes before the switch, so a bad scale or user unit throws whatever the kind is.
  const factor = worldPerPoint(settings.scale, userUnit);
  switch (geometry.kind) {
    case "distance":
      return lengthQuantity(geometry.kind, pointDistance(geometry.start, geometry.end), factor, settings);
    case "perimeter":
      return measurePerimeter(geometry, factor, settings);
    case "area":
      return areaQuantity(geometry.kind, bulgedPolygonArea(geometry.points, geometry.bulges), factor, settings);
    case "ellipse":
      // Width and height are full axes, hence the quarter: 4 by 2 gives 2π. Their signs are
      // dropped, as a box may be drawn backwards.
      return areaQuantity(
        geometry.kind,
        (Math.PI * Math.abs(geometry.width) * Math.abs(geometry.height)) / 4,
        factor,
        settings,
      );
    case "arc":
      return measureArc(geometry, factor, settings);
    default:
      throw new RangeError(`unknown measurement kind: ${(geometry as { kind: unknown }).kind}`);
  }
}

/**
 * `value` can be given separately because a sloping run is longer than its plan length times the
 * factor; the label follows `value`, not `raw`.
 */
function lengthQuantity(
  kind: Quantity["kind"],
  raw: number,
  factor: number,
  settings: MeasureSettings,
  value = raw * factor,
): Quantity {
  const unit = settings.scale.world.unit;
  const label = formatLength(value, unit, settings.precision, settings.style);
  return { kind, quantity: quantityOfKind(kind), raw, value, unit, label };
}

function areaQuantity(kind: Quantity["kind"], raw: number, factor: number, settings: MeasureSettings): Quantity {
  const unit = settings.scale.world.unit;
  // Squared because the factor is per length: at 2 m to the point, 25 square points are 100 sq m.
  const value = raw * factor ** 2;
  const label = formatArea(value, unit, settings.precision, settings.style);
  return { kind, quantity: quantityOfKind(kind), raw, value, unit, label };
}

function measurePerimeter(
  { kind, points, bulges, rises = [] }: Perimeter,
  factor: number,
  settings: MeasureSettings,
): Quantity {
  const raw = bulgedRunLength(points, bulges);
  // Rises that are zero or unusable count as level, and the result then carries no `rise`.
  if (!rises.some((rise) => riseOf(rise) !== 0)) return lengthQuantity(kind, raw, factor, settings);
  // Rises are in world units already, so the runs must be scaled before the two are combined.
  const runs = segmentLengths(points, bulges).map((length) => length * factor);
  const rise = climb(runs, rises);
  const value = sum(rise.segments.map((segment) => segment.length));
  return { ...lengthQuantity(kind, raw, factor, settings, value), rise };
}

function climb(runs: readonly number[], rises: readonly number[]): RiseRecord {
  const segments = runs.map((run, i) => {
    // A list of one serves every segment; in a longer list a missing entry counts as 0. To lift
    // only the first of two segments, pass [3, 0].
    const rise = riseOf(rises.length === 1 ? rises[0] : rises[i]);
    return { run, rise, length: Math.hypot(run, rise) };
  });
  return { run: sum(runs), total: sum(segments.map((segment) => segment.rise)), segments };
}

function riseOf(rise: unknown): number {
  return typeof rise === "number" && Number.isFinite(rise) ? clamp(rise, -MAX_RISE, MAX_RISE) : 0;
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

function measureArc({ kind, start, through, end }: ThreePointArc, factor: number, settings: MeasureSettings): Quantity {
  const arc = arcThroughPoints(start, through, end);
  if (!arc) throw new RangeError("cannot measure an arc through collinear or coincident points");
  const length = lengthQuantity(kind, arc.length, factor, settings);
  const radius = arc.radius * factor;
  // A clockwise arc has a negative sweep, but its angle is told without a sign.
  const sweepDegrees = radToDeg(Math.abs(arc.sweep));
  const radiusText = formatLength(radius, length.unit, settings.precision, settings.style);
  // The new label must follow the spread, or the bare length label would win.
  return {
    ...length,
    label: arcLabel(length.label, radiusText, sweepDegrees, settings),
    arc: { radius, sweepDegrees },
  };
}
