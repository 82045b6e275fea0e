import type { Point } from "@quorvel/core/geometry/geometry";
import { addPoints, perpendicular, scalePoint, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import { rectCentre, rectWidth } from "@quorvel/core/geometry/rect";
import { ellipsePoints } from "../../geometry/bounds/boxKinds";
import { lineLeaderGeometry } from "../../geometry/bounds/leaders";
import { measureGeometryOf } from "../../geometry/bounds/measured";
import { annotationOutline } from "../../geometry/bounds/outline";
import { bulgesOf } from "../../geometry/paths/bulges";
import type { Annotation, CircleMarkup, LineMarkup, PolygonMarkup, SquareMarkup } from "../../model/markupRecord";
import { cutoutRings, takeoffKindOf } from "../../model/operations/takeoff";
import { endingClearance, pastEndGap } from "./endingClearance";

/** What a label is placed against. */
export type LabelGeometry =
  | {
      readonly kind: "segment";
      readonly from: Point;
      readonly to: Point;
      /** The measured points, when leaders moved the line away from them. */
      readonly base?: readonly [Point, Point];
      /** There when the label is drawn in the line. */
      readonly inline?: InlineRoom;
    }
  | { readonly kind: "path"; readonly points: readonly Point[] }
  | { readonly kind: "region"; readonly points: readonly Point[]; readonly holes?: readonly (readonly Point[])[] }
  /** The vertex is that of the angle which the point stands in. */
  | { readonly kind: "point"; readonly at: Point; readonly vertex?: Point };

/** The room that line endings leave for a label in their line. */
export interface InlineRoom {
  readonly startClear: number;
  readonly endClear: number;
  /** Between the line's end and a label that is too long for the line. */
  readonly tooLongGap: number;
  /** Set by label placement. */
  readonly tooLong?: boolean;
  readonly centred?: boolean;
}

/** Screen pixels between an angle's vertex and its label. */
const ANGLE_LABEL_DISTANCE = 26;

/** Null for markups without a label of this kind; count markers draw their own numbers. */
export function measureLabelGeometry(markup: Annotation, unitsPerPixel: number): LabelGeometry | null {
  const kind = takeoffKindOf(markup);
  if (kind === null || kind === "count") return null;
  switch (markup.type) {
    case "line":
      return lineGeometry(markup);
    case "polyline": {
      const { points } = markup;
      if (kind === "angle" && points.length >= 3) {
        return { kind: "point", at: besideVertex(points, unitsPerPixel), vertex: points[1] };
      }
      return points.length >= 2 ? { kind: "path", points } : null;
    }
    case "polygon":
      return polygonGeometry(markup, kind);
    case "square":
      return squareGeometry(markup);
    case "circle":
      return circleGeometry(markup, kind);
    case "arc":
      return { kind: "path", points: markup.points };
    default:
      return null;
  }
}

function lineGeometry(line: LineMarkup): LabelGeometry {
  const { start, end, startEnding, endEnding, strokeWidth } = line;
  const { from, to, leaders } = lineLeaderGeometry(line);
  const inline = {
    startClear: endingClearance(startEnding, strokeWidth),
    endClear: endingClearance(endEnding, strokeWidth),
    tooLongGap: pastEndGap(line),
  };
  return { kind: "segment", from, to, ...(leaders.length > 0 && { base: [start, end] as const }), inline };
}

/** A point on the bisector of the first angle; of a straight one, on the normal of the first arm. */
function besideVertex([first, vertex, second]: readonly Point[], unitsPerPixel: number): Point {
  const arm = unitVector(subtractPoints(first, vertex));
  const sum = addPoints(arm, unitVector(subtractPoints(second, vertex)));
  const direction = Math.hypot(sum.x, sum.y) < 1e-9 ? perpendicular(arm) : unitVector(sum);
  return addPoints(vertex, scalePoint(direction, ANGLE_LABEL_DISTANCE * unitsPerPixel));
}

function polygonGeometry(polygon: PolygonMarkup, kind: string): LabelGeometry | null {
  if (polygon.points.length < 3) return null;
  const holes = kind === "area" ? cutoutRings(polygon) : [];
  return { kind: "region", points: drawnRing(polygon), ...(holes.length > 0 && { holes }) };
}

function drawnRing(polygon: PolygonMarkup): readonly Point[] {
  const outline = bulgesOf(polygon) ? (annotationOutline(polygon)[0] ?? []) : [];
  return outline.length >= 4 ? outline.slice(0, -1) : polygon.points;
}

function squareGeometry(square: SquareMarkup): LabelGeometry | null {
  const geometry = measureGeometryOf(square);
  if (geometry?.kind === "area") return { kind: "region", points: geometry.points };
  return geometry?.kind === "perimeter" ? { kind: "region", points: geometry.points.slice(0, -1) } : null;
}

function circleGeometry({ box, rotation }: CircleMarkup, kind: string): LabelGeometry {
  if (kind !== "radius" && kind !== "diameter") {
    return { kind: "region", points: ellipsePoints(box, undefined, rotation) };
  }
  const centre = rectCentre(box);
  const arm = { x: rectWidth(box) / 2, y: 0 };
  const from = kind === "radius" ? centre : subtractPoints(centre, arm);
  return { kind: "segment", from, to: addPoints(centre, arm) };
}
