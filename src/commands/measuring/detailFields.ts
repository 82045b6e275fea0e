/*
 * Turns a measurement into the labelled rows of its details, and typed degrees back into a number.
 * `detailFieldsFor` first builds the rows that the shape can give, then keeps those listed for the
 * measurement's icon. A row that can be typed into carries `edit` and a `raw` number, from which
 * `detailFieldText` makes the text that typing starts with. No state is kept between calls.
 */
import type { DetailShape, MeasureDetails } from "@app/model/measuring/measureDetails";
import { decimalPlacesOf, isFractionPrecision } from "@app/model/measuring/rules/precisionChoices";
import type { Point } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees, radToDeg, roundTo } from "@quorvel/core/geometry/numbers";
import { dotProduct, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { convertLength, type LengthUnit } from "@quorvel/measure/units/units";
import { precisionLabel } from "./precisionOptions";

/** A row of a measurement's details. */
export interface DetailField {
  readonly key: "scale" | "precision" | "value" | "angle" | "x" | "y" | "radius" | "length" | "count";
  readonly label: string;
  readonly text: string;
  /** In metres, or degrees for an angle. */
  readonly raw?: number;
  /** What typing into the row changes. */
  readonly edit?: "length" | "angle" | "radius";
}

export type DetailInput = Pick<
  MeasureDetails,
  | "shape"
  | "scaleText"
  | "precision"
  | "metresPerPoint"
  | "formatLength"
  | "valueText"
  | "valueLabel"
  | "editable"
  | "drafting"
  | "icon"
>;

const NOTHING = "-";
const MAX_TYPED_PLACES = 4;

const kindLabels: { readonly [kind: string]: readonly [title: string, valueLabel: string] } = {
  length: ["Length", "Length"],
  polylength: ["Polylength", "Length"],
  perimeter: ["Perimeter", "Perimeter"],
  area: ["Area", "Area"],
  rectArea: ["Rectangle area", "Area"],
  ellipseArea: ["Ellipse area", "Area"],
  volume: ["Volume", "Volume"],
  wallArea: ["Wall area", "Wall area"],
  arcLength: ["Arc", "Length"],
  slope: ["Slope", "Slope"],
  dynamicFill: ["Area", "Area"],
  wallOpening: ["Opening", "Area"],
  cutout: ["Cut-out", "Area"],
  angle: ["Angle", "Angle"],
  radius: ["Radius", "Radius"],
  diameter: ["Diameter", "Diameter"],
  count: ["Count", "Count"],
};

/** The title of a measurement's details, and the label of its value. */
export function measureKindLabels(kind: string): { readonly title: string; readonly valueLabel: string } {
  // `Object.hasOwn` matters for a kind such as "constructor": a plain lookup would find the
  // inherited function, and taking it apart as a pair would throw.
  const [title, valueLabel] = Object.hasOwn(kindLabels, kind) ? kindLabels[kind] : ["Measurement", "Value"];
  return { title, valueLabel };
}

const VALUE_ROWS = ["scale", "precision", "value"] as const;
/**
 * An arc has "length" here instead of "value", because `shapeFields` gives an arc's value under
 * that key. With `VALUE_ROWS` its length would vanish.
 */
const ARC_ROWS = ["scale", "precision", "length", "radius", "angle"] as const;

/** The rows of each kind; others show all that there is. */
const rowsOfKind: ReadonlyMap<string, readonly DetailField["key"][]> = new Map<string, readonly DetailField["key"][]>([
  ["length", [...VALUE_ROWS, "angle", "x", "y"]],
  ["polylength", [...VALUE_ROWS, "angle"]],
  ...["perimeter", "area", "rectArea", "dynamicFill", "volume", "wallArea"].map((kind) => [kind, VALUE_ROWS] as const),
  ...["cutout", "wallOpening", "radius", "diameter"].map((kind) => [kind, VALUE_ROWS] as const),
  ["ellipseArea", [...VALUE_ROWS, "radius"]],
  ["arc", ARC_ROWS],
  ["arcLength", ARC_ROWS],
  ["slope", ["scale", "value"]],
  ["angle", ["value"]],
  ["count", ["count"]],
]);

export function detailFieldsFor(input: DetailInput): DetailField[] {
  // The icon picks the rows and the shape fills them, so a distance under the icon "area" shows
  // just scale, precision and value. The list acts as a filter: the order on screen is that in
  // which the fields were built.
  const rows = rowsOfKind.get(input.icon);
  const fields = measurementDetailFields(input);
  return rows ? fields.filter(({ key }) => rows.includes(key)) : fields;
}

/** Every row that the shape has. */
function measurementDetailFields(input: DetailInput): DetailField[] {
  const { shape, scaleText, precision, editable } = input;
  if (shape?.kind === "count") return [{ key: "count", label: "Count", text: String(shape.count) }];
  const fields: DetailField[] = [
    { key: "scale", label: "Scale", text: scaleText || "None" },
    { key: "precision", label: "Precision", text: precisionLabel(precision) },
    ...shapeFields(shape, input),
  ];
  // Without `edit` a row can't be typed into, but its `raw` number stays.
  return editable ? fields : fields.map(({ edit: _, ...field }) => field);
}

function shapeFields(shape: DetailShape | null, input: DetailInput): DetailField[] {
  const { valueLabel, valueText, metresPerPoint, formatLength, drafting } = input;
  const value: DetailField = { key: "value", label: valueLabel, text: valueText || NOTHING };
  // A scale of 0 metres per point means that there is none: lengths read "-" and the value can't
  // be typed into. Angles need no scale and stay.
  const hasScale = metresPerPoint > 0;
  const lengthText = (points: number) => (hasScale ? formatLength(points * metresPerPoint) : NOTHING);
  switch (shape?.kind) {
    case "distance": {
      const { start, end } = shape;
      const degrees = roundTo(angleBetween(start, end), 2) % 360; // else a level line may read 360.00°
      const raw = pointDistance(start, end) * metresPerPoint;
      return [
        hasScale ? { ...value, raw, edit: "length" } : value,
        { key: "angle", label: "Angle", text: degreesText(degrees), raw: degrees, edit: "angle" },
        { key: "x", label: "X", text: lengthText(Math.abs(end.x - start.x)) },
        { key: "y", label: "Y", text: lengthText(Math.abs(end.y - start.y)) },
      ];
    }
    case "path": {
      // The angle is that at the last corner, between the last two segments. With fewer than three
      // points `last` is undefined and the value stands alone.
      const [before, vertex, last] = shape.points.slice(-3);
      if (!last) return [value];
      return [value, { key: "angle", label: "Angle", text: degreesText(angleAtVertex(before, vertex, last)) }];
    }
    case "ellipse": {
      // Half the width, whichever way the ellipse was drawn; the height plays no part. Its `raw`
      // number is in metres and so needs a scale, and the row can't be typed into while the shape
      // is still being drafted.
      const radius = Math.abs(shape.width) / 2;
      const field: DetailField = { key: "radius", label: "Radius", text: lengthText(radius) };
      const typed = { raw: radius * metresPerPoint, edit: "radius" } as const;
      return [value, hasScale && !drafting ? { ...field, ...typed } : field];
    }
    case "arc":
      return [
        { key: "length", label: "Length", text: valueText || NOTHING },
        { key: "radius", label: "Radius", text: shape.radiusText || NOTHING },
        { key: "angle", label: "Angle", text: degreesText(shape.sweepDegrees) },
      ];
    default:
      return [value];
  }
}

/** What stands in a row once the person starts to type there. */
export function detailFieldText(
  { key, text, raw }: DetailField,
  system: "metric" | "imperial",
  precision: number,
  unit?: LengthUnit | null,
): string {
  // The order of these checks counts. Angles must leave before the conversions below, which take
  // `raw` for metres.
  if (raw === undefined) return text;
  if (key === "angle") return raw.toFixed(2);
  const places = Math.min(MAX_TYPED_PLACES, decimalPlacesOf(precision));
  // With no unit given, imperial keeps the formatted text, while metric shows plain metres: 5 at
  // two decimals is "5.00".
  if (!unit) return system === "imperial" ? text : raw.toFixed(places);
  // Fractions of an inch keep their written form and lose just the unit at the end: 6 1/2" becomes
  // 6 1/2. A decimal made from `raw` would lose the fraction.
  if (unit === "in" && isFractionPrecision(precision, "in")) return text.replace(/\s*(?:in|")$/, "");
  return convertLength(raw, "m", unit).toFixed(places);
}

function degreesText(degrees: number): string {
  return `${degrees.toFixed(2)}°`;
}

/** The direction from one point to the other, from 0 up to 360 degrees; 0 between equal points. */
export function angleBetween(a: Point, b: Point): number {
  // `atan2` gives -180 to 180 degrees, hence the normalising: from (0, 0) to (0, -10) it gives
  // -90, which becomes 270.
  return normaliseDegrees(radToDeg(Math.atan2(b.y - a.y, b.x - a.x)));
}

/** Up to 180 degrees; 0 where an arm has no length. */
function angleAtVertex(a: Point, vertex: Point, b: Point): number {
  const arms = pointDistance(a, vertex) * pointDistance(b, vertex);
  // Dividing by an arm of no length would give NaN.
  if (arms === 0) return 0;
  const cosine = dotProduct(subtractPoints(a, vertex), subtractPoints(b, vertex)) / arms;
  // Rounding can push the cosine of a straight line just past 1 or -1, where `acos` gives NaN; the
  // clamp prevents that. For (0, 0), (1, 0), (1, 1) the cosine is 0 and the angle 90.
  return radToDeg(Math.acos(Math.min(1, Math.max(-1, cosine))));
}

/** Reads degrees as people type them; null for anything else. */
export function parseAngle(typed: string): number | null {
  // One closing "°" or "deg" is dropped, in capitals too. "45 degrees" is left whole and so fails
  // the pattern below.
  const text = typed.trim().replace(/\s*(?:°|deg)$/i, "");
  // The pattern is stricter than `Number`, which would take "1e3" for 1000 and an empty text for
  // 0. A minus is allowed and wraps round: -90 gives 270.
  return /^-?(?:\d+\.?\d*|\.\d+)$/.test(text) ? normaliseDegrees(Number(text)) : null;
}
