import type { Point } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { bulgedRunLength } from "@quorvel/measure/geometry/arcs";
import { measureGeometryOf } from "../../geometry/bounds/measured";
import { bulgesOf } from "../../geometry/paths/bulges";
import type { Annotation } from "../markupRecord";

/** Points whose segments may be arcs: see `clampBulge`. */
export interface BulgedPoints {
  readonly points: readonly Point[];
  readonly bulges?: readonly number[];
}

/** The ring of a measured area; the closing edge is not repeated. */
export function areaOutline(markup: Annotation): BulgedPoints | null {
  const geometry = measureGeometryOf(markup);
  if (geometry?.kind === "area") return geometry;
  return markup.type === "polygon" && markup.points.length >= 3 ? ownPoints(markup, markup.points) : null;
}

/** The run along which a wall stands or a slope climbs. */
export function measuredRun(markup: Annotation): BulgedPoints | null {
  const geometry = measureGeometryOf(markup);
  if (geometry?.kind === "perimeter") return geometry;
  return markup.type === "polyline" && markup.points.length >= 2 ? ownPoints(markup, markup.points) : null;
}

function ownPoints(markup: Annotation, points: readonly Point[]): BulgedPoints {
  const bulges = bulgesOf(markup);
  return bulges ? { points, bulges } : { points };
}

export function ringPerimeter({ points, bulges }: BulgedPoints): number {
  return bulgedRunLength([...points, points[0]], bulges);
}

/** The mean radius of a circle markup; null for other markups. */
export function circleRadius(markup: Annotation): number | null {
  if (markup.type !== "circle") return null;
  return (Math.abs(rectWidth(markup.box)) + Math.abs(rectHeight(markup.box))) / 4;
}
